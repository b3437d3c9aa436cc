#include "base/debug.h"
#include "base/fault.h"
#include "base/time.h"
#include "config/dynconfig.h"
#include "config/loadparm_settings.h"
#include "config/module.h"
#include "evhub/interface.h"
#include "evhub/socket_names.h"
#include "text/charcnv.h"
#include "text/converters.h"

void lp_hand_down() {
    debug_settings logging;
    logging.loaded = lp_loaded();
    logging.timestamp = lp_timestamp_logs();
    logging.prefix_timestamp = lp_debug_prefix_timestamp();
    logging.hires = lp_debug_hires_timestamp();
    logging.pid = lp_debug_pid();
    logging.uid = lp_debug_uid();
    logging.class_name = lp_debug_class();
    logging.max_log_size = lp_max_log_size();
    logging.log_file = lp_logfile();
    debug_configure(std::move(logging));

    fault_settings panic;
    panic.panic_action = lp_panic_action;
    panic.enable_core_files = lp_enable_core_files();
    panic.log_directory = get_dyn_LOGFILEBASE();
    fault_configure(std::move(panic));

    set_charset_module_loader(smb_probe_module);
    set_charsets(lp_unix_charset(), lp_display_charset(), lp_dos_charset());

    time_configure(lp().globals.get<int>("time offset"));
    interfaces_configure(lp_interfaces());
    socket_names_configure(lp_hostname_lookups());
}
