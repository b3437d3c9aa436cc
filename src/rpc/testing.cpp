#include "rpc/testing.h"

#include "auth/ntlmssp_sign.h"
#include "base/system.h"
#include "crypto/cipher.h"
#include "crypto/des.h"
#include "crypto/password_hash.h"
#include "crypto/pw_buffer.h"
#include "ndr/samr.h"

enum : uint8_t { // the packets of a connection
    REQUEST = 0,
    RESPONSE = 2,
    FAULT = 3,
    BIND = 11,
    BIND_ACK = 12,
    ALTER = 14,
    AUTH3 = 16,
};
enum : uint8_t { FIRST = 1, LAST = 2 };
static constexpr size_t header_size = 16, call_header_size = 24, bind_size = 72, verifier_size = 8;
static constexpr uint8_t signed_level = 5, sealed_level = 6, schannel = 68;

struct rpc_peer::request { // clients of this suite write little-endian
    std::span<uint8_t> packet;

    uint8_t type() const { return packet[2]; }
    uint8_t flags() const { return packet[3]; }
    uint16_t auth_length() const { return get_le16(&packet[10]); }
    uint32_t call_id() const { return get_le32(&packet[12]); }
    std::span<uint8_t> token() const { return packet.last(auth_length()); }
    const uint8_t *verifier() const { return token().data() - verifier_size; }
};

class rpc_peer::writer {
  public:
    DATA_BLOB out;

    writer(const rpc_peer &peer, uint8_t type, uint8_t flags, uint32_t call_id)
        : big_endian_(peer.big_endian) {
        out = {5, 0, type, flags, uint8_t(big_endian_ ? 0 : 0x10), 0, 0, 0, 0, 0, 0, 0};
        u32(call_id);
    }
    writer &u8(uint8_t value) {
        out.push_back(value);
        return *this;
    }
    writer &u16(uint16_t value) { return number(value, 2); }
    writer &u32(uint32_t value) { return number(value, 4); }
    writer &raw(std::span<const uint8_t> bytes) {
        out.insert(out.end(), bytes.begin(), bytes.end());
        return *this;
    }
    size_t align(size_t boundary) {
        const size_t before = out.size();
        out.resize((before + boundary - 1) / boundary * boundary);
        return out.size() - before;
    }
    void lengths(size_t packet, size_t auth) {
        for (const auto &[at, value] : {std::pair(8, packet), {10, auth}}) {
            out[at + big_endian_] = uint8_t(value);
            out[at + !big_endian_] = uint8_t(value >> 8);
        }
    }

  private:
    const bool big_endian_;

    writer &number(uint32_t value, int size) {
        for (int i = 0; i < size; i++)
            u8(uint8_t(value >> 8 * (big_endian_ ? size - 1 - i : i)));
        return *this;
    }
};

rpc_peer::rpc_peer(std::map<std::string, test_account> *users) : users_(users) {
    if (!users)
        return;
    on<samr_ChangePasswordUser2>(ndr_table_samr, [this](samr_ChangePasswordUser2 &call) {
        change_password(call.in, call.out.result);
    });
    on<samr_ChangePasswordUser3>(ndr_table_samr, [this](samr_ChangePasswordUser3 &call) {
        change_password(call.in, call.out.result);
    });
}

void rpc_peer::expect(bool right, const char *what) {
    if (!right)
        faults += std::string(what) + "\n";
}

// ---- bytes in and out

DATA_BLOB rpc_peer::take(std::span<const uint8_t> message) {
    incoming_.insert(incoming_.end(), message.begin(), message.end());
    while (incoming_.size() >= header_size) {
        const size_t length = get_le16(&incoming_[8]);
        if (length < header_size) {
            expect(false, "a packet shorter than its header");
            incoming_.clear();
        }
        if (incoming_.size() < std::max(length, header_size))
            break;
        DATA_BLOB packet(incoming_.begin(), incoming_.begin() + long(length));
        incoming_.erase(incoming_.begin(), incoming_.begin() + long(length));
        handle(packet);
    }
    if (outgoing_.empty())
        return {};
    DATA_BLOB next = std::move(outgoing_.front());
    outgoing_.pop_front();
    return next;
}

void rpc_peer::serve(int fd) {
    DATA_BLOB buffer(65536);
    for (ssize_t size; (size = sys_read(fd, buffer.data(), buffer.size())) > 0;)
        for (DATA_BLOB part = take({buffer.data(), size_t(size)}); !part.empty(); part = take({}))
            if (!write_all(fd, part.data(), part.size()))
                return;
}

void rpc_peer::send(writer &packet, std::span<const uint8_t> verifier) {
    const size_t token_size = verifier.empty() ? 0 : verifier.size() - verifier_size;
    packet.raw(verifier).lengths(packet.out.size(), token_size);
    if (tamper)
        tamper(packet.out);
    outgoing_.push_back(std::move(packet.out));
}

// ---- packets

