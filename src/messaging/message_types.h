#pragma once
// The types of messages between processes, by number and name.
#include <cstdint>

#define MESSAGE_TYPES(X)                                                                           \
    X(MSG_DEBUG, 1)                                                                                \
    X(MSG_PING, 2)                                                                                 \
    X(MSG_PONG, 3)                                                                                 \
    X(MSG_PROFILE, 4)                                                                              \
    X(MSG_REQ_DEBUGLEVEL, 5)                                                                       \
    X(MSG_DEBUGLEVEL, 6)                                                                           \
    X(MSG_REQ_PROFILELEVEL, 7)                                                                     \
    X(MSG_PROFILELEVEL, 8)                                                                         \
    X(MSG_REQ_POOL_USAGE, 9)                                                                       \
    X(MSG_POOL_USAGE, 10)                                                                          \
    X(MSG_REQ_DMALLOC_MARK, 11)                                                                    \
    X(MSG_REQ_DMALLOC_LOG_CHANGED, 12)                                                             \
    X(MSG_SHUTDOWN, 13)                                                                            \
    X(MSG_FORCE_ELECTION, 257)                                                                     \
    X(MSG_WINS_NEW_ENTRY, 258)                                                                     \
    X(MSG_SEND_PACKET, 259)                                                                        \
    X(MSG_PRINTER_NOTIFY2, 514)                                                                    \
    X(MSG_PRINTER_DRVUPGRADE, 515)                                                                 \
    X(MSG_PRINTERDATA_INIT_RESET, 516)                                                             \
    X(MSG_PRINTER_UPDATE, 517)                                                                     \
    X(MSG_PRINTER_MOD, 518)                                                                        \
    X(MSG_PRINTER_NOTIFY, 8193)                                                                    \
    X(MSG_LAN_CONF_UPDATED, 769)                                                                   \
    X(MSG_SMB_FORCE_TDIS, 770)                                                                     \
    X(MSG_SMB_SAM_SYNC, 771)                                                                       \
    X(MSG_SMB_SAM_REPL, 772)                                                                       \
    X(MSG_SMB_UNLOCK, 773)                                                                         \
    X(MSG_SMB_BREAK_REQUEST, 774)                                                                  \
    X(MSG_SMB_BREAK_RESPONSE, 775)                                                                 \
    X(MSG_SMB_ASYNC_LEVEL2_BREAK, 776)                                                             \
    X(MSG_SMB_OPEN_RETRY, 777)                                                                     \
    X(MSG_SMB_KERNEL_BREAK, 778)                                                                   \
    X(MSG_SMB_FILE_RENAME, 779)                                                                    \
    X(MSG_SMB_INJECT_FAULT, 780)                                                                   \
    X(MSG_SMB_BLOCKING_LOCK_CANCEL, 781)                                                           \
    X(MSG_SMB_NOTIFY, 782)                                                                         \
    X(MSG_SMB_STAT_CACHE_DELETE, 783)                                                              \
    X(MSG_PVFS_NOTIFY, 784)                                                                        \
    X(MSG_SMB_BRL_VALIDATE, 785)                                                                   \
    X(MSG_SMB_RELEASE_IP, 786)                                                                     \
    X(MSG_SMB_CLOSE_FILE, 787)                                                                     \
    X(MSG_NSBRIDGE_FINISHED, 1025)                                                                 \
    X(MSG_NSBRIDGE_FORGET_STATE, 1026)                                                             \
    X(MSG_NSBRIDGE_ONLINE, 1027)                                                                   \
    X(MSG_NSBRIDGE_OFFLINE, 1028)                                                                  \
    X(MSG_NSBRIDGE_ONLINESTATUS, 1029)                                                             \
    X(MSG_NSBRIDGE_TRY_TO_GO_ONLINE, 1030)                                                         \
    X(MSG_NSBRIDGE_FAILED_TO_GO_ONLINE, 1031)                                                      \
    X(MSG_NSBRIDGE_VALIDATE_CACHE, 1032)                                                           \
    X(MSG_NSBRIDGE_DUMP_DOMAIN_LIST, 1033)                                                         \
    X(MSG_DUMP_EVENT_LIST, 1280)                                                                   \
    X(MSG_DBWRAP_KVS2_CHANGES, 4001)                                                               \
    X(MSG_DBWRAP_G_LOCK_RETRY, 4002)

enum messaging_type : uint32_t {
#define X(name, number) name = number,
    MESSAGE_TYPES(X)
#undef X
};
