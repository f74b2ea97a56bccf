/*
 * Holds what the SMB dialects share: signing, and the checked reading of offsets, lists and sizes.
 * The dialects supply the signature's place, the form to be signed and the digest through virtual
 * methods, and signPacket and checkSignature combine them.
 */
#include "base/smb/smb_packet.h"

#include "base/foundation/bytes.h"
#include "base/foundation/text.h"
#include "base/kerberos/digests.h"
#include "base/smb/smb_errors.h"

namespace zorv {

void SmbPacket::signPacket(NetBuf& request, std::string_view key, uint32_t sequenceNumber) const {
    const Field field = signatureField();
    // Must precede the digest, which is computed over the prepared form and then cut to the size
    // of the field.
    prepareSignature(request, sequenceNumber);
    request.putBytesAt(generateSignature(key, request.data()).view().substr(0, field.size),
                       field.offset);
}

bool SmbPacket::checkSignature(NetBuf& response, std::string_view key,
                               uint32_t sequenceNumber) const {
    const Field field = signatureField();
    // Copied, because signPacket overwrites the bytes that a view would point to.
    const std::string received(bytesAt(response, field.offset, field.size));
    signPacket(response, key, sequenceNumber);
    return isSameDigest(received, bytesAt(response, field.offset, field.size));
}

std::string_view SmbPacket::bytesAt(const NetBuf& response, size_t offset, size_t size) {
    if (size == 0) return {};
    // Subtracts instead of adding, since offset + size could wrap around. With 100 bytes and
    // offset 80, a size over 20 is refused.
    if (offset > response.length() || size > response.length() - offset)
        throw SMBClientException("Data length is not correct", SMB_BAD_LENGTH);
    return response.data().substr(offset, size);
}

std::vector<std::string> SmbPacket::splitEntries(std::string_view list, size_t count) {
    constexpr size_t DISTANCE_SIZE = sizeof(uint32_t);
    std::vector<std::string> entries;
    while (!list.empty() && entries.size() < count) {
        const size_t distance = list.size() < DISTANCE_SIZE ? 0 : readUint32LE(list.data());
        // The last entry has the distance 0, or one that counts padding which wasn't sent.
        const size_t size = distance == 0 ? list.size() : std::min(distance, list.size());
        // With count 2 and 100 bytes whose distances are 40 and 0, the entries have 36 and 56
        // bytes. A size of at least 4 is required, so the list shrinks in each round.
        const bool isLast = distance == 0 || entries.size() + 1 == count;
        if (size < DISTANCE_SIZE || (!isLast && distance >= list.size()))
            throw SMBClientException("A directory entry has a bad NextEntryOffset.", SMB_MALFORMED);
        entries.emplace_back(list.substr(DISTANCE_SIZE, size - DISTANCE_SIZE));
        list.remove_prefix(size);
    }
    return entries;
}

void SmbPacket::readTimes(NetBuf& response, SmbOpenResult& result) {
    for (uint64_t* time :
         {&result.creationTime, &result.lastAccessTime, &result.lastWriteTime, &result.changeTime})
        *time = response.getUint64();
}

uint16_t SmbPacket::size16(size_t size) {
    // A bare cast would turn 65,536 into 0.
    if (size > UINT16_MAX)
        throw SMBClientException(VS("%zu bytes are too many for an SMB request.", size),
                                 SMB_BAD_LENGTH);
    return static_cast<uint16_t>(size);
}

void SmbPacket::requireUsableLimit(size_t limit) {
    constexpr size_t SMALLEST_LIMIT = 500;
    if (limit < SMALLEST_LIMIT)
        throw SMBClientException(
            VS("SMB Negotiate: The server takes only %zu bytes at once.", limit), SMB_MALFORMED);
}

}  // namespace zorv
