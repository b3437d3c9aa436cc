// Which handler serves an attribute, and which object classes lie below another.
#include "xdir/xdir_module.h"

#include <algorithm>

// Static storage keeps a reference to this fallback good for the whole run, while references to
// the other handlers point into vectors that can grow or shrink.
static const struct xdir_attrib_handler default_handler = {
    .name = "",
    .ldif_read = xdir_handler_copy,
    .ldif_write = xdir_handler_copy,
    .canonicalise = xdir_handler_copy,
    .comparison = xdir_comparison_binary,
};

// The reference may point into the vectors of the context, so it must not be kept across a call
// that adds or removes handlers.
const struct xdir_attrib_handler &xdir_attrib_handler(const xdir_context &context,
                                                      std::string_view name) {
    const struct xdir_attrib_handler *otherwise = &default_handler;
    for (const xdir_rules *rules : {&context.rules, &context.database_rules})
        for (const struct xdir_attrib_handler &handler : rules->handlers) {
            // An exact name returns at once. A "*" is only remembered, since the exact name may
            // still follow in this list or in the database's.
            if (xdir_attr_cmp(handler.name, name) == 0)
                return handler;
            if (handler.name == "*")
                otherwise = &handler;
        }
    return *otherwise;
}

int xdir_set_attrib_handlers(xdir_context &context,
                             const std::vector<struct xdir_attrib_handler> &handlers) {
    auto &known = context.rules.handlers;
    // Handlers go to the end and the lookup takes the first match, so a second one for a known
    // name stays hidden behind the earlier one. Growth may move them all.
    known.insert(known.end(), handlers.begin(), handlers.end());
    return 0;
}

int xdir_set_attrib_handler_syntax(xdir_context &context, std::string_view name,
                                   std::string_view syntax) {
    const struct xdir_attrib_handler *standard = xdir_attrib_handler_syntax(context, syntax);
    if (!standard) {
        xdir_debug(context, 1, "Unknown syntax '%s'\n", std::string(syntax).c_str());
        return -1;
    }
    // The standard handler is shared by the attributes of its syntax, so the name is set on a
    // copy.
    struct xdir_attrib_handler handler = *standard;
    handler.name = name;
    return xdir_set_attrib_handlers(context, {handler});
}

void xdir_remove_attrib_handler(xdir_context &context, std::string_view name) {
    const struct xdir_attrib_handler *handler = &xdir_attrib_handler(context, name);
    // Entries are matched by address rather than by name, so at most one goes even where several
    // share a name.
    for (xdir_rules *rules : {&context.rules, &context.database_rules})
        std::erase_if(rules->handlers, [=](auto &known) { return &known == handler; });
}

int xdir_setup_wellknown_attributes(xdir_context &context) {
    static constexpr std::pair<const char *, const char *> wellknown[] = {
        {"dn", XDIR_SYNTAX_DN},
        {"ncName", XDIR_SYNTAX_DN},
        {"distinguishedName", XDIR_SYNTAX_DN},
        {"cn", XDIR_SYNTAX_DIRECTORY_STRING},
        {"dc", XDIR_SYNTAX_DIRECTORY_STRING},
        {"ou", XDIR_SYNTAX_DIRECTORY_STRING},
        {"objectClass", XDIR_SYNTAX_OBJECTCLASS},
    };
    // Stops at the first syntax that is unknown; attributes set before it stay registered.
    for (auto [name, syntax] : wellknown)
        if (xdir_set_attrib_handler_syntax(context, name, syntax) != 0)
            return -1;
    return 0;
}

// ---- Subclasses ----

static auto find_class(std::vector<xdir_subclass> &classes, std::string_view name) {
    return std::find_if(classes.begin(), classes.end(), [&](const xdir_subclass &entry) {
        return xdir_attr_cmp(entry.name, name) == 0;
    });
}

void xdir_rules::add_subclass(std::string_view cls, std::string_view subclass) {
    auto entry = find_class(subclasses, cls);
    // The insertion may move the vector, so entry is taken anew from its result. Adding "person"
    // and then "group" under "top" leaves one entry with two subclasses; a repeated subclass is
    // stored twice.
    if (entry == subclasses.end())
        entry = subclasses.insert(entry, {std::string(cls), {}});
    entry->subclasses.emplace_back(subclass);
}

int xdir_subclass_add(xdir_context &context, std::string_view cls, std::string_view subclass) {
    context.rules.add_subclass(cls, subclass);
    return 0;
}

// Drops the entry of cls itself from both sets of rules. Where cls is listed as a subclass of
// another class, it stays listed.
void xdir_subclass_remove(xdir_context &context, std::string_view cls) {
    for (xdir_rules *rules : {&context.rules, &context.database_rules}) {
        auto entry = find_class(rules->subclasses, cls);
        if (entry != rules->subclasses.end())
            rules->subclasses.erase(entry);
    }
}

// Goes one level down only: the subclasses of a subclass need another call. Names from code come
// before those from the database, and duplicates are kept.
std::vector<std::string> xdir_subclass_list(const xdir_context &context, std::string_view cls) {
    std::vector<std::string> names;
    for (const xdir_rules *rules : {&context.rules, &context.database_rules})
        for (const xdir_subclass &entry : rules->subclasses)
            if (xdir_attr_cmp(entry.name, cls) == 0)
                names.insert(names.end(), entry.subclasses.begin(), entry.subclasses.end());
    return names;
}
