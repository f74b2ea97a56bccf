// The request builder that the sources of Smb1Packet share. An SMB1 message has three parts: the
// header, the parameter words preceded by their count, and the bytes preceded by their count.
#pragma once

#include "base/smb/smb1_packet.h"

namespace zorv {

inline constexpr size_t SMB1_HEADER_SIZE = 32;

// Builds one request and fills in its two counts. Write the words, call `beginBytes`, write the
// bytes, and call `finish`.
class Smb1Packet::Request final {
public:
    explicit Request(NetBuf header) : m_message(std::move(header)) { m_message.putUint8(0); }

    NetBuf* operator->() { return &m_message; }

    // Writes the first words of an AndX command, with no further command chained to it.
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

    // Writes `text` as UTF-16 with its terminator, at an even offset.
    void putText(std::string_view text) {
        m_message.align(2);
        m_message.putUnicode(text, true);
    }

    // Writes the parameters or the data of a transaction at a multiple of 4, and returns that
    // offset.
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
