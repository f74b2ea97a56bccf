#include "base/smb/smb2_message.h"

#include "base/foundation/text.h"
#include "base/smb/smb_errors.h"

namespace zorv::smb2 {

NetBuf startRequest(Command command, uint16_t structureSize) {
    constexpr uint32_t PROCESS_ID = 0xFEFF;
    NetBuf request;
    request.putBytes(PROTOCOL_ID);
    request.fill(0, HEADER_SIZE - PROTOCOL_ID.size());
    request.putUint16At(HEADER_SIZE, STRUCTURE_SIZE_AT);
    request.putUint16At(command, COMMAND_AT);
    request.putUint32At(PROCESS_ID, PROCESS_ID_AT);
    request.putUint16(structureSize);
    return request;
}

void enterBody(NetBuf& response, uint16_t structureSize) {
    const uint16_t received = response.getUint16At(HEADER_SIZE);
    if (received != structureSize)
        throw SMBClientException(
            VS("Bad SMB2 StructureSize: Expected=%d Received=%d", structureSize, received),
            SMB_MALFORMED);
    response.setCursor(HEADER_SIZE + sizeof structureSize);
}

}  // namespace zorv::smb2
