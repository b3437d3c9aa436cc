#pragma once
// The daemon's commands, and where the fields of the records begin, counted from the start of the
// record. Numbers have 4 bytes and texts 256, where nothing else is said.
#include <cstddef>
#include <cstdint>

enum nsbr_command : uint32_t {
    NSBR_CMD_INTERFACE_VERSION,
    NSBR_CMD_USER_BY_NAME,
    NSBR_CMD_USER_BY_UID,
    NSBR_CMD_USER_BY_SID,
    NSBR_CMD_GROUP_BY_NAME,
    NSBR_CMD_GROUP_BY_GID,
    NSBR_CMD_GROUPS_OF_USER,
    NSBR_CMD_USER_ENUM_START,
    NSBR_CMD_USER_ENUM_END,
    NSBR_CMD_USER_ENUM_NEXT,
    NSBR_CMD_GROUP_ENUM_START,
    NSBR_CMD_GROUP_ENUM_END,
    NSBR_CMD_GROUP_ENUM_NEXT,
    NSBR_CMD_AUTH_PLAIN,
    NSBR_CMD_AUTH_RESPONSE,
    NSBR_CMD_CHANGE_PASSWORD,
    NSBR_CMD_LOGOFF,
    NSBR_CMD_CHANGE_PASSWORD_RESPONSE,
    NSBR_CMD_LIST_USERS,
    NSBR_CMD_LIST_GROUPS,
    NSBR_CMD_LIST_TRUSTS,
    NSBR_CMD_LOOKUP_SID,
    NSBR_CMD_LOOKUP_NAME,
    NSBR_CMD_LOOKUP_RIDS,
    NSBR_CMD_SID_TO_UID,
    NSBR_CMD_SID_TO_GID,
    NSBR_CMD_UID_TO_SID = 27,
    NSBR_CMD_GID_TO_SID,
    NSBR_CMD_ALLOCATE_UID,
    NSBR_CMD_ALLOCATE_GID,
    NSBR_CMD_SET_MAPPING,
    NSBR_CMD_REMOVE_MAPPING,
    NSBR_CMD_SET_HIGH_WATER_MARK,
    NSBR_CMD_CHECK_TRUST,
    NSBR_CMD_CHANGE_TRUST,
    NSBR_CMD_PING_DC,
    NSBR_CMD_PING,
    NSBR_CMD_INFO,
    NSBR_CMD_DOMAIN_NAME,
    NSBR_CMD_DOMAIN_INFO,
    NSBR_CMD_FIND_DC = 42,
    NSBR_CMD_WINS_BY_ADDRESS = 44,
    NSBR_CMD_WINS_BY_NAME,
    NSBR_CMD_GROUP_LIST_NEXT,
    NSBR_CMD_NETBIOS_NAME,
    NSBR_CMD_PRIV_PIPE_DIR,
    NSBR_CMD_USER_SIDS,
    NSBR_CMD_USER_DOMAIN_GROUPS,
    NSBR_CMD_SID_ALIASES,
    NSBR_CMD_CCACHE_NTLM_AUTH = 64,
    NSBR_CMD_CCACHE_SAVE,
};

constexpr size_t NSBR_REQUEST_SIZE = 2096, NSBR_RESPONSE_SIZE = 3496;
constexpr size_t NSBR_TEXT_SIZE = 256;

enum : size_t { // of every request
    NSBR_LENGTH = 0,
    NSBR_COMMAND = 4,
    NSBR_PID = 12,
    NSBR_TRANSPORT_FLAGS = 16,
    NSBR_FLAGS = 20,
    NSBR_DOMAIN = 24,
    NSBR_PAYLOAD = 280, // for many commands one name, SID or id
    NSBR_EXTRA_LENGTH = 2088,
};
enum : size_t { // of every answer, which begins with its length, too
    NSBR_RESULT = 4,
    NSBR_ANSWER = 8, // for many commands one text or number
};

// ---- what single commands ask

