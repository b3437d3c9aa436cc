#pragma once
// Listings of the settings, for people and for the stores that compare with defaults.
#include "config/loadparm_table.h"

#include <iosfwd>

// The next row from the index on, which moves past it; null at the end. Headings always come; a row
// comes when its value differs from the default, or always with all set. service below 0: all rows.
const parm_struct *lp_next_parameter(int service, int &index, bool all);
// Has the service the value of the service defaults?
bool lp_is_default(int service, const parm_struct &row);

// The configuration as a file that lp_load reads. Without show_defaults leaves out what is as it
// was when a load saved the defaults; with it forgets those defaults and lists everything, for
// people: some start values do not read back. A service shows what it has set.
void lp_dump(std::ostream &out, bool show_defaults, int services);
void lp_dump_one(std::ostream &out, bool show_defaults, int service);
// The value of one parameter and a newline; false when there is none of that name.
bool dump_a_parameter(int service, std::string_view name, std::ostream &out, bool is_global);

// Every parameter with its type, flags and synonyms.
void show_parameter_list(std::ostream &out);
