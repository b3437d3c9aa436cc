#include "base/debug.h"

#include "base/format.h"
#include "base/keep_errno.h"
#include "base/system.h"
#include "base/time.h"
#include "base/tokens.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr const char *builtin_classes[] = {
    "all",     "kvs",    "printdrivers", "lanman", "smb",      "rpc_parse", "rpc_srv",
    "rpc_cli", "passdb", "sam",          "auth",   "nsbridge", "vfs",       "idmap",
    "quota",   "acls",   "locking",      "msdfs",  "dmapi",    "registry",
};

constexpr size_t line_size = 1023;
constexpr int messages_between_size_checks = 100;

int first_level = 1;
bool first_isset = true;

// Never destroyed: other static objects may still log while they are.
struct state {
    debug_settings settings;
    std::string log_file;
    std::vector<std::string> names;
    std::unique_ptr<int[]> levels; // both as long as names
    std::unique_ptr<bool[]> isset;
};
state &the() {
    static state &only = *new state;
    return only;
}

bool initialised = false;
bool to_stdout = false;
int dbf = -1; // the current output
char line[line_size];
size_t line_length = 0;
int messages = 0; // since the last size check
bool checking_size = false;

int open_log(const std::string &name) {
    mode_t mask = umask(022);
    int fd = open(name.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOCTTY, 0644);
    umask(mask);
    return fd;
}

void close_output() {
    if (dbf > STDERR_FILENO)
        close(dbf);
    dbf = -1;
}

void output(std::string_view text) {
    keep_errno keep;
    messages++;
    if (!to_stdout) {
        if (the().log_file.empty())
            return;
        if (dbf == -1 && (dbf = open_log(the().log_file)) == -1)
            return;
        check_log_size();
    }
    if (dbf != -1)
        write_all(dbf, text.data(), text.size());
}

// Empties the line buffer before it writes: the size check may log too.
void output_line() {
    std::string text(line, std::exchange(line_length, 0));
    output(text);
}

bool has_headers() {
    const debug_settings &settings = the().settings;
    return settings.timestamp || settings.prefix_timestamp || !settings.loaded;
}

bool larger_than_allowed(const struct stat &status) {
    return status.st_size > off_t{the().settings.max_log_size} * 1024;
}

} // namespace

int *DEBUGLEVEL_CLASS = &first_level;
bool *DEBUGLEVEL_CLASS_ISSET = &first_isset;
int debug_num_classes = 1;
bool AllowDebugChange = true;
bool debug_warn_unknown_class = true;
bool debug_auto_add_unknown_class = true;

void debug_configure(debug_settings settings) { the().settings = std::move(settings); }
const debug_settings &debug_current_settings() { return the().settings; }

// ---- classes and levels

void debug_init() {
    if (std::exchange(initialised, true))
        return;
    for (const char *name : builtin_classes)
        debug_add_class(name);
}

void gfree_debugsyms() {
    first_level = 1;
    DEBUGLEVEL_CLASS = &first_level;
    DEBUGLEVEL_CLASS_ISSET = &first_isset;
    debug_num_classes = 1;
    close_output();
    the() = state{};
    to_stdout = initialised = false;
    line_length = 0;
    messages = 0;
}

// The index of a class, or -1.
static int known_class(const char *name) {
    const std::vector<std::string> &names = the().names;
    const auto found = std::find(names.begin(), names.end(), name);
    return found == names.end() ? -1 : int(found - names.begin());
}

int debug_add_class(const char *name) {
    if (!name)
        return -1;
    debug_init();
    if (const int index = known_class(name); index != -1)
        return index;

    size_t count = the().names.size();
    auto levels = std::make_unique<int[]>(count + 1);
    auto isset = std::make_unique<bool[]>(count + 1);
    the().names.emplace_back(name);
    if (count == 0) { // "all" keeps what was set before there were classes
        levels[0] = debug_level[0];
        isset[0] = true;
    }
    std::copy_n(DEBUGLEVEL_CLASS, count, levels.get());
    std::copy_n(DEBUGLEVEL_CLASS_ISSET, count, isset.get());
    the().levels = std::move(levels);
    the().isset = std::move(isset);
    DEBUGLEVEL_CLASS = the().levels.get();
    DEBUGLEVEL_CLASS_ISSET = the().isset.get();
    debug_num_classes = int(count) + 1;
    return int(count);
}

int debug_lookup_classname(const char *name) {
    if (!name || !*name)
        return -1;
    debug_init();
    if (const int index = known_class(name); index != -1)
        return index;
    if (debug_warn_unknown_class)
        DEBUG(0, "debug_lookup_classname(%s): Unknown class\n", name);
    return debug_auto_add_unknown_class ? debug_add_class(name) : -1;
}

const char *debug_classname_from_index(int index) {
    const std::vector<std::string> &names = the().names;
    return index >= 0 && size_t(index) < names.size() ? names[index].c_str() : nullptr;
}

