#pragma once
// An interface for tests of DCE/RPC: its server gives back what it gets, in all shapes that the
// transfer syntax knows.
#include "ndr/ndr_interface.h"

// ---- records

struct echo_info1 {
    uint8_t v = 0;

    static constexpr auto ndr_name = "echo_info1";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) { v("v", r.v); }
};
struct echo_info2 {
    uint16_t v = 0;

    static constexpr auto ndr_name = "echo_info2";
    static constexpr uint32_t ndr_align = 2;
    static void ndr(auto &v, auto &r) { v("v", r.v); }
};
struct echo_info3 {
    uint32_t v = 0;

    static constexpr auto ndr_name = "echo_info3";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) { v("v", r.v); }
};
struct echo_info4 {
    uint64_t v = 0;

    static constexpr auto ndr_name = "echo_info4";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) { v("v", r.v, wire::hyper); }
};
struct echo_info5 {
    uint8_t v1 = 0;
    uint64_t v2 = 0;

    static constexpr auto ndr_name = "echo_info5";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("v1", r.v1);
        v("v2", r.v2, wire::hyper);
    }
};
struct echo_info6 {
    uint8_t v1 = 0;
    echo_info1 info1;

    static constexpr auto ndr_name = "echo_info6";
    static constexpr uint32_t ndr_align = 1;
    static void ndr(auto &v, auto &r) {
        v("v1", r.v1);
        v("info1", r.info1);
    }
};
struct echo_info7 {
    uint8_t v1 = 0;
    echo_info4 info4;

    static constexpr auto ndr_name = "echo_info7";
    static constexpr uint32_t ndr_align = 8;
    static void ndr(auto &v, auto &r) {
        v("v1", r.v1);
        v("info4", r.info4);
    }
};

struct echo_Info { // the levels are the numbers of the members
    echo_info1 info1;
    echo_info2 info2;
    echo_info3 info3;
    echo_info4 info4;
    echo_info5 info5;
    echo_info6 info6;
    echo_info7 info7;

    static constexpr auto ndr_name = "echo_Info";
    static constexpr uint32_t ndr_align = 8;
    static constexpr auto ndr_level = wire::level16;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case 1:
            return v("info1", r.info1);
        case 2:
            return v("info2", r.info2);
        case 3:
            return v("info3", r.info3);
        case 4:
            return v("info4", r.info4);
        case 5:
            return v("info5", r.info5);
        case 6:
            return v("info6", r.info6);
        case 7:
            return v("info7", r.info7);
        default:
            return v.bad_level(level);
        }
    }
};

enum echo_Enum1 : uint16_t { ECHO_ENUM1 = 1, ECHO_ENUM2 = 2 };
enum echo_Enum1_32 : uint32_t { ECHO_ENUM1_32 = 1, ECHO_ENUM2_32 = 2 };
inline constexpr ndr_value_name echo_Enum1_names[] = {{ECHO_ENUM1, "ECHO_ENUM1"},
                                                      {ECHO_ENUM2, "ECHO_ENUM2"}};
inline constexpr ndr_value_name echo_Enum1_32_names[] = {{ECHO_ENUM1_32, "ECHO_ENUM1_32"},
                                                         {ECHO_ENUM2_32, "ECHO_ENUM2_32"}};

struct echo_Enum2 {
    uint16_t e1 = ECHO_ENUM1;
    uint32_t e2 = ECHO_ENUM1_32;

    static constexpr auto ndr_name = "echo_Enum2";
    static constexpr uint32_t ndr_align = 4;
    static void ndr(auto &v, auto &r) {
        v("e1", r.e1, wire::enumeration<wire::uint1632_form>{echo_Enum1_names});
        v("e2", r.e2, wire::enumeration<>{echo_Enum1_32_names});
    }
};
struct echo_Enum3 {
    uint16_t e1 = ECHO_ENUM1;
    echo_Enum2 e2;

    static constexpr auto ndr_name = "echo_Enum3";
    static constexpr uint32_t ndr_align = 4;
    static constexpr auto ndr_level = wire::level1632;
    static void ndr(auto &v, auto &r, uint32_t level) {
        switch (level) {
        case ECHO_ENUM1:
            return v("e1", r.e1, wire::enumeration<wire::uint1632_form>{echo_Enum1_names});
        case ECHO_ENUM2:
            return v("e2", r.e2);
        default:
            return v.bad_level(level);
        }
    }
};

struct echo_Surrounding {
    uint32_t x = 0;
    std::vector<uint16_t> surrounding;

    static constexpr auto ndr_name = "echo_Surrounding";
    static constexpr uint32_t ndr_align = 4;
    static uint32_t ndr_conformance(const echo_Surrounding &r) {
        return uint32_t(r.surrounding.size());
    }
    static void ndr(auto &v, auto &r) {
        v.computed("x", r.x, [&] { return r.surrounding.size(); });
        v("surrounding", r.surrounding,
          wire::array<>{v.pulling ? r.x : r.surrounding.size(), {}, true});
    }
};

// ---- operations

