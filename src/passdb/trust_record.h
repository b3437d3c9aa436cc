#pragma once
// The stored password of a trusted domain.
#include "base/data_blob.h"
#include "base/dom_sid.h"
#include "base/secret.h"
#include <ctime>
#include <optional>
#include <span>
#include <string>

struct TRUSTED_DOM_PASS {
    std::string uni_name; // the domain
    secret pass;
    time_t mod_time = 0;
    dom_sid domain_sid;
};

// None for a name or a password that has no form in the record, and for a damaged record. A name
// of more than 32 UTF-16 units is cut.
std::optional<secret> push_TRUSTED_DOM_PASS(const TRUSTED_DOM_PASS &record);
std::optional<TRUSTED_DOM_PASS> pull_TRUSTED_DOM_PASS(std::span<const uint8_t> bytes);
