#pragma once
// What code shared with the suite's file server expects from it. This program is no server: there
// is no client, no service and nobody's rights to change.
#include "base/ntstatus.h"

struct evhub_context;
struct messaging_context;

inline constexpr bool global_in_nbnamed = false; // the name daemon asks itself nothing
inline int get_client_fd() { return -1; }
inline int find_service(const char *) { return -1; }
inline bool conn_snum_used(int) { return false; }
template <class... Args> NTSTATUS can_delete_directory(Args &&...) { return NT_STATUS_OK; }
inline bool change_to_root_user() { return false; }
inline evhub_context *lansrvd_event_context() { return nullptr; }
inline messaging_context *lansrvd_messaging_context() { return nullptr; }

inline void become_root() {}
inline void unbecome_root() {}
template <class... Args> void cancel_pending_lock_requests_by_fid(Args &&...) {}
template <class... Args> void send_stat_cache_delete_message(Args &&...) {}
template <class... Args> void contend_level2_oplocks_begin(Args &&...) {}
template <class... Args> void contend_level2_oplocks_end(Args &&...) {}