namespace nsbr_lookup_name {
enum : size_t { DOMAIN = 280, NAME = 536 };
}
namespace nsbr_mapping {
enum : size_t { SID = 280, KIND = 536, ID = 540 };
}
namespace nsbr_find_dc {
enum : size_t { DOMAIN = 280, DOMAIN_GUID = 536, SITE = 792, FLAGS = 1048 };
}
namespace nsbr_plain_logon {
enum : size_t { USER = 280, PASSWORD = 536, MEMBERSHIP = 792, CACHE_TYPE = 1816, UID = 2072 };
constexpr size_t MEMBERSHIP_SIZE = 1024;
} // namespace nsbr_plain_logon
namespace nsbr_response_logon {
enum : size_t {
    CHALLENGE = 280, // 8 bytes
    PARAMETER_CONTROL = 288,
    USER = 292,
    DOMAIN = 548,
    LM = 804,
    LM_LENGTH = 1060,
    NT = 1064,
    NT_LENGTH = 1320,
    WORKSTATION = 1324,
};
constexpr size_t RESPONSE_SIZE = 256;
} // namespace nsbr_response_logon
namespace nsbr_logoff {
enum : size_t { USER = 280, CREDENTIAL_CACHE = 536, UID = 792 };
}
namespace nsbr_password_change {
enum : size_t { USER = 280, OLD_PASSWORD = 536, NEW_PASSWORD = 792 };
}
namespace nsbr_encrypted_change { // behind buffers and hashes stand their lengths, in 2 bytes
enum : size_t {
    USER = 280,
    DOMAIN = 536,
    NEW_NT_BUFFER = 792,
    OLD_NT_HASH = 1310,
    NEW_LM_BUFFER = 1328,
    OLD_LM_HASH = 1846,
};
constexpr size_t BUFFER_SIZE = 516, HASH_SIZE = 16;
} // namespace nsbr_encrypted_change
namespace nsbr_credential_cache {
enum : size_t { UID = 280, USER = 284, INITIAL_LENGTH = 540, CHALLENGE_LENGTH = 544 };
enum : size_t { PASSWORD = 540 }; // one to be remembered
} // namespace nsbr_credential_cache

// ---- what the daemon answers

namespace nsbr_name {
enum : size_t { DOMAIN = 8, NAME = 264, TYPE = 520 };
}
namespace nsbr_sid {
enum : size_t { SID = 8, TYPE = 264 };
}
namespace nsbr_info {
enum : size_t { SEPARATOR = 8, VERSION = 9 };
}
namespace nsbr_domain {
enum : size_t { SHORT_NAME = 8, DNS_NAME = 264, SID = 520, FLAGS = 776 }; // 3 of 1 byte
}
namespace nsbr_dc {
enum : size_t {
    UNC = 8,
    ADDRESS = 264,
    ADDRESS_TYPE = 520,
    DOMAIN_GUID = 524,
    DOMAIN = 780,
    FOREST = 1036,
    FLAGS = 1292,
    SITE = 1296,
    CLIENT_SITE = 1552,
};
}
namespace nsbr_credentials {
enum : size_t { SESSION_KEY = 8, AUTH_BLOB_LENGTH = 24 };
constexpr size_t SESSION_KEY_SIZE = 16;
} // namespace nsbr_credentials
namespace nsbr_authentication {
enum : size_t {
    NT_STATUS = 8,
    NT_STRING = 12,
    DISPLAY_STRING = 268,
    PAM_ERROR = 524,
    USER_SESSION_KEY = 528, // 16 bytes
    LM_SESSION_KEY = 544,   // 8 bytes
    CREDENTIAL_CACHE = 552,
    REJECT_REASON = 808,
    POLICY_MIN_LENGTH = 816,
    POLICY_HISTORY = 820,
    POLICY_PROPERTIES = 824,
    POLICY_EXPIRE = 832,  // 8 bytes
    POLICY_MIN_AGE = 840, // 8 bytes
    TIMES = 848,          // 6 of 8 bytes
    LOGON_COUNT = 896,
    BAD_PASSWORD_COUNT = 900,
    USER_RID = 904,
    GROUP_RID = 908,
    GROUPS = 912,
    USER_FLAGS = 916,
    ACCOUNT_FLAGS = 920,
    OTHER_SIDS = 924,
    DOMAIN_SID = 928,
    USER_NAME = 1184,
    FULL_NAME = 1440,
    LOGON_SCRIPT = 1696,
    PROFILE_PATH = 1952,
    HOME_DIRECTORY = 2208,
    HOME_DRIVE = 2464,
    LOGON_SERVER = 2720,
    LOGON_DOMAIN = 2976,
    UNIX_NAME = 3232,
};
}

// Entries, at NSBR_ANSWER or one after another in the extra data. Counted from their own start.
namespace nsbr_user {
enum : size_t { NAME = 0, PASSWORD = 256, UID = 512, GID = 516, FULL_NAME = 520, HOME = 776 };
enum : size_t { SHELL = 1032, SIZE = 1288 };
} // namespace nsbr_user
namespace nsbr_group {
enum : size_t { NAME = 0, PASSWORD = 256, GID = 512, MEMBERS = 516, MEMBER_LIST = 520, SIZE = 524 };
}
