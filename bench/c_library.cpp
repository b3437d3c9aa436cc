// Ratios against the C library: blocks of memory contexts, texts on their way to the wire, and
// packets through the event loop.
#include "base/frame.h"
#include "base/hmem.h"
#include "bench/measure.h"
#include "evhub/async_sock.h"
#include "text/charcnv.h"

#include <cstdio>
#include <cstdlib>
#include <iconv.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

// Pairs work done through this program's own functions with the same work done by plain C library
// or system calls, and times both sides with best_seconds. main compares the blocks and the text
// itself, then calls exchange_packets, which forks a partner process for the third comparison. The
// pairs of times go to report in seconds; it prints them in milliseconds with their ratio. The
// limit is printed too but does not change the exit status.
static void report(const char *what, double ours, double theirs, double limit) {
    printf("%s: %.2f ms, C library %.2f ms, ratio %.2f (at most %.1f)\n", what, ours * 1e3,
           theirs * 1e3, ours / theirs, limit);
}

// Exchanges of one packet with a process that sends back what it gets, on the same CPU.
static void exchange_packets() {
    constexpr int EXCHANGES = 50000;
    char packet[64] = {};
    int fd[2];
    cpu_set_t all, one;
    // Kept for the end, where it gives this process its CPUs back. The narrower set is in force
    // before the fork, so the child inherits it.
    sched_getaffinity(0, sizeof all, &all);
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    sched_setaffinity(0, sizeof one, &one);
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fd) != 0)
        abort();
    if (fork() == 0) {
        // While the child held a copy of the parent's end, it would not see the stream end when
        // the parent closes its own.
        close(fd[0]);
        while (recv(fd[1], packet, sizeof packet, MSG_WAITALL) == sizeof packet &&
               write(fd[1], packet, sizeof packet) == sizeof packet)
            ;
        // Leaves without flushing stdio: the child has a copy of the parent's buffer, and the
        // reports waiting there would be printed twice.
        _exit(0);
    }
    close(fd[1]);

    double plain = best_seconds([&] {
        for (int i = 0; i < EXCHANGES; i++)
            if (write(fd[0], packet, sizeof packet) != sizeof packet ||
                recv(fd[0], packet, sizeof packet, 0) != sizeof packet)
                abort();
    });
    hmem_frame frame;
    evhub_context *ev = v3_evhub_context_init(frame);
    evhub_queue *queue = _evhub_queue_create(frame, "outgoing");
    double loop = best_seconds([&] {
        const iovec vector{packet, sizeof packet};
        // Gives how many bytes are still missing: 60 after the first 4, 0 once all 64 are there.
        const auto more = [](std::span<const uint8_t> got) {
            return ssize_t(sizeof packet - got.size());
        };
        for (int i = 0; i < EXCHANGES; i++) {
            DATA_BLOB answer;
            int err;
            evhub_req *out = writev_send(frame, ev, queue, fd[0], false, {&vector, 1});
            evhub_req *in = read_packet_send(frame, ev, fd[0], 4, more);
            // Waiting for the answer is enough, since the partner sends it only after a whole
            // packet has reached it. Polling ev for the read also drives the write, which hangs on
            // the same context.
            if (!evhub_req_poll(in, ev) || read_packet_recv(in, answer, err) != sizeof packet)
                abort();
            // Both hang on the frame, which lives until the function ends; without this the
            // requests of 50,000 exchanges would pile up in each run.
            hmem_free(in);
            hmem_free(out);
        }
    });
    report("50,000 exchanges of a packet", loop, plain, 2.5);
    // Ends the stream for the child: its recv returns 0 and it leaves its loop.
    close(fd[0]);
    sched_setaffinity(0, sizeof all, &all);
}

int main() {
    constexpr int CONTEXTS = 1000, BLOCKS = 1000, SIZE = 64;
    std::vector<void *> blocks(CONTEXTS * BLOCKS);
    double contexts = best_seconds([&] {
        std::vector<HMEM_CTX *> all(CONTEXTS);
        for (HMEM_CTX *&context : all) {
            context = hmem_new(nullptr);
            for (int i = 0; i < BLOCKS; i++)
                hmem_named_const(context, SIZE, "block");
        }
        for (HMEM_CTX *context : all)
            hmem_free(context);
    });
    double heap = best_seconds([&] {
        for (void *&block : blocks)
            block = malloc(SIZE);
        // Comes after the last malloc, so that the heap holds as many blocks at once as the
        // contexts do.
        for (void *block : blocks)
            free(block);
    });
    report("a million blocks", contexts, heap, 4);

    std::string text(1 << 20, 'a');
    std::vector<char> wide(2 * text.size());
    double conversion = best_seconds([&] {
        if (convert_string(CHARSET_UNIX, CHARSET_UTF16LE, text.data(), text.size(), wide.data(),
                           wide.size(), true) != wide.size())
            abort();
    });
    iconv_t descriptor = iconv_open("UTF-16LE", "UTF-8");
    double library = best_seconds([&] {
        // Set anew for each run, because iconv moves the pointers and lowers the counts.
        char *in = text.data(), *out = wide.data();
        size_t in_left = text.size(), out_left = wide.size();
        if (iconv(descriptor, &in, &in_left, &out, &out_left) != 0)
            abort();
    });
    iconv_close(descriptor);
    report("a mebibyte of text", conversion, library, 0.5);

    exchange_packets();
}
