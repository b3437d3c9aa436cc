// Files: names and attributes, locks, listings, descriptors, quotas.
#include "smb/cli_info.h"
#include "smb/operation_rows.h"

using namespace rows;

operation_table file_operations() {
    using args = arguments;
    return {
        {"qpathinfo", row([](cli_state *cli, const args &a) {
             path_info info;
             const bool done = cli_qpathinfo(cli, a.text(0), info);
             return result(done, info.created.tv_sec, info.accessed.tv_sec, info.written.tv_sec,
                           info.size, info.attributes);
         })},
        {"qpathinfo2", row([](cli_state *cli, const args &a) {
             path_info info;
             const bool done = cli_qpathinfo2(cli, a.text(0), info);
             return result(done, info.created.tv_sec, info.accessed.tv_sec, info.written.tv_sec,
                           info.changed.tv_sec, info.size, info.attributes, info.inode);
         })},
        {"qfileinfo", row([](cli_state *cli, const args &a) {
             path_info info;
             const bool done = cli_qfileinfo(cli, uint16_t(a.number(0)), info);
             return result(done, info.attributes, info.size, info.created.tv_sec,
                           info.accessed.tv_sec, info.written.tv_sec, info.changed.tv_sec,
                           info.inode);
         })},
        {"qpathinfo_basic", row([](cli_state *cli, const args &a) {
             stat_ex status;
             uint32_t attributes = 0;
             const bool done = cli_qpathinfo_basic(cli, a.text(0), status, attributes);
             return result(done, status.atime.tv_sec, status.mtime.tv_sec, status.ctime.tv_sec,
                           attributes);
         })},
        {"qpathinfo_alt_name", row([](cli_state *cli, const args &a) {
             std::string name;
             const NTSTATUS status = cli_qpathinfo_alt_name(cli, a.text(0), name);
             return result(status, name);
         })},
        {"qfilename", row([](cli_state *cli, const args &a) {
             std::string name;
             const bool done = cli_qfilename(cli, uint16_t(a.number(0)), name);
             return result(done, name);
         })},
        {"qfileinfo_test", row([](cli_state *cli, const args &a) {
             DATA_BLOB data;
             const bool done =
                 cli_qfileinfo_test(cli, uint16_t(a.number(0)), uint16_t(a.number(1)), data);
             return result(done, std::span<const uint8_t>(data), data.size());
         })},
        {"qpathinfo_streams", row([](cli_state *cli, const args &a) {
             std::vector<stream_struct> streams;
             const bool done = cli_qpathinfo_streams(cli, a.text(0), streams);
             return listed(streams,
                           [](const stream_struct &stream) {
                               return line(">", stream.size, stream.alloc_size, stream.name);
                           }) +
                    result(done, streams.size());
         })},
        {"setpathinfo", row([](cli_state *cli, const args &a) {
             return result(cli_setpathinfo(cli, a.text(0), time_t(a.number(1)), time_t(a.number(2)),
                                           time_t(a.number(3)), time_t(a.number(4)),
                                           uint16_t(a.number(5))));
         })},
    };
}
