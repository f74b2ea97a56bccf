// The typed parameters of an audit-trail event, and their text in the log.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "partners/libatsx.h"

namespace zorv {

// An 8-bit or 16-bit parameter. The audit library receives it as a 32-bit value.
template <AuditTrailParamType TYPE>
struct AuditNumber {
    int32_t value;
};
using AuditUint16 = AuditNumber<AuditTrailParamType::UINT16>;
using AuditInt16 = AuditNumber<AuditTrailParamType::INT16>;
using AuditByte = AuditNumber<AuditTrailParamType::BYTE>;
using AuditWideChar = AuditNumber<AuditTrailParamType::WCHAR>;

using AuditTrailParam = std::variant<uint32_t, uint64_t, int32_t, int64_t, std::string, AtapiTime,
                                     AuditUint16, AuditInt16, AuditByte, AuditWideChar, double>;

AuditTrailParamType typeOf(const AuditTrailParam& parameter);
// Whether the log output accepts the parameter's type. Only the audit library accepts `AuditNumber`
// and `double`.
bool isForTheLog(const AuditTrailParam& parameter);
const char* AuditTrailParamTypeName(AuditTrailParamType type);

// Returns the parameter's escaped text for the log. A time is written as "seconds.milliseconds".
std::string textOf(const AuditTrailParam& parameter);
// Escapes "=", "|", backslashes and control characters, so that a user name or a command can't
// forge fields or lines in the log.
std::string escapeForLog(std::string_view text);

}  // namespace zorv
