// The message tables of the agent daemon (quorad) and the audit daemon (sxd): each message type
// with its name and flags.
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

// A message table. Its rows are sorted by type.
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

// Returns the table of the agent daemon.
MsgDefinitionHandle GetMsgTable();
// Returns the table of the audit daemon.
MsgDefinitionHandle VSXPrivGetMsgTable();

// These look `type` up in `table`. They return null or false when the table does not list it.
const char* MsgTableGetMsgTypeName(MsgDefinitionHandle table, uint16_t type);
bool MsgTableHasSensitiveData(MsgDefinitionHandle table, uint16_t type);
bool MsgTableGetAuthRequired(MsgDefinitionHandle table, uint16_t type);
bool MsgTableGetDoAsync(MsgDefinitionHandle table, uint16_t type);

// Returns the category code of the range of agent messages that `type` lies in (control, NSS, PAM
// and so on), or 0 when it lies in none.
uint32_t GetMsgTypeCategory(uint16_t type);
