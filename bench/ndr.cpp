// What descriptions cost: against code written by hand over the same functions, and with the
// number of records.
#include "bench/measure.h"
#include "ndr/security.h"
#include "ndr/svcctl.h"

#include <cstdio>

// Times round trips through NDR, from structure to bytes and back. For a security descriptor, a
// pair of functions written out here and the library's pair go through the same loop in
// descriptor_seconds, which works because their signatures match. For arrays of services,
// service_seconds runs at two sizes to show how the time grows. Errors go to check, which ends the
// process, so a time is printed only if the calls reported success.
constexpr int whole = NDR_DO_SCALARS | NDR_DO_BUFFERS;

static void check(ndr_error_code code) {
    if (code != NDR_ERR_SUCCESS) {
        fprintf(stderr, "%s\n", ndr_errstr(code).c_str());
        exit(1);
    }
}

// ---- by hand

static ndr_error_code push_by_hand(ndr_push &ndr, int pass, const security_descriptor &sd) {
    ndr_set_flags(ndr.flags, NDR_LITTLE_ENDIAN);
    // Needs a descriptor with a dacl. It covers the shape that main builds, without owner, group
    // or sacl.
    const security_acl &acl = *sd.dacl;
    NDR_CHECK(ndr_push_align(ndr, 4));
    NDR_CHECK(ndr_push_uint8(ndr, pass, sd.revision));
    NDR_CHECK(ndr_push_uint16(ndr, pass, sd.type));
    // The four offsets of the header in their order on the wire: owner, group, sacl, dacl. The
    // first three are null.
    for (const void *target :
         {(const void *)nullptr, (const void *)nullptr, (const void *)nullptr, (const void *)&acl})
        NDR_CHECK(ndr_push_relative_ptr1(ndr, target));
    // The address of acl ties the three calls together: the offset reserved above belongs to the
    // body written between start and end.
    NDR_CHECK(ndr_push_relative_ptr2_start(ndr, &acl));
    NDR_CHECK(ndr_push_align(ndr, 4));
    NDR_CHECK(ndr_push_uint8(ndr, pass, acl.revision));
    // Size and count come from the entries themselves, not from the fields of acl. With 100
    // entries of 36 bytes (8 and a SID of 28) after a header of 8, this is 3608, well within 16
    // bits.
    NDR_CHECK(ndr_push_uint16(ndr, pass, uint16_t(ndr_size_security_acl(acl))));
    NDR_CHECK(ndr_push_uint32(ndr, pass, uint32_t(acl.aces.size())));
    for (const security_ace &ace : acl.aces) {
        NDR_CHECK(ndr_push_align(ndr, 4));
        NDR_CHECK(ndr_push_uint8(ndr, pass, ace.type));
        NDR_CHECK(ndr_push_uint8(ndr, pass, ace.flags));
        NDR_CHECK(ndr_push_uint16(ndr, pass, uint16_t(ndr_size_security_ace(ace))));
        NDR_CHECK(ndr_push_uint32(ndr, pass, ace.access_mask));
        NDR_CHECK(ndr_push_dom_sid(ndr, pass, ace.trustee));
    }
    return ndr_push_relative_ptr2_end(ndr, &acl);
}

