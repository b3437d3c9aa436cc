#pragma once
// The database of watches on directories, and the events that are sent for them.
#include "ndr/ndr_describe.h"

struct notify_entry { // one watch
    server_id server;
    uint32_t filter = 0, subdir_filter = 0;
    uint32_t dir_fd = 0;
    file_id dir_id;
    std::string path;
    uint32_t path_len = 0;
    uint64_t private_data = 0; // means something to the holder of the watch only

    static constexpr auto ndr_name = "notify_entry";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("server", r.server);
        v("filter", r.filter);
        v("subdir_filter", r.subdir_filter);
        v("dir_fd", r.dir_fd);
        v("dir_id", r.dir_id);
        v("path", r.path, wire::string{NDR_STR_UTF8 | NDR_STR_NULLTERM});
        v("path_len", r.path_len);
        v("private_data", r.private_data, wire::pointer);
    }
};

struct notify_depth {
    uint32_t max_mask = 0, max_mask_subdir = 0;
    uint32_t num_entries = 0;
    std::vector<notify_entry> entries;

    static constexpr auto ndr_name = "notify_depth";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("max_mask", r.max_mask);
        v("max_mask_subdir", r.max_mask_subdir);
        v("num_entries", r.num_entries);
        v("entries", r.entries, wire::array{r.num_entries});
    }
};

struct notify_array {
    uint32_t num_depths = 0;
    std::vector<notify_depth> depth;

    static constexpr auto ndr_name = "notify_array";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("num_depths", r.num_depths);
        v("depth", r.depth, wire::array{r.num_depths});
    }
};

struct notify_entry_array {
    uint32_t num_entries = 0;
    std::vector<notify_entry> entries;

    static constexpr auto ndr_name = "notify_entry_array";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("num_entries", r.num_entries);
        v("entries", r.entries, wire::array{r.num_entries});
    }
};

struct notify_event {
    uint32_t action = 0;
    std::string path;
    uint64_t private_data = 0;

    static constexpr auto ndr_name = "notify_event";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("action", r.action);
        v("path", r.path, wire::string{NDR_STR_UTF8 | NDR_STR_NULLTERM});
        v("private_data", r.private_data, wire::pointer);
    }
};

NDR_PUBLIC(notify_entry)
NDR_PUBLIC(notify_depth)
NDR_PUBLIC(notify_array)
NDR_PUBLIC(notify_entry_array)
NDR_PUBLIC(notify_event)
