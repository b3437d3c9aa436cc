#pragma once
// NetBIOS and DNS names in marshalled messages (ndr/ndr_describe.h). Names may refer back to the
// end of one that stands before them in the same message.
#include "ndr/ndr_describe.h"

struct nbt_name {
    std::string name; // at most 15 bytes
    std::optional<std::string> scope;
    uint8_t type = 0; // see names/nmb_name.h
};

// A name in the DNS manner, "dc1.example.lan"; a text that has this form is wire::nbt_string. The
// name of NetBIOS: the same, with the 16 bytes as letters in the first label. And the name as WINS
// servers replicate it.
ndr_error_code ndr_push_nbt_string(ndr_push &ndr, int pass, const std::string &text);
ndr_error_code ndr_pull_nbt_string(ndr_pull &ndr, int pass, std::string &text);
void ndr_print_nbt_string(ndr_print &ndr, const char *name, const std::string &text);
ndr_error_code ndr_push_nbt_name(ndr_push &ndr, int pass, const nbt_name &value);
ndr_error_code ndr_pull_nbt_name(ndr_pull &ndr, int pass, nbt_name &value);
void ndr_print_nbt_name(ndr_print &ndr, const char *name, const nbt_name &value);
ndr_error_code ndr_push_wrepl_nbt_name(ndr_push &ndr, int pass, const nbt_name &value);
ndr_error_code ndr_pull_wrepl_nbt_name(ndr_pull &ndr, int pass, nbt_name &value);
void ndr_print_wrepl_nbt_name(ndr_print &ndr, const char *name, const nbt_name &value);
NDR_FORM(nbt_string)
NDR_FORM(wrepl_nbt_name)
NDR_TYPE(nbt_name)

struct nbt_rdata_address {
    uint16_t nb_flags = 0;
    std::string ipaddr;

    static constexpr auto ndr_name = "nbt_rdata_address";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("nb_flags", r.nb_flags);
        v("ipaddr", r.ipaddr, wire::ipv4address);
    }
};

struct nbt_res_rec { // a record of the name service
    nbt_name name;
    uint16_t rr_type = 0, rr_class = 0;
    uint32_t ttl = 0;
    uint16_t length = 0;
    std::vector<nbt_rdata_address> addresses; // of a NetBIOS record (type 0x20) without data
    DATA_BLOB data;

    uint32_t size() const { return uint32_t(data.empty() ? addresses.size() * 6 : data.size()); }

    static constexpr auto ndr_name = "nbt_res_rec";
    static constexpr uint32_t ndr_align = 4;
    static constexpr uint32_t ndr_flags = NDR_PRINT_HEX;
    static void ndr(auto &v, auto &r) {
        v("name", r.name);
        v("rr_type", r.rr_type);
        v("rr_class", r.rr_class);
        v("ttl", r.ttl);
        v.computed("length", r.length, [&] { return r.size(); });
        const uint32_t length = v.pulling ? r.length : r.size();
        if (r.rr_type == 0x20 && (v.pulling ? length % 6 == 0 : r.data.empty()))
            v("addresses", r.addresses, wire::array{length / 6});
        else
            v("data", r.data, wire::array{length});
    }
};
NDR_PUBLIC(nbt_res_rec)

inline NTSTATUS nbt_name_dup(const nbt_name &name, nbt_name &copy) {
    copy = name;
    return NT_STATUS_OK;
}
NTSTATUS nbt_name_to_blob(DATA_BLOB &blob, const nbt_name &name);
NTSTATUS nbt_name_from_blob(std::span<const uint8_t> blob, nbt_name &name);
std::string nbt_name_string(const nbt_name &name); // "FRED<20>-scope", with %xx for odd bytes

// What to call a host by when it is asked for a session; its own name where that is known.
void nbt_choose_called_name(nbt_name &called, const std::optional<std::string> &host, uint8_t type);
