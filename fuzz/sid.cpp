// Security identifiers, as text and as bytes.
#include "fuzz.h"
#include "security/util_sid.h"

std::vector<std::string> seeds() {
    dom_sid sid;
    uint8_t bytes[28];
    string_to_sid(sid, "S-1-5-21-1-2-3-500");
    sid_linearize(bytes, sid);
    return {"S-1-5-21-1-2-3-500", "s-1-5-", std::string(text_of(std::span(bytes)))};
}

void try_input(std::string_view input) {
    const std::string text(input);
    dom_sid sid, again;
    // A negative authority is shown as a number that the strict parser cuts.
    if (dom_sid_parse(text, sid) && sid.id_auth[2] < 0x80)
        assert(dom_sid_parse(dom_sid_string(sid), again) && again == sid);
    if (string_to_sid(sid, text))
        assert(string_to_sid(again, sid_string_hmem(sid)) && again == sid);
    if (sid_parse(data_blob_string_const(input), sid)) {
        uint8_t bytes[68];
        assert(sid_linearize(bytes, sid) && sid_parse(bytes, again) && again == sid);
    }
}
