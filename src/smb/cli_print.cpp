#include "smb/cli_print.h"

#include "base/debug.h"
#include "base/dos_date.h"
#include "smb/file.h"
#include "smb/rap.h"

constexpr uint8_t SMBsplopen = 0xC0, SMBsplclose = 0xC2;

// ---- the queue

static std::string text_of_job(const rap_reply &reply, const rap_field &pointer) {
    if (!pointer.sound && pointer.number != 0) {
        DEBUG(1, "bad char ptr: datap=%u, converter=%u rdrcnt=%d>", pointer.number, reply.converter,
              int(reply.data.size()));
        return "<ERROR>";
    }
    return pointer.text.substr(0, 255);
}

int cli_print_queue(cli_state *cli, const std::function<void(const print_job_info &)> &job) {
    DEBUG(4, "doing cli_print_queue for %s\n", cli->share.c_str());
    const rap_reply reply =
        rap_call(cli, 76, "zWrLeh", "WWzWWDDzz", {cli->share, 2, 0xFFE0}, {.second = ""});
    if (reply.received)
        cli->rap_error_code = reply.status;
    if (reply.status != RAP_SUCCESS)
        return -1;
    int jobs = 0;
    rap_walk(reply, [&](const rap_record &r) {
        uint8_t date[4];
        put_le32(date, r[5]);
        job({r[0], r[1], text_of_job(reply, r[2]), cli_make_unix_date3(*cli, date), r[6],
             text_of_job(reply, r[8])});
        jobs++;
    });
    return jobs;
}

int cli_printjob_del(cli_state *cli, uint16_t job) {
    return rap_call(cli, 81, "W", "", {job}).status;
}

// ---- spool files

int cli_spl_open(cli_state *cli, const std::string &name, int flags, int share_mode) {
    constexpr uint8_t REQUEST_OPLOCK = 0x20, REQUEST_BATCH_OPLOCK = 0x40;
    smb_request request = cli_open_create(cli, name, flags, share_mode);
    request.command = SMBsplopen;
    if (cli->use_oplocks)
        request.flags = REQUEST_OPLOCK | REQUEST_BATCH_OPLOCK;
    const bool opened =
        cli_call(cli, std::move(request)) && (cli_reply(cli).word_count >= 3 || cli_bad_reply(cli));
    return opened ? cli_reply(cli).words.u16(4) : -1;
}

bool cli_spl_close(cli_state *cli, uint16_t fnum) {
    smb_request request = cli_close_create(fnum);
    request.command = SMBsplclose;
    return cli_call(cli, std::move(request));
}
