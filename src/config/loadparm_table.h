#pragma once
// The table of all parameters: names, types, classes, enumerations and where the values lie.
#include "config/loadparm.h"

#include <array>
#include <string_view>
#include <type_traits>

enum parm_type : uint8_t {
    P_BOOL,
    P_BOOLREV, // stores the opposite of its text
    P_CHAR,
    P_INTEGER,
    P_OCTAL,
    P_LIST,
    P_STRING,
    P_USTRING, // upper case
    P_ENUM,
    P_SEP // a heading of the listings
};
enum parm_class : uint8_t { P_LOCAL, P_GLOBAL, P_SEPARATOR, P_NONE };

enum : uint16_t {
    FLAG_BASIC = 0x1, // the category marks are only listed
    FLAG_SHARE = 0x2,
    FLAG_PRINT = 0x4,
    FLAG_GLOBAL = 0x8, // a service parameter that may stand in the global section
    FLAG_WIZARD = 0x10,
    FLAG_ADVANCED = 0x20,
    FLAG_DEVELOPER = 0x40,
    FLAG_DEPRECATED = 0x1000,
    FLAG_HIDE = 0x2000, // another name of a visible parameter
    FLAG_DOS_STRING = 0x4000,
    FLAG_NOT_DUMPED = 0x8000,
};

// The value of a parameter before the configuration is read, as its type takes it.
union parm_start {
    int number;       // also a truth value or a character
    const char *text; // also a list
    constexpr parm_start(int number) : number(number) {}
    constexpr parm_start(const char *text) : text(text) {}
};

struct parm_struct {
    const char *label;
    parm_type type;
    parm_class p_class;
    uint16_t flags;
    int slot; // among the values of its class; -1 for headings. Synonyms share one slot.
    parm_start start;
    std::span<const enum_list> enums;

    constexpr bool same_storage(const parm_struct &other) const {
        return slot == other.slot && p_class == other.p_class;
    }
    // Does it store the opposite of what its other name stores?
    constexpr bool inverts(const parm_struct &other) const {
        return type == P_BOOLREV && other.type == P_BOOL;
    }
};

// Enumerations: the first name of a value is the one that is printed.
inline constexpr enum_list enum_config_backend[] = {{0, "file"}, {1, "registry"}};
inline constexpr enum_list enum_security[] = {
    {0, "SHARE"}, {1, "USER"}, {2, "SERVER"}, {3, "DOMAIN"}};
inline constexpr enum_list enum_bool_auto[] = {{0, "No"},   {0, "False"}, {0, "0"},   {1, "Yes"},
                                               {1, "True"}, {1, "1"},     {2, "Auto"}};
inline constexpr enum_list enum_map_to_guest[] = {
    {0, "Never"}, {1, "Bad User"}, {2, "Bad Password"}, {3, "Bad Uid"}};
inline constexpr enum_list enum_kerberos_method[] = {{0, "default"},
                                                     {0, "secrets only"},
                                                     {1, "system keytab"},
                                                     {2, "dedicated keytab"},
                                                     {3, "secrets and keytab"}};
inline constexpr enum_list enum_protocol[] = {{6, "SMB2"},    {5, "NT1"},  {4, "LANMAN2"},
                                              {3, "LANMAN1"}, {1, "CORE"}, {2, "COREPLUS"},
                                              {2, "CORE+"}};
inline constexpr enum_list enum_acl_compatibility[] = {{0, "auto"}, {1, "winnt"}, {2, "win2k"}};
inline constexpr enum_list enum_announce_as[] = {
    {1, "NT"}, {1, "NT Server"}, {4, "NT Workstation"}, {2, "win95"}, {3, "WfW"}};
inline constexpr enum_list enum_signing[] = {
    {0, "No"},        {0, "False"}, {0, "0"},      {0, "Off"},     {0, "disabled"}, {1, "Yes"},
    {1, "True"},      {1, "1"},     {1, "On"},     {1, "enabled"}, {2, "auto"},     {3, "required"},
    {3, "mandatory"}, {3, "force"}, {3, "forced"}, {3, "enforced"}};
inline constexpr enum_list enum_client_ldap_sasl_wrapping[] = {
    {0, "plain"}, {32, "sign"}, {64, "seal"}};
enum {
    PRINT_BSD,
    PRINT_SYSV,
    PRINT_AIX,
    PRINT_HPUX,
    PRINT_QNX,
    PRINT_PLP,
    PRINT_LPRNG,
    PRINT_CUPS = 8,
    PRINT_LPRNT,
    PRINT_LPROS2,
    PRINT_IPRINT
};
inline constexpr enum_list enum_printing[] = {
    {PRINT_SYSV, "sysv"},     {PRINT_AIX, "aix"},  {PRINT_HPUX, "hpux"},   {PRINT_BSD, "bsd"},
    {PRINT_QNX, "qnx"},       {PRINT_PLP, "plp"},  {PRINT_LPRNG, "lprng"}, {PRINT_CUPS, "cups"},
    {PRINT_IPRINT, "iprint"}, {PRINT_LPRNT, "nt"}, {PRINT_LPROS2, "os2"}};