void rpc_peer::handle(std::span<uint8_t> packet) {
    request r{packet};
    if (packet.size() < (r.type() == BIND ? bind_size : call_header_size))
        return expect(false, "a packet that ends too early");
    expect(packet[0] == 5 && packet[1] == 0 && packet[4] == 0x10, "another version or byte order");
    if (r.auth_length() + header_size + verifier_size > packet.size())
        return expect(r.auth_length() == 0, "a longer verifier than the packet");
    switch (r.type()) {
    case BIND:
    case ALTER:
    case AUTH3:
        return bind(r);
    case REQUEST:
        return call(r);
    default:
        expect(false, "a packet that no client sends");
    }
}

void rpc_peer::bind(const request &r) {
    DATA_BLOB answer;
    NTSTATUS status = NT_STATUS_OK;
    if (r.type() == BIND) {
        expect(r.call_id() != call_id_, "two calls with one number");
        call_id_ = r.call_id();
        interface_ = get_le32(&r.packet[32]);
        auth_type_ = auth_level_ = 0;
        schannel_.reset();
        logged_on_ = true;
    }
    expect(r.call_id() == call_id_, "a logon that changes its number");
    if (r.auth_length()) {
        if (r.type() == BIND) {
            logged_on_ = false;
            auth_type_ = r.verifier()[0];
            auth_level_ = r.verifier()[1];
        }
        expect(r.verifier()[0] == auth_type_ && r.verifier()[1] == auth_level_,
               "a logon that changes its kind");
        expect((r.verifier() - r.packet.data()) % 4 == 0, "a verifier that is not aligned");
        if (r.type() == BIND && auth_type_ != schannel) {
            logon_.emplace();
            if (users_)
                logon_->accounts = *users_;
        }
        status = log_on(r.token(), answer);
        logged_on_ = status == NT_STATUS_OK;
    }
    if (r.type() == AUTH3)
        return;
    if (status != NT_STATUS_OK && status != NT_STATUS_MORE_PROCESSING_REQUIRED)
        return fault(r, access_denied);

    constexpr std::string_view address("\\PIPE\\x\0", 8);
    writer ack(*this, r.type() + 1, FIRST | LAST, r.call_id());
    ack.u16(max_frag).u16(max_frag).u32(0x53F0).u16(address.size()).raw(bytes_of(address));
    ack.align(4);
    ack.u32(0).out.end()[-4] = 1; // one result
    ack.u16(0).u16(0);            // accepted
    const GUID &ndr = ndr_transfer_syntax.uuid;
    ack.u32(ndr.time_low).u16(ndr.time_mid).u16(ndr.time_hi_and_version);
    ack.raw(ndr.clock_seq).raw(ndr.node).u32(ndr_transfer_syntax.if_version);
    if (answer.empty())
        return send(ack);
    const uint8_t padding = uint8_t(ack.align(4));
    DATA_BLOB verifier{auth_type_, auth_level_, padding, 0, 1, 0, 0, 0};
    data_blob_append(verifier, answer);
    send(ack, verifier);
}

NTSTATUS rpc_peer::log_on(std::span<const uint8_t> token, DATA_BLOB &answer) {
    if (auth_type_ == schannel)
        return log_on_machine(token, answer);
    return logon_ ? logon_->update(token, answer) : NT_STATUS_INVALID_PARAMETER;
}

NTSTATUS rpc_peer::log_on_machine(std::span<const uint8_t> token, DATA_BLOB &answer) {
    NL_AUTH_MESSAGE message;
    const ndr_error_code code = ndr_pull_struct_blob_all(token, message);
    expect(code == NDR_ERR_SUCCESS && message.MessageType == NL_NEGOTIATE_REQUEST &&
               message.Flags == 3 && !message.oem_netbios_domain.empty(),
           "no names in a machine's token");
    const auto chain =
        chains ? chains->find(message.oem_netbios_computer) : decltype(chains->end())();
    if (!chains || chain == chains->end())
        return NT_STATUS_ACCESS_DENIED;
    schannel_ = {.initiator = false, .creds = chain->second};
    NL_AUTH_MESSAGE reply;
    reply.MessageType = NL_NEGOTIATE_RESPONSE;
    return ndr_push_struct_blob(answer, reply) == NDR_ERR_SUCCESS ? NT_STATUS_OK
                                                                  : NT_STATUS_INTERNAL_ERROR;
}

size_t rpc_peer::signature_size() const { return schannel_ ? 32 : sizeof(ntlmssp_signature); }

NTSTATUS rpc_peer::protect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                           DATA_BLOB &signature) {
    const bool seal = auth_level_ == sealed_level;
    if (schannel_)
        return netsec_outgoing_packet(*schannel_, seal, body, signature);
    ntlmssp_signature made;
    const NTSTATUS status = seal ? ntlmssp_seal_packet(*logon_->ntlmssp, body, packet, made)
                                 : ntlmssp_sign_packet(*logon_->ntlmssp, body, packet, made);
    signature.assign(made.begin(), made.end());
    return status;
}

