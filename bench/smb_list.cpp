// How long it takes to list a directory, by the number of its files.
#include "bench/measure.h"
#include "smb/cli_list.h"
#include "smb/fake_client.h"

#include <cstdio>
#include <cstdlib>

// Times a whole listing through the client against a fake server in the same process, and prints
// how the time grows from 10000 files to 100000. The server sends at most a hundred entries per
// answer, and the client asks for more with the key of the last one. Each entry states its own
// length, 94 fixed bytes and two per character of its name, so file-7 takes 94 + 12 = 106.
static DATA_BLOB entry(uint32_t number) {
    smb_writer out;
    const std::string name = "file-" + std::to_string(number);
    const uint32_t length = uint32_t(2 * name.size());
    out.u32(94 + length).u32(number).zeros(52).u32(length).zeros(30);
    append_wire_string(out, true, name, 0);
    return out.take();
}

static double seconds_for(uint32_t files) {
    constexpr uint16_t FIND_FIRST2 = 1, FIND_NEXT2 = 2;
    fake_smb server;
    for (const uint16_t request : {FIND_FIRST2, FIND_NEXT2})
        server.on_trans(SMBtrans2, request, [=](const fake_trans &trans) {
            const bool first = request == FIND_FIRST2;
            // The key at offset 6 is the number of the last entry sent: after key 99 the next
            // answer holds 100 to 199.
            const uint32_t begin = first ? 0 : le_view{trans.params}.u32(6) + 1, // behind its key
                end = std::min(begin + 100, files);
            fake_trans_reply reply;
            for (uint32_t number = begin; number < end; number++)
                data_blob_append(reply.data, entry(number));
            const uint16_t count = uint16_t(end - begin), last = end == files;
            reply.params = first ? fake_words({1, count, last}) : fake_words({count, last});
            return reply;
        });
    fake_client client(server);
    if (client.log_on("", "", "pub") != NT_STATUS_OK)
        abort();
    uint32_t found = 0;
    const double time =
        seconds([&] { cli_list(client.cli, "*", 0x16, [&](auto &, auto &, auto &) { found++; }); });
    if (found != files)
        abort();
    return time;
}

int main() {
    double few = seconds_for(10000), many = seconds_for(100000);
    // The best of three runs counts, which keeps out other load. Ten times the files at a steady
    // cost per file gives a ratio of 10.
    for (int run = 1; run < 3; run++) {
        few = std::min(few, seconds_for(10000));
        many = std::min(many, seconds_for(100000));
    }
    printf("10000 files %.1f ms, 100000 files %.1f ms, ratio %.1f (at most 12)\n", few * 1e3,
           many * 1e3, many / few);
}
