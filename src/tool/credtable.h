#pragma once
// The account-password tool: everything from the command line to the exit status.

int credtable_main(int argc, char **argv);
