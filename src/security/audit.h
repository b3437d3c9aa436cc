#pragma once
// Names of the audit categories and policies of the local security authority.
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Null when there is none of that number.
const char *audit_category_str(uint32_t category);    // "LSA_AUDIT_CATEGORY_LOGON"
const char *audit_param_str(uint32_t category);       // "LOGON"
const char *audit_description_str(uint32_t category); // "Logon events"

enum : uint32_t { AUDIT_POLICY_SUCCESS = 1, AUDIT_POLICY_FAILURE = 2 };
std::optional<std::string> audit_policy_str(uint32_t policy); // "Success, Failure"

bool get_audit_category_from_param(std::string_view param, uint32_t &category); // else 0xFFFFFFFF
