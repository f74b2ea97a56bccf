// What the stubs of NETLOGON and SAMR have in common. NDR puts each number at a multiple of its
// size, and what a pointer in a structure points to behind that structure.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/foundation/bytes.h"
#include "base/rpc/rpc_client.h"
#include "base/rpc/rpc_error.h"
#include "base/system/netbuf.h"

namespace zorv::ndr {

// A pointer that is not null. Its value means nothing.
inline void putPointer(NetBuf& stub) {
    constexpr uint32_t REFERENT = 0x00020000;
    stub.align(4);
    stub.putUint32(REFERENT);
}

// A text with its terminator, by itself or behind its pointer.
inline void putString(NetBuf& stub, std::string_view text) {
    stub.align(4);
    stub.putNdrUnicodeString(text, true);
}
inline void putStringPointer(NetBuf& stub, std::string_view text) {
    putPointer(stub);
    putString(stub, text);
    stub.align(4);
}

// What the header of a counted string (RPC_UNICODE_STRING) points to; `putNdrUnicodeHeader` writes
// that header.
inline void putCountedBody(NetBuf& stub, std::string_view text) {
    stub.putNdrString(text);
    stub.align(4);
}

inline PolicyHandle getHandle(NetBuf& reply) {
    PolicyHandle handle;
    reply.getBytes(handle.size()).copy(handle.data(), handle.size());
    return handle;
}

// The status with which every reply ends. Throws RPCException for a reply without one.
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