bool debug_parse_levels(const std::string &text) {
    debug_init();
    if (!AllowDebugChange)
        return true;
    std::vector<std::string> words;
    std::string_view rest = text;
    for (std::string word; next_token_hmem(rest, word, " \t,;\n\r");)
        words.push_back(word);
    if (words.empty())
        return false;
    size_t next = 0;
    if (isdigit(static_cast<unsigned char>(words[0][0]))) {
        debug_level[0] = atoi(words[0].c_str());
        DEBUGLEVEL_CLASS_ISSET[0] = true;
        next = 1;
    }
    for (size_t end = std::min(words.size(), size_t(debug_num_classes)); next < end; next++) {
        const std::string &word = words[next];
        size_t colon = word.find(':');
        int index = -1;
        if (colon != std::string::npos && colon + 1 < word.size())
            index = debug_lookup_classname(word.substr(0, colon).c_str());
        if (index == -1) {
            DEBUG(0, "debug_parse_params: unrecognized debug class name or format [%s]\n",
                  word.c_str());
            return false;
        }
        debug_level[index] = atoi(word.c_str() + colon + 1);
        DEBUGLEVEL_CLASS_ISSET[index] = true;
    }
    DEBUG(5, "INFO: Current debug levels:\n");
    for (int i = 0; i < debug_num_classes; i++)
        DEBUG_MORE(5, "  %s: %s/%d\n", the().names[i].c_str(),
                   DEBUGLEVEL_CLASS_ISSET[i] ? "True" : "False", debug_level[i]);
    return true;
}

std::string debug_list_class_names_and_levels() {
    std::string list;
    for (size_t i = 0; i < the().names.size(); i++)
        list += the().names[i] + ":" +
                std::to_string(debug_level[DEBUGLEVEL_CLASS_ISSET[i] ? i : 0]) + " ";
    if (!list.empty())
        list.back() = '\n';
    return list;
}

// ---- output

void setup_logging(const char *, bool interactive) {
    debug_init();
    close_output();
    to_stdout = interactive;
    if (interactive)
        dbf = STDOUT_FILENO;
}

void setup_logging_stdout() { setup_logging(nullptr, true); }

void debug_set_logfile(const std::string &name) { the().log_file = name; }

bool reopen_logs() {
    if (to_stdout)
        return true;
    if (the().log_file.empty())
        return false;
    if (the().settings.loaded && !the().settings.log_file.empty())
        the().log_file = the().settings.log_file;

    int fd = open_log(the().log_file);
    if (fd == -1) {
        checking_size = true;
        DEBUG(0, "Unable to open new log file %s: %s\n", the().log_file.c_str(), strerror(errno));
        checking_size = false;
    } else {
        close_output();
        dbf = fd;
    }
    force_check_log_size();
    if (dbf != -1 && dup2(dbf, STDERR_FILENO) == -1)
        close_low_fds(true);
    return fd != -1;
}

void force_check_log_size() { messages = messages_between_size_checks; }

bool need_to_check_log_size() {
    if (messages < messages_between_size_checks)
        return false;
    if (dbf == -1 || the().settings.max_log_size <= 0) {
        messages = 0;
        return false;
    }
    return true;
}

void check_log_size() {
    if (geteuid() != 0 || checking_size || !need_to_check_log_size())
        return;
    struct stat status;
    if (fstat(dbf, &status) == 0 && larger_than_allowed(status)) {
        reopen_logs();
        const std::string &name = the().log_file;
        if (stat(name.c_str(), &status) == 0 && larger_than_allowed(status)) {
            std::string old = name + ".old";
            rename(name.c_str(), old.c_str());
            if (!reopen_logs())
                rename(old.c_str(), name.c_str());
        }
    }
    messages = 0;
}

int Debug1(const char *format, ...) {
    va_list args;
    va_start(args, format);
    output(vformat_string(format, args));
    va_end(args);
    return 0;
}

void dbgflush() {
    if (line_length > 0)
        output_line();
}

bool dbgtext(const char *format, ...) {
    keep_errno keep;
    debug_init();
    va_list args;
    va_start(args, format);
    std::string text = vformat_string(format, args);
    va_end(args);
    bool indent = !to_stdout && (the().settings.timestamp || !the().settings.loaded);
    for (char c : text) {
        if (line_length == 0 && indent) {
            line[0] = line[1] = ' ';
            line_length = 2;
        }
        line[line_length++] = c;
        if (c == '\n') {
            output_line();
        } else if (line_length == line_size) {
            output_line();
            output(" +>\n");
        }
    }
    return true;
}

bool dbghdr(int level, const char *location, const char *function) {
    return dbghdrclass(level, DEBUG_ALL, location, function);
}

void log_assertion(int cls, const std::string &condition, std::source_location where,
                   const char *function) {
    const std::string location = where.file_name() + (":" + std::to_string(where.line()));
    if (debug_enabled(cls, 0) && dbghdrclass(0, cls, location.c_str(), function))
        dbgtext("PANIC: assert failed at %s(%u): %s\n", where.file_name(), where.line(),
                condition.c_str());
}

bool dbghdrclass(int level, int cls, const char *location, const char *function) {
    keep_errno keep;
    if (line_length > 0 || to_stdout || !has_headers())
        return true;
    const debug_settings &settings = the().settings;
    std::string suffix;
    if (settings.pid)
        suffix += ", pid=" + std::to_string(sys_getpid());
    if (settings.uid) {
        suffix += ", effective(" + std::to_string(geteuid()) + ", " + std::to_string(getegid()) +
                  "), real(" + std::to_string(getuid()) + ", " + std::to_string(getgid()) + ")";
    }
    if (settings.class_name && cls > 0 && size_t(cls) < std::size(builtin_classes))
        suffix += std::string(", class=") + builtin_classes[cls];

    std::string time = current_timestring(settings.hires);
    if (settings.prefix_timestamp)
        Debug1("[%s, %2d%s] ", time.c_str(), level, suffix.c_str());
    else
        Debug1("[%s, %2d%s] %s(%s)\n", time.c_str(), level, suffix.c_str(), location, function);
    return true;
}