static ndr_error_code pull_by_hand(ndr_pull &ndr, int pass, security_descriptor &sd) {
    ndr_set_flags(ndr.flags, NDR_LITTLE_ENDIAN);
    uint32_t places[4];
    NDR_CHECK(ndr_pull_align(ndr, 4));
    NDR_CHECK(ndr_pull_uint8(ndr, pass, sd.revision));
    NDR_CHECK(ndr_pull_uint16(ndr, pass, sd.type));
    // All four offsets are read to get past them, but only the last, for the dacl, is followed.
    for (uint32_t &place : places)
        NDR_CHECK(ndr_pull_uint32(ndr, pass, place));
    security_acl &acl = sd.dacl.emplace();
    // Notes the offset under the address of acl, and the next call uses that address to move to
    // the body. The acl must therefore be in its final place already, which emplace sees to.
    NDR_CHECK(ndr_pull_relative_ptr1(ndr, &acl, places[3]));
    NDR_CHECK(ndr_pull_relative_ptr2(ndr, &acl));
    NDR_CHECK(ndr_pull_align(ndr, 4));
    NDR_CHECK(ndr_pull_uint8(ndr, pass, acl.revision));
    NDR_CHECK(ndr_pull_uint16(ndr, pass, acl.size));
    NDR_CHECK(ndr_pull_uint32(ndr, pass, acl.num_aces));
    // Has to come before the resize: the count is read from the data and would otherwise alone
    // decide how much is allocated.
    NDR_CHECK(ndr_pull_need_elements(ndr, acl.num_aces, 4));
    acl.aces.resize(acl.num_aces);
    for (security_ace &ace : acl.aces) {
        // Taken before the entry is read, so that the last step can tell how much of it was used.
        uint32_t start = ndr.offset;
        NDR_CHECK(ndr_pull_align(ndr, 4));
        NDR_CHECK(ndr_pull_uint8(ndr, pass, ace.type));
        NDR_CHECK(ndr_pull_uint8(ndr, pass, ace.flags));
        NDR_CHECK(ndr_pull_uint16(ndr, pass, ace.size));
        NDR_CHECK(ndr_pull_uint32(ndr, pass, ace.access_mask));
        NDR_CHECK(ndr_pull_dom_sid(ndr, pass, ace.trustee));
        // Moves past whatever the entry declares beyond the fields read: of 40 bytes with 36 read,
        // 4 are skipped.
        NDR_CHECK(ndr_pull_advance(ndr, ace.size - (ndr.offset - start)));
    }
    return NDR_ERR_SUCCESS;
}

// Each trip uses new push and pull objects, so making and destroying them counts for both sides
// alike.
template <class Push, class Pull>
static double descriptor_seconds(const security_descriptor &sd, Push push, Pull pull) {
    return best_seconds([&] {
        for (int i = 0; i < 500; i++) {
            ndr_push out;
            check(push(out, whole, sd));
            ndr_pull in(ndr_push_blob(out));
            security_descriptor back;
            check(pull(in, whole, back));
        }
    });
}

// ---- many records

static double service_seconds(size_t count) {
    // The records are built before the timing starts; the vector that receives them is made within
    // it.
    std::vector<ENUM_SERVICE_STATUSW> services(count);
    for (size_t i = 0; i < count; i++) {
        services[i].service_name = "service" + std::to_string(i);
        services[i].display_name = "The service with the number " + std::to_string(i);
    }
    return best_seconds([&] {
        ndr_push out;
        check(ndr_push_ENUM_SERVICE_STATUSW_array(out, services));
        ndr_pull in(ndr_push_blob(out));
        std::vector<ENUM_SERVICE_STATUSW> back(count);
        check(ndr_pull_ENUM_SERVICE_STATUSW_array(in, back));
    });
}

int main() {
    security_ace ace;
    ace.trustee = *dom_sid_parse_hmem("S-1-5-21-1-2-3-1000");
    security_descriptor sd;
    sd.dacl = security_acl{SECURITY_ACL_REVISION_NT4, 0, 100, {100, ace}};
    double by_hand = descriptor_seconds(sd, push_by_hand, pull_by_hand),
           described =
               descriptor_seconds(sd, ndr_push_security_descriptor, ndr_pull_security_descriptor);
    printf("descriptor of 100 entries: %.2f times the time of code written by hand (at most 1.5)\n",
           described / by_hand);
    // Ten times the records should take about ten times as long. Quadratic work would come near
    // 100, so a limit of 15 tells the two apart.
    double few = service_seconds(4000), many = service_seconds(40000);
    printf("40,000 services: %.1f times the time of 4,000 (at most 15)\n", many / few);
}
