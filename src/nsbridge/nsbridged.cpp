#include "nsbridge/nsbridged.h"

#include "base/random.h"
#include "base/system.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <optional>
#include <poll.h>
#include <sys/un.h>

constexpr uint32_t INTERFACE_VERSION = 23;
constexpr uint32_t WITHIN_SET_UP = 0x800; // transport flag: don't connect for this request
constexpr int CONNECT_SECONDS = 30, SLICE_SECONDS = 5, SLICES = 7, ATTEMPTS = 10;

static unique_fd nsbridged_fd;
static pid_t owner;     // who opened it: after a fork it is the parent's
static bool privileged; // set by a set-up, and only reset by the next one

// ---- waiting

// As poll: 1 when ready, 0 when the time is over, -1 for an error. Signals change nothing.
static int wait_ready(int fd, short events, int seconds) {
    using namespace std::chrono;
    const auto end = steady_clock::now() + milliseconds(seconds * nsbridged.second_ms);
    for (;;) {
        const auto left = ceil<milliseconds>(end - steady_clock::now()).count();
        pollfd ready{fd, events, 0};
        const int result = poll(&ready, 1, int(std::max<int64_t>(left, 0)));
        if (result != -1 || errno != EINTR)
            return result;
    }
}

namespace {
class patience { // of one read or write
  public:
    bool wait(int fd, short events) {
        for (;;) {
            if (const int result = wait_ready(fd, events, SLICE_SECONDS))
                return result > 0;
            if (++empty_slices == SLICES)
                return false;
        }
    }

  private:
    int empty_slices = 0;
};
} // namespace

// ---- connecting

static bool connect_in_time(int fd, const sockaddr_un &address) {
    for (int waited = 0;;) {
        if (sys_connect(fd, reinterpret_cast<const sockaddr *>(&address)) == 0)
            return true;
        if (waited >= CONNECT_SECONDS)
            return false;
        if (errno == EAGAIN) {
            const int seconds = int(generate_random() % 3) + 1;
            msleep(unsigned(seconds * nsbridged.second_ms));
            waited += seconds;
        } else if (errno == EINPROGRESS) {
            int error;
            socklen_t size = sizeof error;
            if (wait_ready(fd, POLLOUT, CONNECT_SECONDS - waited) == 1 &&
                getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0)
                return true;
            waited += CONNECT_SECONDS;
        } else {
            return false;
        }
    }
}

static bool is_ours(const std::string &path, mode_t type) {
    struct stat found;
    return lstat(path.c_str(), &found) == 0 && (found.st_mode & S_IFMT) == type &&
           (found.st_uid == 0 || found.st_uid == geteuid());
}

