// The errors of the SMB client. SMBException carries the status with which the server has refused a
// request; the connection stays usable. SMBClientException carries one of the codes below.
#pragma once

#include <cstdint>
#include <string>

#include "base/foundation/exception.h"
#include "base/smb/nt_status.h"

namespace zorv {

enum SmbClientError : int {
    SMB_WRONG_PROCESS = 1,
    // A message lacks its protocol identifier, or its signature is missing or wrong.
    SMB_BAD_SIGNATURE = 2,
    SMB_BAD_LENGTH = 3,
    SMB_NO_SECURITY_BLOB = 4,
    SMB_MALFORMED = 5,
    SMB_UNEXPECTED_FORM = 6,
    SMB_TIMED_OUT = 7,
    SMB_NO_INTERFACE = 8,
    SMB_CONNECTION_LOST = 9,
    SMB_MISSING_PARAMETER = 10,
    SMB_WRONG_DIALECT = 12,
    SMB_WRONG_CONTROL_CODE = 15,
    SMB_NO_SIGNING = 17,
};

// Throws the SMBException for a status of the server.
[[noreturn]] void throwServerStatus(uint32_t status);

}  // namespace zorv
