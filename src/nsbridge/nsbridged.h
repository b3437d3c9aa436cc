#pragma once
// One exchange with the daemon of the name-service bridge. The connection is made by the first
// request and stays open for later ones; a child of this process makes its own. Calls block.
#include "base/nterr.h"
#include "nsbridge/record.h"

#include <nss.h> // nss_status: success, not found, unavailable, try again
#include <string>

// Where the daemon is, and how long a second lasts. Tests set both.
struct nsbridged_place {
    std::string directory = "/tmp/.nsbridged";
    int second_ms = 1000;
};
inline nsbridged_place nsbridged;

// "Not found" is the daemon's no. Without an answer the response is all zero. The privileged ones
// go over a socket that the daemon offers to some callers only.
nss_status nsbridged_request_response(nsbr_command command, const nsbr_request_record &request = {},
                                      nsbr_response_record *response = nullptr);
nss_status nsbridged_priv_request_response(nsbr_command command,
                                           const nsbr_request_record &request = {},
                                           nsbr_response_record *response = nullptr);
const char *nss_err_str(int status);
void nsbridge_close_sock();

// The same, with the codes of the client's calls.
nsbcErr nsbcRequestResponse(nsbr_command command, const nsbr_request_record &request = {},
                            nsbr_response_record *response = nullptr);
nsbcErr nsbcRequestResponsePriv(nsbr_command command, const nsbr_request_record &request = {},
                                nsbr_response_record *response = nullptr);
