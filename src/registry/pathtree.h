#pragma once
// A tree of paths such as "/HKLM/SOFTWARE". A path finds the data of the deepest place along it
// that has any; the root always has. Names are found whatever their case.
#include "base/werror.h"
#include "text/util_str.h"

#include <map>
#include <string>

struct TREE_NODE {
    void *data_p = nullptr;
    std::map<std::string, TREE_NODE, str_case_less> children{};
};

struct SORTED_TREE {
    TREE_NODE root;
};

SORTED_TREE pathtree_init(void *data_p);
// Replaces data that is there. A path that does not begin with a slash is refused.
WERROR pathtree_add(SORTED_TREE &tree, std::string_view path, void *data_p);
void *pathtree_find(const SORTED_TREE &tree, std::string_view key);
void pathtree_print_keys(const SORTED_TREE &tree, int level); // to the log
