#pragma once
// The interfaces that this suite knows, and the pipes where servers offer them.
#include "ndr/ndr_interface.h"

// Null: unknown. The version counts, and the first match wins.
const ndr_interface_table *get_iface_from_syntax(const ndr_syntax_id &syntax);
const ndr_interface_table *get_iface_from_name(std::string_view name); // "samr"
// Adds a table that is not there yet; it must live as long as the program.
bool smb_register_ndr_interface(const ndr_interface_table *table);

// "\\samr", with its backslash. Without a pipe a text that describes the interface.
std::string get_pipe_name_from_syntax(const ndr_syntax_id &syntax);

// Those of which no call is declared; the others stand in ndr/ with their calls.
extern const ndr_interface_table ndr_table_dssetup, ndr_table_srvsvc, ndr_table_wkssvc,
    ndr_table_winreg, ndr_table_spoolss, ndr_table_netdfs, ndr_table_initshutdown, ndr_table_svcctl,
    ndr_table_eventlog, ndr_table_ntsvcs, ndr_table_drsuapi;
