// The interface of the audit product's library for audit-trail events,
// /opt/velmora/lib64/libatsx.so. It is never linked: it is loaded at run time and its functions are
// looked up by name.
#pragma once

#include <cstddef>
#include <cstdint>

// The types of an event's parameters. The library has further types, which are not used here.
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

// A time since 1970-01-01 UTC.
struct AtapiTime {
    int64_t seconds;
    int64_t microseconds;
};

struct AtapiParam {
    AuditTrailParamType type;
    // Points to the value: a number widened to at least 32 bits (a FLOAT is a double), an
    // AtapiTime, or a NUL-terminated text.
    const void* value;
};

// The argument records of `AtapiCommand`. The first member of each is the name of its type.

struct AtapiSendArgs {
    const char* recordType = "AtapiSendArgs";
    const char* product;
    const char* category;
    uint32_t event;
    const AtapiTime* time;
    const char* machine;
    const char* user;
    const void* userSid;
    // Null when the event belongs to no session.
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
// These return the oldest version of this interface that the library still supports.
uint32_t AtapiGetMinSupportVerMajor();
uint32_t AtapiGetMinSupportVerMinor();
uint32_t AtapiGetMinSupportVerPatch();
// Gives the name of the audit installation, which the caller frees. A library may lack this
// function.
int AtapiGetInstallationName(char** name, int32_t* status);
// Runs the `command` "Send", "Connect" or "Disconnect" with its argument record. Returns 0 on
// success.
int AtapiCommand(const char* command, void* record);
}
#pragma GCC visibility pop
