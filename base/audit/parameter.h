// What an audit-trail event says besides who, when and where.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "partners/libatsx.h"

namespace zorv {

using AuditTrailParam = std::variant<uint32_t, uint64_t, int32_t, int64_t, std::string, AtapiTime>;

AuditTrailParamType typeOf(const AuditTrailParam& parameter);
const char* AuditTrailParamTypeName(AuditTrailParamType type);

// As it stands in the log; a time is seconds with milliseconds.
std::string textOf(const AuditTrailParam& parameter);
// Without this, whoever chooses a user name or a command could write fields, and lines, of his own.
std::string escapeForLog(std::string_view text);

}  // namespace zorv
