#include "base/audit/parameter.h"

#include <iterator>

#include "base/foundation/text.h"
#include "safe/text.h"

namespace zorv {
namespace {

// In the order of the variant.
constexpr struct {
    AuditTrailParamType type;
    const char* name;
    bool isForTheLog;
} TYPES[] = {
    {AuditTrailParamType::UINT32, "UINT32", true},
    {AuditTrailParamType::UINT64, "UINT64", true},
    {AuditTrailParamType::INT32, "INT32", true},
    {AuditTrailParamType::INT64, "INT64", true},
    {AuditTrailParamType::UTF8STRING, "UTF8STRING", true},
    {AuditTrailParamType::EPOCHTIME, "EPOCHTIME", true},
    {AuditTrailParamType::UINT16, "UINT16", false},
    {AuditTrailParamType::INT16, "INT16", false},
    {AuditTrailParamType::BYTE, "BYTE", false},
    {AuditTrailParamType::WCHAR, "WCHAR", false},
    {AuditTrailParamType::FLOAT, "FLOAT", false},
};
static_assert(std::size(TYPES) == std::variant_size_v<AuditTrailParam>);

struct ToText {
    std::string operator()(const std::string& text) const { return escapeForLog(text); }
    std::string operator()(const AtapiTime& time) const {
        return VS("%ld.%03ld", time.seconds, time.microseconds / 1000);
    }
    std::string operator()(AuditUint16 number) const { return VS("%u", number.value); }
    std::string operator()(AuditInt16 number) const { return VS("%d", number.value); }
    std::string operator()(AuditByte byte) const { return VS("0x%02x", byte.value & 0xff); }
    std::string operator()(AuditWideChar unit) const { return VS("0x%04x", unit.value); }
    template <class Number>
    std::string operator()(Number number) const {
        return std::to_string(number);
    }
};

}  // namespace

AuditTrailParamType typeOf(const AuditTrailParam& parameter) {
    return TYPES[parameter.index()].type;
}

bool isForTheLog(const AuditTrailParam& parameter) { return TYPES[parameter.index()].isForTheLog; }

const char* AuditTrailParamTypeName(AuditTrailParamType type) {
    for (const auto& known : TYPES)
        if (known.type == type) return known.name;
    return "<unknown>";
}

std::string textOf(const AuditTrailParam& parameter) { return std::visit(ToText(), parameter); }

std::string escapeForLog(std::string_view text) {
    std::string escaped;
    escaped.reserve(text.size());
    for (char c : text) {
        if (c == '\n') {
            escaped += "\\n";
        } else if (c == '\r') {
            escaped += "\\r";
        } else if (IsCntrlChar(static_cast<unsigned char>(c))) {
            escaped += VS("\\x%02X", static_cast<unsigned char>(c));
        } else {
            if (c == '=' || c == '\\' || c == '|') escaped += '\\';
            escaped += c;
        }
    }
    return escaped;
}

}  // namespace zorv
