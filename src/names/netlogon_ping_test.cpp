#include "base/testing.h"
#include "names/netlogon_ping.h"
#include "text/testing.h"

namespace {

netlogon_samlogon_response example() {
    netlogon_samlogon_response r;
    r.ntver = NETLOGON_NT_VERSION_5EX;
    NETLOGON_SAM_LOGON_RESPONSE_EX &ex = r.nt5_ex;
    ex.command = LOGON_SAM_LOGON_RESPONSE_EX;
    ex.server_type = 0x13fd;
    ex.domain_uuid = smb_uuid_unpack(
        std::array<uint8_t, 16>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15});
    ex.forest = ex.dns_domain = "example.lan";
    ex.pdc_dns_name = "dc1.example.lan";
    ex.domain = "EXAMPLE";
    ex.pdc_name = "DC1";
    ex.server_site = ex.client_site = "HQ";
    ex.nt_version = NETLOGON_NT_VERSION_5EX;
    return r;
}

const char example_bytes[] = "17000000fd130000000102030405060708090a0b0c0d0e0f"
                             "076578616d706c65036c616e00c01803646331c018"
                             "074558414d504c4500034443310000024851"
                             "00c03c04000000ffffffff";

std::string shown(const netlogon_samlogon_response &r) {
    return ndr_print_struct_string("r", r.nt5_ex);
}

TEST(NetlogonPing, TheNewestAnswerIsWrittenAndRead) {
    DATA_BLOB blob;
    EXPECT_EQ(push_netlogon_samlogon_response(blob, example()), NT_STATUS_OK);
    EXPECT_EQ(hex(blob), example_bytes);
    netlogon_samlogon_response read;
    EXPECT_EQ(pull_netlogon_samlogon_response(blob, read), NT_STATUS_OK);
    EXPECT_EQ(shown(read), shown(example()));

    const no_log quiet;
    DATA_BLOB other = blob;
    other[other.size() - 8] = 0x0c; // announces an address that is not there
    EXPECT_FALSE(NT_STATUS_IS_OK(pull_netlogon_samlogon_response(other, read)));
    other = blob;
    other.insert(other.end() - 8, 0);
    EXPECT_FALSE(NT_STATUS_IS_OK(pull_netlogon_samlogon_response(other, read)));
    other = blob;
    other.back() = 0;
    EXPECT_EQ(pull_netlogon_samlogon_response(other, read), NT_STATUS_INVALID_NETWORK_RESPONSE);
    EXPECT_EQ(pull_netlogon_samlogon_response({}, read), NT_STATUS_BUFFER_TOO_SMALL);
}

TEST(NetlogonPing, AddressAndNextSiteComeWithTheirFlags) {
    netlogon_samlogon_response r = example();
    r.nt5_ex.nt_version |= NETLOGON_NT_VERSION_5EX_WITH_IP | NETLOGON_NT_VERSION_WITH_CLOSEST_SITE;
    r.nt5_ex.sockaddr = {2, "10.0.0.1", DATA_BLOB(8)};
    r.nt5_ex.next_closest_site = "NEXT";
    DATA_BLOB blob;
    EXPECT_EQ(push_netlogon_samlogon_response(blob, r), NT_STATUS_OK);
    EXPECT_NE(hex(blob).find("10020000000a0000010000000000000000044e455854001c000000ffffffff"),
              std::string::npos);
    netlogon_samlogon_response read;
    EXPECT_EQ(pull_netlogon_samlogon_response(blob, read), NT_STATUS_OK);
    EXPECT_EQ(read.nt5_ex.sockaddr.pdc_ip, "10.0.0.1");
    EXPECT_EQ(read.nt5_ex.next_closest_site, "NEXT");
}

