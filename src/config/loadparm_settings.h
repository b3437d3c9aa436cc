#pragma once
// Where the settings live, for the files of the configuration itself; everybody else reads them
// through config/loadparm.h.
#include "config/loadparm_table.h"

#include <bitset>
#include <deque>
#include <optional>
#include <variant>

using parm_value = std::variant<bool, char, int, std::string, str_list>;

// The values of one class of parameters, by slot. get<bool>("read only") finds the slot at compile
// time; at(row) is for code that walks the table.
template <parm_class C, size_t N> class parm_values {
  public:
    parm_values() { clear(); }
    void clear() { // back to the start values
        for (const parm_struct &row : parm_table)
            if (row.p_class == C)
                values_[row.slot] = start(row);
    }
    template <class T> T &get(parm_slot<C, std::type_identity_t<T>> slot) {
        return std::get<T>(values_[slot.index]);
    }
    template <class T> const T &get(parm_slot<C, std::type_identity_t<T>> slot) const {
        return std::get<T>(values_[slot.index]);
    }
    parm_value &at(const parm_struct &row) { return values_[row.slot]; }
    const parm_value &at(const parm_struct &row) const { return values_[row.slot]; }

  private:
    static parm_value start(const parm_struct &row) {
        switch (row.type) {
        case P_BOOL:
        case P_BOOLREV:
            return row.start.number != 0;
        case P_CHAR:
            return char(row.start.number);
        case P_LIST:
            return str_list_make_v3(row.start.text);
        case P_STRING:
        case P_USTRING:
            return std::string(row.start.text);
        default:
            return row.start.number;
        }
    }
    std::array<parm_value, N> values_;
};
using global_values = parm_values<P_GLOBAL, parm_global_slots>;
using local_values = parm_values<P_LOCAL, parm_local_slots>;

// Parametric options, the newest first.
struct parm_option {
    std::string name, value;
};
class parm_options : public std::vector<parm_option> {
  public:
    const parm_option *lookup(std::string_view name) const;
    void set(std::string_view name, std::string_view value);
};

enum class usershare_state { none, valid, pending_delete };

struct service_record {
    std::string name;
    bool autoloaded = false;
    usershare_state usershare = usershare_state::none;
    timespec usershare_last_mod{};
    local_values values;
    std::bitset<parm_local_slots> copymap = ~std::bitset<parm_local_slots>(); // what "copy" may set
    parm_options options;

    bool valid() const { return values.get<bool>("-valid"); }
};

struct lp_settings {
    global_values globals;
    parm_options options; // of the global section
    service_record defaults;
    std::deque<service_record> services; // records never move

    struct id_range {
        uint32_t low = 0, high = 0;
    };
    id_range idmap_uid, idmap_gid;
    int backend_override = 0; // "config backend" after each initialisation
    bool in_client = false;
    std::optional<std::string>
        log_file; // given by the program's caller: no configuration changes it

    // What the parameters were when a load saved them; the listings leave out what is still equal.
    struct saved {
        global_values globals;
        local_values locals;
    };
    std::optional<saved> defaults_saved;

    bool usable(int service) const {
        return service >= 0 && size_t(service) < services.size() && services[service].valid();
    }
    const service_record &service_or_defaults(int service) const {
        return usable(service) ? services[service] : defaults;
    }
    service_record &service_or_defaults(int service) {
        return usable(service) ? services[service] : defaults;
    }
};

// The settings of this process, initialised on first use.
lp_settings &lp();

// Gives every global parameter its start value. With first_time_only, does so only once.
void init_globals(bool first_time_only);
void init_locals(); // a hook between the global section and the services

// Sets the printing commands that belong to the printing system of the record.
void init_printer_values(service_record &service);

// The value a row has in the global section or in a service.
parm_value &lp_local_ptr_by_snum(int service, const parm_struct &row);

// Works out what the settings make of this machine: lp_server_role, lp_default_server_announce.
void set_server_role();

// Tells the rooms below, which cannot ask, what concerns them: logging, panic, character sets,
// time.
void lp_hand_down();
