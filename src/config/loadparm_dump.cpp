#include "config/loadparm_dump.h"

#include "config/loadparm_settings.h"
#include "text/encode.h"
#include "text/util_str.h"

#include <ostream>
#include <utility>

namespace {

// Rows with a value of their own; of neighbours with one value only the first counts.
bool is_listed(size_t index) {
    const parm_struct &row = parm_table[index];
    return row.p_class != P_SEPARATOR && row.label[0] != '-' &&
           (index == 0 || !row.same_storage(parm_table[index - 1]));
}

// The value in the global section, where a service row has its default.
const parm_value &global_value(const parm_struct &row) {
    return row.p_class == P_GLOBAL ? lp().globals.at(row) : lp().defaults.values.at(row);
}

bool is_saved_default(const parm_struct &row) {
    const auto &saved = lp().defaults_saved;
    return saved && global_value(row) ==
                        (row.p_class == P_GLOBAL ? saved->globals.at(row) : saved->locals.at(row));
}

void print_parameter(const parm_struct &row, const parm_value &value, std::ostream &out) {
    switch (row.type) {
    case P_BOOL:
        out << (std::get<bool>(value) ? "Yes" : "No");
        break;
    case P_BOOLREV:
        out << (std::get<bool>(value) ? "No" : "Yes");
        break;
    case P_CHAR:
        out << std::get<char>(value);
        break;
    case P_INTEGER:
        out << std::get<int>(value);
        break;
    case P_OCTAL:
        out << octal_string(std::get<int>(value));
        break;
    case P_LIST: {
        const char *separator = "";
        for (const std::string &one : std::get<str_list>(value)) {
            const bool one_word = !one.empty() && one.find_first_of(LIST_SEP) == one.npos;
            const char *quote = one_word ? "" : "\"";
            out << separator << quote << one << quote;
            separator = ", ";
        }
        break;
    }
    case P_STRING:
    case P_USTRING:
        out << std::get<std::string>(value);
        break;
    case P_ENUM:
        for (const enum_list &one : row.enums)
            if (one.value == std::get<int>(value)) {
                out << one.name;
                break;
            }
        break;
    case P_SEP:
        break;
    }
}

void print_line(const parm_struct &row, const parm_value &value, std::ostream &out) {
    out << '\t' << row.label << " = ";
    print_parameter(row, value, out);
    out << '\n';
}

void print_options(const parm_options &options, std::ostream &out) {
    for (const parm_option &option : options)
        out << '\t' << option.name << " = " << option.value << '\n';
}

// What "copy" and "include" brought in is printed itself. Read back behind it, they would undo what
// the service has set otherwise.
bool brings_others_in(const parm_struct &row) {
    return strequal(row.label, "copy") || strequal(row.label, "include");
}

// The parameter that sets this one when it is read, and with which it has to be printed: "printing"
// for its commands, else the row itself.
const parm_struct &set_by(const parm_struct &row) {
    static const parm_struct &printing = *lp_get_parameter("printing");
    for (const char *command : {"print command", "lpq command", "lprm command", "lppause command",
                                "lpresume command", "queuepause command", "queueresume command"})
        if (strequal(row.label, command))
            return printing;
    return row;
}

// The global parameters, or the service defaults.
void dump_globals(parm_class wanted, std::ostream &out) {
    for (size_t i = 0; i < parm_table.size(); i++)
        if (const parm_struct &row = parm_table[i];
            row.p_class == wanted && is_listed(i) && !(row.flags & FLAG_NOT_DUMPED) &&
            !brings_others_in(row) && (!is_saved_default(row) || !is_saved_default(set_by(row))))
            print_line(row, global_value(row), out);
}

} // namespace

const parm_struct *lp_next_parameter(int service, int &index, bool all) {
    while (size_t(index) < parm_table.size()) {
        const size_t at = size_t(index++);
        const parm_struct &row = parm_table[at];
        if (row.p_class == P_SEPARATOR)
            return &row;
        if (!is_listed(at))
            continue;
        if (service < 0 ? all || !is_saved_default(row)
                        : row.p_class == P_LOCAL && (all || !lp_is_default(service, row)))
            return &row;
    }
    return nullptr;
}

bool lp_is_default(int service, const parm_struct &row) {
    return row.p_class == P_LOCAL &&
           lp().service_or_defaults(service).values.at(row) == lp().defaults.values.at(row);
}

