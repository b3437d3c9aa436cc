// The text password file as a backend.
#include "passdb/pdb.h"

static NTSTATUS init(pdb_methods *&, const char *) { return NT_STATUS_NOT_IMPLEMENTED; }

NTSTATUS pdb_credtable_init() {
    return smb_register_passdb(PASSDB_INTERFACE_VERSION, "credtable", init);
}
