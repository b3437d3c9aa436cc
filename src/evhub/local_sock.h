#pragma once
// Sockets to other processes of this machine. Both give -1 on failure.
#include <string>
#include <sys/types.h>

// Listens under a name in a directory that belongs to the user who started this process and has
// exactly these permissions. A missing directory is made.
int create_pipe_sock(const std::string &directory, const std::string &name, mode_t permissions);
// Runs a command whose standard input and output are the other end of the returned socket.
int sock_exec(const std::string &command);
