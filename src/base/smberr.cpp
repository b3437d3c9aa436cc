/*
 * Translates the error pairs of the old protocol into names and texts, and to and from NTSTATUS
 * values. The text functions look up the class first and the pair second, and put plain numbers
 * where a row is missing, so they have an answer for unknown errors too. The status functions
 * share error_map: one searches it by status, the other by pair, after a table of its own that
 * settles which status an ambiguous pair stands for. All tables are constant and searched from the
 * top, so the first matching row wins.
 */
#include "base/smberr.h"

#include "base/bytes.h"
#include "base/debug.h"
#include "base/smberr_map.h"

#include <cstdio>

// Texts lie in the rows, since pointers would have to be relocated at every start of the program.
static const struct err_class {
    // The longest names have 7 characters and fill the 8 bytes with their terminator; a longer one
    // does not compile until the array grows.
    uint8_t cls;
    char name[8];
} err_classes[] = {
    {0, "SUCCESS"},    {ERRDOS, "ERRDOS"}, {ERRSRV, "ERRSRV"}, {ERRHRD, "ERRHRD"}, {4, "ERRXOS"},
    {0xE1, "ERRRMX1"}, {0xE2, "ERRRMX2"},  {0xE3, "ERRRMX3"},  {0xFF, "ERRCMD"},
};

