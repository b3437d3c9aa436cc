// What name servers, hosts and domain controllers send. The first byte says which reader gets the
// rest.
#include "fuzz.h"
#include "names/dns.h"
#include "names/ldap_message.h"
#include "names/name_query.h"
#include "names/netlogon_ping.h"
#include "names/nmb_packet.h"

using bytes = std::span<const uint8_t>;

// Labels may hold dots. Written, they are more labels, of which readers take so many and no more.
static bool has_labels(const std::string &name, int most) {
    // Nine dots make ten labels, so with a limit of 10 a name with nine dots passes and one with
    // ten does not.
    return std::ranges::count(name, '.') < most;
}

// Gathers all names of the packet and looks at their scopes. try_packet demands that a packet
// written by this code can be read again, which holds only for names within the limit; others are
// dropped before that.
static bool can_be_read(const packet_record &packet) {
    std::vector<nmb_name> names;
    if (packet.packet_type() == DGRAM_PACKET)
        names = {packet.dgram().source_name, packet.dgram().dest_name};
    else
        for (const auto *records :
             {&packet.nmb().answers, &packet.nmb().nsrecs, &packet.nmb().additional})
            for (const nmb_record &record : *records)
                names.push_back(record.rr_name);
    // Only this kind of body has a question, and asking the other kind for it would fail.
    if (packet.packet_type() == NMB_PACKET)
        names.push_back(packet.nmb().q_name);
    return std::ranges::all_of(names,
                               [](const nmb_name &name) { return has_labels(name.scope, 10); });
}

static void try_packet(bytes input, int type) {
    const auto packet = parse_packet(input, type, {}, 137);
    if (!packet || !can_be_read(*packet))
        return;
    if (type == NMB_PACKET)
        debug_nmb_packet(*packet);
    else
        match_mailslot_name(packet->dgram(), "\\MAILSLOT\\NET\\GETDC");
    packet_image(*packet);
    // The input may spell the same packet in another way, so the first packet built here is the
    // measure for the second.
    const DATA_BLOB first = build_packet(*packet);
    const auto again = parse_packet(first, type, {}, 137);
    assert(again);
    expect_same(text_of(build_packet(*again)), text_of(first));
}

static void try_node_status(bytes input) {
    node_status_extra extra;
    // An entry takes 18 bytes, so the reader may not report more than the input has room for: the
    // seed of 43 bytes can hold two, which take 36, but not three, which take 54.
    assert(parse_node_status(input, &extra).size() * 18 <= input.size());
}

// Both readers get the same bytes, whichever kind of answer they are. What they find is not used.
static void try_dns(bytes input) {
    std::vector<dns_rr_srv> servers;
    std::vector<dns_rr_ns> name_servers;
    read_srv_reply(input, servers);
    read_ns_reply(input, name_servers);
}

// The same limit for the names in a controller's answer, here at most eight dots. All are checked,
// whichever of the forms was read.
static bool can_be_read(const netlogon_samlogon_response &r) {
    const NETLOGON_SAM_LOGON_RESPONSE_EX &ex = r.nt5_ex;
    for (const std::string *name :
         {&r.nt5.forest, &r.nt5.dns_domain, &r.nt5.pdc_dns_name, &ex.forest, &ex.dns_domain,
          &ex.pdc_dns_name, &ex.domain, &ex.pdc_name, &ex.user_name, &ex.server_site,
          &ex.client_site, &ex.next_closest_site})
        if (!has_labels(*name, 9))
            return false;
    return true;
}

// Prints all three forms, so a difference in any printed field shows up, also in one that should
// have stayed empty.
static std::string shown(const netlogon_samlogon_response &r) {
    return ndr_print_struct_string("r", r.nt4) + ndr_print_struct_string("r", r.nt5) +
           ndr_print_struct_string("r", r.nt5_ex);
}

static void try_ping(bytes input) {
    netlogon_samlogon_response r, first, second;
    DATA_BLOB blob;
    if (!NT_STATUS_IS_OK(pull_netlogon_samlogon_response(input, r)) || !can_be_read(r) ||
        !NT_STATUS_IS_OK(push_netlogon_samlogon_response(blob, r)))
        return;
    // The first reading of our own bytes is the measure, not the reading of the input, from which
    // writing may drop something. The blob is then overwritten with the second writing.
    assert(NT_STATUS_IS_OK(pull_netlogon_samlogon_response(blob, first)));
    assert(NT_STATUS_IS_OK(push_netlogon_samlogon_response(blob, first)));
    assert(NT_STATUS_IS_OK(pull_netlogon_samlogon_response(blob, second)));
    expect_same(shown(second), shown(first));
    map_netlogon_samlogon_response(r);
}

static void try_ldap(bytes input) {
    const auto read = [](bytes from, ldap_message &message) {
        // The decoder works on the caller's bytes without a copy, so they have to outlive this
        // call.
        asn1_data asn1;
        asn1_load_nocopy(asn1, from);
        return NT_STATUS_IS_OK(ldap_decode(asn1, message));
    };
    ldap_message message;
    DATA_BLOB first, second;
    if (!read(input, message) || !ldap_encode(message, first))
        return;
    assert(read(first, message)); // numbers come without a sign, so -1 is 255 now
    // Only from this second writing on must the bytes stay the same, so the first one is
    // overwritten and not compared.
    assert(ldap_encode(message, first));
    assert(read(first, message));
    assert(ldap_encode(message, second));
    expect_same(text_of(second), text_of(first));
}

