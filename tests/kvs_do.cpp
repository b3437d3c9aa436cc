// Drives databases, cache and messages from standard input, for tests with several processes and
// for people:
//
//   kvs_do [-c lan.conf] [FILE [ro] [hash=N] [flags=N]]
//
// opens FILE, prints "ready" or "fail TEXT", then answers each command line with one line: "ok",
// "ok RESULT" or "fail TEXT". In words, %XX is a byte and x*300 is 300 times x. Logs go to standard
// error.
#include "base/bytes.h"
#include "base/debug.h"
#include "base/nterr.h"
#include "config/loadparm.h"
#include "dbwrap/dbwrap.h"
#include "dbwrap/gencache.h"
#include "kvs/kvs_more.h"
#include "messaging/g_lock.h"
#include "text/testing.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <functional>
#include <map>
#include <string>
#include <unistd.h>
#include <vector>

// Not through stdio: a signal may interrupt the read, and then it is repeated.
static bool read_line(std::string &line) {
    line.clear();
    for (char c;;) {
        const ssize_t got = read(STDIN_FILENO, &c, 1);
        if (got < 0 && errno == EINTR)
            continue;
        if (got <= 0)
            return !line.empty();
        if (c == '\n')
            return true;
        line += c;
    }
}

static void answer(const char *word, const std::string &text = "") {
    printf(text.empty() ? "%s\n" : "%s %s\n", word, text.c_str());
    fflush(stdout);
}

static kvs_context *kvs;

static void engine(int result, bool show = false) {
    if (result < 0)
        answer("fail", kvs_errorstr(kvs));
    else
        answer("ok", show ? std::to_string(result) : "");
}

static KVS_DATA data(const std::string &word) { return std::string_view(word); }

struct command {
    size_t args; // at least
    std::function<void(const words &args)> run;
};

static const std::map<std::string, command> engine_commands = {
    {"store",
     {2,
      [](auto &a) {
          engine(kvs_store(kvs, data(a[0]), data(a[1]), a.size() > 2 ? atoi(a[2].c_str()) : 0));
      }}},
    {"append", {2, [](auto &a) { engine(kvs_append(kvs, data(a[0]), data(a[1]))); }}},
    {"fetch",
     {1,
      [](auto &a) {
          const auto value = kvs_fetch(kvs, data(a[0]));
          value ? answer("ok", encode_word(*value)) : answer("fail", kvs_errorstr(kvs));
      }}},
    {"delete", {1, [](auto &a) { engine(kvs_delete(kvs, data(a[0]))); }}},
    {"traverse", {0, [](auto &) { engine(kvs_traverse_read(kvs, nullptr), true); }}},
    {"check", {0, [](auto &) { engine(kvs_check(kvs)); }}},
    {"wipe", {0, [](auto &) { engine(kvs_wipe_all(kvs)); }}},
    {"repack", {0, [](auto &) { engine(kvs_repack(kvs)); }}},
    {"start", {0, [](auto &) { engine(kvs_transaction_start(kvs)); }}},
    {"prepare", {0, [](auto &) { engine(kvs_transaction_prepare_commit(kvs)); }}},
    {"commit", {0, [](auto &) { engine(kvs_transaction_commit(kvs)); }}},
    {"cancel", {0, [](auto &) { engine(kvs_transaction_cancel(kvs)); }}},
    {"lock", {1, [](auto &a) { engine(kvs_chainlock(kvs, data(a[0]))); }}},
    {"unlock", {1, [](auto &a) { engine(kvs_chainunlock(kvs, data(a[0]))); }}},
    {"lockall", {0, [](auto &) { engine(kvs_lockall(kvs)); }}},
    {"unlockall", {0, [](auto &) { engine(kvs_unlockall(kvs)); }}},
    {"seqnum", {0, [](auto &) { answer("ok", std::to_string(kvs_get_seqnum(kvs))); }}},
    {"close",
     {0,
      [](auto &) {
          const int result = kvs_close(kvs);
          kvs = nullptr;
          result == 0 ? answer("ok") : answer("fail", strerror(errno));
      }}},
};

static void cache(bool result) { answer(result ? "ok" : "fail"); }

static void status(NTSTATUS result) {
    NT_STATUS_IS_OK(result) ? answer("ok") : answer("fail", nt_errstr(result));
}

// Made on first use.
static messaging_context *messages() {
    static messaging_context *context =
        messaging_init(nullptr, procid_self(), v3_evhub_context_init(nullptr));
    return context;
}
static g_lock_ctx *locks() {
    static g_lock_ctx *context = messages() ? g_lock_ctx_init(nullptr, messages()) : nullptr;
    return context;
}