NTSTATUS rpc_peer::unprotect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                             std::span<const uint8_t> signature) {
    const bool seal = auth_level_ == sealed_level;
    if (schannel_)
        return netsec_incoming_packet(*schannel_, seal, body, signature);
    return seal ? ntlmssp_unseal_packet(*logon_->ntlmssp, body, packet, signature)
                : ntlmssp_check_packet(*logon_->ntlmssp, body, packet, signature);
}

void rpc_peer::call(request &r) {
    expect(r.packet.size() <= max_frag, "a longer packet than was agreed");
    const uint16_t number = get_le16(&r.packet[22]);
    auto data = r.packet.subspan(call_header_size);
    if (auth_level_ >= signed_level) {
        if (!logged_on_ || !r.auth_length())
            return fault(r, access_denied);
        const auto signed_part = r.packet.first(r.packet.size() - r.auth_length());
        const auto body = signed_part.subspan(
            call_header_size, signed_part.size() - call_header_size - verifier_size);
        const NTSTATUS status = unprotect(body, signed_part, r.token());
        expect(status == NT_STATUS_OK, "a wrong signature");
        if (status != NT_STATUS_OK)
            return fault(r, access_denied);
        expect(body.size() % 8 == 0, "a body that is not aligned");
        data = body.first(body.size() - r.verifier()[2]);
    } else {
        expect(r.auth_length() == 0, "a signature that nobody asked for");
    }

    if (r.flags() & FIRST) {
        expect(r.call_id() != call_id_, "two calls with one number");
        call_id_ = r.call_id();
        arguments_.clear();
    }
    expect(r.call_id() == call_id_, "a call that changes its number");
    data_blob_append(arguments_, data);
    if (!(r.flags() & LAST))
        return;
    expect(get_le32(&r.packet[16]) == arguments_.size(), "another length than announced");
    const auto known = operations_.find({interface_, number});
    if (known == operations_.end())
        return fault(r, no_such_operation);
    ndr_pull in(arguments_);
    ndr_push out;
    out.flags = big_endian ? +NDR_BIG_ENDIAN : 0;
    try {
        known->second(in, out);
    } catch (const rpc_fault &failure) {
        return fault(r, failure.status);
    }
    respond(r, ndr_push_blob(out));
}

void rpc_peer::respond(const request &r, std::span<const uint8_t> results) {
    const bool protects = auth_level_ >= signed_level;
    const size_t behind = protects ? verifier_size + signature_size() : 0;
    const size_t space = (max_frag - call_header_size - behind) / 8 * 8;
    const uint32_t total = uint32_t(results.size());
    for (uint8_t flags = FIRST; !(flags & LAST); flags &= uint8_t(~FIRST)) {
        const auto data = results.first(std::min(space, results.size()));
        results = results.subspan(data.size());
        if (results.empty())
            flags |= LAST;
        writer packet(*this, RESPONSE, flags, r.call_id());
        packet.u32(total).u16(0).u16(0).raw(data);
        if (!protects) {
            send(packet);
            continue;
        }
        const uint8_t padding = uint8_t(packet.align(8));
        const size_t end = packet.out.size();
        packet.raw(DATA_BLOB{auth_type_, auth_level_, padding, 0, 1, 0, 0, 0});
        packet.lengths(packet.out.size() + signature_size(), signature_size());
        const auto body = std::span(packet.out).subspan(call_header_size, end - call_header_size);
        DATA_BLOB signature;
        const NTSTATUS status = protect(body, packet.out, signature);
        expect(status == NT_STATUS_OK, "a logon without keys");
        DATA_BLOB verifier(packet.out.end() - verifier_size, packet.out.end());
        packet.out.resize(end);
        data_blob_append(verifier, signature);
        send(packet, verifier);
    }
}

void rpc_peer::fault(const request &r, uint32_t status) {
    writer packet(*this, FAULT, FIRST | LAST, r.call_id());
    packet.u32(0).u16(0).u16(0).u32(status).u32(0);
    send(packet);
}

// ---- passwords

void rpc_peer::change_password(const samr_new_password &in, NTSTATUS &result) {
    result = NT_STATUS_WRONG_PASSWORD;
    const std::string name = in.account.string.value_or("");
    const auto account = users_->find(name.substr(name.find_first_of("\\/+") + 1));
    if (account == users_->end() || !in.nt_password || !in.nt_verifier)
        return;
    std::array<uint8_t, 16> old_hash, new_hash, proof;
    E_md4hash(account->second.password, old_hash);
    secret buffer = in.nt_password->data, password;
    const std::span<uint8_t, PW_BUFFER_SIZE> bytes(buffer.data(), PW_BUFFER_SIZE);
    arcfour_crypt(bytes, old_hash);
    if (!decode_pw_buffer(bytes, password, CHARSET_UTF16LE))
        return;
    E_md4hash(password.text(), new_hash);
    E_old_pw_hash(std::span(new_hash).first<14>(), old_hash, proof);
    if (!std::ranges::equal(proof, in.nt_verifier->hash.bytes()))
        return;
    account->second = {std::string(password.text())};
    result = NT_STATUS_OK;
}
