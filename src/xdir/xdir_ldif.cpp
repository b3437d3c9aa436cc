// Records as text.
#include "base/system.h"
#include "base/util_file.h"
#include "text/encode.h"
#include "xdir/ascii.h"
#include "xdir/xdir_module.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>

// Indexed by changetype, so the order must follow the XDIR_CHANGETYPE_ values. The first has no
// text, and neither the reader nor the writer looks it up.
static constexpr const char *changetypes[] = {nullptr, "add", "delete", "modify"};

// ---- Reading ----

// The text of the next record, its folded lines joined and its comments dropped.
static std::string read_record_text(const xdir_ldif_source &source) {
    std::string text;
    for (int c = source(); c != -1; c = source()) {
        // A newline is appended at once and taken back if the next line turns out to continue it
        // or to be empty. "cn: ab", then " c", then an empty line give "cn: abc".
        bool line_start = text.empty() || text.back() == '\n';
        if (c == '#' && line_start) {
            // Eats the comment with its newline, so the text still ends where the line before it
            // did, and a continuation after the comment still joins that line.
            while (c != '\n' && c != -1)
                c = source();
            if (c == -1)
                break;
        } else if (c == '\n' && line_start) {
            // Empty lines before a record are skipped; after its first line, an empty one ends it.
            if (text.empty())
                continue;
            text.pop_back();
            break;
        } else if (c == ' ' && line_start && !text.empty()) {
            text.pop_back();
        } else {
            text += char(c);
        }
    }
    return text;
}

