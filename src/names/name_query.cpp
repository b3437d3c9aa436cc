#include "names/name_query.h"

#include "base/debug.h"
#include "base/random.h"
#include "config/loadparm.h"
#include "evhub/interface.h"
#include "evhub/socket_names.h"
#include "names/nmb_socket.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstring>

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// ---- what is near

int matching_len_bits(std::span<const uint8_t> a, std::span<const uint8_t> b) {
    const size_t size = std::min(a.size(), b.size());
    const size_t equal =
        size_t(std::ranges::mismatch(a.first(size), b.first(size)).in1 - a.begin());
    return int(equal * 8) + (equal < size ? std::countl_zero(uint8_t(a[equal] ^ b[equal])) : 0);
}

void sort_query_replies(std::span<uint8_t> entries, in_addr ip) {
    using entry = std::array<uint8_t, 6>;
    std::vector<entry> list(entries.size() / sizeof(entry));
    if (list.empty())
        return;
    const std::span own(reinterpret_cast<const uint8_t *>(&ip), 4);
    memcpy(list.data(), entries.data(), list.size() * sizeof(entry));
    std::ranges::stable_sort(list, std::ranges::greater(), [&](const entry &one) {
        return matching_len_bits(std::span(one).subspan(2), own);
    });
    memcpy(entries.data(), list.data(), list.size() * sizeof(entry));
}

// The lower, the nearer.
static std::pair<bool, int> distance(const sockaddr_storage &address) {
    int closeness = 0;
    for (int i = 0; i < iface_count(); i++)
        if (const sockaddr_storage *bcast = iface_n_bcast(i);
            bcast && bcast->ss_family == address.ss_family)
            closeness = std::max(
                closeness, matching_len_bits(sockaddr_bytes(address), sockaddr_bytes(*bcast)));
    if (iface_local(address))
        closeness += int(sockaddr_bytes(address).size()) * 8;
    return {address.ss_family != AF_INET, -closeness};
}

// Finds out only once for each entry how near it is.
template <class T, class Rank> static void sort_by_rank(std::vector<T> &list, const Rank &rank) {
    std::vector<std::pair<decltype(rank(list[0])), T>> ranked;
    for (const T &entry : list)
        ranked.emplace_back(rank(entry), entry);
    std::ranges::stable_sort(ranked, {}, [](const auto &entry) { return entry.first; });
    std::ranges::transform(ranked, list.begin(), [](const auto &entry) { return entry.second; });
}

static std::pair<std::pair<bool, int>, int> rank(const ip_service &entry) {
    return {distance(entry.ss), entry.port};
}

bool ip_service_compare(const ip_service &a, const ip_service &b) { return rank(a) < rank(b); }
void sort_ip_services(std::vector<ip_service> &list) { sort_by_rank(list, rank); }

// ---- asking

enum class reply { useless, useful, last };

// Sends a question up to so many times, until there is a useful reply, and shows its caller what
// comes back. False when it could not be sent.
template <class Take>
static bool ask(int fd, const nmb_packet &question, const sockaddr_storage &to, int sends,
                milliseconds retry_time, const Take &take) {
    packet_record packet;
    packet.ip = reinterpret_cast<const sockaddr_in &>(to).sin_addr;
    packet.port = nmb_transport.port;
    packet.send_fd = fd;
    packet.timestamp = time(nullptr);
    packet.body = question;
    // Numbers are soon guessed. But only root can send from the port of the name service, and what
    // was stored before the question is no answer to it.
    const packet_condition from_there = [&](const packet_record &answer) {
        const bool stored = answer.recv_fd == -1;
        return answer.nmb().response && answer.port == packet.port &&
               (question.bcast || answer.ip.s_addr == packet.ip.s_addr) &&
               (!stored || answer.timestamp >= packet.timestamp);
    };
    for (bool found = false; sends > 0 && !found; sends--) {
        if (!send_packet(packet))
            return false;
        const auto end = steady_clock::now() + retry_time;
        while (steady_clock::now() <= end) {
            const auto answer = receive_nmb_packet(fd, 90, question.name_trn_id, from_there);
            if (!answer)
                continue;
            debug_nmb_packet(*answer);
            const reply use = take(*answer);
            if (use == reply::last)
                return true;
            found |= use == reply::useful;
        }
    }
    return true;
}

static nmb_packet make_question(const nmb_name &name, uint16_t type) {
    nmb_packet question;
    uint8_t random[2];
    generate_random_buffer(random);
    question.name_trn_id = get_le16(random) % 0x7FFF;
    question.qdcount = 1;
    question.q_name = name;
    question.q_type = type;
    question.q_class = NMB_CLASS_IN;
    return question;
}

