#pragma once
// The error pairs (class, code) of the old protocol.
#include "base/ntstatus.h"
#include "base/werror.h"

#include <cstdint>
#include <span>
#include <string>

enum : uint8_t { ERRDOS = 1, ERRSRV = 2, ERRHRD = 3 };

std::string smb_dos_err_class(uint8_t cls);
std::string smb_dos_err_name(uint8_t cls, uint16_t code);
std::string get_dos_error_msg(WERROR werror);

// Of a received packet, its 4-byte session header included. Empty when it is too short for
// an error.
std::string smb_dos_errstr(std::span<const uint8_t> packet);

// What has no row is a general hardware failure, and NT_STATUS_UNSUCCESSFUL.
void ntstatus_to_dos(NTSTATUS status, uint8_t &cls, uint32_t &code);
NTSTATUS dos_to_ntstatus(uint8_t cls, uint32_t code);
