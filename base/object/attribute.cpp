#include "base/object/attribute.h"

#include <array>
#include <ostream>

#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

constexpr std::array SECRETS = std::to_array<std::string_view>({
    "_AltPasswordHash",
    "_passwordHash",
    "_passwordSalt",
    "_userPassword",
    "_userSalt",
    "_userServiceTicket",
    "dBCSPwd",
    "ms-Mcs-AdmPwd",
    "msDS-ManagedPassword",
    "msLAPS-EncryptedPassword",
    "msLAPS-Password",
    "msSFU30Password",
    "supplementalCredentials",
    "trustAuthIncoming",
    "trustAuthOutgoing",
    "unicodePwd",
    "unixUserPassword",
    "userPassword",
});

// Attributes whose values are seconds since 1970. Dumps show a date for them.
constexpr std::array TIMES = std::to_array<std::string_view>({
    "_MembershipAcquired",
    "_UnixMembershipAcquired",
    "_ObjectExpireTime",
    "_MSPAMTGTExpireTime",
    "_pACFromUserExpireTime",
    "_groupSidListPkinitExpireTime",
    "_hashTimestamp",
});

// `time` as local time, followed by a blank; empty when it can't be formatted.
std::string shownTime(time_t time) {
    tm fields;
    char text[64];
    if (!localtime_r(&time, &fields) || !strftime(text, sizeof(text), "%c ", &fields)) return {};
    return text;
}

}  // namespace

bool isSecretAttribute(std::string_view name) { return listContains(SECRETS, name, Case::ignored); }

ADAttribute::ADAttribute(std::string text) {
    if (!text.empty()) m_values.push_back(std::move(text));
    mark(From::program);
}

ADAttribute::ADAttribute(Values values) : m_values(std::move(values)) { mark(From::program); }

ADAttribute& ADAttribute::operator=(ADAttribute other) {
    m_values.swap(other.m_values);
    mark(From::program);
    return *this;
}

ADAttribute ADAttribute::withName(std::string_view name) {
    ADAttribute attribute;
    attribute.m_name = name;
    return attribute;
}

void ADAttribute::mark(From from) {
    m_dirty = from == From::program;
    m_serialClean = from == From::serialized;
}

void ADAttribute::addVal(std::string value, From from) {
    m_values.push_back(std::move(value));
    mark(from);
}

void ADAttribute::addCList(std::string_view list, From from) {
    for (const auto& piece : splitChar(list, ','))
        if (std::string value = trim(piece); !value.empty()) addVal(std::move(value), from);
}

ADAttribute& ADAttribute::operator+=(std::string_view text) {
    if (!text.empty()) addVal(std::string(text));
    return *this;
}

ADAttribute& ADAttribute::operator+=(const Values& values) {
    m_values.insert(m_values.end(), values.begin(), values.end());
    mark(From::program);
    return *this;
}

ADAttribute::const_iterator ADAttribute::erase(const_iterator value) {
    mark(From::program);
    return m_values.erase(value);
}

void ADAttribute::clear() {
    m_values.clear();
    mark(From::program);
}

const std::string& ADAttribute::first() const {
    if (m_values.empty()) throw SystemException(VS("ADAttribute '%s' is empty", m_name.c_str()), 1);
    return m_values.front();
}

int ADAttribute::toInt() const { return static_cast<int>(toInt64()); }

unsigned ADAttribute::toUInt() const { return strToUInt(first()); }

int64_t ADAttribute::toInt64() const { return stringToInt64(first()); }

bool ADAttribute::toBool() const { return equalNoCase(first(), "TRUE"); }

time_t ADAttribute::toTime() const {
    const std::string& value = first();
    tm fields{};
    const char* end = strptime(value.c_str(), "%Y%m%d%H%M%S.0Z", &fields);
    const bool whole = end == value.c_str() + 17 && value.size() == 17;
    const time_t time = whole ? timegm(&fields) : -1;
    if (time < 0)
        throw SystemException(VS("ADAttribute '%s' is not a UTC time, time value is %s ",
                                 m_name.c_str(), isSecretAttribute(m_name) ? "***" : value.c_str()),
                              1);
    return time;
}

void ADAttribute::dump(std::ostream& out) const {
    out << m_name;
    if (m_dirty || m_serialClean)
        out << '(' << (m_dirty ? "d" : "") << (m_serialClean ? "s" : "") << ')';
    out << ':';
    const bool secret = isSecretAttribute(m_name);
    const bool times = listContains(TIMES, m_name, Case::exact);
    const char* separator = "";
    for (const auto& value : m_values) {
        out << separator;
        if (times) out << shownTime(stringToInt64(value));
        out << (secret ? "***" : printableOrHex(value));
        separator = ",";
    }
    out << '\n';
}

}  // namespace zorv
