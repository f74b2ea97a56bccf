// The byte reader of the PAC decoder, and the decoder of the logon information.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>

#include "base/foundation/logger.h"
#include "base/tickets/pac.h"

namespace zorv::PacParser {

extern LogCategory logger;

// A cursor over bytes that the caller owns. A read past the end throws BadDataException.
class Buffer final {
public:
    // In NDR a number begins at a multiple of its size, counted from the first byte.
    enum class Alignment { none, ndr };

    Buffer(std::string_view bytes, Alignment alignment);

    uint8_t getByte();
    uint16_t getUint16();
    uint32_t getUint32();
    // Reads two 32-bit words, the low word first.
    uint64_t getUint64();
    std::string_view getBytes(size_t count);
    void skipWords(size_t count);

    // Read a big-endian number of `size` bytes (at most eight), and a BER length.
    uint64_t getBigEndian(uint64_t size);
    uint64_t getBerLength();

    // Reads the header of an RPC_UNICODE_STRING from this buffer, and its characters from
    // `deferred`.
    std::string getUnicodeString(Buffer& deferred);
    // Reads an RPC_SID.
    SID getSid();

    // The bytes that have not been read yet.
    std::string_view rest() const { return m_bytes.substr(m_cursor); }

    // For debugging: prints all bytes, read or not, in lines of 40, each as text or in hexadecimal.
    void dump(std::ostream& out) const;

private:
    void align(size_t size);

    const std::string_view m_bytes;
    const Alignment m_alignment;
    size_t m_cursor = 0;
};

// KERB_VALIDATION_INFO of a PAC, or NETLOGON_VALIDATION_SAM_INFO2 of an NTLM logon.
enum class LogonInfoForm { pac, ntlm };

// Fills in the logon information of `info`, and appends the groups to its `GroupSids`.
void DoLogonInfo(std::string_view bytes, LogonInfoForm form, PacInfo& info);

// Writes the bytes to the log at TRACE.
void traceBytes(const char* caption, std::string_view bytes);

}  // namespace zorv::PacParser