// Prints what comes; the ping is answered by the suite itself.
static void listen(time_t seconds) {
    bool over = false;
    for (uint32_t type = 1; type < 10000; type++)
        if (type != MSG_PING)
            (void)messaging_register(messages(), &over, type,
                                     [](messaging_context *, uint32_t type, const server_id &src,
                                        std::span<const uint8_t> text) {
                                         printf("message %u %d %s\n", type, int(procid_to_pid(src)),
                                                encode_word(text).c_str());
                                         fflush(stdout);
                                     });
    evhub_context *ev = messaging_event_context(messages());
    _evhub_add_timer(
        ev, nullptr, timeval_current_ofs(seconds, 0),
        [&](evhub_context *, evhub_timer *, timeval) { over = true; }, "listen");
    while (!over)
        _evhub_loop_once(ev);
    for (uint32_t type = 1; type < 10000; type++)
        messaging_deregister(messages(), type, &over);
}

// These need no FILE.
static const std::map<std::string, command> other_commands = {
    {"cset",
     {3,
      [](auto &a) {
          cache(gencache_set(a[0].c_str(), a[1].c_str(), time(nullptr) + atol(a[2].c_str())));
      }}},
    {"cget",
     {1,
      [](auto &a) {
          std::string value;
          gencache_get(a[0].c_str(), &value) ? answer("ok", encode_word(value)) : answer("fail");
      }}},
    {"cdel", {1, [](auto &a) { cache(gencache_del(a[0].c_str())); }}},
    {"pid",
     {0, [](auto &) { messages() ? answer("ok", procid_str(procid_self())) : answer("fail"); }}},
    {"send",
     {3,
      [](auto &a) {
          status(messages() ? messaging_send(messages(), interpret_pid(a[0]), atoi(a[1].c_str()),
                                             bytes_of(a[2]))
                            : NT_STATUS_UNSUCCESSFUL);
      }}},
    {"listen",
     {1,
      [](auto &a) {
          if (messages())
              listen(atol(a[0].c_str()));
          answer(messages() ? "ok" : "fail");
      }}},
    {"glock",
     {3,
      [](auto &a) {
          status(locks()
                     ? g_lock_lock(locks(), a[0].c_str(), a[1] == "w" ? G_LOCK_WRITE : G_LOCK_READ,
                                   {atol(a[2].c_str()), 0})
                     : NT_STATUS_UNSUCCESSFUL);
      }}},
    {"gunlock",
     {1,
      [](auto &a) {
          status(locks() ? g_lock_unlock(locks(), a[0].c_str()) : NT_STATUS_UNSUCCESSFUL);
      }}},
};

static bool open_file(int argc, char **argv) {
    int open_flags = O_RDWR | O_CREAT, hash_size = 0, flags = 0;
    for (int i = 1; i < argc; i++) {
        const std::string option = argv[i];
        if (option == "ro")
            open_flags = O_RDONLY;
        else if (option.starts_with("hash="))
            hash_size = atoi(argv[i] + 5);
        else if (option.starts_with("flags="))
            flags = strtol(argv[i] + 6, nullptr, 0);
    }
    const kvs_logging_context log{[](kvs_context *, kvs_debug_level level, const char *message) {
        fprintf(stderr, "%d %s", level, message);
    }};
    kvs = kvs_open_ex(argv[0], hash_size, flags, open_flags, 0600, &log, nullptr);
    return kvs;
}

int main(int argc, char **argv) {
    debug_set_logfile("/dev/stderr");
    if (argc > 2 && !strcmp(argv[1], "-c")) {
        if (!lp_load(argv[2], {.global_only = true, .initialize_globals = true})) {
            answer("fail", "cannot load the configuration");
            return 1;
        }
        dbwrap_configure();
        argc -= 2;
        argv += 2;
    }
    if (argc > 1 && !open_file(argc - 1, argv + 1)) {
        answer("fail", strerror(errno));
        return 1;
    }
    answer("ready");
    for (std::string line; read_line(line);) {
        words args = split_words(line);
        if (args.empty())
            continue;
        const std::string name = args[0];
        args.erase(args.begin());
        const bool for_file = engine_commands.contains(name);
        const auto &commands = for_file ? engine_commands : other_commands;
        const auto found = commands.find(name);
        if (found == commands.end())
            answer("fail", "unknown command");
        else if (for_file && !kvs)
            answer("fail", "no file");
        else if (args.size() < found->second.args)
            answer("fail", "missing words");
        else
            found->second.run(args);
    }
    if (kvs)
        kvs_close(kvs);
}
