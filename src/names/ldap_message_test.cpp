#include "base/testing.h"
#include "names/ldap_filter.h"
#include "names/ldap_message.h"
#include "ndr/ndr_guid.h"
#include "text/testing.h"

namespace {

std::string encoded(const ldap_message &message, const ldap_control_handlers *handlers = nullptr) {
    DATA_BLOB blob;
    return ldap_encode(message, blob, handlers) ? hex(blob) : "none";
}

NTSTATUS decode(const DATA_BLOB &blob, ldap_message &message,
                const ldap_control_handlers *handlers = nullptr) {
    asn1_data asn1;
    asn1_load_nocopy(asn1, blob);
    return ldap_decode(asn1, message, handlers);
}

ldap_message search(const std::string &filter) {
    ldap_message message;
    message.messageid = 5;
    message.type = LDAP_TAG_SearchRequest;
    message.r.emplace<ldap_SearchRequest>().tree = *xdir_parse_tree(filter);
    return message;
}

TEST(LdapMessage, ASearchIsWrittenAndRead) {
    EXPECT_EQ(encoded(search("(objectClass=*)")),
              "3025020105632004000a01000a0100020100020100010100870b6f626a656374436c6173733000");
    ldap_message message = search("(cn=x)"), read;
    auto &request = std::get<ldap_SearchRequest>(message.r);
    request.sizelimit = 1;
    request.timelimit = 2;
    request.attributes = {"a", "b"};
    DATA_BLOB blob;
    ASSERT_TRUE(ldap_encode(message, blob));
    EXPECT_EQ(decode(blob, read), NT_STATUS_OK);
    EXPECT_EQ(std::get<ldap_SearchRequest>(read.r).sizelimit, 1u);
    EXPECT_EQ(std::get<ldap_SearchRequest>(read.r).timelimit, 2u);
    EXPECT_EQ(std::get<ldap_SearchRequest>(read.r).attributes, request.attributes);
}

TEST(LdapMessage, EveryOperationReadsBackTheSame) {
    const xdir_message_element attribute{0, "cn", {"one", std::string("t\0o", 3)}};
    const ldap_Result result{53, "cn=x", "no", "ldap://other"};
    ldap_BindRequest simple, sasl;
    simple.password = secret("geheim");
    sasl.mechanism = sasl.SASL;
    sasl.sasl_mechanism = "GSS-SPNEGO";
    sasl.sasl_secblob = secret("token");
    const std::pair<ldap_request_tag, decltype(ldap_message::r)> messages[] = {
        {LDAP_TAG_BindRequest, simple},
        {LDAP_TAG_BindRequest, sasl},
        {LDAP_TAG_BindResponse, ldap_BindResponse{result, DATA_BLOB{1, 2}}},
        {LDAP_TAG_UnbindRequest, ldap_UnbindRequest{}},
        {LDAP_TAG_SearchResultEntry, ldap_SearchResEntry{"cn=x", {attribute, {0, "sn", {}}}}},
        {LDAP_TAG_SearchResultDone, result},
        {LDAP_TAG_ModifyRequest,
         ldap_ModifyRequest{"cn=x", {{ldap_mod::REPLACE, attribute}, {ldap_mod::ADD, attribute}}}},
        {LDAP_TAG_ModifyResponse, ldap_Result{}},
        {LDAP_TAG_AddRequest, ldap_SearchResEntry{"cn=x", {attribute}}},
        {LDAP_TAG_AddResponse, result},
        {LDAP_TAG_DelRequest, ldap_DelRequest{"cn=x"}},
        {LDAP_TAG_DelResponse, result},
        {LDAP_TAG_ModifyDNRequest, ldap_ModifyDNRequest{"cn=x", "cn=y", true, "dc=z"}},
        {LDAP_TAG_ModifyDNRequest, ldap_ModifyDNRequest{"cn=x", "cn=y", false, {}}},
        {LDAP_TAG_ModifyDNResponse, result},
        {LDAP_TAG_CompareRequest, ldap_CompareRequest{"cn=x", "cn", {0, 1}}},
        {LDAP_TAG_CompareResponse, result},
        {LDAP_TAG_AbandonRequest, ldap_AbandonRequest{300}},
        {LDAP_TAG_SearchResultReference, ldap_SearchResRef{"ldap://other"}},
        {LDAP_TAG_ExtendedRequest, ldap_ExtendedRequest{"1.2.3", DATA_BLOB{1}}},
        {LDAP_TAG_ExtendedResponse, ldap_ExtendedResponse{result, "1.2.3", DATA_BLOB{1}}},
    };
    const no_log quiet;
    for (const auto &[type, body] : messages) {
        ldap_message message, read;
        message.messageid = 7;
        message.type = type;
        message.r = body;
        DATA_BLOB blob;
        ASSERT_TRUE(ldap_encode(message, blob)) << int(type);
        EXPECT_EQ(decode(blob, read), NT_STATUS_OK) << int(type) << " " << hex(blob);
        EXPECT_EQ(read.type, type);
        EXPECT_EQ(read.r.index(), body.index());
        EXPECT_EQ(encoded(read), hex(blob));
        for (size_t size = 0; size < blob.size(); size++)
            EXPECT_EQ(decode({blob.begin(), blob.begin() + long(size)}, read), LDAP_PROTOCOL_ERROR)
                << int(type) << " " << size;
    }
}

TEST(LdapMessage, SmallOnesHaveTheseBytes) {
    ldap_message message;
    message.messageid = 1;
    message.type = LDAP_TAG_UnbindRequest;
    message.r = ldap_UnbindRequest{};
    EXPECT_EQ(encoded(message), "30050201014200");
    message.type = LDAP_TAG_SearchResultDone;
    message.r = ldap_Result{53, "", "", {}};
    EXPECT_EQ(encoded(message), "300c02010165070a013504000400");
    message.type = ldap_request_tag(17);
    EXPECT_EQ(encoded(message), "none");
}

TEST(LdapMessage, TwoOfThemMayStandInOneBuffer) {
    const DATA_BLOB blob = unhex("300502010142003005020102420030");
    asn1_data asn1;
    asn1_load_nocopy(asn1, blob);
    ldap_message message;
    EXPECT_EQ(ldap_decode(asn1, message), NT_STATUS_OK);
    EXPECT_EQ(ldap_decode(asn1, message), NT_STATUS_OK);
    EXPECT_EQ(message.messageid, 2);
    EXPECT_EQ(ldap_decode(asn1, message), LDAP_PROTOCOL_ERROR);
    size_t size;
    EXPECT_EQ(ldap_full_packet(blob, size), NT_STATUS_OK);
    EXPECT_EQ(size, 7u);
    EXPECT_EQ(ldap_full_packet(std::span(blob).first(6), size), STATUS_MORE_ENTRIES);
}

TEST(LdapMessage, ControlsArePassedOnToThoseWhoKnowThem) {
    const ldap_control_handlers handlers{{"1.1",
                                          [](std::span<const uint8_t> value, std::any &data) {
                                              data = std::string(value.begin(), value.end());
                                              return true;
                                          },
                                          [](const std::any &data, DATA_BLOB &value) {
                                              const auto &text =
                                                  std::any_cast<const std::string &>(data);
                                              value.assign(text.begin(), text.end());
                                              return true;
                                          }},
                                         {"1.2", nullptr, nullptr}};
    ldap_message message = search("(cn=x)"), read;
    message.controls = {{"1.1", true, std::string("value")}, {"1.2", false, {}}};
    EXPECT_EQ(encoded(message), "none");
    DATA_BLOB blob;
    ASSERT_TRUE(ldap_encode(message, blob, &handlers));
    EXPECT_EQ(decode(blob, read, &handlers), NT_STATUS_OK);
    ASSERT_EQ(read.controls.size(), 1u);
    EXPECT_TRUE(read.controls[0].critical);
    EXPECT_EQ(std::any_cast<std::string>(read.controls[0].data), "value");
    message.controls[1].critical = true; // but nobody can write it
    EXPECT_EQ(encoded(message, &handlers), "none");

    // Behind an unbind request: one that is critical, one that is not, both unknown.
    const DATA_BLOB two = unhex("3017"
                                "0201014200"
                                "a010"
                                "30080403312e330101ff"
                                "30040402312e");
    const ldap_control_handlers nobody;
    EXPECT_EQ(decode(two, read, &nobody), NT_STATUS_OK);
    EXPECT_EQ(read.controls_decoded, std::vector<bool>{false});
    EXPECT_EQ(decode(two, read), NT_STATUS_OK);
    EXPECT_EQ(read.controls_decoded, (std::vector<bool>{true, true}));
}

// ---- filters

std::string filter_bytes(const std::string &text) {
    asn1_data asn1;
    DATA_BLOB blob;
    return ldap_encode_filter(asn1, *xdir_parse_tree(text)) && asn1_blob(asn1, blob) ? hex(blob)
                                                                                     : "none";
}

std::string filter_text(const std::string &bytes) {
    const DATA_BLOB blob = unhex(bytes);
    asn1_data asn1;
    asn1_load_nocopy(asn1, blob);
    const auto tree = ldap_decode_filter(asn1);
    return tree ? xdir_filter_from_tree(*tree).value_or("no text") : "none";
}

TEST(LdapFilter, IsWrittenAndRead) {
    const struct {
        const char *text, *bytes;
    } cases[] = {
        {"(objectClass=*)", "870b6f626a656374436c617373"},
        {"(&(NtVer=\\06\\00\\00\\00)(AAC=\\00\\00\\00\\00))",
         "a01ca30d04054e74566572040406000000a30b0403414143040400000000"},
        {"(cn=ab*cd*ef)", "a4120402636e300c800261628102636482026566"},
        {"(cn=*cd*)", "a40a0402636e300481026364"},
        {"(|(a>=1)(!(b<=2))(c~=3))", "a11aa506040161040131a208a606040162040132a806040163040133"},
        {"(cn:dn:1.2:=x)", "a90f810331 2e328202636e830178840101"},
    };
    for (const auto &[text, bytes] : cases) {
        std::string expected = bytes;
        std::erase(expected, ' ');
        EXPECT_EQ(filter_bytes(text), expected) << text;
        EXPECT_EQ(filter_text(expected), text);
    }
}

TEST(LdapFilter, TakesOddFormsAsTheyAreMeant) {
    EXPECT_EQ(filter_text("a907810331 2e32830178"), filter_text("a907810331 2e32830178"));
    EXPECT_EQ(filter_text("a9078202636e830178"), "(cn=x)"); // no rule: equality
    const struct {
        const char *bytes, *why;
    } refused[] = {
        {"a40a0402636e3006810161800162", "initial after any"},
        {"a40a0402636e3006820161810162", "any after final"},
        {"a4080402636e30048109616263", "a piece longer than its sequence"},
        {"a904810331 2e32", "no value"},
        {"a903830178", "neither rule nor attribute"},
        {"aa00", "no such choice"},
        {"2300", "another class"},
        {"a200", "not what?"},
    };
    for (const auto &[bytes, why] : refused) {
        std::string text = bytes;
        std::erase(text, ' ');
        EXPECT_EQ(filter_text(text), "none") << why;
    }
    struct xdir_parse_tree empty;
    empty.operation = XDIR_OP_AND;
    asn1_data asn1;
    EXPECT_TRUE(ldap_encode_filter(asn1, empty));
    EXPECT_EQ(hex(asn1.own), "a000");
    const auto read = [&] {
        asn1_data in;
        asn1_load_nocopy(in, asn1.own);
        return ldap_decode_filter(in);
    }();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->operation, XDIR_OP_AND);
}

