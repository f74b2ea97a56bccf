// The readers of what SMB servers send. The first byte of an input chooses one, and the rest is a
// message with its header.

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "base/foundation/exception.h"
#include "base/smb/smb1_packet.h"
#include "base/smb/smb3_packet.h"

using namespace zorv;

namespace {

void requireInside(const NetBuf& message, std::string_view part) {
    if (!part.empty() &&
        (part.begin() < message.data().begin() || part.end() > message.data().end()))
        abort();
}

void readInformation(std::string_view bytes) {
    for (const int level : {3, 4, 5, 6, 8, 14, 17, 18, 21, 22, 0x107, 0x200, 0x201, 0x202}) {
        try {
            FileInfo(static_cast<InfoLevel>(level)).unmarshal(bytes);
        } catch (const SMBClientException&) {
        }
    }
}

void readEntries(const SmbPacket& packet, NetBuf& message) {
    SmbSearchParams search;
    for (const std::string& entry : packet.processQueryDirectory(message, search))
        FileInfo(InfoLevel::bothDirectory).unmarshal(entry);
}

void read(SmbPacket& packet, char reader, NetBuf& message) {
    packet.getCommandName(packet.readHeader(message).command);
    switch (reader) {
        case 'n':
            return requireInside(message, packet.processNegotiate(message));
        case 's':
            return requireInside(message, packet.processSessionSetup(message));
        case 't':
            return packet.processTreeConnect(message);
        case 'c':
            return void(packet.processCreate(message));
        case 'r':
            return requireInside(message, packet.processRead(message));
        case 'w':
            return void(packet.processWrite(message));
        case 'p':
            return requireInside(message, packet.processTransact(message));
        case 'i':
            return readInformation(packet.processQueryFileInfo(message));
        case 'd':
            return readEntries(packet, message);
        case 'a':
            return requireInside(message,
                                 Smb1Packet().processQuerySecurityDesc(message).descriptor);
        default:
            if (packet.checkSignature(message, "a key of 16 byte", 1)) abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    NetBuf message(input.substr(1));
    Smb1Packet smb1;
    Smb3Packet smb3;
    try {
        if (Smb3Packet::isEncrypted(message.data())) {
            std::string transformed(message.data());
            Smb3Packet::decryptData("a key of 16 byte", transformed);
            abort();
        }
        if (Smb2Packet::isSmb2Message(message.data()))
            read(smb3, input.front(), message);
        else
            read(smb1, input.front(), message);
    } catch (const ZORVException&) {
    }
    return 0;
}
