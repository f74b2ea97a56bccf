// What an audit-trail event says besides who, when and where.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "partners/libatsx.h"

namespace zorv {

// A small number, which travels in 32 bits whatever its type is called.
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
// False for the small numbers and for `double`, which only the audit library takes.
bool isForTheLog(const AuditTrailParam& parameter);
const char* AuditTrailParamTypeName(AuditTrailParamType type);

// As it stands in the log; a time is seconds with milliseconds.
std::string textOf(const AuditTrailParam& parameter);
// Without this, whoever chooses a user name or a command could write fields, and lines, of his own.
std::string escapeForLog(std::string_view text);

}  // namespace zorv
