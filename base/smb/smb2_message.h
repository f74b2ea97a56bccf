// The header of SMB2 messages, shared by the sources of Smb2Packet. The body behind the header
// begins with its StructureSize, a number that is fixed for each kind of request and answer.
#pragma once

#include <cstdint>

#include "base/system/netbuf.h"

namespace zorv::smb2 {

inline constexpr std::string_view PROTOCOL_ID = "\xfeSMB";
inline constexpr uint16_t HEADER_SIZE = 64;

// The offsets of the header's fields.
inline constexpr size_t STRUCTURE_SIZE_AT = 4, STATUS_AT = 8, COMMAND_AT = 12, FLAGS_AT = 16,
                        MESSAGE_ID_AT = 24, PROCESS_ID_AT = 32, TREE_ID_AT = 36, SESSION_ID_AT = 40,
                        SIGNATURE_AT = 48;

enum Command : uint16_t {
    NEGOTIATE = 0,
    SESSION_SETUP = 1,
    LOGOFF = 2,
    TREE_CONNECT = 3,
    TREE_DISCONNECT = 4,
    CREATE = 5,
    CLOSE = 6,
    READ = 8,
    WRITE = 9,
    IOCTL = 11,
    QUERY_DIRECTORY = 14,
    QUERY_INFO = 16,
    SET_INFO = 17,
};

// Returns a new request that holds the header and `structureSize`. The fixed part of the body has
// that size, rounded down to an even number; the variable part begins at `bufferOffset`.
NetBuf startRequest(Command command, uint16_t structureSize);
constexpr uint16_t bufferOffset(uint16_t structureSize) {
    return HEADER_SIZE + (structureSize & ~1);
}

// Moves the cursor behind the answer's StructureSize. Throws SMBClientException for another size.
void enterBody(NetBuf& response, uint16_t structureSize);

}  // namespace zorv::smb2