void lp_dump_one(std::ostream &out, bool, int service) {
    if (!lp().usable(service) || lp().services[service].name.empty())
        return;
    const service_record &record = lp().services[service];
    out << '[' << record.name << "]\n";
    for (size_t i = 0; i < parm_table.size(); i++)
        if (const parm_struct &row = parm_table[i];
            row.p_class == P_LOCAL && is_listed(i) && !brings_others_in(row) &&
            (!lp_is_default(service, row) || !lp_is_default(service, set_by(row))))
            print_line(row, record.values.at(row), out);
    print_options(record.options, out);
}

void lp_dump(std::ostream &out, bool show_defaults, int services) {
    if (show_defaults)
        lp().defaults_saved.reset();
    out << "[global]\n";
    dump_globals(P_GLOBAL, out);
    print_options(lp().options, out);
    dump_globals(P_LOCAL, out);
    for (int service = 0; service < services; service++) {
        out << '\n';
        lp_dump_one(out, show_defaults, service);
    }
}

bool dump_a_parameter(int service, std::string_view name, std::ostream &out, bool is_global) {
    name = name.substr(0, 255);
    if (const size_t colon = name.find(':'); colon != name.npos) {
        const std::string_view type = name.substr(0, colon), option = name.substr(colon + 1);
        if (option.empty())
            return false;
        out << lp_parm_const_string(service, type, option) << '\n';
        return true;
    }
    for (size_t i = 0; i < parm_table.size(); i++) {
        const parm_struct &row = parm_table[i];
        const bool wanted = is_global ? row.p_class == P_GLOBAL || (row.flags & FLAG_GLOBAL)
                                      : row.p_class == P_LOCAL;
        if (!wanted || !is_listed(i) || (row.flags & FLAG_NOT_DUMPED) ||
            strwicmp(row.label, name) != 0)
            continue;
        print_parameter(
            row, is_global ? global_value(row) : lp().service_or_defaults(service).values.at(row),
            out);
        out << '\n';
        return true;
    }
    return false;
}

// "(synonym of read only)", or at the plain name "(synonyms: [i]writeable, ...)".
static void show_synonyms(std::ostream &out, const parm_struct &row) {
    if (row.flags & FLAG_HIDE) {
        const parm_struct &plain = canonical_row(row);
        if (&plain != &row)
            out << " (" << (row.inverts(plain) ? "inverse " : "") << "synonym of " << plain.label
                << ')';
        return;
    }
    const char *before = " (synonyms: ";
    for (const parm_struct &other : parm_table)
        if ((other.flags & FLAG_HIDE) && other.same_storage(row) && &canonical_row(other) == &row) {
            out << before << (other.inverts(row) ? "[i]" : "") << other.label;
            before = ", ";
        }
    if (before[0] == ',')
        out << ')';
}

// "label=P_ENUM,one|two,FLAG_GLOBAL|FLAG_HIDE"; the comma before the flags stands without them,
// too.
static void show_parameter(std::ostream &out, const parm_struct &row) {
    static constexpr const char *type_names[] = {"P_BOOL",  "P_BOOLREV", "P_CHAR",   "P_INTEGER",
                                                 "P_OCTAL", "P_LIST",    "P_STRING", "P_USTRING",
                                                 "P_ENUM",  "P_SEP"};
    static constexpr std::pair<uint32_t, const char *> flag_names[] = {
        {FLAG_BASIC, "FLAG_BASIC"},         {FLAG_SHARE, "FLAG_SHARE"},
        {FLAG_PRINT, "FLAG_PRINT"},         {FLAG_GLOBAL, "FLAG_GLOBAL"},
        {FLAG_WIZARD, "FLAG_WIZARD"},       {FLAG_ADVANCED, "FLAG_ADVANCED"},
        {FLAG_DEVELOPER, "FLAG_DEVELOPER"}, {FLAG_DEPRECATED, "FLAG_DEPRECATED"},
        {FLAG_HIDE, "FLAG_HIDE"},           {FLAG_DOS_STRING, "FLAG_DOS_STRING"}};

    out << row.label << '=' << type_names[row.type];
    const char *separator = ",";
    for (const enum_list &one : row.enums)
        out << std::exchange(separator, "|") << one.name;
    out << ',';
    separator = "";
    for (auto [flag, name] : flag_names)
        if (row.flags & flag)
            out << std::exchange(separator, "|") << name;
    show_synonyms(out, row);
    out << '\n';
}

void show_parameter_list(std::ostream &out) {
    for (auto [wanted, title] : {std::pair(P_LOCAL, "local"), std::pair(P_GLOBAL, "global")}) {
        out << '[' << title << "]\n";
        for (const parm_struct &row : parm_table)
            if (row.p_class == wanted)
                show_parameter(out, row);
    }
}
