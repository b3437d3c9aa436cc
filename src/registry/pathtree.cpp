#include "registry/pathtree.h"

#include "base/debug.h"

// The next component. An empty one, as in "a//b", is an ordinary name.
static std::string_view split_component(std::string_view &rest, bool &more) {
    size_t slash = rest.find('/');
    std::string_view component = rest.substr(0, slash);
    more = slash != std::string_view::npos;
    rest = more ? rest.substr(slash + 1) : std::string_view();
    return component;
}

SORTED_TREE pathtree_init(void *data_p) { return {{data_p}}; }

WERROR pathtree_add(SORTED_TREE &tree, std::string_view path, void *data_p) {
    DEBUG(8, "pathtree_add: Enter\n");
    if (!path.starts_with('/')) {
        DEBUG(0, "pathtree_add: Attempt to add a node with a bad path [%.*s]\n", int(path.size()),
              path.data());
        return WERR_INVALID_PARAM;
    }
    TREE_NODE *node = &tree.root;
    std::string_view rest = path.substr(1);
    for (bool more = true; more;)
        node = &node->children[std::string(split_component(rest, more))];
    node->data_p = data_p;
    DEBUG(10, "pathtree_add: Successfully added node [%.*s] to tree\n", int(path.size() - 1),
          path.data() + 1);
    DEBUG(8, "pathtree_add: Exit\n");
    return WERR_OK;
}

void *pathtree_find(const SORTED_TREE &tree, std::string_view key) {
    DEBUG(10, "pathtree_find: Enter [%.*s]\n", int(key.size()), key.data());
    const TREE_NODE *node = &tree.root;
    void *result = node->data_p;
    if (key.starts_with('/'))
        key.remove_prefix(1);
    for (bool more = true; more;) {
        auto child = node->children.find(split_component(key, more));
        if (child == node->children.end())
            break;
        node = &child->second;
        if (node->data_p)
            result = node->data_p;
    }
    DEBUG(10, "pathtree_find: Exit\n");
    return result;
}

static void pathtree_print_children(const TREE_NODE &node, int level, const std::string &path) {
    for (auto &[key, child] : node.children) {
        DEBUG(level, "%s: [%s] (%s)\n", path.c_str(), key.c_str(), child.data_p ? "data" : "NULL");
        pathtree_print_children(child, level, path + key + "/");
    }
}

void pathtree_print_keys(const SORTED_TREE &tree, int level) {
    pathtree_print_children(tree.root, level, "ROOT/");
}