// The position in this table is the first byte of an input. The numbers given to seed below depend
// on this order, so a new reader belongs at the end.
static void (*const readers[])(bytes) = {
    [](bytes input) { try_packet(input, NMB_PACKET); },
    [](bytes input) { try_packet(input, DGRAM_PACKET); },
    try_node_status,
    try_dns,
    try_ping,
    try_ldap,
};

static std::string seed(int reader, const DATA_BLOB &blob) {
    return char(reader) + std::string(text_of(blob));
}

static packet_record name_answer() {
    packet_record packet;
    nmb_packet &nmb = packet.body.emplace<nmb_packet>();
    nmb.response = true;
    nmb.qdcount = 1;
    nmb.q_name = {"FRED", "CORP.LAN", 0x20};
    // Twelve bytes are two addresses of six, each with two bytes of flags and four of address.
    nmb.answers = {{nmb.q_name, NMB_TYPE_ADDRESS, NMB_CLASS_IN, 0, DATA_BLOB(12)}};
    nmb.additional = nmb.answers;
    return packet;
}

static packet_record mailslot_write() {
    packet_record packet;
    dgram_packet &dgram = packet.body.emplace<dgram_packet>();
    dgram.msg_type = 0x11;
    dgram.source_name = dgram.dest_name = {"FRED", "", 0x20};
    dgram.data = DATA_BLOB(69);
    // Byte 32, behind the SMB header, counts the 16-bit words that follow. 33 + 2 * 17 + 2 bytes
    // for the length of the data make 69, which is where the mailslot name gets appended.
    dgram.data[32] = 17;
    data_blob_append(dgram.data, data_blob_string_const_null("\\MAILSLOT\\NET\\GETDC"));
    return packet;
}

static netlogon_samlogon_response controller(uint32_t version) {
    netlogon_samlogon_response r;
    r.ntver = r.nt4.nt_version = r.nt5.nt_version = version;
    r.nt5.forest = r.nt5_ex.forest = r.nt5_ex.dns_domain = "example.lan";
    // The flags ask for the optional parts of the longest form, so that its seed holds them too.
    r.nt5_ex.nt_version =
        version | NETLOGON_NT_VERSION_5EX_WITH_IP | NETLOGON_NT_VERSION_WITH_CLOSEST_SITE;
    return r;
}

static ldap_message search() {
    ldap_message message;
    message.type = LDAP_TAG_SearchRequest;
    auto &request = message.r.emplace<ldap_SearchRequest>();
    // One filter with nearly every kind of node: and, or, not, equality, substrings, comparison,
    // extended match and presence. The text is fixed, so the result is used without a test.
    request.tree = *xdir_parse_tree("(&(a=b)(!(c=*d*e))(|(f>=1)(g:dn:1.2:=h)(i=*)))");
    request.attributes = {"NetLogon"};
    return message;
}

std::vector<std::string> seeds() {
    std::vector<std::string> all{seed(0, build_packet(name_answer())),
                                 seed(1, build_packet(mailslot_write())),
                                 seed(2, DATA_BLOB(43, 2))};
    const char dns[] = "\0\1\x81\x80\0\1\0\1\0\0\0\1\1x\0\0\x21\0\1"         // x, SRV?
                       "\xC0\x0C\0\x21\0\1\0\0\0\0\0\x09\0\0\0\0\1\x85\1a\0" // a:389
                       "\1a\0\0\1\0\1\0\0\0\0\0\4\x0A\0\0\1";                // a is 10.0.0.1
    // The packet is full of zero bytes, so its length is given; one is taken off for the zero that
    // ends the literal.
    all.push_back(char(3) + std::string(dns, sizeof dns - 1));
    DATA_BLOB blob;
    // One seed for each of the three forms of the answer. The blob is used again each time, as
    // seed copies it.
    for (uint32_t version : {NETLOGON_NT_VERSION_1, NETLOGON_NT_VERSION_5, NETLOGON_NT_VERSION_5EX})
        if (NT_STATUS_IS_OK(push_netlogon_samlogon_response(blob, controller(version))))
            all.push_back(seed(4, blob));
    ldap_message entry;
    entry.type = LDAP_TAG_SearchResultEntry;
    entry.r = ldap_SearchResEntry{"", {{0, "NetLogon", {"value"}}}};
    for (const ldap_message &message : {search(), entry})
        if (ldap_encode(message, blob))
            all.push_back(seed(5, blob));
    return all;
}

void try_input(std::string_view input) {
    // The remainder makes any first byte valid: with six readers, 8 leads to number 2, the node
    // status. An empty input has no such byte and is left out.
    if (!input.empty())
        readers[uint8_t(input[0]) % std::size(readers)](bytes_of(input.substr(1)));
}