// Class and code together are the key: code 31 stands under ERRDOS and under ERRHRD. The rows are
// not sorted, 2455 comes before 1326, so a binary search would miss some of them.
static const struct err_code {
    uint8_t cls;
    uint16_t code;
    // Names such as ERRunknownlevel have 15 characters, which leaves just the byte for the
    // terminator.
    char name[16];
    char message[176];
} err_codes[] = {
    {ERRDOS, 1, "ERRbadfunc", "Invalid function."},
    {ERRDOS, 2, "ERRbadfile", "File not found."},
    {ERRDOS, 3, "ERRbadpath", "Directory invalid."},
    {ERRDOS, 4, "ERRnofids", "No file descriptors available"},
    {ERRDOS, 5, "ERRnoaccess", "Access denied."},
    {ERRDOS, 6, "ERRbadfid", "Invalid file handle."},
    {ERRDOS, 7, "ERRbadmcb", "Memory control blocks destroyed."},
    {ERRDOS, 8, "ERRnomem", "Insufficient server memory to perform the requested function."},
    {ERRDOS, 9, "ERRbadmem", "Invalid memory block address."},
    {ERRDOS, 10, "ERRbadenv", "Invalid environment."},
    {ERRDOS, 11, "ERRbadformat", "Invalid format."},
    {ERRDOS, 12, "ERRbadaccess", "Invalid open mode."},
    {ERRDOS, 13, "ERRbaddata", "Invalid data."},
    {ERRDOS, 14, "ERRres", "reserved."},
    {ERRDOS, 15, "ERRbaddrive", "Invalid drive specified."},
    {ERRDOS, 16, "ERRremcd",
     "A Delete Directory request attempted  to  remove  the  server's  current directory."},
    {ERRDOS, 17, "ERRdiffdevice", "Not same device."},
    {ERRDOS, 18, "ERRnofiles",
     "A File Search command can find no more files matching the specified criteria."},
    {ERRDOS, 32, "ERRbadshare",
     "The sharing mode specified for an Open conflicts with existing  FIDs  on the file."},
    {ERRDOS, 33, "ERRlock",
     "A Lock request conflicted with an existing lock or specified an  invalid mode,  or an Unlock "
     "requested attempted to remove a lock held by another process."},
    {ERRDOS, 50, "ERRunsup", "The operation is unsupported"},
    {ERRDOS, 67, "ERRnosuchshare", "You specified an invalid share name"},
    {ERRDOS, 80, "ERRfilexists",
     "The file named in a Create Directory, Make  New  File  or  Link  request already exists."},
    {ERRDOS, 123, "ERRinvalidname", "Invalid name"},
    {ERRDOS, 230, "ERRbadpipe", "Pipe invalid."},
    {ERRDOS, 231, "ERRpipebusy", "All instances of the requested pipe are busy."},
    {ERRDOS, 232, "ERRpipeclosing", "Pipe close in progress."},
    {ERRDOS, 233, "ERRnotconnected", "No process on other end of pipe."},
    {ERRDOS, 234, "ERRmoredata", "There is more data to be returned."},
    {ERRDOS, 2455, "ERRinvgroup", "Invalid workgroup (try the -W option)"},
    {ERRDOS, 1326, "ERRlogonfailure", "Logon failure"},
    {ERRDOS, 39, "ERRdiskfull", "Disk full"},
    {ERRDOS, 31, "ERRgeneral", "General failure"},
    {ERRDOS, 267, "ERRbaddirectory", "Bad directory name"},
    {ERRDOS, 124, "ERRunknownlevel", "Unknown info level"},
    {ERRSRV, 1, "ERRerror", "Non-specific error code."},
    {ERRSRV, 2, "ERRbadpw",
     "Bad password - name/password pair in a Tree Connect or Session Setup are invalid."},
    {ERRSRV, 3, "ERRbadtype", "reserved."},
    {ERRSRV, 4, "ERRaccess",
     "The requester does not have  the  necessary  access  rights  within  the specified  context "
     "for the requested function. The context is defined by the TID or the UID."},
    {ERRSRV, 5, "ERRinvnid", "The tree ID (TID) specified in a command was invalid."},
    {ERRSRV, 6, "ERRinvnetname", "Invalid network name in tree connect."},
    {ERRSRV, 7, "ERRinvdevice",
     "Invalid device - printer request made to non-printer connection or  non-printer request made "
     "to printer connection."},
    {ERRSRV, 49, "ERRqfull", "Print queue full (files) -- returned by open print file."},
    {ERRSRV, 50, "ERRqtoobig", "Print queue full -- no space."},
    {ERRSRV, 51, "ERRqeof", "EOF on print queue dump."},
    {ERRSRV, 52, "ERRinvpfid", "Invalid print file FID."},
    {ERRSRV, 64, "ERRsmbcmd", "The server did not recognize the command received."},
    {ERRSRV, 65, "ERRsrverror",
     "The server encountered an internal error, e.g., system file unavailable."},
    {ERRSRV, 67, "ERRfilespecs",
     "The file handle (FID) and pathname parameters contained an invalid  combination of values."},
    {ERRSRV, 68, "ERRreserved", "reserved."},
    {ERRSRV, 69, "ERRbadpermits",
     "The access permissions specified for a file or directory are not a valid combination.  The "
     "server cannot set the requested attribute."},
    {ERRSRV, 70, "ERRreserved", "reserved."},
    {ERRSRV, 71, "ERRsetattrmode",
     "The attribute mode in the Set File Attribute request is invalid."},
    {ERRSRV, 81, "ERRpaused", "Server is paused."},
    {ERRSRV, 82, "ERRmsgoff", "Not receiving messages."},
    {ERRSRV, 83, "ERRnoroom", "No room to buffer message."},
    {ERRSRV, 87, "ERRrmuns", "Too many remote user names."},
    {ERRSRV, 88, "ERRtimeout", "Operation timed out."},
    {ERRSRV, 89, "ERRnoresource", "No resources currently available for request."},
    {ERRSRV, 90, "ERRtoomanyuids", "Too many UIDs active on this session."},
    {ERRSRV, 91, "ERRbaduid", "The UID is not known as a valid ID on this session."},
    {ERRSRV, 250, "ERRusempx", "Temp unable to support Raw, use MPX mode."},
    {ERRSRV, 251, "ERRusestd", "Temp unable to support Raw, use standard read/write."},
    {ERRSRV, 252, "ERRcontmpx", "Continue in MPX mode."},
    {ERRSRV, 253, "ERRreserved", "reserved."},
    {ERRSRV, 254, "ERRreserved", "reserved."},
    {ERRSRV, 65535, "ERRnosupport", "Function not supported."},
    {ERRHRD, 19, "ERRnowrite", "Attempt to write on write-protected diskette."},
    {ERRHRD, 20, "ERRbadunit", "Unknown unit."},
    {ERRHRD, 21, "ERRnotready", "Drive not ready."},
    {ERRHRD, 22, "ERRbadcmd", "Unknown command."},
    {ERRHRD, 23, "ERRdata", "Data error (CRC)."},
    {ERRHRD, 24, "ERRbadreq", "Bad request structure length."},
    {ERRHRD, 25, "ERRseek", "Seek error."},
    {ERRHRD, 26, "ERRbadmedia", "Unknown media type."},
    {ERRHRD, 27, "ERRbadsector", "Sector not found."},
    {ERRHRD, 28, "ERRnopaper", "Printer out of paper."},
    {ERRHRD, 29, "ERRwrite", "Write fault."},
    {ERRHRD, 30, "ERRread", "Read fault."},
    {ERRHRD, 31, "ERRgeneral", "General failure."},
    {ERRHRD, 32, "ERRbadshare", "An open conflicts with an existing open."},
    {ERRHRD, 33, "ERRlock",
     "A Lock request conflicted with an existing lock or specified an invalid mode, or an Unlock "
     "requested attempted to remove a lock held by another process."},
    {ERRHRD, 34, "ERRwrongdisk", "The wrong disk was found in a drive."},
    {ERRHRD, 35, "ERRFCBUnavail", "No FCBs are available to process request."},
    {ERRHRD, 36, "ERRsharebufexc", "A sharing buffer has been exceeded."},
};

