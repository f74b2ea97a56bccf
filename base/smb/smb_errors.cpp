/*
 * Turns a status of the server into an SMBException, with the mapper's text or, failing that, the
 * Windows text for the code.
 */
#include "base/smb/smb_errors.h"

#include "base/foundation/text.h"
#include "base/smb/error_mappers.h"
#include "base/system/windows_errors.h"

namespace zorv {

void throwServerStatus(uint32_t status) {
    const auto code = static_cast<int32_t>(status);
    throw SMBException(SmbServerErrMapper.mapText(code).value_or(
                           VS("Window Errors (status=0x%x) %s", status, winErrorToString(code))),
                       code);
}

}  // namespace zorv
