#include "passdb/machine_sid.h"

#include "base/bytes.h"
#include "base/fault.h"
#include "base/random.h"
#include "base/util_file.h"
#include "config/loadparm.h"
#include "config/util_names.h"
#include "dbwrap/dbwrap_util.h"
#include "passdb/log.h"
#include "passdb/secrets.h"
#include "security/util_sid.h"

#include <cerrno>
#include <cstring>
#include <unistd.h>

static std::optional<dom_sid> global_sam_sid;

// Stores the machine's SID under a name that it goes by. A damaged one is not replaced where all
// accounts are part of the SID that it was.
static bool store_sid(const std::string &name, const dom_sid &sid, const char *failure) {
    const bool has_accounts = name == global_myname() || is_domain_controller();
    dom_sid old;
    if (has_accounts && secrets_fetch(domain_sid_keystr(name)) &&
        !secrets_fetch_domain_sid(name, old))
        PASSDB_LOG(0, "pdb_generate_sam_sid: The SID stored for %s is damaged.\n", name.c_str());
    else if (secrets_store_domain_sid(name, sid))
        return true;
    PASSDB_LOG(0, "pdb_generate_sam_sid: %s\n", failure);
    return false;
}

// "MACHINE.SID" is where older versions kept it. False when it is there and cannot be read.
static bool read_legacy_sid(const std::string &path, std::optional<dom_sid> &sid) {
    const auto lines = file_lines_load(path);
    if (!lines && errno != ENOENT) {
        PASSDB_LOG(0, "pdb_generate_sam_sid: Can't read %s: %s\n", path.c_str(), strerror(errno));
        return false;
    }
    if (lines && !lines->empty())
        sid = string_sid_hmem(lines->front());
    return true;
}

static dom_sid random_sid() {
    uint8_t random[12];
    generate_random_buffer(random);
    dom_sid sid = global_sid_NT_Authority;
    sid_append_rid(sid, 21);
    for (int i = 0; i < 3; i++)
        sid_append_rid(sid, get_le32(random + 4 * i));
    return sid;
}

static std::optional<dom_sid> pdb_generate_sam_sid(const std::string &legacy_file,
                                                   bool &from_legacy_file) {
    // A domain controller shares the SID of its domain.
    const bool is_dc = is_domain_controller();
    dom_sid sid;
    if (is_dc && secrets_fetch_domain_sid(lp_workgroup(), sid))
        return sid;

    bool stored = true;
    std::optional<dom_sid> old_sid;
    if (secrets_fetch_domain_sid(global_myname(), sid)) {
        if (is_dc)
            stored = store_sid(lp_workgroup(), sid, "Can't store domain SID as a pdc/bdc.");
    } else if (!read_legacy_sid(legacy_file, old_sid)) {
        stored = false;
    } else if (old_sid) {
        sid = *old_sid;
        from_legacy_file = true;
        stored = store_sid(global_myname(), sid, "Failed to store SID from file.") &&
                 (is_dc || store_sid(lp_workgroup(), sid, "Failed to store domain SID from file."));
    } else {
        sid = random_sid();
        stored =
            store_sid(global_myname(), sid, "Failed to store generated machine SID.") &&
            (!is_dc || store_sid(lp_workgroup(), sid, "Failed to store generated domain SID."));
    }
    return stored ? std::optional(sid) : std::nullopt;
}

std::optional<dom_sid> find_global_sam_sid(const char *&failure) {
    if (global_sam_sid)
        return global_sam_sid;
    const auto fail = [&](const char *what) {
        failure = what;
        return std::nullopt;
    };
    db_context *db = secrets_db_ctx();
    if (!db)
        return fail("could not open secrets db");

    std::string legacy_file = lp_private_dir() + "/MACHINE.SID";
    bool from_legacy_file = false;
    std::optional<dom_sid> sid;
    { // Of two processes on a new system, the second finds what the first has stored.
        db_transaction transaction(*db, "could not cancel transaction on secrets db");
        if (!transaction.started())
            return fail("could not start transaction on secrets db");
        sid = pdb_generate_sam_sid(legacy_file, from_legacy_file);
        if (sid && !dom_sid_add_rid(*sid, 0))
            return fail("the stored machine SID leaves no room for accounts");
        if (sid && !transaction.commit())
            return fail("could not start commit secrets db");
    }
    if (!sid)
        return fail("could not generate a machine SID");
    if (from_legacy_file)
        unlink(legacy_file.c_str()); // only now is the SID safe elsewhere
    global_sam_sid = sid;
    return sid;
}

dom_sid get_global_sam_sid() {
    const char *failure;
    const auto sid = find_global_sam_sid(failure);
    if (!sid)
        smb_panic(failure);
    return *sid;
}

void reset_global_sam_sid() { global_sam_sid.reset(); }

dom_sid local_sid(uint32_t rid) { return *dom_sid_add_rid(get_global_sam_sid(), rid); }

bool sid_check_is_domain(const dom_sid &sid) { return sid_equal(sid, get_global_sam_sid()); }

bool sid_check_is_in_our_domain(const dom_sid &sid) {
    uint32_t rid;
    return sid_peek_check_rid(get_global_sam_sid(), sid, rid);
}