// The result points into the static table and stays valid; null means that the class is unknown.
static const err_class *find_class(uint8_t cls) {
    for (const auto &row : err_classes)
        if (row.cls == cls)
            return &row;
    return nullptr;
}

// Null does not mean that the class is unknown: SUCCESS and ERRCMD, for example, have a row in
// err_classes but no codes here. Callers therefore ask find_class first.
static const err_code *find_code(uint8_t cls, uint16_t code) {
    for (const auto &row : err_codes)
        if (row.cls == cls && row.code == code)
            return &row;
    return nullptr;
}

// std::to_string promotes the class to int, so that an unknown 9 gives "Error: Unknown class (9)"
// and not a control character.
std::string smb_dos_err_class(uint8_t cls) {
    const err_class *c = find_class(cls);
    return c ? c->name : "Error: Unknown class (" + std::to_string(cls) + ")";
}

// An unknown code of a known class gives the bare number, an unknown class a whole sentence:
// (ERRHRD, 999) becomes "999", but (9, 1) becomes "Error: Unknown error class (9,1)". Class 0 is a
// known one without codes, so (0, 0) gives "0".
std::string smb_dos_err_name(uint8_t cls, uint16_t code) {
    const err_class *c = find_class(cls);
    if (!c)
        return "Error: Unknown error class (" + std::to_string(cls) + "," + std::to_string(code) +
               ")";
    const err_code *e = find_code(cls, code);
    return e ? e->name : std::to_string(code);
}

// The value is looked up as a code of class ERRDOS: 5 gives "ERRnoaccess", and a code without a
// row gives its decimal number.
std::string get_dos_error_msg(WERROR werror) { return smb_dos_err_name(ERRDOS, uint16_t(werror)); }

std::string smb_dos_errstr(std::span<const uint8_t> packet) {
    // The code takes the bytes 11 and 12, so 13 bytes are the least that can be read here.
    if (packet.size() < 13)
        return "";
    // Behind the 4 bytes of the session header stand 4 of protocol mark and one of command, 4 + 4
    // + 1 = 9. Byte 10 lies between class and code and is skipped.
    const uint8_t cls = packet[9];
    const uint16_t code = get_le16(&packet[11]);
    const err_class *c = find_class(cls);
    if (!c)
        return "Error: Unknown error (" + std::to_string(cls) + "," + std::to_string(code) + ")";
    const err_code *e = find_code(cls, code);
    // A packet that reports no error gives "SUCCESS - 0", since class 0 has a name but no codes.
    // Callers who want nothing printed then must look at the class themselves.
    std::string text = std::string(c->name) + " - " + (e ? e->name : std::to_string(code));
    // The long text comes only from log level 1 on and only for a pair with a row. The result thus
    // depends on the log level, so nobody should compare it as a whole.
    if (e && debug_level[0] > 0)
        text += " (" + std::string(e->message) + ")";
    return text;
}

