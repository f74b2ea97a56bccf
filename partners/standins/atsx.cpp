// Stands in for the audit product's library. The environment says how it behaves:
//
//   ATSX_OUTPUT        the file that gets a line for each command
//   ATSX_RESULTS       what the commands return, in their order: "5 0 0"; then 0
//   ATSX_VERSION       "1.0.0"
//   ATSX_MINIMUM       the oldest version it serves; "1.0.0"
//   ATSX_INSTALLATION  the installation's name; none when unset

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>

#include "partners/libatsx.h"

namespace {

uint32_t versionPart(const char* variable, int position) {
    uint32_t parts[3] = {1, 0, 0};
    if (const char* version = getenv(variable))
        sscanf(version, "%u.%u.%u", &parts[0], &parts[1], &parts[2]);
    return parts[position];
}

int nextResult() {
    static std::istringstream results(getenv("ATSX_RESULTS") ? getenv("ATSX_RESULTS") : "");
    int result;
    return results >> result ? result : 0;
}

std::ostream& operator<<(std::ostream& out, const AtapiTime& time) {
    return out << time.seconds << "s" << time.microseconds;
}

std::ostream& operator<<(std::ostream& out, const AtapiParam& parameter) {
    const auto as = [&]<class Value>(Value) { return *static_cast<const Value*>(parameter.value); };
    switch (parameter.type) {
        case AuditTrailParamType::UINT32:
            return out << "u32:" << as(uint32_t());
        case AuditTrailParamType::UINT64:
            return out << "u64:" << as(uint64_t());
        case AuditTrailParamType::INT32:
            return out << "i32:" << as(int32_t());
        case AuditTrailParamType::INT64:
            return out << "i64:" << as(int64_t());
        case AuditTrailParamType::UINT16:
        case AuditTrailParamType::INT16:
        case AuditTrailParamType::BYTE:
        case AuditTrailParamType::WCHAR:
            return out << "type" << static_cast<int>(parameter.type) << ":" << as(int32_t());
        case AuditTrailParamType::FLOAT:
            return out << "float:" << as(double());
        case AuditTrailParamType::UTF8STRING:
            return out << static_cast<const char*>(parameter.value);
        case AuditTrailParamType::EPOCHTIME:
            return out << as(AtapiTime());
    }
    return out << "?";
}

std::ostream& operator<<(std::ostream& out, const AtapiSendArgs& event) {
    out << event.product << "/" << event.category << "/" << event.event << " time=" << *event.time
        << " machine=" << event.machine << " user=" << event.user
        << " session=" << (event.session ? event.session : "none") << " pid=" << event.process;
    for (uint32_t i = 0; i < event.paramCount; ++i) out << " [" << event.params[i] << "]";
    return out;
}

}  // namespace

uint32_t AtapiGetVerMajor() { return versionPart("ATSX_VERSION", 0); }
uint32_t AtapiGetVerMinor() { return versionPart("ATSX_VERSION", 1); }
uint32_t AtapiGetVerPatch() { return versionPart("ATSX_VERSION", 2); }
uint32_t AtapiGetMinSupportVerMajor() { return versionPart("ATSX_MINIMUM", 0); }
uint32_t AtapiGetMinSupportVerMinor() { return versionPart("ATSX_MINIMUM", 1); }
uint32_t AtapiGetMinSupportVerPatch() { return versionPart("ATSX_MINIMUM", 2); }

int AtapiGetInstallationName(char** name, int32_t* status) {
    const char* installation = getenv("ATSX_INSTALLATION");
    *name = installation ? strdup(installation) : nullptr;
    *status = installation ? 0 : 1;
    return 0;
}

int AtapiCommand(const char* command, void* record) {
    // Each record says what it is.
    const std::string type = *static_cast<const char* const*>(record);
    const int result = type == "Atapi" + std::string(command) + "Args" ? nextResult() : -1;
    std::ofstream output(getenv("ATSX_OUTPUT"), std::ios::app);
    output << command;
    if (type == "AtapiSendArgs") output << " " << *static_cast<const AtapiSendArgs*>(record);
    output << (result == 0 ? "" : " failed") << "\n";
    return result;
}
