// Which processes of the suite run on this machine, and which shares they serve. The file server
// writes the records.
#pragma once

#include "base/server_id.h"
#include "dbwrap/dbwrap.h"

// As far as this system reads a record.
struct connections_data {
    server_id pid;
    int32_t cnum; // -1: the process itself, not a share
    std::string servicename;
    uint32_t bcast_msg_flags; // the broadcasts that it wants
};

// Opens once; the first access decides. False when the file cannot be had.
bool connections_init(bool read_write);

// Negative: there is no such file. The record may be deleted from the callback.
int connections_traverse(const db_visitor &visit);
int connections_forall(const std::function<int(db_record *rec, const connections_data &data)> &fn);

db_record *connections_fetch_record(HMEM_CTX *mem_ctx, KVS_DATA key);
// The record of this process for a share, or for itself with cnum -1.
db_record *connections_fetch_entry(HMEM_CTX *mem_ctx, int32_t cnum, std::string_view name);
