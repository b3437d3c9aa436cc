/*
 * Loads a configuration file into memory and walks through it once, handing section names and
 * parameters to two callbacks. pm_process gives the text to a parser, whose loop tells the kind of
 * line from its first character that is no blank. Names are gathered through add_to, values in
 * value(). The methods share one read position that moves only forwards, so a character already
 * read is handed on in c. A false from a callback or a fatal syntax error travels up and ends the
 * run.
 */
#include "base/params.h"

#include "base/debug.h"
#include "base/util_file.h"

#include <cctype>
#include <cerrno>
#include <cstring>

namespace {

// Reads byte by byte. The end of the text and a NUL both end whatever is being read: neither is
// greater than 0.
class parser {
  public:
    parser(std::string contents, const std::function<bool(std::string_view)> &section_fn,
           const std::function<bool(std::string_view, std::string_view)> &parameter_fn)
        : contents_(std::move(contents)), section_fn_(section_fn), parameter_fn_(parameter_fn) {}

    bool parse() {
        // A NUL met here ends the parse, one inside a value only that value: "a = 1\0b = 2" gives
        // both parameters.
        for (int c = skip_blanks(); c > 0; c = skip_blanks()) {
            switch (c) {
            case '\n':
            case '\\':
                break;
            case '#':
            case ';':
                if (!skip_line())
                    return true;
                break;
            case '[':
                if (!Section())
                    return false;
                break;
            default:
                if (!Parameter(c))
                    return false;
            }
        }
        return true;
    }

  private:
    // A name under construction. A run of blanks becomes one; one at the end does not count.
    struct collected {
        std::string text;
        size_t end = 0; // the length without a blank at the end

        void add(int c) {
            text += char(c);
            end = text.size();
        }
        void add_blank() {
            // Cutting back to end first keeps a second blank from piling up. As end stays put, the
            // blank counts only if add() follows.
            text.resize(end);
            text += ' ';
        }
        // At the end of a line: true when it goes on in the next one.
        bool continues() {
            size_t backslash = continuation(text);
            if (backslash == std::string::npos)
                return false;
            text.resize(backslash);
            // A blank before the backslash stays in text but outside end: "my \" followed by
            // "name" gives "my name", yet with nothing more to come the name is "my".
            end = backslash > 0 && text[backslash - 1] == ' ' ? backslash - 1 : backslash;
            return true;
        }
        std::string name() const { return text.substr(0, end); }
    };

    static size_t continuation(const std::string &text) {
        // Blanks behind the backslash do not stop the continuation, which also covers a "\r"
        // before the line's end.
        size_t last = text.find_last_not_of(" \t\n\v\f\r");
        return last != std::string::npos && text[last] == '\\' ? last : std::string::npos;
    }

    int next() {
        // Through unsigned char a byte 0xFF is 255 and not -1, the mark of the end, and isspace
        // gets a value it accepts.
        return position_ < contents_.size() ? static_cast<unsigned char>(contents_[position_++])
                                            : -1;
    }

    int skip_blanks() {
        int c = next();
        while (c > 0 && c != '\n' && isspace(c))
            c = next();
        return c;
    }

    bool skip_line() {
        int c = next();
        while (c > 0 && c != '\n')
            c = next();
        return c > 0;
    }

    // Adds to a name what begins with c, and reads on. False at the end of its line.
    bool add_to(collected &name, int &c) {
        // Callers must have dealt with c <= 0 before, since it would be added to the name.
        if (c == '\n') {
            if (!name.continues())
                return false;
            c = next();
        } else if (isspace(c)) {
            name.add_blank();
            c = skip_blanks();
        } else {
            name.add(c);
            c = next();
        }
        return true;
    }

    bool Section() {
        collected name;
        for (int c = skip_blanks(); c != ']';) {
            if (c <= 0) {
                DEBUG(0, "%s Unexpected EOF in the configuration file\n", "params:Section() -");
                return false;
            }
            if (!add_to(name, c)) {
                DEBUG(0, "%s Badly formed line in configuration file: %s\n", "params:Section() -",
                      name.name().c_str());
                return false;
            }
        }
        if (name.end == 0) {
            DEBUG(0, "%s Empty section name in configuration file.\n", "params:Section() -");
            return false;
        }
        if (!section_fn_(name.name()))
            return false;
        skip_line();
        return true;
    }

    bool Parameter(int c) {
        collected name;
        while (c != '=') {
            if (c <= 0) {
                DEBUG(1, "%s Unexpected end-of-file at: %s\n", "params:Parameter() -",
                      name.text.c_str());
                return true;
            }
            if (!add_to(name, c)) {
                DEBUG(1, "%s Ignoring badly formed line in configuration file: %s\n",
                      "params:Parameter() -", name.name().c_str());
                // The bad line has been read to its end, so true lets the parse go on with the
                // next one.
                return true;
            }
        }
        if (name.end == 0) {
            DEBUG(0, "%s Invalid parameter name in config. file.\n", "params:Parameter() -");
            return false;
        }
        // The views point into temporary strings that live until the callback returns; a callback
        // that wants to keep them must copy.
        return parameter_fn_(name.name(), value());
    }

    // Blanks inside stay as they are, also those at the start of a continued line.
    std::string value() {
        std::string text;
        size_t end = 0;
        for (int c = skip_blanks(); c > 0; c = next()) {
            if (c == '\n') {
                size_t backslash = continuation(text);
                if (backslash == std::string::npos)
                    break;
                // Unlike in a name, a blank before the backslash counts at once: "one \" and "
                // two" give "one    two", with four blanks.
                text.resize(end = backslash);
            } else if (c != '\r') {
                text += char(c);
                if (!isspace(c))
                    end = text.size();
            }
        }
        return text.substr(0, end);
    }

    std::string contents_;
    size_t position_ = 0;
    // The callbacks are held by reference and must outlive the parser; pm_process uses it up
    // within its own call.
    const std::function<bool(std::string_view)> &section_fn_;
    const std::function<bool(std::string_view, std::string_view)> &parameter_fn_;
};

std::optional<std::string> OpenConfFile(const std::string &file_name) {
    constexpr size_t largest = 16 << 20; // whoever names "/dev/zero" gets an error, not all memory
    // One byte more than allowed is requested, so that a file of exactly 16777216 bytes passes and
    // a longer one shows itself.
    std::optional<std::string> contents = file_load(file_name, largest + 1);
    if (contents && contents->size() > largest) {
        contents.reset();
        errno = EFBIG;
    }
    if (!contents)
        DEBUG(1, "%s Unable to open configuration file \"%s\":\n\t%s\n", "params:OpenConfFile() -",
              file_name.c_str(), strerror(errno));
    return contents;
}

} // namespace

bool pm_process(const std::string &file_name,
                const std::function<bool(std::string_view)> &section_fn,
                const std::function<bool(std::string_view, std::string_view)> &parameter_fn) {
    std::optional<std::string> contents = OpenConfFile(file_name);
    if (!contents)
        return false;
    DEBUG(3, "%s Processing configuration file \"%s\"\n", "params:pm_process() -",
          file_name.c_str());
    if (parser(std::move(*contents), section_fn, parameter_fn).parse())
        return true;
    DEBUG(3, "%s Failed.  Error returned from params:parse().\n", "params:pm_process() -");
    return false;
}
