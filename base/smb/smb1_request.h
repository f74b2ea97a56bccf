// For the sources of Smb1Packet. An SMB1 message has three parts: the header, parameter words with
// their count before them, and bytes with their count before them.
#pragma once

#include "base/smb/smb1_packet.h"

namespace zorv {

inline constexpr size_t SMB1_HEADER_SIZE = 32;

// Fills in the two counts: write the words, call `beginBytes`, write the bytes, call `finish`.
class Smb1Packet::Request final {
public:
    explicit Request(NetBuf header) : m_message(std::move(header)) { m_message.putUint8(0); }

    NetBuf* operator->() { return &m_message; }

    // The first words of a command that could have another one chained to it.
    void putAndX() {
        constexpr uint8_t NO_FURTHER_COMMAND = 0xFF;
        m_message.putUint8(NO_FURTHER_COMMAND);
        m_message.putUint8(0);   // AndXReserved
        m_message.putUint16(0);  // AndXOffset
    }

    void beginBytes() {
        const size_t wordBytes = m_message.length() - SMB1_HEADER_SIZE - 1;
        m_message.putUint8At(static_cast<uint8_t>(wordBytes / 2), SMB1_HEADER_SIZE);
        m_byteCountAt = m_message.putUint16(0);
    }

    // UTF-16 with its terminator, from an even offset.
    void putText(std::string_view text) {
        m_message.align(2);
        m_message.putUnicode(text, true);
    }

    // The parameters or the data of a transaction, from a multiple of 4. Returns their offset.
    size_t putPart(std::string_view bytes) {
        m_message.align(4);
        const size_t offset = m_message.length();
        m_message.putBytes(bytes);
        return offset;
    }

    NetBuf finish() {
        if (m_byteCountAt == 0) beginBytes();
        m_message.putUint16At(size16(m_message.length() - m_byteCountAt - 2), m_byteCountAt);
        return std::move(m_message);
    }

private:
    NetBuf m_message;
    size_t m_byteCountAt = 0;
};

}  // namespace zorv
