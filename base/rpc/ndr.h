// The NDR encoding that the stubs of NETLOGON and SAMR share. NDR aligns each number to its size,
// and puts the target of a pointer in a structure behind that structure.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/foundation/bytes.h"
#include "base/rpc/rpc_client.h"
#include "base/rpc/rpc_error.h"
#include "base/system/netbuf.h"

namespace zorv::ndr {

// Writes a pointer that is not null. The pointer's value has no meaning.
inline void putPointer(NetBuf& stub) {
    constexpr uint32_t REFERENT = 0x00020000;
    stub.align(4);
    stub.putUint32(REFERENT);
}

// Write a string with its terminator: `putString` alone, `putStringPointer` behind its pointer.
inline void putString(NetBuf& stub, std::string_view text) {
    stub.align(4);
    stub.putNdrUnicodeString(text, true);
}
inline void putStringPointer(NetBuf& stub, std::string_view text) {
    putPointer(stub);
    putString(stub, text);
    stub.align(4);
}

// Writes the characters of a counted string (RPC_UNICODE_STRING), whose header
// `putNdrUnicodeHeader` has written.
inline void putCountedBody(NetBuf& stub, std::string_view text) {
    stub.putNdrString(text);
    stub.align(4);
}

inline PolicyHandle getHandle(NetBuf& reply) {
    PolicyHandle handle;
    reply.getBytes(handle.size()).copy(handle.data(), handle.size());
    return handle;
}

// Returns the status at the end of `reply`. Throws RPCException when the reply is too short.
inline uint32_t replyStatus(std::string_view reply) {
    if (reply.size() < sizeof(uint32_t))
        throwRpcError("The reply has no status", ntstatus::RPC_BAD_STUB_DATA);
    return readUint32LE(&reply[reply.size() - sizeof(uint32_t)]);
}

// Throws RPCException unless the status is all that is left to read.
inline void requireStatusNext(const NetBuf& reply) {
    if (reply.remainingLength() != sizeof(uint32_t))
        throwRpcError("The reply does not end with its status", ntstatus::RPC_BAD_STUB_DATA);
}

}  // namespace zorv::ndr
