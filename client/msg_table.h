// What each daemon understands: its message types with their names and what they demand.
#pragma once

#include <cstdint>
#include <span>

enum MsgFlag : uint8_t {
    NR = 0,        // no restriction
    NR_SENS = 1,   // carries sensitive data
    AUTH_REQ = 3,  // only from a peer whose identity is known; sensitive as well
    DO_ASYNC = 4,  // has no reply
};

struct MsgDefinitionEntry {
    uint16_t msgType;
    MsgFlag msgFlag;
    const char* msgName;
};

// Rows in ascending order of type. A table without rows knows no message.
using MsgDefinitionHandle = std::span<const MsgDefinitionEntry>;

#define MESSAGE(type, flag, name) name = type,
namespace quorad {
enum MsgType : uint16_t {
#include "client/quorad_messages.def"
};
}  // namespace quorad
namespace sxd {
enum MsgType : uint16_t {
#include "client/sxd_messages.def"
};
}  // namespace sxd
#undef MESSAGE

// The agent daemon's and the audit daemon's table.
MsgDefinitionHandle GetMsgTable();
MsgDefinitionHandle VSXPrivGetMsgTable();

// Null and false for a type that the table lacks.
const char* MsgTableGetMsgTypeName(MsgDefinitionHandle table, uint16_t type);
bool MsgTableHasSensitiveData(MsgDefinitionHandle table, uint16_t type);
bool MsgTableGetAuthRequired(MsgDefinitionHandle table, uint16_t type);
bool MsgTableGetDoAsync(MsgDefinitionHandle table, uint16_t type);

// The subsystem of the agent daemon that a type belongs to; 0 when there is none.
uint32_t GetMsgTypeCategory(uint16_t type);
