#pragma once
// The account-password tool: everything from the command line to the exit status.

struct options;
class tool_services;

int credtable_main(int argc, char **argv);

// The work itself, once configuration and logging stand. Gives the exit status.
int change_passwords(tool_services &services, options &o);