// Both results are set on every path, so the caller need not initialize them.
void ntstatus_to_dos(NTSTATUS status, uint8_t &cls, uint32_t &code) {
    cls = 0;
    code = 0;
    // Success must leave before the search: whatever finds no row ends as a hardware failure
    // below. The pair (0, 0) is what dos_to_ntstatus turns back into NT_STATUS_OK.
    if (status == NT_STATUS_OK)
        return;
    for (const auto &row : error_map) {
        if (row.status == status) {
            cls = row.cls;
            code = row.code;
            return;
        }
    }
    // Code 31 of this class is "General failure." in err_codes. The way back gives
    // NT_STATUS_UNSUCCESSFUL, so a status without a row, such as 0xC0FF1234, does not survive the
    // round trip but remains a failure.
    cls = ERRHRD;
    code = 31;
}

// This is no exact inverse of ntstatus_to_dos: where several statuses become the same pair, only
// one can come back. The order of the steps decides which: success, then first_rows, then
// error_map, then the general failure.
NTSTATUS dos_to_ntstatus(uint8_t cls, uint32_t code) {
    // A pair that several statuses share stands for one of these.
    static const struct {
        uint8_t cls;
        // Narrower than the parameter, which is not cut down for the comparison: 65541, which is
        // 65536 + 5, does not match the row of code 5.
        uint16_t code;
        NTSTATUS status;
    } first_rows[] = {
        {ERRDOS, 1, NT_STATUS_NOT_IMPLEMENTED},
        {ERRDOS, 2, NT_STATUS_NO_SUCH_FILE},
        {ERRDOS, 3, NT_STATUS_OBJECT_PATH_NOT_FOUND},
        {ERRDOS, 4, NT_STATUS_TOO_MANY_OPENED_FILES},
        {ERRDOS, 5, NT_STATUS_ACCESS_DENIED},
        {ERRDOS, 6, NT_STATUS_INVALID_HANDLE},
        {ERRDOS, 8, NT_STATUS_INSUFFICIENT_RESOURCES},
        {ERRSRV, 3, NT_STATUS_PATH_NOT_COVERED},
        {ERRSRV, 6, NT_STATUS_BAD_NETWORK_NAME},
        {ERRSRV, 64, NT_STATUS_NOT_IMPLEMENTED},
        {ERRSRV, 88, NT_STATUS_IO_TIMEOUT},
        {ERRSRV, 233, NT_STATUS_PIPE_DISCONNECTED},
        {ERRHRD, 24, NT_STATUS_DATA_ERROR},
        {ERRHRD, 31, NT_STATUS_UNSUCCESSFUL},
        // No status becomes one of these.
        {ERRDOS, 39, NT_STATUS_DISK_FULL},
        {ERRDOS, 123, NT_STATUS_OBJECT_NAME_INVALID},
        {ERRDOS, 1326, NT_STATUS_LOGON_FAILURE},
        {ERRHRD, 32, NT_STATUS_SHARING_VIOLATION},
        {ERRHRD, 33, NT_STATUS_FILE_LOCK_CONFLICT},
    };
    // Both must be zero. Class 0 with another code, such as (0, 5), is not taken for success and
    // goes on to the tables.
    if (cls == 0 && code == 0)
        return NT_STATUS_OK;
    // This has to come before error_map, whose first row for a shared pair would otherwise decide.
    // A new row here therefore overrides the map for its pair.
    for (const auto &row : first_rows)
        if (row.cls == cls && row.code == code)
            return row.status;
    // For pairs without a row above, the order of error_map matters: of the statuses that share a
    // pair, the topmost is returned. Sorting that map anew could change answers here.
    for (const auto &row : error_map)
        if (row.cls == cls && row.code == code)
            return row.status;
    return NT_STATUS_UNSUCCESSFUL;
}
