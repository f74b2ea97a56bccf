// The audit product's library for audit-trail events. It is installed as
// /opt/velmora/lib64/libatsx.so; nobody links it, its functions are looked up by name.
#pragma once

#include <cstddef>
#include <cstdint>

// The library knows more types, which nobody can pass here.
enum class AuditTrailParamType : uint32_t {
    UINT16 = 1,
    UINT32 = 2,
    UINT64 = 3,
    INT16 = 4,
    INT32 = 5,
    INT64 = 6,
    FLOAT = 7,
    UTF8STRING = 8,
    BYTE = 10,
    WCHAR = 11,
    EPOCHTIME = 12,
};

// Since 1970-01-01 UTC.
struct AtapiTime {
    int64_t seconds;
    int64_t microseconds;
};

struct AtapiParam {
    AuditTrailParamType type;
    // The number (32 bits at least, a FLOAT as a double), the AtapiTime, or the text with its
    // terminator.
    const void* value;
};

// What `AtapiCommand` takes. The first member of each record names its type.

struct AtapiSendArgs {
    const char* recordType = "AtapiSendArgs";
    const char* product;
    const char* category;
    uint32_t event;
    const AtapiTime* time;
    const char* machine;
    const char* user;
    const void* userSid;
    // Null when the event has none.
    const char* session;
    uint64_t process;
    uint32_t paramCount;
    const AtapiParam* params;
    // Set by the library.
    uint32_t error;
};
static_assert(offsetof(AtapiSendArgs, time) == 32 && offsetof(AtapiSendArgs, process) == 72 &&
              offsetof(AtapiSendArgs, error) == 96 && sizeof(AtapiSendArgs) == 104);

struct AtapiConnectArgs {
    const char* recordType = "AtapiConnectArgs";
    uint32_t error = 0;
};

struct AtapiDisconnectArgs {
    const char* recordType = "AtapiDisconnectArgs";
    uint32_t error = 0;
};

#pragma GCC visibility push(default)
extern "C" {
uint32_t AtapiGetVerMajor();
uint32_t AtapiGetVerMinor();
uint32_t AtapiGetVerPatch();
// The oldest version of this interface that the library still serves.
uint32_t AtapiGetMinSupportVerMajor();
uint32_t AtapiGetMinSupportVerMinor();
uint32_t AtapiGetMinSupportVerPatch();
// The caller frees the name. A library may lack this function.
int AtapiGetInstallationName(char** name, int32_t* status);
// "Send", "Connect" or "Disconnect", with the record of that name. 0 when it worked.
int AtapiCommand(const char* command, void* record);
}
#pragma GCC visibility pop