TEST(NetlogonPing, OlderAnswersBecomeTheNewest) {
    netlogon_samlogon_response nt4, nt5, read;
    nt4.ntver = nt4.nt4.nt_version = NETLOGON_NT_VERSION_1;
    nt4.nt4.server = "\\\\DC1";
    nt4.nt4.domain = "SALES";
    nt5.ntver = nt5.nt5.nt_version = NETLOGON_NT_VERSION_5;
    nt5.nt5.pdc_name = "\\\\DC1";
    nt5.nt5.domain_name = "SALES";
    nt5.nt5.forest = "example.lan";
    nt5.nt5.pdc_ip = "10.0.0.1";
    for (const auto *r : {&nt4, &nt5}) {
        DATA_BLOB blob;
        EXPECT_EQ(push_netlogon_samlogon_response(blob, *r), NT_STATUS_OK);
        EXPECT_EQ(pull_netlogon_samlogon_response(blob, read), NT_STATUS_OK);
        EXPECT_EQ(read.ntver, r->ntver);
        map_netlogon_samlogon_response(read);
        EXPECT_EQ(read.ntver, NETLOGON_NT_VERSION_5EX);
        EXPECT_EQ(read.nt5_ex.pdc_name, "\\\\DC1");
        EXPECT_EQ(read.nt5_ex.domain, "SALES");
        EXPECT_EQ(read.nt5_ex.forest, r->nt5.forest);
        EXPECT_EQ(read.nt5_ex.sockaddr.pdc_ip, r->nt5.pdc_ip);
    }
}

TEST(NetlogonPing, TheRequestAlignsItsSid) {
    NETLOGON_SAM_LOGON_REQUEST request;
    request.computer_name = "BOX";
    request.user_name = "BOX$";
    request.mailslot_name = "\\MAILSLOT\\NET\\GETDCA01A8C0";
    request.acct_control = 0x80;
    request.nt_version = 11;
    DATA_BLOB blob;
    ASSERT_EQ(ndr_push_struct_blob(blob, request), NDR_ERR_SUCCESS);
    EXPECT_EQ(blob.size(), 63u);
    const DATA_BLOB without_sid = blob;
    request.sid = *dom_sid_parse_hmem("S-1-5-21-1-2-3");
    ASSERT_EQ(ndr_push_struct_blob(blob, request), NDR_ERR_SUCCESS);
    EXPECT_EQ(blob.size(), 88u);
    EXPECT_EQ(hex(std::span(blob).subspan(56, 8)), "0104000000000005");
    NETLOGON_SAM_LOGON_REQUEST read;
    ASSERT_EQ(ndr_pull_struct_blob_all(blob, read), NDR_ERR_SUCCESS);
    EXPECT_EQ(dom_sid_string(read.sid), "S-1-5-21-1-2-3");
    ASSERT_EQ(ndr_pull_struct_blob_all(without_sid, read), NDR_ERR_SUCCESS);
    EXPECT_EQ(read.sid, dom_sid());

    nbt_netlogon_packet packet;
    packet.logon = request;
    ASSERT_EQ(ndr_push_struct_blob(blob, packet), NDR_ERR_SUCCESS);
    EXPECT_EQ(get_le16(blob.data()), 18);
    ASSERT_EQ(ndr_pull_struct_blob_all(blob, packet), NDR_ERR_SUCCESS);
    EXPECT_EQ(dom_sid_string(packet.logon.sid), "S-1-5-21-1-2-3");
}

TEST(NetlogonPing, AnAnswerIsToldByItsCommand) {
    nbt_netlogon_response r, read;
    r.get_pdc.pdc_name = "DC1";
    r.get_pdc.unicode_pdc_name = "DC1";
    r.get_pdc.domain_name = "SALES";
    DATA_BLOB blob;
    EXPECT_EQ(push_nbt_netlogon_response(blob, r), NT_STATUS_OK);
    EXPECT_EQ(pull_nbt_netlogon_response(blob, read), NT_STATUS_OK);
    EXPECT_EQ(read.response_type, r.NETLOGON_GET_PDC);
    EXPECT_EQ(read.get_pdc.domain_name, "SALES");

    r.response_type = r.NETLOGON_SAMLOGON;
    r.samlogon = example();
    EXPECT_EQ(push_nbt_netlogon_response(blob, r), NT_STATUS_OK);
    EXPECT_EQ(pull_nbt_netlogon_response(blob, read), NT_STATUS_OK);
    EXPECT_EQ(read.response_type, r.NETLOGON_SAMLOGON);
    EXPECT_EQ(shown(read.samlogon), shown(example()));
    blob[0] = LOGON_SAM_LOGON_REQUEST;
    EXPECT_EQ(pull_nbt_netlogon_response(blob, read), NT_STATUS_INVALID_NETWORK_RESPONSE);
}

} // namespace