struct echo_AddOne {
    static constexpr auto ndr_name = "echo_AddOne";
    static constexpr uint16_t opnum = 0;
    struct {
        uint32_t in_data = 0;
    } in;
    struct {
        uint32_t out_data = 0;
    } out;

    static void ndr_in(auto &v, auto &r) { v("in_data", r.in.in_data); }
    static void ndr_out(auto &v, auto &r) { v("out_data", r.out.out_data); }
};

struct echo_EchoData {
    static constexpr auto ndr_name = "echo_EchoData";
    static constexpr uint16_t opnum = 1;
    struct {
        uint32_t len = 0;
        std::vector<uint8_t> in_data;
    } in;
    struct {
        std::vector<uint8_t> out_data; // as many
    } out;

    static void ndr_in(auto &v, auto &r) {
        v.computed("len", r.in.len, [&] { return r.in.in_data.size(); });
        v("in_data", r.in.in_data, wire::conformant<>{v.pulling ? r.in.len : r.in.in_data.size()});
    }
    static void ndr_out(auto &v, auto &r) {
        v("out_data", r.out.out_data, wire::conformant<>{r.in.in_data.size()});
    }
};

struct echo_SinkData {
    static constexpr auto ndr_name = "echo_SinkData";
    static constexpr uint16_t opnum = 2;
    struct {
        uint32_t len = 0;
        std::vector<uint8_t> data;
    } in;
    struct {
    } out;

    static void ndr_in(auto &v, auto &r) {
        v.computed("len", r.in.len, [&] { return r.in.data.size(); });
        v("data", r.in.data, wire::conformant<>{v.pulling ? r.in.len : r.in.data.size()});
    }
    static void ndr_out(auto &, auto &) {}
};

struct echo_SourceData {
    static constexpr auto ndr_name = "echo_SourceData";
    static constexpr uint16_t opnum = 3;
    struct {
        uint32_t len = 0;
    } in;
    struct {
        std::vector<uint8_t> data; // so many
    } out;

    static void ndr_in(auto &v, auto &r) { v("len", r.in.len); }
    static void ndr_out(auto &v, auto &r) { v("data", r.out.data, wire::conformant<>{r.in.len}); }
};

struct echo_TestCall {
    static constexpr auto ndr_name = "echo_TestCall";
    static constexpr uint16_t opnum = 4;
    struct {
        std::string s1;
    } in;
    struct {
        std::optional<std::string> s2;
    } out;

    static void ndr_in(auto &v, auto &r) { v("s1", r.in.s1); }
    static void ndr_out(auto &v, auto &r) { v("s2", r.out.s2); }
};

struct echo_TestCall2 {
    static constexpr auto ndr_name = "echo_TestCall2";
    static constexpr uint16_t opnum = 5;
    struct {
        uint16_t level = 0;
    } in;
    struct {
        echo_Info info;
        NTSTATUS result{};
    } out;

    static void ndr_in(auto &v, auto &r) { v("level", r.in.level); }
    static void ndr_out(auto &v, auto &r) {
        v("info", r.out.info, wire::choice{r.in.level});
        v("result", r.out.result);
    }
};

struct echo_TestSleep {
    static constexpr auto ndr_name = "echo_TestSleep";
    static constexpr uint16_t opnum = 6;
    struct {
        uint32_t seconds = 0;
    } in;
    struct {
        uint32_t result = 0;
    } out;

    static void ndr_in(auto &v, auto &r) { v("seconds", r.in.seconds); }
    static void ndr_out(auto &v, auto &r) { v("result", r.out.result); }
};

struct echo_TestEnum {
    static constexpr auto ndr_name = "echo_TestEnum";
    static constexpr uint16_t opnum = 7;
    struct enums {
        uint16_t foo1 = ECHO_ENUM1;
        echo_Enum2 foo2;
        echo_Enum3 foo3; // foo1 chooses its member
    } in, out;

    static void ndr_in(auto &v, auto &r) { members(v, r.in); }
    static void ndr_out(auto &v, auto &r) { members(v, r.out); }

  private:
    static void members(auto &v, auto &r) {
        v("foo1", r.foo1, wire::enumeration<wire::uint1632_form>{echo_Enum1_names});
        v("foo2", r.foo2);
        v("foo3", r.foo3, wire::choice{r.foo1});
    }
};

struct echo_TestSurrounding {
    static constexpr auto ndr_name = "echo_TestSurrounding";
    static constexpr uint16_t opnum = 8;
    struct {
        echo_Surrounding data;
    } in, out;

    static void ndr_in(auto &v, auto &r) { v("data", r.in.data); }
    static void ndr_out(auto &v, auto &r) { v("data", r.out.data); }
};

struct echo_TestDoublePointer {
    static constexpr auto ndr_name = "echo_TestDoublePointer";
    static constexpr uint16_t opnum = 9;
    struct {
        std::optional<std::optional<uint16_t>> data;
    } in;
    struct {
        uint16_t result = 0;
    } out;

    static void ndr_in(auto &v, auto &r) { v("data", r.in.data); }
    static void ndr_out(auto &v, auto &r) { v("result", r.out.result); }
};

extern const ndr_interface_table ndr_table_rpcecho;