inline constexpr enum_list enum_default_case[] = {{0, "lower"}, {1, "upper"}};
inline constexpr enum_list enum_map_readonly[] = {{0, "no"},          {0, "false"}, {0, "0"},
                                                  {1, "yes"},         {1, "true"},  {1, "1"},
                                                  {2, "permissions"}, {2, "perms"}};
inline constexpr enum_list enum_csc_policy[] = {
    {0, "manual"}, {1, "documents"}, {2, "programs"}, {3, "disable"}};
inline constexpr enum_list enum_ldap_passwd_sync[] = {
    {1, "no"}, {1, "off"}, {0, "yes"}, {0, "on"}, {2, "only"}};
inline constexpr enum_list enum_ldap_ssl[] = {
    {0, "no"}, {0, "off"}, {1, "start tls"}, {1, "start_tls"}};
inline constexpr enum_list enum_ldap_deref[] = {
    {0, "never"}, {1, "searching"}, {2, "finding"}, {3, "always"}, {-1, "auto"}};

namespace parm_detail {
#define HEADING(title) {title, P_SEP, P_SEPARATOR, 0, -1, 0, {}},
#define PARM(cls, type, label, start, flags, ...)                                                  \
    {label, type, cls, flags, 0, start, {__VA_ARGS__}},
#define SAME(cls, type, label, flags, ...) {label, type, cls, flags, 1, 0, {__VA_ARGS__}},
inline constexpr parm_struct written[] = {
#include "config/parameters.def"
};
#undef HEADING
#undef PARM
#undef SAME

struct placed {
    std::array<parm_struct, std::size(written)> rows;
    int count[2] = {0, 0}; // slots by class
};

consteval placed place() {
    placed out{std::to_array(written)};
    for (parm_struct *row = out.rows.begin(), *before = nullptr; row != out.rows.end();
         before = row++) {
        if (row->p_class == P_SEPARATOR)
            continue;
        if (row->slot != 0) {
            row->slot = before->slot;
            row->start = before->start;
        } else {
            row->slot = out.count[row->p_class]++;
        }
        if (row->p_class == P_LOCAL)
            row->flags |= FLAG_GLOBAL;
    }
    return out;
}
inline constexpr placed table = place();
} // namespace parm_detail

inline constexpr const auto &parm_table = parm_detail::table.rows;
inline constexpr int parm_local_slots = parm_detail::table.count[P_LOCAL];
inline constexpr int parm_global_slots = parm_detail::table.count[P_GLOBAL];

// The place of a setting, found by its label when the program is compiled: a label that is not in
// the table, or that holds another type of value, does not compile.
template <parm_class C, class T> struct parm_slot {
    int index;
    consteval parm_slot(const char *label) : index(find(label)) {}

  private:
    static consteval int find(std::string_view label) {
        for (const parm_struct &row : parm_table)
            if (row.p_class == C && row.label == label && holds(row.type))
                return row.slot;
        throw "no such parameter";
    }
    static consteval bool holds(parm_type type) {
        switch (type) {
        case P_BOOL:
        case P_BOOLREV:
            return std::is_same_v<T, bool>;
        case P_CHAR:
            return std::is_same_v<T, char>;
        case P_INTEGER:
        case P_OCTAL:
        case P_ENUM:
            return std::is_same_v<T, int>;
        case P_LIST:
            return std::is_same_v<T, str_list>;
        case P_STRING:
        case P_USTRING:
            return std::is_same_v<T, std::string>;
        case P_SEP:
            break;
        }
        return false;
    }
};

// The row of a name, headings included. Names are compared without regard to case and blanks. A
// name that begins with "-" is unknown, except "-valid"; so is a parametric option.
const parm_struct *lp_get_parameter(std::string_view name);

bool lp_parameter_is_valid(std::string_view name); // parametric options included
bool lp_parameter_is_global(std::string_view name);

// The name to store a parameter under, and whether its value must be inverted then.
bool lp_canonicalize_parameter(std::string_view name, std::string &canonical, bool &inverse);
bool lp_parameter_is_canonical(std::string_view name);
bool lp_canonicalize_parameter_with_value(std::string_view name, std::string_view value,
                                          std::string &canonical, std::string &canonical_value);
const parm_struct &canonical_row(const parm_struct &row);

// "yes" or "no" for any word of set_boolean; false for other texts.
bool lp_canonicalize_boolean(std::string_view text, std::string &out);
bool lp_invert_boolean(std::string_view text, std::string &out);
bool lp_string_is_valid_boolean(std::string_view text);
