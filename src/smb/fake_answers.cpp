// What the scripted server does when a test has no hook for it.
#include "auth/response_check.h"
#include "base/nterr.h"
#include "base/time.h"
#include "crypto/cipher.h"
#include "crypto/password_hash.h"
#include "crypto/pw_buffer.h"
#include "smb/fake_connection.h"
#include "text/testing.h"

namespace fake {

// Gives the replies to one SMB request. A hook registered for the command comes first, then the
// next line of a script, then the built-in handler. Transactions pass the script here: they are
// gathered in transactions under their mid, run by perform once complete, where hooks and script
// get their turn, and cut into packets by pieces. Handlers share the connection's state, so order
// counts: negotiate settles the challenge and capabilities that session_setup checks, and
// session_setup stores the client_buffer that pieces divides by. Failed expectations are reported
// through expect, and most handlers go on to answer.
connection::replies connection::answer(const fake_request &request) {
    using answerer = std::function<replies(connection &, const fake_request &)>;
    // Secondary transaction commands go to the same handler as the first packets, which tells them
    // apart itself. A cancel yields an empty list, so nothing is sent back for it.
    static const std::map<uint8_t, answerer> answers = {
        {NEGOTIATE, &connection::negotiate},
        {SESSION_SETUP, &connection::session_setup},
        {LOGOFF, &connection::log_off},
        {TREE_CONNECT, &connection::tree_connect},
        {TREE_CONNECTX, &connection::tree_connect},
        {TREE_DISCONNECT, &connection::tree_disconnect},
        {ECHO, &connection::echo},
        {NT_CREATE, &connection::nt_create},
        {OPENX, &connection::open_x},
        {READX, &connection::read_x},
        {WRITEX, &connection::write_x},
        {LOCKINGX, &connection::locking_x},
        {CLOSE, &connection::close_file},
        {TRANS, &connection::transact},
        {TRANS_SECONDARY, &connection::transact},
        {TRANS2, &connection::transact},
        {TRANS2_SECONDARY, &connection::transact},
        {NT_TRANS, &connection::transact},
        {NT_TRANS_SECONDARY, &connection::transact},
        {NT_CANCEL, [](auto &, auto &) { return replies(); }},
    };
    // A hook wins over all else, even before a tree is connected, and may return no reply or
    // several.
    if (const auto hook = smb.commands_.find(request.command); hook != smb.commands_.end())
        return hook->second(request);
    const auto found = answers.find(request.command);
    // The script begins to count only when a tree is connected, so that negotiation, logon and the
    // first tree connect work without lines of their own. A tree disconnect keeps its handler
    // because trees must shrink. A transaction waits for perform, since here it might be only a
    // part.
    if (smb.script_ && !trees.empty() && request.command != TREE_DISCONNECT &&
        !is_transaction(request.command)) {
        const scripted next =
            next_of_script("smb " + hex({&request.command, 1}), request.words, request.bytes);
        return {
            {.status = next.status, .words = next.first, .bytes = next.second, .dos = next.dos}};
    }
    // A command without a handler gets one default reply, not silence, so a client does not wait
    // for it.
    return found == answers.end() ? replies{{}} : found->second(*this, request);
}

// The answer of the next line, if that stands for this kind of request.
scripted connection::next_of_script(const std::string &kind, const DATA_BLOB &first,
                                    const DATA_BLOB &second) {
    const auto field = [](const DATA_BLOB &bytes) { return bytes.empty() ? "-" : hex(bytes); };
    // Noted before the script is looked at, so the request is on record even if no line fits it.
    // An empty field is written as "-", which keeps the number of words in the line constant.
    note("request " + kind + " " + field(first) + " " + field(second));
    if (smb.script_->empty())
        return {};
    // The line is used up before it is compared. A line for another kind is thus lost and the
    // request gets the default answer; each request takes at most one line. The five words are the
    // two of the kind, the status and two fields of bytes.
    const words line = split_words(smb.script_->front());
    smb.script_->pop_front();
    if (line.size() != 5 || line[0] + " " + line[1] != kind)
        return {};
    // A status with a slash is a DOS error, class before code: "1/5" becomes 1 << 16 | 5 = 0x10005
    // and sets the dos flag. The first strtoul stops at the slash by itself. Base 0 lets a plain
    // status be written in hex with 0x.
    const size_t slash = line[2].find('/');
    uint32_t status = uint32_t(strtoul(line[2].c_str(), nullptr, 0));
    if (slash != line[2].npos)
        status = status << 16 | uint32_t(strtoul(line[2].c_str() + slash + 1, nullptr, 0));
    const auto bytes = [](const std::string &text) {
        return text == "-" ? DATA_BLOB() : unhex(text);
    };
    return {status, slash != line[2].npos, bytes(line[3]), bytes(line[4])};
}

// Whoever changed one: a command, or a server behind a pipe.
void connection::note_passwords() {
    // The lookup adds an unknown user with an empty password, so an account that is new here is
    // noted at once unless its password is empty. The reference updates the remembered value, and
    // a second call without a change notes nothing.
    for (const auto &[user, account] : profile.users)
        if (std::string &known = passwords[user]; known != account.password) {
            known = account.password;
            note("password " + user + " " + known);
        }
}

// Checks that the client offers exactly the known dialects in their order, possibly fewer, then
// answers in the form that belongs to profile.dialect, whatever was offered.
connection::replies connection::negotiate(const fake_request &request) {
    static const char *const dialects[] = {"PC NETWORK PROGRAM 1.0",
                                           "MICROSOFT NETWORKS 1.03",
                                           "MICROSOFT NETWORKS 3.0",
                                           "LANMAN1.0",
                                           "LM1.2X002",
                                           "DOS LANMAN2.1",
                                           "LANMAN2.1",
                                           "Vexil",
                                           "NT LANMAN 1.0",
                                           "NT LM 0.12"};
    size_t offered = 0;
    // Each dialect is a byte 2 followed by a text, and text moves the position past it. The
    // comparison of offered with the table's size must come first in the condition, or an eleventh
    // dialect would read beyond the table; the loop then stops there.
    for (size_t at = 0; at < request.bytes.size(); offered++) {
        expect(request.bytes[at++] == 2, "a dialect without its mark");
        expect(offered < std::size(dialects) && text(request, at, false) == dialects[offered],
               "an unknown dialect");
        if (offered == std::size(dialects))
            break;
    }
    expect(offered > 0, "no dialect is offered");
    negotiated = true;

    builder words, bytes;
    // The index of the chosen dialect opens every form of the reply. Indexes 0 and 1, and those
    // from 10 on, get this word alone; 2 to 7 get the LANMAN form of 13 words, 8 and 9 the NT form
    // of 17.
    words.u16(profile.dialect);
    generate_random_buffer(challenge);
    if (profile.dialect <= 1 || profile.dialect >= std::size(dialects))
        return {{.words = words.out}};
    const std::string domain = "TESTS";
    if (profile.dialect < 8) {
        words.u16(profile.security).u16(uint16_t(profile.max_buffer)).u16(profile.max_mpx).u16(1);
        words.u16(0).u32(0x01020304).u16(0x6000).u16(0x5821).u16(0).u16(8).u16(0);
        bytes.raw(challenge).text(domain, false);
        return {{.words = words.out, .bytes = bytes.out}};
    }
    // The bit for extended security survives only if the request's flags ask for it too. The
    // result is kept in the connection, because session_setup later tests it against the form of
    // the logon.
    capabilities = profile.capabilities;
    if (!(request.flags2 & 0x0800))
        capabilities &= ~CAP_EXTENDED_SECURITY;
    const bool extended = capabilities & CAP_EXTENDED_SECURITY;
    words.u8(profile.security).u16(profile.max_mpx).u16(1).u32(profile.max_buffer).u32(0x10000);
    words.u32(0x01020304).u32(capabilities).u64(timeval_to_nttime(timeval_current())).u16(0);
    // With extended security the challenge travels inside the tokens of the logon, so its length
    // here is 0 and the byte area holds a GUID and the offer instead.
    words.u8(extended ? 0 : 8);
    if (extended) { // a GUID, and the offer of NTLMSSP
        static const uint8_t offer[] = {0x60, 0x1c, 0x06, 0x06, 0x2b, 0x06, 0x01, 0x05, 0x05, 0x02,
                                        0xa0, 0x12, 0x30, 0x10, 0xa0, 0x0e, 0x30, 0x0c, 0x06, 0x0a,
                                        0x2b, 0x06, 0x01, 0x04, 0x01, 0x82, 0x37, 0x02, 0x02, 0x0a};
        bytes.raw(bytes_of("GUID of a server")).raw(offer);
    } else {
        bytes.raw(challenge).text(domain, true);
    }
    return {{.words = words.out, .bytes = bytes.out}};
}

// ---- logons

fake_reply connection::logged_on(const std::string &user, NTSTATUS status, const DATA_BLOB *blob) {
    // An intermediate leg is not noted, since the logon is still undecided. A failure leaves with
    // its status alone and creates no session.
    status = nt_status_squash(status);
    if (uint32_t(status) != MORE_PROCESSING)
        note("logon " + (user.empty() ? "-" : user) + " " + nt_errstr(status));
    if (status != NT_STATUS_OK && uint32_t(status) != MORE_PROCESSING)
        return {.status = uint32_t(status)};
    // The first leg of a logon with several already gets its uid here, and the next leg, arriving
    // under that uid, keeps it. An unknown uid or 0 leads to a new number.
    if (!sessions.contains(uid) || uid == 0)
        sessions.insert(uid = ++last_uid);
    const bool unicode = flags2 & UNICODE;
    builder words, bytes;
    words.u16(0xFF).u16(0).u16(0);
    if (blob) {
        words.u16(uint16_t(blob->size()));
        bytes.raw(*blob);
    }
    // UTF-16 texts must start at an even place counted from the packet's start: 32 bytes of
    // header, 1 for the word count, the words, 2 for the byte count. Without a blob that is 33 + 6
    // + 2 = 41, so one zero is added; with a blob of odd size, 43 plus that size is even already.
    if (unicode && (33 + words.out.size() + 2 + bytes.out.size()) % 2)
        bytes.zeros(1);
    bytes.text("Unix", unicode).text(profile.lanman, unicode).text("TESTS", unicode);
    return {.status = uint32_t(status), .words = words.out, .bytes = bytes.out};
}

// The number of words tells the form of the logon: 12 for extended security, 13 for the NT form,
// 10 for LANMAN. Each ends in logged_on, which makes the reply and the session.
connection::replies connection::session_setup(const fake_request &request) {
    const numbers words{request.words};
    const bool unicode = request.flags2 & UNICODE;
    // Cuts a range down to what the byte area holds, so lengths that lie give a short or empty
    // part and no read beyond the end.
    const auto part = [&](size_t at, size_t size) {
        at = std::min(at, request.bytes.size());
        return std::span(request.bytes).subspan(at, std::min(size, request.bytes.size() - at));
    };
    client_buffer = words.u16(4);

    if (request.words.size() == 24) { // extended security
        const size_t size = words.u16(14);
        expect(size && size <= request.bytes.size(), "the token does not fit");
        expect(capabilities & CAP_EXTENDED_SECURITY, "extended security was not agreed");
        // The logon object lives across requests, as the exchange needs several legs, and is
        // dropped once the result is final. Its user and session key are read before that.
        if (!logon)
            logon = std::make_unique<test_logon>();
        logon->accounts = profile.users;
        DATA_BLOB out;
        const NTSTATUS status = nt_status_squash(logon->update(part(0, size), out));
        if (status == NT_STATUS_OK)
            start_signing(logon->ntlmssp->session_key, {});
        const fake_reply reply = logged_on(logon->ntlmssp->user, status, &out);
        if (uint32_t(status) != MORE_PROCESSING)
            logon.reset();
        return {reply};
    }

    const bool old = request.words.size() == 20; // LANMAN: one password, names in capitals
    expect(old || request.words.size() == 26, "a logon of another form");
    expect(old == (profile.dialect < 8), "a logon that belongs to another dialect");
    // The account name follows both passwords, with lengths 24 and 24 at byte 48. The 10-word form
    // has only one password length.
    size_t at = size_t{words.u16(14)} + (old ? 0 : words.u16(16));
    const bool hashed = profile.security & 2, by_user = profile.security & 1;
    if (!hashed && words.u16(16)) // UTF-16, at an even place
        at++;
    expect(at <= request.bytes.size(), "the passwords do not fit");
    const auto lm = part(0, words.u16(14)), nt = old ? part(0, 0) : part(lm.size(), words.u16(16));
    const std::string user = text(request, at, unicode), domain = text(request, at, unicode);
    // A logon without a name, or on a server with security by share, is nobody's. The account with
    // the empty name decides its status; if there is none, it succeeds. Signing is not started.
    if (user.empty() || !by_user) {
        const auto nobody = profile.users.find("");
        return {logged_on("", nobody == profile.users.end() ? NT_STATUS_OK : nobody->second.status,
                          nullptr)};
    }

    const auto found = std::ranges::find_if(
        profile.users, [&](const auto &account) { return strequal(account.first, user); });
    if (found == profile.users.end())
        return {logged_on(user, NT_STATUS_LOGON_FAILURE, nullptr)};
    const test_account &account = found->second;
    secret key;
    // Responses to the challenge: the LM one has exactly 24 bytes, the NT one 24 or more, and
    // either may be empty. Another length suggests a password sent in clear. If the account's
    // password has no LM hash, an empty one is passed on.
    if (hashed) {
        expect((lm.empty() || lm.size() == 24) && (nt.empty() || nt.size() >= 24),
               "a password in clear");
        hash16 lm_hash;
        const bool has_lm = E_deshash(account.password, lm_hash.out());
        secret lm_key;
        if (ntlm_password_check(true, true, 0, challenge, lm, nt, user, user, domain,
                                has_lm ? lm_hash : secret(), nt_hash_of(account.password), key,
                                lm_key) != NT_STATUS_OK)
            return {logged_on(user, NT_STATUS_LOGON_FAILURE, nullptr)};
    } else {
        size_t begin = 0;
        const std::string password = text(request, begin, unicode && !nt.empty());
        // LANMAN dialects ignore the case of a password, the later ones do not.
        if (old ? !strequal(password, account.password) : password != account.password)
            return {logged_on(user, NT_STATUS_LOGON_FAILURE, nullptr)};
    }
    // The account's own status counts only after the password proved right; a wrong one has
    // already ended in NT_STATUS_LOGON_FAILURE. So a test can have a correct password refused, and
    // then no signing starts.
    if (account.status == NT_STATUS_OK)
        start_signing(key, nt);
    return {logged_on(user, account.status, nullptr)};
}

connection::replies connection::log_off(const fake_request &request) {
    sessions.erase(request.uid);
    return {{.words = fake_words({0xFF, 0})}};
}

// ---- trees, echo

connection::replies connection::tree_connect(const fake_request &request) {
    const bool unicode = request.flags2 & UNICODE;
    size_t at = 0;
    // The older request holds three texts, each after a byte 4. Its reply tells the buffer size
    // and the new tid in two words.
    if (request.command == TREE_CONNECT) {
        for (int i = 0; i < 3; i++) {
            expect(at < request.bytes.size() && request.bytes[at] == 4, "a text without its mark");
            at++;
            text(request, at, false);
        }
        trees.insert(++last_tid);
        return {{.words = fake_words({uint16_t(profile.max_buffer), last_tid})}};
    }
    expect(request.words.size() == 8, "a tree connect of another form");
    // The text of the path begins after the password, whose length stands at byte 6. After path
    // and service nothing may be left in the byte area.
    at = numbers{request.words}.u16(6);
    const std::string path = text(request, at, unicode), service = text(request, at, false);
    expect(path.starts_with("\\\\") && path.find('\\', 2) != std::string::npos,
           "no share is named");
    expect(at == request.bytes.size() && !service.empty(), "no service is named");
    // The first tree also switches the script on, see answer.
    trees.insert(tid = ++last_tid);
    builder bytes;
    bytes.text(path.ends_with("\\IPC$") ? "IPC" : "A:", false);
    // The area begins at 33 + 6 + 2 = 41. After 4 bytes the next place would be 45, hence the pad;
    // after 3 it is 44 and none is needed.
    if (unicode && bytes.out.size() % 2 == 0) // the area begins at an odd place
        bytes.zeros(1);
    bytes.text("NTFS", unicode);
    return {{.words = fake_words({0xFF, 0, 1}), .bytes = bytes.out}};
}

connection::replies connection::tree_disconnect(const fake_request &request) {
    trees.erase(request.tid);
    return {{}};
}

connection::replies connection::echo(const fake_request &request) {
    replies all;
    expect(request.words.size() == 2, "an echo of another form");
    // The limit of 100 also ends the loop: with a count of 65535 a 16-bit counter could never
    // exceed it. A count of 0 gives no reply at all.
    for (uint16_t i = 1; i <= std::min<uint16_t>(numbers{request.words}.u16(0), 100); i++)
        all.push_back({.words = fake_words({i}), .bytes = request.bytes});
    return all;
}

// ---- files and pipes

std::optional<uint16_t> connection::open(std::string name, bool create) {
    // Names are kept without leading backslashes, so "\\name" and "name" reach the same entry.
    // Pipes are looked up before files, and each open asks the registered function for a new
    // server. Creating leaves the content of an existing file as it is.
    name.erase(0, name.find_first_not_of('\\'));
    open_file file{name, {}, {}};
    if (auto pipe = smb.pipes_.find(name); pipe != smb.pipes_.end())
        file.pipe = pipe->second();
    else if (create)
        profile.files[name];
    else if (!profile.files.contains(name))
        return {};
    files[++last_fnum] = std::move(file);
    return last_fnum;
}

connection::replies connection::nt_create(const fake_request &request) {
    expect(request.words.size() == 48, "an NT create of another form");
    const numbers words{request.words};
    size_t at = 0;
    const std::string name = text(request, at, request.flags2 & UNICODE);
    const size_t width = request.flags2 & UNICODE ? 2 : 1;
    // The byte area begins at 33 + 48 + 2 = 83, so a UTF-16 name has one pad byte before it. The
    // position counts that byte, the length in the request does not; width - 1 takes it off and is
    // 0 for narrow text.
    expect(words.u16(5) == at - (width - 1), "the length of the name is wrong");
    const uint32_t disposition = words.u32(35);
    // Dispositions 1 and 4 demand that the file exists; with the others a missing one is created.
    const auto fnum = open(name, disposition != 1 && disposition != 4);
    if (!fnum)
        return {{.status = uint32_t(NT_STATUS_OBJECT_NAME_NOT_FOUND)}};
    const open_file &file = files[*fnum];
    const uint64_t size = file.pipe ? 0 : profile.files[file.name].size();
    builder out;
    out.u16(0xFF).u16(0).u8(0).u16(*fnum).u32(1).zeros(32).u32(0x80).u64(size).u64(size);
    out.u16(file.pipe ? 2 : 0).u16(file.pipe ? 0x5FF : 0).u8(0);
    return {{.words = out.out}};
}

connection::replies connection::open_x(const fake_request &request) {
    expect(request.words.size() == 30, "an open of another form");
    size_t at = 0;
    const std::string name = text(request, at, request.flags2 & UNICODE);
    const auto fnum = open(name, numbers{request.words}.u16(16) & 0x10);
    if (!fnum)
        return {{.status = uint32_t(NT_STATUS_OBJECT_NAME_NOT_FOUND)}};
    return {{.words = fake_words({0xFF, 0, *fnum, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0})}};
}

// Never more than one message, and of a long one the rest stays.
uint32_t connection::read_pipe(open_file &pipe, size_t size, DATA_BLOB &data) {
    // With nothing queued, the server behind the pipe is called with no input, in case it has
    // something to say of its own accord.
    if (pipe.messages.empty())
        if (DATA_BLOB more = pipe.pipe({}); !more.empty())
            pipe.messages.push_back(std::move(more));
    if (pipe.messages.empty())
        return 0;
    // A message of 5000 bytes read with size 4280 gives 4280 and MORE_DATA; the next read gives
    // the other 720 and status 0, and only then is the message removed.
    DATA_BLOB &message = pipe.messages.front();
    const auto end = message.begin() + ssize_t(std::min(size, message.size()));
    data.assign(message.begin(), end);
    message.erase(message.begin(), end);
    if (!message.empty())
        return MORE_DATA;
    pipe.messages.pop_front();
    return 0;
}

connection::replies connection::read_x(const fake_request &request) {
    expect(request.words.size() == 20 || request.words.size() == 24, "a read of another form");
    const numbers words{request.words};
    const auto file = files.find(words.u16(4));
    if (file == files.end())
        return {{.status = uint32_t(NT_STATUS_INVALID_HANDLE)}};
    // Size and offset are each split in two halves. The upper half of the offset exists only in
    // the form of 12 words.
    const size_t size = words.u16(10) | size_t{words.u16(14)} << 16;
    const uint64_t offset = words.u32(6) | uint64_t{words.u32(20)} << 32;
    fake_reply reply;
    DATA_BLOB data;
    if (file->second.pipe) {
        // Reading a file at or past its end succeeds with no data. A pipe ignores the offset.
        reply.status = read_pipe(file->second, size, data);
    } else if (const DATA_BLOB &content = profile.files[file->second.name];
               offset < content.size()) {
        const auto rest = std::span(content).subspan(offset);
        data.assign(rest.begin(), rest.begin() + ssize_t(std::min(size, rest.size())));
    }
    // The data start at 60: 33 + 24 + 2 = 59, and one zero of padding. Their length is split like
    // the request's: 70000 is 0x11170, sent as 0x1170 and 1.
    reply.words = fake_words({0xFF, 0, 0xFFFF, 0, 0, uint16_t(data.size()), 60,
                              uint16_t(data.size() >> 16), 0, 0, 0, 0});
    reply.bytes = builder().zeros(1).raw(data).out;
    return {reply};
}

connection::replies connection::write_x(const fake_request &request) {
    expect(request.words.size() == 24 || request.words.size() == 28, "a write of another form");
    const numbers words{request.words};
    const auto file = files.find(words.u16(4));
    if (file == files.end())
        return {{.status = uint32_t(NT_STATUS_INVALID_HANDLE)}};
    const size_t size = words.u16(20) | size_t{words.u16(18)} << 16, at = words.u16(22);
    // Must precede the two spans below, which would otherwise reach outside the packet or the byte
    // area. The position counts from the packet's start, not from the byte area.
    if (at + size > packet.size() || size > request.bytes.size()) {
        fault("2f: the data do not fit");
        return {{.status = uint32_t(NT_STATUS_INVALID_PARAMETER)}};
    }
    const auto data = packet.subspan(at, size);
    expect(std::ranges::equal(data, std::span(request.bytes).last(size)),
           "the data do not lie at the end of the byte area");
    // What the server returns for a write is queued for a later read; the write's own reply only
    // confirms the size.
    if (file->second.pipe) {
        if (DATA_BLOB message = file->second.pipe(data); !message.empty())
            file->second.messages.push_back(std::move(message));
    } else {
        const uint64_t offset = words.u32(6) | uint64_t{words.u32(24)} << 32;
        DATA_BLOB &content = profile.files[file->second.name];
        expect(offset < 0x10000000, "a test does not write that far");
        // Keeps a wild offset from making the resize below take huge amounts of memory.
        if (offset >= 0x10000000)
            return {{.status = uint32_t(NT_STATUS_DISK_FULL)}};
        // A write inside the file never shortens it; 4 bytes written at 20 make a file of 10 bytes
        // 24 long.
        content.resize(std::max<size_t>(content.size(), offset + size));
        std::ranges::copy(data, content.begin() + ssize_t(offset));
    }
    return {{.words = fake_words({0xFF, 0, uint16_t(size), 0, uint16_t(size >> 16), 0})}};
}

connection::replies connection::locking_x(const fake_request &request) {
    // An answer to an oplock break is itself a reply, so it gets none. Other requests succeed
    // without any lock being kept.
    const bool gives_oplock_back = request.words.size() == 16 && request.words[6] == 2;
    return gives_oplock_back ? replies() : replies{{.words = fake_words({0xFF, 0})}};
}

connection::replies connection::close_file(const fake_request &request) {
    expect(request.words.size() == 6, "a close of another form");
    if (!files.erase(numbers{request.words}.u16(0)))
        return {{.status = uint32_t(NT_STATUS_INVALID_HANDLE)}};
    return {{}};
}

// ---- transactions

void connection::collect(transaction &running, const trans_layout &layout, numbers words,
                         bool first) {
    const size_t width = layout.width;
    // Taken anew from each packet, so the latest totals decide when the transaction is complete.
    running.total_params = words.wide(width, layout.totals);
    running.total_data = words.wide(width, layout.totals + width);
    const size_t area = 33 + words.bytes.size() + 2;
    // Count, place and displacement stand side by side, each as wide as the layout says. A first
    // packet has no displacement, its pieces start at 0. Pieces must arrive in order without gaps,
    // as each is appended. A count of 0 may come with any place, and the last test guards the
    // packet's bounds even after a failed expectation.
    const auto piece = [&](size_t place, DATA_BLOB &whole, size_t total) {
        const size_t count = words.wide(width, place), at = words.wide(width, place + width);
        const size_t displacement = first ? 0 : words.wide(width, place + 2 * width);
        expect(displacement == whole.size(), "a piece with a wrong displacement");
        expect(whole.size() + count <= total, "pieces that exceed their total");
        expect(!count || (at >= area && at + count <= packet.size()),
               "a piece outside of the byte area");
        if (count && at + count <= packet.size())
            data_blob_append(whole, packet.subspan(at, count));
    };
    piece(layout.params(), running.trans.params, running.total_params);
    piece(layout.data(), running.trans.data, running.total_data);
}

connection::replies connection::transact(const fake_request &request) {
    const numbers words{request.words};
    const bool first =
        request.command == TRANS || request.command == TRANS2 || request.command == NT_TRANS;
    if (first) {
        // Starts afresh under this mid, replacing whatever was unfinished there.
        transaction &running = transactions[mid] = {request.command, {}, 0, 0};
        fake_trans &trans = running.trans;
        const bool nt = request.command == NT_TRANS;
        // Setup words follow the fixed ones: a TRANS with 2 of them has 28 + 4 = 32 bytes of
        // words.
        const size_t setup = nt ? 38 : 28, count = words.u8(nt ? 35 : 26);
        expect(request.words.size() == setup + 2 * count, "setup words that do not fit");
        for (size_t i = 0; i < count; i++)
            trans.setup.push_back(words.u16(setup + 2 * i));
        trans.function = nt ? words.u16(36) : 0;
        trans.max_params = nt ? words.u32(11) : words.u16(4);
        trans.max_data = nt ? words.u32(15) : words.u16(6);
        if (request.command == TRANS) {
            // The name stands before the parameters, perhaps after a pad.
            fake_request named = request;
            const size_t area = 33 + request.words.size() + 2, params = words.u16(20);
            // Cuts the copy where the parameters begin, so that they are not read as part of the
            // name. With 32 bytes of words the area starts at 67; parameters at 84 leave 17 bytes.
            // The inner min gives 0 if they claim to start before the area.
            named.bytes.resize(std::min(named.bytes.size(), params - std::min(params, area)));
            size_t at = !named.bytes.empty() && named.bytes[0] == 0;
            trans.name = text(named, at, request.flags2 & UNICODE);
        }
        collect(running, nt ? nt_primary : primary, words, true);
    } else {
        const auto running = transactions.find(mid);
        // A secondary command's number is that of its first packet plus one.
        expect(running != transactions.end() && running->second.command + 1 == request.command,
               "a part of no transaction");
        if (running == transactions.end())
            return {};
        collect(running->second, request.command == NT_TRANS_SECONDARY ? nt_secondary : secondary,
                words, false);
    }
    const transaction &running = transactions[mid];
    if (running.trans.params.size() < running.total_params ||
        running.trans.data.size() < running.total_data)
        return first ? replies{{}} : replies{}; // go on; the parts that follow get no answer
    // The reply carries the command of the first packet even if a secondary one completed the
    // transaction. It is read before the extraction, which ends the entry that running refers to.
    answer_command = running.command;
    const transaction whole = std::move(transactions.extract(mid).mapped());
    return pieces(whole.command, perform(whole.command, whole.trans));
}

connection::replies connection::pieces(uint8_t command, const fake_trans_reply &reply) const {
    const bool nt = command == NT_TRANS;
    const trans_layout layout = nt ? nt_secondary : answered;
    const size_t word_bytes = nt ? 36 : 20, area = 33 + word_bytes + 2;
    std::vector<size_t> cuts = reply.cuts;
    // At least 512 bytes of room, even for a client that named a tiny buffer or none; the 512 held
    // back are for header, words and pads.
    const size_t room = std::max<size_t>(client_buffer, 1024) - 512;
    if (cuts.empty())
        for (size_t at = room - std::min(room, reply.params.size()); at < reply.data.size();
             at += room)
            cuts.push_back(at);
    // The end is always a cut, so a reply without data still makes one packet.
    cuts.push_back(reply.data.size());

    replies packets;
    for (size_t begin = 0; size_t end : cuts) {
        // All parameters go into the first packet. Later ones carry none, with a displacement
        // equal to their total.
        const std::span<const uint8_t> params =
            packets.empty() ? reply.params : std::span<const uint8_t>();
        const auto data = std::span(reply.data).subspan(begin, end - begin);
        fake_reply next{.status = reply.status, .words = DATA_BLOB(word_bytes), .dos = reply.dos};
        builder bytes;
        const auto put = [&](size_t at, size_t value) {
            for (size_t i = 0; i < layout.width; i++)
                next.words[at + i] = uint8_t(value >> 8 * i);
        };
        const auto place = [&](size_t at, std::span<const uint8_t> piece, size_t displacement) {
            // Pads to a multiple of four from the packet's start; the unsigned negation wraps,
            // which suits the remainder. An area at 55 gets 1 zero and the piece lies at 56. The
            // place is recorded after padding and before the bytes are added, so this order
            // matters.
            bytes.zeros(-(area + bytes.out.size()) % 4);
            put(at, piece.size());
            put(at + layout.width, area + bytes.out.size());
            put(at + 2 * layout.width, displacement);
            bytes.raw(piece);
        };
        put(layout.totals, reply.params.size());
        put(layout.totals + layout.width, reply.data.size());
        place(layout.params(), params, packets.empty() ? 0 : reply.params.size());
        place(layout.data(), data, begin);
        next.bytes = bytes.out;
        // Comes last so that a test can damage the finished words of a packet chosen by its index.
        if (reply.spoil)
            reply.spoil(packets.size(), next.words);
        packets.push_back(next);
        begin = end;
    }
    return packets;
}

fake_trans_reply connection::perform(uint8_t command, const fake_trans &trans) {
    // A TRANS without setup words is a RAP call, whose number is the first word of its parameters.
    // Others are known by their first setup word, NT ones by their function.
    const bool rap = command == TRANS && trans.setup.empty();
    const uint16_t code = command == NT_TRANS   ? trans.function
                          : rap                 ? numbers{trans.params}.u16(0)
                          : trans.setup.empty() ? 0
                                                : trans.setup[0];
    if (auto hook = smb.transactions_.find({command, code}); hook != smb.transactions_.end())
        return hook->second(trans);
    // With a script, the built-in answers below are out of reach; only a hook comes before it.
    if (smb.script_) {
        const char *const kind = rap                   ? "rap "
                                 : command == TRANS2   ? "trans2 "
                                 : command == NT_TRANS ? "nt "
                                                       : "trans ";
        const scripted next = next_of_script(kind + std::to_string(code), trans.params, trans.data);
        return {.status = next.status, .dos = next.dos, .params = next.first, .data = next.second};
    }
    if (rap && code == 214 && strequal(trans.name, "\\PIPE\\LANMAN"))
        return change_password(trans);
    if (command == TRANS && code == 0x26) { // a message into a pipe, and the answer
        const auto pipe = files.find(trans.setup.size() > 1 ? trans.setup[1] : 0);
        if (pipe == files.end() || !pipe->second.pipe)
            return {.status = uint32_t(NT_STATUS_INVALID_HANDLE)};
        try {
            // The server may throw a whole reply, which then replaces the answer of the pipe.
            // Otherwise its message goes through the queue like that of a write, so the client
            // gets the oldest one waiting, at most max_data bytes of it, and reads the rest later.
            if (DATA_BLOB message = pipe->second.pipe(trans.data); !message.empty())
                pipe->second.messages.push_back(std::move(message));
        } catch (const fake_trans_reply &instead) {
            return instead;
        }
        fake_trans_reply reply;
        reply.status = read_pipe(pipe->second, trans.max_data, reply.data);
        return reply;
    }
    if (command == TRANS2 && code == 4 && numbers{trans.params}.u16(2) == 0x203)
        return start_encryption(trans);
    if (command == TRANS2 && code == 3 && numbers{trans.params}.u16(0) == 0x200 &&
        capabilities & CAP_UNIX) // version 1.0, able to encrypt
        return {.data = builder().u16(1).u16(0).u64(0x100).out};
    return {.status = uint32_t(NT_STATUS_NOT_SUPPORTED)};
}

fake_trans_reply connection::change_password(const fake_trans &trans) {
    // Also serves for success, which is code 0.
    const auto refuse = [](uint16_t code) {
        return fake_trans_reply{.params = fake_words({code, 0})};
    };
    // The length is given because the text contains zeros. Its first two bytes are 214, the number
    // of the call; the three bytes that must end the parameters hold a zero and 0x0214 = 532, the
    // size of the data.
    static const std::string form{"\xD6\0zsT\0B516B16\0", 14};
    std::string params(trans.params.begin(), trans.params.end());
    expect(params.starts_with(form) && params.ends_with(std::string{"\0\x14\x02", 3}),
           "a password change with other parameters");
    // Has to stand before the name is cut out, as the subtraction there would wrap on shorter
    // parameters.
    if (params.size() < form.size() + 3 || trans.data.size() != 532)
        return refuse(87);
    const std::string name = params.substr(form.size(), params.size() - form.size() - 3);
    const auto account = profile.users.find(name);
    if (account == profile.users.end())
        return refuse(2221);

    std::array<uint8_t, 16> old_hash, new_hash, verifier;
    DATA_BLOB buffer(trans.data.begin(), trans.data.begin() + PW_BUFFER_SIZE);
    secret password;
    // The new password is encrypted with the LM hash of the old one. A client that knew another
    // old password leaves a buffer that does not decode, or a verifier that differs: both give 86.
    E_deshash(account->second.password, old_hash);
    arcfour_crypt(buffer, old_hash);
    if (!decode_pw_buffer(bytes_in<PW_BUFFER_SIZE>(buffer.data(), PW_BUFFER_SIZE), password,
                          CHARSET_DOS))
        return refuse(86);
    E_deshash(password.text(), new_hash);
    // The verifier ties both passwords together: the old hash encrypted under the first 14 bytes
    // of the new one. It fills the last 16 bytes of the data.
    E_old_pw_hash(std::span(new_hash).first<14>(), old_hash, verifier);
    if (!std::ranges::equal(verifier, std::span(trans.data).subspan(PW_BUFFER_SIZE)))
        return refuse(86);
    // A status set by the test is returned after all checks, and then the password stays as it
    // was.
    if (profile.rap_status == 0)
        account->second.password = password.text();
    return refuse(profile.rap_status);
}

fake_trans_reply connection::start_encryption(const fake_trans &trans) {
    // Kept between requests, since this negotiation takes several rounds. The flags a test wants
    // missing are cleared before each round.
    if (!starting)
        starting = std::make_unique<test_logon>();
    starting->accounts = profile.users;
    starting->ntlmssp->neg_flags &= ~profile.sealing_lacks;
    fake_trans_reply reply;
    const NTSTATUS status = starting->update(trans.data, reply.data);
    reply.status = uint32_t(status);
    reply.params = fake_words({ENCRYPTION_CONTEXT});
    seal_next = status == NT_STATUS_OK; // this answer still goes as it came
    return reply;
}

} // namespace fake
