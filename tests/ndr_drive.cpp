// ndr_drive reads, prints and writes marshalled records; run without arguments it shows how.
//
// NAME is a record, a union with its level ("winreg_Data:7") or half of a call ("samr:55:in"). IN
// and OUT are words joined by commas, or "-" for none: be, ndr64, noalign, hex, values, and all:
// bytes behind the record are an error.
#include "ndr/ndr_compression.h"
#include "ndr/testing.h"

#include <iostream>
#include <iterator>
#include <sstream>

namespace {

struct options {
    uint32_t flags = 0;
    bool all = false;
};

struct usage {};

options parse(const std::string &words) {
    static const std::map<std::string, uint32_t> flags = {{"be", NDR_BIG_ENDIAN},
                                                          {"ndr64", NDR_USE_NDR64},
                                                          {"noalign", NDR_NO_ALIGN},
                                                          {"hex", NDR_PRINT_HEX},
                                                          {"values", NDR_PRINT_SET_VALUES}};
    options result;
    std::istringstream list(words == "-" ? "" : words);
    for (std::string word; std::getline(list, word, ',');) {
        auto found = flags.find(word);
        if (word == "all")
            result.all = true;
        else if (found == flags.end())
            throw usage();
        else
            result.flags |= found->second;
    }
    return result;
}

std::string standard_input() {
    return {std::istreambuf_iterator<char>(std::cin), std::istreambuf_iterator<char>()};
}

int fail(const std::string &message) {
    std::cerr << message << "\n";
    return 1;
}

ndr_error_code read(any_record &record, options in) {
    DATA_BLOB input = unhex(standard_input());
    ndr_pull from(input);
    from.flags = in.flags;
    NDR_CHECK(record.pull(from));
    return in.all ? ndr_pull_all_read(from) : NDR_ERR_SUCCESS;
}

int pdu() {
    rpc_headers headers;
    prs_buffer in, out;
    DATA_BLOB bytes = unhex(standard_input());
    prs_give_memory(in, std::span(bytes));
    prs_switch_type(in, UNMARSHALL);
    if (!headers.code(in) || !prs_init(out, 0, nullptr, MARSHALL) || !headers.code(out))
        return fail("bad PDU");
    std::cout << data_blob_hex_string(out.buffer.first(prs_offset(out))) << "\n";
    return 0;
}

int algorithm(const std::string &name) {
    if (name != "mszip" && name != "xpress")
        throw usage();
    return name == "mszip" ? DRSUAPI_COMPRESSION_TYPE_MSZIP : DRSUAPI_COMPRESSION_TYPE_XPRESS;
}

int write_bytes(ndr_error_code code, std::span<const uint8_t> bytes) {
    if (code != NDR_ERR_SUCCESS)
        return fail(ndr_errstr(code));
    std::cout.write(reinterpret_cast<const char *>(bytes.data()), std::streamsize(bytes.size()));
    return 0;
}

int pack(const std::string &name) {
    ndr_push sub, plain;
    std::string input = standard_input();
    ndr_error_code code = ndr_guarded([&] {
        ndr_must(ndr_push_compression_start(sub, plain, algorithm(name), NDR_NO_SIZE));
        ndr_must(ndr_push_bytes(plain, input.data(), input.size()));
        ndr_must(ndr_push_compression_end(sub, plain, algorithm(name), NDR_NO_SIZE));
    });
    return write_bytes(code, ndr_push_blob(sub));
}

int unpack(const std::string &name, const std::string &length) {
    std::string input = standard_input();
    ndr_pull sub(data_blob_string_const(input)), plain;
    ndr_error_code code = ndr_pull_compression_start(sub, plain, algorithm(name),
                                                     uint32_t(strtoul(length.c_str(), nullptr, 0)));
    return write_bytes(code, plain.data);
}

// The record of this name, with the level behind its colon.
std::unique_ptr<any_record> find(const std::string &name) {
    size_t colon = name.find(':');
    for (auto &record : every_record()) {
        if (record->name == name)
            return std::move(record);
        if (record->name != name.substr(0, colon))
            continue;
        record->level = colon == name.npos ? 0 : uint32_t(strtoul(&name[colon + 1], nullptr, 0));
        return std::move(record);
    }
    throw usage();
}

int show(const std::string &name, options in) {
    auto record = find(name);
    if (ndr_error_code code = read(*record, in); code != NDR_ERR_SUCCESS)
        return fail(ndr_errstr(code));
    std::cout << ndr_print_string_with([&](ndr_print &ndr) {
        ndr.flags = in.flags;
        record->print(ndr);
    });
    return 0;
}

int recode(const std::string &name, options in, options out) {
    auto record = find(name);
    ndr_push to;
    to.flags = out.flags;
    ndr_error_code code = read(*record, in);
    if (code == NDR_ERR_SUCCESS)
        code = record->push(to);
    if (code != NDR_ERR_SUCCESS)
        return fail(ndr_errstr(code));
    std::cout << data_blob_hex_string(ndr_push_blob(to)) << "\n";
    return 0;
}

int run(const std::vector<std::string> &args) {
    auto words = [&](size_t i) { return args.size() > i ? args[i] : "-"; };
    if (args.size() == 1 && args[0] == "pdu")
        return pdu();
    if (args.size() == 2 && args[0] == "pack")
        return pack(args[1]);
    if (args.size() == 3 && args[0] == "unpack")
        return unpack(args[1], args[2]);
    if (args.size() >= 2 && args[0] == "print")
        return show(args[1], parse(words(2)));
    if (args.size() >= 2 && args[0] == "recode")
        return recode(args[1], parse(words(2)), parse(words(args.size() > 3 ? 3 : 2)));
    throw usage();
}

} // namespace

int main(int argc, char **argv) {
    try {
        return run({argv + 1, argv + argc});
    } catch (usage) {
        std::cerr << "usage: ndr_drive print NAME [IN]\n"
                     "       ndr_drive recode NAME [IN [OUT]]\n"
                     "       ndr_drive pdu\n"
                     "       ndr_drive pack mszip|xpress\n"
                     "       ndr_drive unpack mszip|xpress LENGTH\n";
        return 2;
    }
}
