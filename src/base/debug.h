#pragma once
// Logging. A message has a level, 0 being the most important, and a class; it is written when the
// level set for its class, or else for the class "all", is at least its own. errno survives every
// call, so a message may quote it and the caller may still look at it afterwards.
#include <cstdarg>
#include <source_location>
#include <string>

// The built-in classes, by index.
enum : int {
    DEBUG_ALL,
    DEBUG_KVS,
    DEBUG_PRINTDRIVERS,
    DEBUG_LANMAN,
    DEBUG_SMB,
    DEBUG_RPC_PARSE,
    DEBUG_RPC_SRV,
    DEBUG_RPC_CLI,
    DEBUG_PASSDB,
    DEBUG_SAM,
    DEBUG_AUTH,
    DEBUG_NSBRIDGE,
    DEBUG_VFS,
    DEBUG_IDMAP,
    DEBUG_QUOTA,
    DEBUG_ACLS,
    DEBUG_LOCKING,
    DEBUG_MSDFS,
    DEBUG_DMAPI,
    DEBUG_REGISTRY,
};

// DEBUG(level, format, ...) logs in the class "all". The arguments are only evaluated when the
// message is written.
#define DEBUG(level, ...) DEBUG_CLASS(DEBUG_ALL, level, __VA_ARGS__)
#define DEBUG_CLASS(cls, level, ...)                                                               \
    (void)(debug_enabled(cls, level) &&                                                            \
           dbghdrclass(level, cls, __FILE__ ":" DEBUG_TEXT(__LINE__), __func__) &&                 \
           dbgtext(__VA_ARGS__))
// Goes on with the message before, without a header of its own.
#define DEBUG_MORE(level, ...) (void)(debug_enabled(DEBUG_ALL, level) && dbgtext(__VA_ARGS__))
#define DEBUG_TEXT(x) DEBUG_TEXT_(x)
#define DEBUG_TEXT_(x) #x

// Reports a condition that does not hold, though it must. The program goes on.
void log_assertion(int cls, const std::string &condition,
                   std::source_location where = std::source_location::current(),
                   const char *function = __builtin_FUNCTION());

// ---- levels

extern int *DEBUGLEVEL_CLASS;                // by class; before debug_init only "all" has one
extern bool *DEBUGLEVEL_CLASS_ISSET;         // has the class a level of its own?
inline int *&debug_level = DEBUGLEVEL_CLASS; // debug_level[0] is the level of "all"
extern int debug_num_classes;
extern bool AllowDebugChange; // when false, debug_parse_levels changes nothing
extern bool debug_warn_unknown_class;
extern bool debug_auto_add_unknown_class;

inline bool debug_enabled(int cls, int level) {
    if (cls >= debug_num_classes)
        cls = DEBUG_ALL;
    return level <= 1000 && (debug_level[cls] >= level ||
                             (!DEBUGLEVEL_CLASS_ISSET[cls] && debug_level[DEBUG_ALL] >= level));
}

// Applies a list such as "3 passdb:10 auth:5". On a faulty word the words before it count.
bool debug_parse_levels(const std::string &text);
int debug_add_class(const char *name);        // index, also of a class that exists; -1 without name
int debug_lookup_classname(const char *name); // index or -1; may add the class
const char *debug_classname_from_index(int index); // null when there is none
// "all:3 kvs:0 ...\n": every class with the level that counts for it; empty before debug_init.
std::string debug_list_class_names_and_levels();

// ---- output

void setup_logging(const char *program, bool interactive); // interactive: standard output
void setup_logging_stdout();
void debug_set_logfile(const std::string &name);
bool reopen_logs();
void force_check_log_size();
bool need_to_check_log_size();
void check_log_size();

// Settings of the configuration, handed over after each load.
struct debug_settings {
    bool loaded = false, timestamp = true, prefix_timestamp = false, hires = true;
    bool pid = false, uid = false, class_name = false;
    int max_log_size = 5000; // KiB
    std::string log_file;
};
void debug_configure(debug_settings settings);
const debug_settings &debug_current_settings();

void debug_init();
void gfree_debugsyms(); // back to the start, with all memory released

// ---- what the macros call

bool dbghdrclass(int level, int cls, const char *location, const char *function);
bool dbghdr(int level, const char *location, const char *function);
bool dbgtext(const char *format, ...) __attribute__((format(printf, 1, 2)));
void dbgflush(); // writes the unfinished line
int Debug1(const char *format, ...) __attribute__((format(printf, 1, 2))); // past the line buffer