static const char *meaning(int rcode) {
    static constexpr const char *texts[] = {
        "Request was invalidly formatted.\n", "Problem with NBNS, cannot process name.\n",
        "The name requested does not exist.\n", "Unsupported request error.\n",
        "Query refused error.\n"};
    return rcode <= 5 ? texts[rcode - 1] : "Unrecognized error code.\n";
}

static int header_flags(const nmb_packet &nmb) {
    return (nmb.response ? NM_FLAGS_RS : 0) | (nmb.auth ? NM_FLAGS_AA : 0) |
           (nmb.trunc ? NM_FLAGS_TC : 0) | (nmb.rec_des ? NM_FLAGS_RD : 0) |
           (nmb.rec_avail ? NM_FLAGS_RA : 0) | (nmb.bcast ? NM_FLAGS_B : 0);
}

std::vector<sockaddr_storage> name_query(int fd, const std::string &name, int name_type, bool bcast,
                                         bool recurse, const sockaddr_storage &to, int &flags,
                                         bool *timed_out) {
    std::vector<sockaddr_storage> addresses;
    flags = 0;
    if (timed_out)
        *timed_out = false;
    if (lp_disable_netbios()) {
        DEBUG(5, "name_query(%s#%02x): netbios is disabled\n", name.c_str(), name_type);
        return addresses;
    }
    if (to.ss_family != AF_INET)
        return addresses;

    nmb_packet question = make_question(make_nmb_name(name, name_type), NMB_TYPE_ADDRESS);
    question.bcast = bcast;
    question.rec_des = recurse;
    const auto take = [&](const packet_record &packet) {
        const nmb_packet &answer = packet.nmb();
        if (answer.opcode == 0 && !bcast && answer.rcode) {
            DEBUG(3, "Negative name query response, rcode 0x%02x: %s", answer.rcode,
                  meaning(answer.rcode));
            flags = header_flags(answer);
            return reply::last;
        }
        if (answer.opcode || answer.bcast || answer.rcode || answer.answers.empty() ||
            answer.answers[0].rdata.size() < 6)
            return reply::useless;
        DEBUG(2, "Got a positive name query response from %s ( ", print_in_addr(packet.ip).c_str());
        const DATA_BLOB &data = answer.answers[0].rdata; // 2 bytes of flags, then an address
        for (size_t i = 0; i + 6 <= data.size(); i += 6) {
            in_addr ip;
            memcpy(&ip, &data[i + 2], 4);
            addresses.push_back(in_addr_to_sockaddr_storage(ip));
            DEBUG_MORE(2, "%s ", print_sockaddr(addresses.back()).c_str());
        }
        DEBUG_MORE(2, ")\n");
        flags |= header_flags(answer);
        constexpr size_t enough = 1000; // for anybody on the network may answer, again and again
        return bcast && addresses.size() < enough ? reply::useful : reply::last;
    };
    const int retry_ms = bcast ? nmb_transport.broadcast_ms : nmb_transport.unicast_ms;
    const bool sent = ask(fd, question, to, 3, milliseconds(retry_ms), take);
    if (timed_out)
        *timed_out = sent && flags == 0;
    sort_by_rank(addresses, distance);
    return addresses;
}

// The first byte says how many names there are; behind them stands the address of the network card.
std::vector<node_status> parse_node_status(std::span<const uint8_t> data,
                                           node_status_extra *extra) {
    constexpr size_t entry_size = 18;
    std::vector<node_status> names;
    size_t place = 1;
    for (int count = data.empty() ? 0 : data[0]; count > 0 && place + entry_size <= data.size();
         count--, place += entry_size) {
        const std::string name = nmb_trimmed({&data[place], &data[place] + 15});
        names.push_back({name, data[place + 15], data[place + 16]});
        DEBUG(10, "%s#%02x: flags = 0x%02x\n", name.c_str(), names.back().type, names.back().flags);
    }
    if (extra)
        *extra = {};
    if (extra && !data.empty() && names.size() == data[0] && place + 6 <= data.size())
        std::copy_n(&data[place], 6, extra->mac_addr.begin());
    return names;
}

std::vector<node_status> node_status_query(int fd, const nmb_name &name, const sockaddr_storage &to,
                                           node_status_extra *extra) {
    std::vector<node_status> names;
    if (to.ss_family != AF_INET)
        return names;
    ask(fd, make_question(name, NMB_TYPE_STATUS), to, 2, milliseconds(nmb_transport.unicast_ms),
        [&](const packet_record &packet) {
            const nmb_packet &answer = packet.nmb();
            if (answer.opcode || answer.bcast || answer.rcode || answer.answers.empty() ||
                answer.answers[0].rr_type != NMB_TYPE_STATUS)
                return reply::useless;
            names = parse_node_status(answer.answers[0].rdata, extra);
            return reply::last;
        });
    return names;
}