static std::optional<std::string> read_whole_file(const std::string &path) {
    constexpr off_t limit = 16 << 20;
    // O_NONBLOCK keeps the open from hanging on a pipe without a writer, and O_NOCTTY keeps a
    // terminal from becoming the controlling one. The kind and size are then checked on the open
    // descriptor, so they belong to the very file that is read. An empty file or one above 16 MiB
    // gives none.
    const unique_fd fd(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    struct stat st;
    if (!fd || fstat(fd.get(), &st) != 0 || !S_ISREG(st.st_mode) || st.st_size == 0 ||
        st.st_size > limit)
        return std::nullopt;
    return fd_load(fd.get(), limit);
}

struct ldif_line {
    std::string name;
    std::string value;
};

// Takes the next line from the record's text; none when there is no further one or it is
// unreadable.
static std::optional<ldif_line> next_line(std::string_view &text) {
    size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    // The last line may lack a newline, and end + 1 would then lie beyond the text.
    text.remove_prefix(std::min(end + 1, text.size()));
    // This separator has no colon and would otherwise count as unreadable.
    if (line == "-")
        return ldif_line{"-", ""};
    size_t colon = line.find(':');
    if (colon == line.npos)
        return std::nullopt;
    std::string name(line.substr(0, colon));
    line.remove_prefix(colon + 1);
    // Removes the mark if it comes next and tells whether it did; the bool serves as a length of 0
    // or 1.
    auto take = [&](char mark) {
        bool there = line.starts_with(mark);
        line.remove_prefix(there);
        return there;
    };
    bool is_base64 = take(':');
    bool is_url = take('<');
    // For "name:" with nothing or only blanks behind it the search gives npos, and the minimum
    // makes the value empty.
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    std::string value(line);
    if (is_base64 && xdir_base64_decode(value) == -1)
        return std::nullopt;
    constexpr std::string_view scheme = "file://";
    // With "<", a file URL is replaced by the content of the file. A URL of another scheme stays
    // as the value itself.
    if (is_url && value.starts_with(scheme)) {
        auto content = read_whole_file(value.substr(scheme.size()));
        if (!content)
            return std::nullopt;
        value = std::move(*content);
    }
    return ldif_line{std::move(name), std::move(value)};
}

// 0 means that the name is no modification keyword; xdir_ldif_read uses it as its test for an
// ordinary attribute line.
static unsigned modification_flag(std::string_view name) {
    return xdir_attr_cmp(name, "add") == 0       ? XDIR_FLAG_ADD
           : xdir_attr_cmp(name, "replace") == 0 ? XDIR_FLAG_REPLACE
           : xdir_attr_cmp(name, "delete") == 0  ? XDIR_FLAG_DELETE
                                                 : 0;
}

static void set_changetype(xdir_context &context, xdir_ldif &ldif, const std::string &value) {
    for (int type = XDIR_CHANGETYPE_ADD; type <= XDIR_CHANGETYPE_MODIFY; ++type)
        if (xdir_attr_cmp(value, changetypes[type]) == 0) {
            ldif.changetype = type;
            return;
        }
    // An unknown word is only reported: the type stays as it was and reading goes on.
    xdir_debug(context, 1, "Error: Bad ldif changetype '%s'\n", value.c_str());
}

static bool add_value(xdir_context &context, xdir_message &msg, unsigned flags, ldif_line &line) {
    auto value = xdir_attrib_handler(context, line.name).ldif_read(context, line.value);
    if (!value)
        return false;
    // A value joins the last element only if name and flags both agree. Two "member" lines in a
    // row make one element with two values, while "cn", "sn", "cn" make three elements.
    if (msg.elements.empty() || msg.elements.back().flags != flags ||
        xdir_attr_cmp(msg.elements.back().name, line.name) != 0) {
        msg.elements.push_back({flags, std::move(line.name), {std::move(*value)}});
        return true;
    }
    // Judges the text of the line, not the converted value. An empty value can begin an element
    // but cannot be added to one.
    if (line.value.empty()) {
        xdir_debug(context, 1, "Error: Attribute value cannot be empty for attribute '%s'\n",
                   line.name.c_str());
        return false;
    }
    msg.elements.back().values.push_back(std::move(*value));
    return true;
}

std::optional<xdir_ldif> xdir_ldif_read(xdir_context &context, const xdir_ldif_source &source) {
    std::string record = read_record_text(source);
    std::string_view text = record;
    auto line = next_line(text);
    if (!line)
        return std::nullopt;
    if (xdir_attr_cmp(line->name, "dn") != 0) {
        xdir_debug(context, 1, "Error: First line of ldif must be a dn not '%s'\n",
                   line->name.c_str());
        return std::nullopt;
    }
    xdir_ldif ldif;
    ldif.msg.dn = xdir_dn_explode(line->value);
    if (!ldif.msg.dn) {
        xdir_debug(context, 1, "Error: Unable to parse dn '%s'\n", line->value.c_str());
        return std::nullopt;
    }
    // The operation that the following values belong to. An "add", "replace" or "delete" line sets
    // it; "-" or a changetype line clears it.
    unsigned flags = 0;
    while ((line = next_line(text))) {
        if (xdir_attr_cmp(line->name, "changetype") == 0) {
            set_changetype(context, ldif, line->value);
            flags = 0;
        } else if (unsigned flag = modification_flag(line->name)) {
            flags = flag;
            // In "replace: mail" the value is the attribute's name. The element is made before any
            // value arrives, so "delete: mail" counts even without values, and add_value puts the
            // values that follow into it.
            if (xdir_msg_add_empty(ldif.msg, line->value, flags) != 0)
                return std::nullopt;
        } else if (line->name == "-") {
            flags = 0;
        } else if (!add_value(context, ldif.msg, flags, *line)) {
            return std::nullopt;
        }
    }
    return ldif;
}

std::optional<xdir_ldif> xdir_ldif_read_string(xdir_context &context, const char *&text) {
    // The cast keeps the byte 255 from turning into -1, the end mark. The caller's pointer moves
    // along, so repeated calls read one record after another, and it stops on the closing zero
    // byte.
    return xdir_ldif_read(context, [&] { return *text ? int((unsigned char)*text++) : -1; });
}

std::optional<xdir_ldif> xdir_ldif_read_file(xdir_context &context, FILE *file) {
    return xdir_ldif_read(context, [=] {
        int c = fgetc(file);
        // C promises only that EOF is negative, while the reader tests for -1.
        return c == EOF ? -1 : c;
    });
}

// ---- Writing ----

namespace {

// Adds up what the printer gives; its first negative answer ends the writing.
struct ldif_writer {
    const xdir_ldif_printer &print;
    int written = 0;

    bool put(std::string_view text) {
        int count = print(text);
        // A failure replaces the sum, so written can be returned as it is: the total so far, or
        // the printer's error.
        written = count < 0 ? count : written + count;
        return count >= 0;
    }

    bool line(std::string_view name, std::string_view value) {
        bool is_base64 = xdir_should_b64_encode(value);
        // Declared outside the branch because value becomes a view of it and is used until the
        // end.
        std::string encoded = is_base64 ? xdir_base64_encode(value) : "";
        if (is_base64)
            value = encoded;
        std::string begin = std::string(name) + (is_base64 ? ":: " : ": ");
        if (!put(begin))
            return false;
        constexpr size_t width = 77; // of a continued line, without its blank
        // Fills the first line up to the width of the others. "cn: " has 4 characters, so room is
        // 1 + 73 = 74 and the line has 78, as does a continued line with its blank and 77 more.
        // room is at least 1, so each turn of the loop takes something off.
        size_t room = 1 + (width - begin.size() % width) % width;
        while (value.size() > room) {
            if (!put(std::string(value.substr(0, room)) + "\n "))
                return false;
            value.remove_prefix(room);
            room = width;
        }
        return put(std::string(value) + "\n");
    }
};

} // namespace

static bool write_element(xdir_context &context, ldif_writer &out, const xdir_ldif &ldif,
                          const xdir_message_element &element) {
    // Indexed by the masked flags, so the order must follow the XDIR_FLAG_ values; null means no
    // operation and no heading.
    static constexpr const char *marks[] = {nullptr, "add: ", "replace: ", "delete: "};
    bool modify = ldif.changetype == XDIR_CHANGETYPE_MODIFY;
    const char *mark = marks[element.flags & XDIR_FLAG_MASK];
    if (modify && mark && !out.put(mark + element.name + "\n"))
        return false;
    const struct xdir_attrib_handler &handler = xdir_attrib_handler(context, element.name);
    for (const xdir_val &value : element.values) {
        auto text = handler.ldif_write(context, value);
        if (!text) {
            // No printer failed here, so the error has to be set by hand: xdir_ldif_write returns
            // written.
            out.written = -1;
            return false;
        }
        if (!out.line(element.name, *text))
            return false;
    }
    // Closes the element's block in a modify record; on reading, "-" clears the flags again.
    return !modify || out.put("-\n");
}

int xdir_ldif_write(xdir_context &context, const xdir_ldif_printer &print, const xdir_ldif &ldif) {
    ldif_writer out{print};
    auto dn = ldif.msg.dn ? xdir_dn_linearize(*ldif.msg.dn) : std::nullopt;
    // Nothing has been printed yet at this point. A DN with an empty value ends here as well,
    // since it has no text.
    if (!dn)
        return -1;
    // Only a name that would break the line is encoded.
    bool broken = dn->find('\n') != dn->npos;
    if (!out.put(broken ? "dn:: " + xdir_base64_encode(*dn) + "\n" : "dn: " + *dn + "\n"))
        return out.written;
    if (ldif.changetype != XDIR_CHANGETYPE_NONE) {
        // Guards the index into changetypes. The DN line is already out by then.
        if (ldif.changetype < 0 || ldif.changetype > XDIR_CHANGETYPE_MODIFY) {
            xdir_debug(context, 1, "Error: Invalid ldif changetype %d\n", ldif.changetype);
            return -1;
        }
        if (!out.put(std::string("changetype: ") + changetypes[ldif.changetype] + "\n"))
            return out.written;
    }
    for (const xdir_message_element &element : ldif.msg.elements)
        if (!write_element(context, out, ldif, element))
            return out.written;
    // The empty line by which read_record_text knows the end of a record. The result needs no
    // test, as written already holds a failure.
    out.put("\n");
    return out.written;
}

int xdir_ldif_write_file(xdir_context &context, FILE *file, const xdir_ldif &ldif) {
    return xdir_ldif_write(
        context,
        [=](std::string_view text) {
            // A short write counts as failure, even if some bytes reached the file.
            return fwrite(text.data(), 1, text.size(), file) == text.size() ? int(text.size()) : -1;
        },
        ldif);
}

// ---- Base64 ----

bool xdir_should_b64_encode(std::string_view value) {
    // next_line skips blanks behind the colon, so a leading one would be lost, and a newline
    // inside the value would break the line. An empty value goes out plain.
    return !value.empty() && (value[0] == ' ' || value[0] == ':' ||
                              !std::all_of(value.begin(), value.end(), ascii_is_print));
}

std::string xdir_base64_encode(std::string_view bytes) { return base64_encode(bytes); }

int xdir_base64_decode(std::string &text) {
    std::string bytes;
    size_t end = base64_decode(text, bytes);
    // end is where decoding stopped. The end of the text or the padding is a proper stop: "aGk="
    // becomes "hi" and gives 2. Anything else is a bad character, and text is then left unchanged.
    if (end < text.size() && text[end] != '=')
        return -1;
    text = std::move(bytes);
    return int(text.size());
}
