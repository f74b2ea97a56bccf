#include "base/smb/nbt.h"

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"

namespace zorv::NBT {

namespace {

constexpr size_t HEADER_SIZE = 4;
constexpr uint32_t MAX_LENGTH = 0xFFFFFF;

}  // namespace

void send(NetIF& netif, std::string_view message) {
    if (message.size() > MAX_LENGTH)
        throw NBTException(VS("Packet size:%zu, larger that 0xFFFFFF.", message.size()), TOO_LARGE);
    NetBuf frame;
    frame.setByteOrder(std::endian::big);
    frame.putUint32(static_cast<uint32_t>(message.size()));
    frame.putBytes(message);
    netif.fsm(NetIF::Send, &frame);
}

std::string recv(NetIF& netif) {
    const uint32_t header = readUint32BE(netif.socket().recvExactly(HEADER_SIZE).data());
    if (header > MAX_LENGTH)
        throw NBTException(VS("Invalid received NBT header (msgtype=0x%x) (length=0x%x)",
                              header >> 24, header & MAX_LENGTH),
                           BAD_HEADER);
    return netif.socket().recvExactly(header);
}

}  // namespace zorv::NBT
