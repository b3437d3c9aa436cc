#pragma once
// Shares that ordinary users define, each by a small file in the directory "usershare path":
//
//   #VERSION 2
//   path=/home/joe/public
//   comment=For everybody
//   usershare_acl=S-1-1-0:R
//   guest_ok=n
//
// Whoever may write there decides what the file says; the checks decide what it can do.
#include <string>

// Loads what is new or has changed and drops what has gone. Gives the number of all services.
int load_usershare_shares();
int load_usershare_service(const std::string &name); // one of them: its index, or -1

// One file, wherever it lies. template_service below 0: like the defaults of services.
int process_usershare_file(const std::string &directory, const std::string &name,
                           int template_service);
