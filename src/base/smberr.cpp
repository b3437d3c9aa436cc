#include "base/smberr.h"

#include <cstdio>

#include "base/bytes.h"
#include "base/debug.h"
#include "base/smberr_map.h"

struct err_code {
    const char *name;
    uint16_t code;
    const char *message;
};

static const err_code dos_msgs[] = {
    {"ERRbadfunc", 1, "Invalid function."},
    {"ERRbadfile", 2, "File not found."},
    {"ERRbadpath", 3, "Directory invalid."},
    {"ERRnofids", 4, "No file descriptors available"},
    {"ERRnoaccess", 5, "Access denied."},
    {"ERRbadfid", 6, "Invalid file handle."},
    {"ERRbadmcb", 7, "Memory control blocks destroyed."},
    {"ERRnomem", 8, "Insufficient server memory to perform the requested function."},
    {"ERRbadmem", 9, "Invalid memory block address."},
    {"ERRbadenv", 10, "Invalid environment."},
    {"ERRbadformat", 11, "Invalid format."},
    {"ERRbadaccess", 12, "Invalid open mode."},
    {"ERRbaddata", 13, "Invalid data."},
    {"ERRres", 14, "reserved."},
    {"ERRbaddrive", 15, "Invalid drive specified."},
    {"ERRremcd", 16,
     "A Delete Directory request attempted  to  remove  the  server's  current directory."},
    {"ERRdiffdevice", 17, "Not same device."},
    {"ERRnofiles", 18,
     "A File Search command can find no more files matching the specified criteria."},
    {"ERRbadshare", 32,
     "The sharing mode specified for an Open conflicts with existing  FIDs  on the file."},
    {"ERRlock", 33,
     "A Lock request conflicted with an existing lock or specified an  invalid mode,  or an Unlock "
     "requested attempted to remove a lock held by another process."},
    {"ERRunsup", 50, "The operation is unsupported"},
    {"ERRnosuchshare", 67, "You specified an invalid share name"},
    {"ERRfilexists", 80,
     "The file named in a Create Directory, Make  New  File  or  Link  request already exists."},
    {"ERRinvalidname", 123, "Invalid name"},
    {"ERRbadpipe", 230, "Pipe invalid."},
    {"ERRpipebusy", 231, "All instances of the requested pipe are busy."},
    {"ERRpipeclosing", 232, "Pipe close in progress."},
    {"ERRnotconnected", 233, "No process on other end of pipe."},
    {"ERRmoredata", 234, "There is more data to be returned."},
    {"ERRinvgroup", 2455, "Invalid workgroup (try the -W option)"},
    {"ERRlogonfailure", 1326, "Logon failure"},
    {"ERRdiskfull", 39, "Disk full"},
    {"ERRgeneral", 31, "General failure"},
    {"ERRbaddirectory", 267, "Bad directory name"},
    {"ERRunknownlevel", 124, "Unknown info level"},
};

static const err_code server_msgs[] = {
    {"ERRerror", 1, "Non-specific error code."},
    {"ERRbadpw", 2,
     "Bad password - name/password pair in a Tree Connect or Session Setup are invalid."},
    {"ERRbadtype", 3, "reserved."},
    {"ERRaccess", 4,
     "The requester does not have  the  necessary  access  rights  within  the specified  context "
     "for the requested function. The context is defined by the TID or the UID."},
    {"ERRinvnid", 5, "The tree ID (TID) specified in a command was invalid."},
    {"ERRinvnetname", 6, "Invalid network name in tree connect."},
    {"ERRinvdevice", 7,
     "Invalid device - printer request made to non-printer connection or  non-printer request made "
     "to printer connection."},
    {"ERRqfull", 49, "Print queue full (files) -- returned by open print file."},
    {"ERRqtoobig", 50, "Print queue full -- no space."},
    {"ERRqeof", 51, "EOF on print queue dump."},
    {"ERRinvpfid", 52, "Invalid print file FID."},
    {"ERRsmbcmd", 64, "The server did not recognize the command received."},
    {"ERRsrverror", 65, "The server encountered an internal error, e.g., system file unavailable."},
    {"ERRfilespecs", 67,
     "The file handle (FID) and pathname parameters contained an invalid  combination of values."},
    {"ERRreserved", 68, "reserved."},
    {"ERRbadpermits", 69,
     "The access permissions specified for a file or directory are not a valid combination.  The "
     "server cannot set the requested attribute."},
    {"ERRreserved", 70, "reserved."},
    {"ERRsetattrmode", 71, "The attribute mode in the Set File Attribute request is invalid."},
    {"ERRpaused", 81, "Server is paused."},
    {"ERRmsgoff", 82, "Not receiving messages."},
    {"ERRnoroom", 83, "No room to buffer message."},
    {"ERRrmuns", 87, "Too many remote user names."},
    {"ERRtimeout", 88, "Operation timed out."},
    {"ERRnoresource", 89, "No resources currently available for request."},
    {"ERRtoomanyuids", 90, "Too many UIDs active on this session."},
    {"ERRbaduid", 91, "The UID is not known as a valid ID on this session."},
    {"ERRusempx", 250, "Temp unable to support Raw, use MPX mode."},
    {"ERRusestd", 251, "Temp unable to support Raw, use standard read/write."},
    {"ERRcontmpx", 252, "Continue in MPX mode."},
    {"ERRreserved", 253, "reserved."},
    {"ERRreserved", 254, "reserved."},
    {"ERRnosupport", 65535, "Function not supported."},
};

