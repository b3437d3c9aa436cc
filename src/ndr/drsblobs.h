#pragma once
// The shared secrets of a trust between two domains (MS-ADTS 6.1.6.9).
#include "ndr/ndr_describe.h"

enum : uint32_t {
    TRUST_AUTH_TYPE_NONE = 0,
    TRUST_AUTH_TYPE_NT4OWF = 1, // an NT hash
    TRUST_AUTH_TYPE_CLEAR = 2,  // a password
    TRUST_AUTH_TYPE_VERSION = 3,
};
inline constexpr ndr_value_name trust_auth_type_names[] = {
    {TRUST_AUTH_TYPE_NONE, "TRUST_AUTH_TYPE_NONE"},
    {TRUST_AUTH_TYPE_NT4OWF, "TRUST_AUTH_TYPE_NT4OWF"},
    {TRUST_AUTH_TYPE_CLEAR, "TRUST_AUTH_TYPE_CLEAR"},
    {TRUST_AUTH_TYPE_VERSION, "TRUST_AUTH_TYPE_VERSION"}};

struct AuthInfoNone {
    uint32_t size = 0;

    static constexpr auto ndr_name = "AuthInfoNone";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v.computed("size", r.size, [] { return 0; });
    }
};
struct AuthInfoNT4Owf {
    uint32_t size = 16;
    secret password;

    static constexpr auto ndr_name = "AuthInfoNT4Owf";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v.computed("size", r.size, [] { return 16; });
        v("password", r.password, wire::secret{16});
    }
};
struct AuthInfoClear {
    uint32_t size = 0;
    secret password;

    static constexpr auto ndr_name = "AuthInfoClear";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v.computed("size", r.size, [&] { return r.password.size(); });
        v("password", r.password, wire::secret{v.pulling ? r.size : uint32_t(r.password.size())});
    }
};
struct AuthInfoVersion {
    uint32_t size = 4;
    uint32_t version = 0;

    static constexpr auto ndr_name = "AuthInfoVersion";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v.computed("size", r.size, [] { return 4; });
        v("version", r.version);
    }
};

struct AuthInfo { // the level is the type of the secret
    AuthInfoNone none;
    AuthInfoNT4Owf nt4owf;
    AuthInfoClear clear;
    AuthInfoVersion version;

    static constexpr auto ndr_name = "AuthInfo";
    static constexpr uint32_t ndr_align = 4;
    static constexpr std::nullptr_t ndr_level = nullptr;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case TRUST_AUTH_TYPE_NONE:
            return v("none", r.none);
        case TRUST_AUTH_TYPE_NT4OWF:
            return v("nt4owf", r.nt4owf);
        case TRUST_AUTH_TYPE_CLEAR:
            return v("clear", r.clear);
        case TRUST_AUTH_TYPE_VERSION:
            return v("version", r.version);
        default:
            return v.bad_level(level);
        }
    }
};

struct AuthenticationInformation {
    NTTIME LastUpdateTime = 0;
    uint32_t AuthType = TRUST_AUTH_TYPE_NONE;
    ::AuthInfo AuthInfo;
    DATA_BLOB _pad;

    static constexpr auto ndr_name = "AuthenticationInformation";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("LastUpdateTime", r.LastUpdateTime, wire::NTTIME);
        v("AuthType", r.AuthType, wire::enumeration{trust_auth_type_names});
        v("AuthInfo", r.AuthInfo, wire::choice{r.AuthType});
        v.with_flags(NDR_ALIGN4, [&] { v("_pad", r._pad); });
    }
};
NDR_PUBLIC(AuthenticationInformation)

// Its count stands in the record around it.
struct AuthenticationInformationArray {
    std::vector<AuthenticationInformation> array;
};
ndr_error_code
ndr_push_AuthenticationInformationArray_with_count(ndr_push &ndr, uint32_t count,
                                                   const AuthenticationInformationArray &r);
ndr_error_code
ndr_pull_AuthenticationInformationArray_with_count(ndr_pull &ndr, uint32_t count,
                                                   AuthenticationInformationArray &r);
void ndr_print_AuthenticationInformationArray_with_count(ndr_print &ndr, const char *name,
                                                         uint32_t count,
                                                         const AuthenticationInformationArray &r);
struct auth_array_form { // the three functions as a form
    uint32_t count;

    void push(ndr_push &n, int, const AuthenticationInformationArray &r) const {
        ndr_must(ndr_push_AuthenticationInformationArray_with_count(n, count, r));
    }
    void pull(ndr_pull &n, int, AuthenticationInformationArray &r) const {
        ndr_must(ndr_pull_AuthenticationInformationArray_with_count(n, count, r));
    }
    void print(ndr_print &n, const char *name, const AuthenticationInformationArray &r) const {
        ndr_print_AuthenticationInformationArray_with_count(n, name, count, r);
    }
};

struct trustAuthInOutBlob { // one direction of a trust
    uint32_t count = 0;     // of each array
    std::optional<AuthenticationInformationArray> current, previous;

    static constexpr auto ndr_name = "trustAuthInOutBlob";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("count", r.count);
        v.relative("current", r.current, auth_array_form{r.count});
        v.relative("previous", r.previous, auth_array_form{r.count});
    }
};
NDR_PUBLIC(trustAuthInOutBlob)

struct trustCurrentPasswords {
    uint32_t count = 0;
    std::vector<std::optional<AuthenticationInformation>> current;

    static constexpr auto ndr_name = "trustCurrentPasswords";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("count", r.count);
        v("current", r.current, wire::array{r.count, wire::relative<>()});
    }
};
NDR_PUBLIC(trustCurrentPasswords)

// Both directions behind random bytes. The sizes of the two parts end the buffer, and a pull looks
// there first.
struct trustDomainPasswords {
    std::array<uint8_t, 512> confounder{};
    trustCurrentPasswords outgoing, incoming;
    uint32_t outgoing_size = 0, incoming_size = 0;

    static constexpr auto ndr_name = "trustDomainPasswords";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        auto part = [&](uint32_t size) {
            return wire::subcontext<>{0, v.pulling ? int64_t{size} : NDR_NO_SIZE};
        };
        v("confounder", r.confounder);
        v("outgoing", r.outgoing, part(r.outgoing_size));
        v("incoming", r.incoming, part(r.incoming_size));
        v.computed("outgoing_size", r.outgoing_size,
                   [&] { return ndr_size_struct(r.outgoing, v.flags() & ~NDR_USE_NDR64); });
        v.computed("incoming_size", r.incoming_size,
                   [&] { return ndr_size_struct(r.incoming, v.flags() & ~NDR_USE_NDR64); });
    }
};
NDR_PUBLIC_FUNCTIONS(trustDomainPasswords)
NDR_TYPE(trustDomainPasswords)
