#include "base/testing.h"
#include "ndr/samr.h"
#include "rpc/binding.h"
#include "text/testing.h"

static constexpr const char *samr_uuid = "12345778-1234-abcd-ef00-0123456789ac";

TEST(Binding, TextsAreReadAndPrintedBack) {
    const std::string with_uuid = std::string(samr_uuid) + "@ncacn_np:srv";
    struct {
        std::string text;
        uint32_t transport;
        std::string host;
        std::optional<std::string> endpoint;
        std::vector<std::string> options;
        uint32_t flags;
        std::string printed;
    } cases[] = {
        {"srv", 0, "srv", {}, {}, 0, "srv"},
        {"a@srv", 0, "a@srv", {}, {}, 0, "a@srv"},
        {"NCACN_IP_TCP:srv", 2, "srv", {}, {}, 0, "ncacn_ip_tcp:srv"},
        {with_uuid, 1, "srv", {}, {}, 0, with_uuid},
        {"srv[ep,Sign,foo,print]", 0, "srv", "ep", {"foo"}, 0x23, "srv[ep,foo,sign,print]"},
        {"ncacn_np:srv[\\pipe\\samr,sign,seal]",
         1,
         "srv",
         "\\pipe\\samr",
         {},
         0x60,
         "ncacn_np:srv[\\pipe\\samr,sign,seal]"},
        {"ncacn_ip_tcp:srv[,sign]", 2, "srv", {}, {}, 0x20, "ncacn_ip_tcp:srv[,sign]"},
        {"srv[sign,seal, x,y]", 0, "srv", " x", {"y"}, 0x60, "srv[ x,y,sign,seal]"},
        {"srv[sign,,x]", 0, "srv", {}, {"x"}, 0x20, "srv[,x,sign]"},
    };
    for (const auto &c : cases) {
        dcerpc_binding binding;
        EXPECT_EQ(dcerpc_parse_binding(c.text, binding), NT_STATUS_OK) << c.text;
        EXPECT_EQ(binding.transport, c.transport) << c.text;
        EXPECT_EQ(binding.host, c.host);
        EXPECT_EQ(binding.target_host, c.host);
        EXPECT_EQ(binding.endpoint, c.endpoint) << c.text;
        EXPECT_EQ(binding.options, c.options) << c.text;
        EXPECT_EQ(binding.flags, c.flags) << c.text;
        EXPECT_EQ(dcerpc_binding_string(binding), c.printed);
    }
}

TEST(Binding, TextsThatNameNothingAreRefused) {
    no_log quiet;
    for (const char *text :
         {"tcp:srv", "srv[ep", "srv[", "12345778-1234-abcd-ef00-01234567xxxx@srv"}) {
        dcerpc_binding binding;
        EXPECT_EQ(dcerpc_parse_binding(text, binding), NT_STATUS_INVALID_PARAMETER) << text;
    }
}

TEST(Binding, OneBitOfTwoPrintsTheOption) {
    dcerpc_binding binding{.host = "srv", .flags = 4};
    EXPECT_EQ(dcerpc_binding_string(binding), "srv[,validate]");
    binding.transport = 14;
    EXPECT_EQ(dcerpc_binding_string(binding), std::nullopt);
}

static DATA_BLOB tower_bytes(const epm_tower &tower) {
    DATA_BLOB bytes;
    EXPECT_EQ(ndr_push_struct_blob(bytes, tower), NDR_ERR_SUCCESS);
    return bytes;
}

TEST(Tower, ABindingHasOneFloorForEachProtocol) {
    epm_tower tower;
    const dcerpc_binding binding{
        .transport = 2, .object = ndr_table_samr.syntax_id, .host = "10.0.0.1", .endpoint = "0"};
    ASSERT_EQ(dcerpc_binding_build_tower(binding, tower), NT_STATUS_OK);
    EXPECT_EQ(tower_bytes(tower),
              unhex("0500 1300 0d 785734123412cdabef000123456789ac 0100 0200 0000"
                    "1300 0d 045d888aeb1cc9119fe808002b104860 0200 0200 0000"
                    "0100 0b 0200 0000 0100 07 0200 0000 0100 09 0400 0a000001"));

    dcerpc_binding back;
    ASSERT_EQ(dcerpc_binding_from_tower(tower, back), NT_STATUS_OK);
    EXPECT_EQ(back.transport, 2u);
    EXPECT_EQ(back.object, ndr_table_samr.syntax_id);
    EXPECT_EQ(back.host, "10.0.0.1");
    EXPECT_EQ(back.endpoint, std::nullopt); // port 0

    tower.floors.push_back(tower.floors.back());
    EXPECT_EQ(dcerpc_binding_from_tower(tower, back), NT_STATUS_NOT_SUPPORTED);
}

TEST(Tower, OnlyAnIpv4AddressFits) {
    for (const std::optional<std::string> &host :
         {std::optional<std::string>("srv"), std::optional<std::string>("::1"), {}}) {
        epm_tower tower;
        ASSERT_EQ(dcerpc_binding_build_tower({.transport = 2, .host = host}, tower), NT_STATUS_OK);
        EXPECT_EQ(tower.floors[4].rhs.ipaddr, "0.0.0.0");
        EXPECT_EQ(tower_bytes(tower).size(), 75u);
    }
}

TEST(Tower, EveryTransportIsToldByItsProtocols) {
    no_log quiet;
    epm_tower tower;
    EXPECT_EQ(dcerpc_binding_build_tower({.host = "srv"}, tower), NT_STATUS_UNSUCCESSFUL);
    for (uint32_t transport = 1; transport <= 13; transport++) {
        ASSERT_EQ(dcerpc_binding_build_tower({.transport = transport}, tower), NT_STATUS_OK);
        EXPECT_EQ(dcerpc_transport_by_tower(tower), transport);
    }
    EXPECT_EQ(dcerpc_transport_by_endpoint_protocol(EPM_PROTOCOL_TCP), 2u);
    EXPECT_EQ(dcerpc_transport_by_endpoint_protocol(EPM_PROTOCOL_UNIX_DS), 9u);
    EXPECT_EQ(dcerpc_transport_by_endpoint_protocol(EPM_PROTOCOL_IP), std::nullopt);
}

TEST(Tower, FloorsForPeople) {
    epm_tower tower;
    ASSERT_EQ(dcerpc_binding_build_tower(
                  {.transport = 2, .object = ndr_table_samr.syntax_id, .endpoint = "135"}, tower),
              NT_STATUS_OK);
    epm_floor broken, unknown;
    broken.lhs = {EPM_PROTOCOL_UUID, {1, 2}};
    broken.rhs.unknown = {0xAB};
    unknown.lhs.protocol = 0xEE;
    tower.floors.push_back(broken);
    tower.floors.push_back(unknown);
    std::vector<std::string> texts;
    for (const epm_floor &floor : tower.floors)
        texts.push_back(epm_floor_string(floor));
    EXPECT_EQ(texts,
              (std::vector<std::string>{std::string(" uuid ") + samr_uuid + "/0x01", "NDR", "RPC-C",
                                        "TCP:135", "IP:0.0.0.0", "IPX:ab", "UNK(ee):"}));
}
