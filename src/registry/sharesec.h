#pragma once
// Who may connect to a share: a security descriptor for each, in "share_info.kvs" of the state
// directory. Names of shares are taken as they are, case included.
#include "security/util_seaccess.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

bool share_info_db_init();
// Everybody has the given rights; a generic right stands beside what it means for files.
security_descriptor get_share_security_default(uint32_t access);
// Everybody may do everything where none is stored. None: the database or the record cannot be
// read.
std::optional<security_descriptor> get_share_security(const std::string &share);
bool set_share_security(const std::string &share, const security_descriptor &sd);
// With a test, the descriptor stays when that is false once no other process can change it.
bool delete_share_security(const std::string &share, const std::function<bool()> &still = {});
bool share_access_check(const NT_USER_TOKEN &token, const std::string &share,
                        uint32_t desired_access);

// The short form in the files of user shares, "S-1-1-0:R,S-1-5-32-544:F": full access, reading, or
// denied (D). The empty text lets everybody read.
std::optional<security_descriptor> parse_usershare_acl(std::string_view text);