static unique_fd nsbridge_connect_socket_dir(const std::string &directory) {
    const std::string path = directory + "/pipe";
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (path.size() >= sizeof address.sun_path || !is_ours(directory, S_IFDIR) ||
        !is_ours(path, S_IFSOCK)) {
        errno = ENOENT;
        return {};
    }
    std::ranges::copy(path, address.sun_path);

    unique_fd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (fd && fd.get() <= STDERR_FILENO) // what this process prints must not go to the daemon
        fd = unique_fd(fcntl(fd.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    if (!fd || !connect_in_time(fd.get(), address))
        return {};
    return fd;
}

void nsbridge_close_sock() { nsbridged_fd.reset(); }

static int nsbridge_ensure_connection(bool within_set_up, bool need_privileged) {
    if (owner != getpid()) { // not sys_getpid, which only sys_fork tells of a fork
        nsbridge_close_sock();
        owner = getpid();
    }
    if (need_privileged && !privileged)
        nsbridge_close_sock();
    if (nsbridged_fd || within_set_up)
        return nsbridged_fd.get();

    nsbridged_fd = nsbridge_connect_socket_dir(nsbridged.directory);
    if (!nsbridged_fd)
        return -1;
    privileged = false;
    nsbr_request_record request;
    request.put(NSBR_TRANSPORT_FLAGS, WITHIN_SET_UP);
    nsbr_response_record answer;
    if (nsbridged_request_response(NSBR_CMD_INTERFACE_VERSION, request, &answer) !=
            NSS_STATUS_SUCCESS ||
        answer.get(NSBR_ANSWER) != INTERFACE_VERSION) {
        nsbridge_close_sock();
        return -1;
    }
    if (nsbridged_request_response(NSBR_CMD_PRIV_PIPE_DIR, request, &answer) ==
        NSS_STATUS_SUCCESS) {
        const std::string directory(nsbr_text(answer.extra.bytes()));
        if (unique_fd better = nsbridge_connect_socket_dir(directory)) {
            nsbridged_fd = std::move(better);
            privileged = true;
        }
    }
    return need_privileged && !privileged ? -1 : nsbridged_fd.get();
}

// ---- writing and reading

// On an open connection: false when it turned out to be closed; none for any other failure.
static std::optional<bool> write_on(int fd, std::span<const uint8_t> data) {
    for (patience patience; !data.empty();) {
        const int readable = wait_ready(fd, POLLIN, 0);
        if (readable > 0) // it has been closed, or something came that nobody asked for
            return false;
        if (readable < 0)
            return {};
        const ssize_t written = sys_send(fd, data.data(), data.size(), 0);
        if (written > 0)
            data = data.subspan(size_t(written));
        else if (written < 0 && (errno == EPIPE || errno == ECONNRESET))
            return false;
        else if (written == 0 || errno != EAGAIN || !patience.wait(fd, POLLIN | POLLOUT))
            return {};
    }
    return true;
}

static bool nsbridge_write_sock(std::span<const uint8_t> data, bool within_set_up,
                                bool need_privileged) {
    for (int connections = 0; connections < ATTEMPTS; connections++) {
        const int fd = nsbridge_ensure_connection(within_set_up, need_privileged);
        if (fd == -1)
            break;
        const auto written = write_on(fd, data);
        if (written == true)
            return true;
        nsbridge_close_sock();
        if (!written)
            break;
    }
    return false;
}

static bool nsbridge_read_sock(std::span<uint8_t> data) {
    for (patience patience; !data.empty();) {
        const int fd = nsbridged_fd.get();
        if (fd == -1)
            return false;
        const ssize_t size =
            patience.wait(fd, POLLIN) ? sys_recv(fd, data.data(), data.size(), 0) : 0;
        if (size > 0)
            data = data.subspan(size_t(size));
        else if (size == 0 || errno != EAGAIN)
            nsbridge_close_sock();
    }
    return true;
}

// ---- one exchange

static bool nsbridged_read_reply(nsbr_response_record &response) {
    if (!nsbridge_read_sock({response.data(), NSBR_RESPONSE_SIZE}))
        return false;
    const uint32_t length = response.get(NSBR_LENGTH);
    // The buffer grows with what arrives, not on the daemon's word.
    for (size_t left = length > NSBR_RESPONSE_SIZE ? length - NSBR_RESPONSE_SIZE : 0; left > 0;) {
        const size_t have = response.extra.size();
        const size_t next = std::min(left, std::max<size_t>(have, 64 * 1024));
        response.extra.resize(have + next);
        if (!nsbridge_read_sock({response.extra.data() + have, next}))
            return false;
        left -= next;
    }
    return true;
}

static nss_status nsbridged_get_response(nsbr_response_record *response) {
    nsbr_response_record answer;
    if (!nsbridged_read_reply(answer)) {
        errno = ENOENT;
        return NSS_STATUS_UNAVAIL;
    }
    const bool success = answer.get(NSBR_RESULT) == 2;
    if (response)
        *response = std::move(answer);
    return success ? NSS_STATUS_SUCCESS : NSS_STATUS_NOTFOUND;
}

static void nsbridged_init_request(nsbr_request_record &request, nsbr_command command) {
    request.put(NSBR_LENGTH, uint32_t(NSBR_REQUEST_SIZE));
    request.put(NSBR_COMMAND, command);
    request.put(NSBR_PID, getpid());
    request.put(NSBR_EXTRA_LENGTH, uint32_t(request.extra.size()));
}

static nss_status nsbridged_send_request(nsbr_command command, bool need_privileged,
                                         const nsbr_request_record &request) {
    const char *off = getenv("_NO_NSBRIDGED");
    if (off && std::string_view(off) == "1")
        return NSS_STATUS_NOTFOUND;

    // Record and extra data in one piece: on a new connection both must begin anew.
    nsbr_request_record header = request;
    nsbridged_init_request(header, command);
    secret whole(header.bytes());
    whole.resize(NSBR_REQUEST_SIZE + request.extra.size());
    std::ranges::copy(request.extra.bytes(), whole.data() + NSBR_REQUEST_SIZE);

    const bool within_set_up = request.get(NSBR_TRANSPORT_FLAGS) & WITHIN_SET_UP;
    if (nsbridge_write_sock(whole.bytes(), within_set_up, need_privileged))
        return NSS_STATUS_SUCCESS;
    errno = ENOENT;
    return NSS_STATUS_UNAVAIL;
}

static nss_status exchange(nsbr_command command, bool need_privileged,
                           const nsbr_request_record &request, nsbr_response_record *response) {
    if (response)
        *response = {};
    nss_status status = NSS_STATUS_UNAVAIL;
    for (int i = 0; i < ATTEMPTS && status == NSS_STATUS_UNAVAIL; i++) {
        status = nsbridged_send_request(command, need_privileged, request);
        if (status != NSS_STATUS_SUCCESS)
            return status;
        status = nsbridged_get_response(response);
    }
    return status;
}

nss_status nsbridged_request_response(nsbr_command command, const nsbr_request_record &request,
                                      nsbr_response_record *response) {
    return exchange(command, false, request, response);
}
nss_status nsbridged_priv_request_response(nsbr_command command, const nsbr_request_record &request,
                                           nsbr_response_record *response) {
    return exchange(command, true, request, response);
}

const char *nss_err_str(int status) {
    switch (status) {
    case NSS_STATUS_UNAVAIL:
        return "NSS_STATUS_UNAVAIL";
    case NSS_STATUS_NOTFOUND:
        return "NSS_STATUS_NOTFOUND";
    case NSS_STATUS_SUCCESS:
        return "NSS_STATUS_SUCCESS";
    case NSS_STATUS_TRYAGAIN:
        return "NSS_STATUS_TRYAGAIN";
    }
    return "UNKNOWN RETURN CODE!!!!!!!";
}

static nsbcErr error_of(nss_status status) {
    switch (status) {
    case NSS_STATUS_SUCCESS:
        return NSBC_ERR_SUCCESS;
    case NSS_STATUS_NOTFOUND:
        return NSBC_ERR_DOMAIN_NOT_FOUND;
    case NSS_STATUS_UNAVAIL:
        return NSBC_ERR_NSBRIDGE_NOT_AVAILABLE;
    default:
        return NSBC_ERR_NSS_ERROR;
    }
}

nsbcErr nsbcRequestResponse(nsbr_command command, const nsbr_request_record &request,
                            nsbr_response_record *response) {
    return error_of(nsbridged_request_response(command, request, response));
}
nsbcErr nsbcRequestResponsePriv(nsbr_command command, const nsbr_request_record &request,
                                nsbr_response_record *response) {
    return error_of(nsbridged_priv_request_response(command, request, response));
}
