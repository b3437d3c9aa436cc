#include "base/recvfile.h"

#include "base/debug.h"
#include "base/system.h"

#include <algorithm>
#include <cerrno>
#include <sys/sendfile.h>

ssize_t sys_sendfile(int tofd, int fromfd, std::span<const uint8_t> header, off_t offset,
                     size_t count) {
    for (auto rest = header; !rest.empty();) {
        ssize_t sent = sys_send(tofd, rest.data(), rest.size(), MSG_MORE);
        if (sent == -1)
            return -1;
        rest = rest.subspan(sent);
    }
    size_t done = 0;
    while (done < count) {
        ssize_t sent = sendfile(tofd, fromfd, &offset, count - done);
        if (sent == -1 && errno == EINTR)
            continue;
        if (sent == -1) {
            if (errno == EINVAL || errno == ENOSYS)
                errno = EINTR;
            return -1;
        }
        if (sent == 0) // the file ends here
            break;
        done += sent;
    }
    return header.size() + done;
}

ssize_t default_sys_recvfile(int fromfd, int tofd, off_t offset, size_t count) {
    DEBUG(10, "default_sys_recvfile: from = %d, to = %d, offset=%.0f, count = %lu\n", fromfd, tofd,
          double(offset), static_cast<unsigned long>(count));
    if (count == 0)
        return 0;
    if (tofd != -1 && offset != -1 && lseek(tofd, offset, SEEK_SET) == -1 && errno != ESPIPE)
        return -1;
    DATA_BLOB buffer(std::min<size_t>(count, 131072));
    size_t written = 0;
    int write_error = 0;
    for (size_t received = 0; received < count;) {
        ssize_t got = sys_read(fromfd, buffer.data(), std::min(buffer.size(), count - received));
        if (got <= 0)
            return -1;
        received += got;
        for (ssize_t done = 0; done < got && write_error == 0;) {
            ssize_t part =
                tofd == -1 ? got : sys_write(tofd, buffer.data() + done, size_t(got - done));
            if (part <= 0) {
                write_error = part == -1 ? errno : ENOSPC;
                break;
            }
            done += part;
            written += part;
        }
    }
    if (write_error != 0) {
        errno = write_error;
        if (written == 0)
            return -1;
    }
    return written;
}

ssize_t sys_recvfile(int fromfd, int tofd, off_t offset, size_t count) {
    DEBUG(10, "sys_recvfile: from = %d, to = %d, offset=%.0f, count = %lu\n", fromfd, tofd,
          double(offset), static_cast<unsigned long>(count));
    return default_sys_recvfile(fromfd, tofd, offset, count);
}

ssize_t drain_socket(int fd, size_t count) { return default_sys_recvfile(fd, -1, -1, count); }