static const err_code hard_msgs[] = {
    {"ERRnowrite", 19, "Attempt to write on write-protected diskette."},
    {"ERRbadunit", 20, "Unknown unit."},
    {"ERRnotready", 21, "Drive not ready."},
    {"ERRbadcmd", 22, "Unknown command."},
    {"ERRdata", 23, "Data error (CRC)."},
    {"ERRbadreq", 24, "Bad request structure length."},
    {"ERRseek", 25, "Seek error."},
    {"ERRbadmedia", 26, "Unknown media type."},
    {"ERRbadsector", 27, "Sector not found."},
    {"ERRnopaper", 28, "Printer out of paper."},
    {"ERRwrite", 29, "Write fault."},
    {"ERRread", 30, "Read fault."},
    {"ERRgeneral", 31, "General failure."},
    {"ERRbadshare", 32, "An open conflicts with an existing open."},
    {"ERRlock", 33,
     "A Lock request conflicted with an existing lock or specified an invalid mode, or an Unlock "
     "requested attempted to remove a lock held by another process."},
    {"ERRwrongdisk", 34, "The wrong disk was found in a drive."},
    {"ERRFCBUnavail", 35, "No FCBs are available to process request."},
    {"ERRsharebufexc", 36, "A sharing buffer has been exceeded."},
};

static const struct err_class {
    uint8_t code;
    const char *name;
    std::span<const err_code> codes;
} err_classes[] = {
    {0, "SUCCESS", {}},
    {ERRDOS, "ERRDOS", dos_msgs},
    {ERRSRV, "ERRSRV", server_msgs},
    {ERRHRD, "ERRHRD", hard_msgs},
    {4, "ERRXOS", {}},
    {0xE1, "ERRRMX1", {}},
    {0xE2, "ERRRMX2", {}},
    {0xE3, "ERRRMX3", {}},
    {0xFF, "ERRCMD", {}},
};

static const err_class *find_class(uint8_t cls) {
    for (const auto &c : err_classes)
        if (c.code == cls)
            return &c;
    return nullptr;
}

static const err_code *find_code(const err_class &cls, uint16_t code) {
    for (const auto &c : cls.codes)
        if (c.code == code)
            return &c;
    return nullptr;
}

std::string smb_dos_err_class(uint8_t cls) {
    const err_class *c = find_class(cls);
    return c ? c->name : "Error: Unknown class (" + std::to_string(cls) + ")";
}

std::string smb_dos_err_name(uint8_t cls, uint16_t code) {
    const err_class *c = find_class(cls);
    if (!c)
        return "Error: Unknown error class (" + std::to_string(cls) + "," + std::to_string(code) +
               ")";
    const err_code *e = find_code(*c, code);
    return e ? e->name : std::to_string(code);
}

std::string get_dos_error_msg(WERROR werror) { return smb_dos_err_name(ERRDOS, uint16_t(werror)); }

std::string smb_dos_errstr(std::span<const uint8_t> packet) {
    if (packet.size() < 13)
        return "";
    const uint8_t cls = packet[9];
    const uint16_t code = get_le16(&packet[11]);
    const err_class *c = find_class(cls);
    if (!c)
        return "Error: Unknown error (" + std::to_string(cls) + "," + std::to_string(code) + ")";
    const err_code *e = find_code(*c, code);
    std::string text = std::string(c->name) + " - " + (e ? e->name : std::to_string(code));
    if (e && debug_level[0] > 0)
        text += " (" + std::string(e->message) + ")";
    return text;
}

void ntstatus_to_dos(NTSTATUS status, uint8_t &cls, uint32_t &code) {
    cls = 0;
    code = 0;
    if (status == NT_STATUS_OK)
        return;
    for (const auto &row : error_map) {
        if (row.status == status) {
            cls = row.cls;
            code = row.code;
            return;
        }
    }
    cls = ERRHRD;
    code = 31;
}

NTSTATUS dos_to_ntstatus(uint8_t cls, uint32_t code) {
    // A pair that several statuses share stands for one of these.
    static const struct {
        uint8_t cls;
        uint16_t code;
        NTSTATUS status;
    } first_rows[] = {
        {ERRDOS, 1, NT_STATUS_NOT_IMPLEMENTED},        {ERRDOS, 2, NT_STATUS_NO_SUCH_FILE},
        {ERRDOS, 3, NT_STATUS_OBJECT_PATH_NOT_FOUND},  {ERRDOS, 4, NT_STATUS_TOO_MANY_OPENED_FILES},
        {ERRDOS, 5, NT_STATUS_ACCESS_DENIED},          {ERRDOS, 6, NT_STATUS_INVALID_HANDLE},
        {ERRDOS, 8, NT_STATUS_INSUFFICIENT_RESOURCES},
    };
    if (cls == 0 && code == 0)
        return NT_STATUS_OK;
    for (const auto &row : first_rows)
        if (row.cls == cls && row.code == code)
            return row.status;
    for (const auto &row : error_map)
        if (row.cls == cls && row.code == code)
            return row.status;
    return NT_STATUS_UNSUCCESSFUL;
}
