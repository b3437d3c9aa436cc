#include "base/file_id.h"

#include "base/format.h"

std::string file_id_string_tos(const file_id &id) {
    using number = unsigned long long;
    return format_string("%llx:%llx:%llx", number(id.devid), number(id.inode), number(id.extid));
}
