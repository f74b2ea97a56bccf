#include "base/gss/ntlm_message.h"

#include "base/foundation/exception.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

constexpr int STATUS_INVALID_PARAMETER_1 = static_cast<int>(0xC00000EF);

}  // namespace

NetBuf startNtlmMessage(NtlmMessageType type) {
    NetBuf message;
    message.putBytes(NTLMSSP_SIGNATURE);
    message.putUint32(static_cast<uint32_t>(type));
    return message;
}

NetBuf chkSigAndMsgType(std::string_view message, NtlmMessageType expected) {
    NetBuf fields(message);
    if (fields.getBytes(NTLMSSP_SIGNATURE.size()) != NTLMSSP_SIGNATURE)
        throw NTLMException("chkSigAndMsgType: Missing signature", STATUS_INVALID_PARAMETER_1);
    const uint32_t type = fields.getUint32();
    if (type != static_cast<uint32_t>(expected))
        throw NTLMException(VS("chkSigAndMsgType: Bad message type %u - expected %u", type,
                               static_cast<uint32_t>(expected)),
                            STATUS_INVALID_PARAMETER_1);
    return fields;
}

}  // namespace zorv
