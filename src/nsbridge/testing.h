#pragma once
// A daemon that answers as it is told, for tests and fuzzers.
#include "base/system.h"
#include "nsbridge/nsbridged.h"

#include <cstdlib>
#include <filesystem>
#include <map>
#include <mutex>
#include <poll.h>
#include <string>
#include <sys/un.h>
#include <thread>
#include <vector>

struct bridge_request {
    uint32_t command;
    bool privileged;
    std::string record, extra;

    template <class T = uint32_t> T get(size_t offset) const {
        T value;
        memcpy(&value, record.data() + offset, sizeof value);
        return value;
    }
    std::string text(size_t offset) const { return record.c_str() + offset; }
};

struct bridge_answer {
    uint32_t result = 2;
    std::map<size_t, std::string> fields = {}; // bytes by their offset in the record
    std::string extra = {};
    enum { usual, closes_before, closes_after, silent, deaf } then = usual; // deaf: reads no more
};

inline std::string bridge_number(uint32_t value) { // as such a field
    return {reinterpret_cast<const char *>(&value), sizeof value};
}

class bridge_daemon { // while it lives, the client talks to it
  public:
    explicit bridge_daemon(bool offers_privileged = true) {
        answer(NSBR_CMD_INTERFACE_VERSION, {.fields = {{8, bridge_number(23)}}});
        answer(NSBR_CMD_INFO, {.fields = {{8, "\\"}, {9, "1.0"}}});
        if (offers_privileged)
            answer(NSBR_CMD_PRIV_PIPE_DIR, {.extra = places[1].directory + '\0'});
        nsbridge_close_sock();
        nsbridged = {places[0].directory, 20};
        thread = std::thread([this] { serve(); });
    }
    ~bridge_daemon() {
        nsbridge_close_sock();
        nsbridged = before;
        write_all(end.second.get(), "", 1);
        thread.join();
    }
    bridge_daemon(const bridge_daemon &) = delete;
    bridge_daemon &operator=(const bridge_daemon &) = delete;

    void answer(uint32_t command, bridge_answer answer) {
        std::lock_guard lock(mutex);
        answers[command] = std::move(answer);
    }
    std::vector<bridge_request> log() const { // all requests so far
        std::lock_guard lock(mutex);
        return requests;
    }
    std::vector<uint32_t> commands() const {
        std::vector<uint32_t> all;
        for (const bridge_request &request : log())
            all.push_back(request.command);
        return all;
    }

  private:
    struct place { // a directory with a socket "pipe"
        std::string directory = std::filesystem::temp_directory_path() / "nsbridge-test-XXXXXX";
        unique_fd listener{socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};

        place() {
            sockaddr_un address{};
            address.sun_family = AF_UNIX;
            if (!mkdtemp(directory.data()) || directory.size() + 6 > sizeof address.sun_path)
                abort();
            strcpy(address.sun_path, (directory + "/pipe").c_str());
            if (bind(listener.get(), reinterpret_cast<sockaddr *>(&address), sizeof address) ||
                listen(listener.get(), 16))
                abort();
        }
        ~place() { std::filesystem::remove_all(directory); }
    };
    struct connection {
        unique_fd fd;
        bool privileged;
        std::string input = {};
        bool deaf = false;
    };

    void serve() {
        for (std::vector<connection> open;;) {
            std::vector<pollfd> ready = {{end.first.get(), POLLIN, 0},
                                         {places[0].listener.get(), POLLIN, 0},
                                         {places[1].listener.get(), POLLIN, 0}};
            for (const connection &c : open)
                ready.push_back({c.deaf ? -1 : c.fd.get(), POLLIN, 0});
            poll(ready.data(), ready.size(), -1);
            if (ready[0].revents)
                return;
            for (size_t i = open.size(); i-- > 0;)
                if (ready[3 + i].revents && !go_on(open[i]))
                    open.erase(open.begin() + long(i));
            for (bool privileged : {false, true})
                if (ready[1 + privileged].revents)
                    open.push_back({unique_fd(accept4(places[privileged].listener.get(), nullptr,
                                                      nullptr, SOCK_CLOEXEC)),
                                    privileged});
        }
    }

    bool go_on(connection &c) { // false: the connection is over
        char part[4096];
        const ssize_t size = sys_recv(c.fd.get(), part, sizeof part, 0);
        if (size <= 0)
            return false;
        c.input.append(part, size_t(size));
        if (c.input.size() < NSBR_REQUEST_SIZE)
            return true;
        bridge_request request{0, c.privileged, c.input.substr(0, NSBR_REQUEST_SIZE),
                               c.input.substr(NSBR_REQUEST_SIZE)};
        if (request.extra.size() < request.get(NSBR_EXTRA_LENGTH))
            return true;
        request.command = request.get(4);
        c.input.clear();

        std::lock_guard lock(mutex);
        requests.push_back(request);
        const auto found = answers.find(request.command);
        const bridge_answer answer = found == answers.end() ? bridge_answer{1} : found->second;
        if (answer.then == bridge_answer::silent)
            return true;
        if (answer.then == bridge_answer::closes_before)
            return false;
        std::string out(NSBR_RESPONSE_SIZE, '\0');
        out.replace(0, 8,
                    bridge_number(uint32_t(out.size() + answer.extra.size())) +
                        bridge_number(answer.result));
        for (const auto &[offset, bytes] : answer.fields)
            out.replace(offset, bytes.size(), bytes);
        out += answer.extra;
        for (size_t at = 0; at < out.size();) {
            const ssize_t sent = sys_send(c.fd.get(), out.data() + at, out.size() - at, 0);
            if (sent <= 0)
                return false;
            at += size_t(sent);
        }
        c.deaf = answer.then == bridge_answer::deaf;
        return answer.then != bridge_answer::closes_after;
    }

    static std::pair<unique_fd, unique_fd> make_pipe() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC))
            abort();
        return {unique_fd(ends[0]), unique_fd(ends[1])};
    }

    const nsbridged_place before = nsbridged;
    place places[2]; // the public one and the privileged one
    std::pair<unique_fd, unique_fd> end = make_pipe();
    mutable std::mutex mutex;
    std::map<uint32_t, bridge_answer> answers;
    std::vector<bridge_request> requests;
    std::thread thread;
};