TEST(LdapFilter, DeepOnesEndInAnError) {
    const auto nested = [](int levels) {
        ldap_message message = search("(a=b)");
        DATA_BLOB filter = unhex("870161");
        const auto wrap = [](const DATA_BLOB &content, uint8_t tag) {
            DATA_BLOB element{tag, 0x82, uint8_t(content.size() >> 8), uint8_t(content.size())};
            data_blob_append(element, content);
            return element;
        };
        while (levels-- > 0)
            filter = wrap(filter, 0xa2);
        DATA_BLOB request = unhex("04000a01000a0100020100020100010100");
        data_blob_append(request, filter);
        data_blob_append(request, unhex("3000"));
        DATA_BLOB content = unhex("020105");
        data_blob_append(content, wrap(request, 0x63));
        return decode(wrap(content, 0x30), message);
    };
    EXPECT_EQ(nested(100), NT_STATUS_OK);
    EXPECT_EQ(nested(200), LDAP_PROTOCOL_ERROR);
}

TEST(LdapFilter, TakesBinaryValuesEscaped) {
    EXPECT_EQ(ldap_encode_ndr_uint32(6), "\\06\\00\\00\\00");
    EXPECT_EQ(ldap_encode_ndr_uint32(0x64636261), "abcd");
    EXPECT_EQ(ldap_encode_ndr_dom_sid(*dom_sid_parse_hmem("S-1-5-32")),
              "\\01\\01\\00\\00\\00\\00\\00\\05\\20\\00\\00\\00");
    const GUID guid = GUID_random();
    GUID read;
    EXPECT_EQ(ldap_decode_ndr_GUID(*xdir_binary_decode(ldap_encode_ndr_GUID(guid)), read),
              NT_STATUS_OK);
    EXPECT_EQ(read, guid);
    const no_log quiet;
    EXPECT_FALSE(NT_STATUS_IS_OK(ldap_decode_ndr_GUID("short", read)));
}

} // namespace
