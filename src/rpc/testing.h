#pragma once
// A DCE/RPC server for tests: what a client wrote into a pipe gives the answer. It builds and reads
// packets by itself, so that a wrong offset in the client does not cancel out.
#include "auth/schannel.h"
#include "auth/testing.h"
#include "ndr/samr.h"

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>

struct rpc_fault { // thrown by an answer
    uint32_t status;
};

class rpc_peer {
  public:
    // NTLMSSP and SAMR know these users; without them binds are anonymous.
    explicit rpc_peer(std::map<std::string, test_account> *users = nullptr);

    // Answers an operation: reads call.in, fills call.out. Other operations get a fault.
    template <class T> void on(const ndr_interface_table &table, std::function<void(T &)> answer) {
        operations_[{table.syntax_id.uuid.time_low, T::opnum}] = [answer](ndr_pull &in,
                                                                          ndr_push &out) {
            T call;
            if (ndr_pull_call(in, NDR_IN, call) != NDR_ERR_SUCCESS || in.remaining() > 0)
                throw rpc_fault{bad_stub_data};
            answer(call);
            if (ndr_push_call(out, NDR_OUT, call) != NDR_ERR_SUCCESS)
                abort();
        };
    }

    // For a pipe: takes what was written and gives the first fragment of the answer. An empty
    // message gives the next one, and nothing when there is none.
    DATA_BLOB take(std::span<const uint8_t> message);
    void serve(int fd); // the same over a socket, until the client closes it

    uint16_t max_frag = 4280;
    bool big_endian = false;
    // By computer; machines may protect their packets with these. Null: none.
    const std::map<std::string, netlogon_creds_CredentialState> *chains = nullptr;
    std::function<void(DATA_BLOB &packet)> tamper; // sees every packet before it leaves
    std::string faults;                            // of the client, in lines

    static constexpr uint32_t bad_stub_data = 0x6F7, access_denied = 5,
                              no_such_operation = 0x1C010002;

  private:
    struct request;
    class writer;
    using operation = std::function<void(ndr_pull &in, ndr_push &out)>;

    void expect(bool right, const char *what);
    void handle(std::span<uint8_t> packet);
    void bind(const request &r);
    NTSTATUS log_on(std::span<const uint8_t> token, DATA_BLOB &answer);
    NTSTATUS log_on_machine(std::span<const uint8_t> token, DATA_BLOB &answer);
    size_t signature_size() const;
    NTSTATUS protect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                     DATA_BLOB &signature);
    NTSTATUS unprotect(std::span<uint8_t> body, std::span<const uint8_t> packet,
                       std::span<const uint8_t> signature);
    void call(request &r);
    void respond(const request &r, std::span<const uint8_t> results);
    void fault(const request &r, uint32_t status);
    void send(writer &packet, std::span<const uint8_t> verifier = {});
    void change_password(const samr_new_password &in, NTSTATUS &result);

    std::map<std::string, test_account> *const users_;
    std::map<std::pair<uint32_t, uint16_t>, operation> operations_; // by interface and number
    std::optional<test_logon> logon_;
    std::optional<schannel_state> schannel_;
    uint8_t auth_type_ = 0, auth_level_ = 0;
    bool logged_on_ = true;
    uint32_t interface_ = 0, call_id_ = 0;
    DATA_BLOB incoming_, arguments_;
    std::deque<DATA_BLOB> outgoing_;
};
