// For tests: makes the file server of a controller, which stays up, refuse this host's sessions.
#pragma once

#include <string>

#include "base/binding/test_relay.h"
#include "base/foundation/exception.h"
#include "base/gss/spnego.h"
#include "base/kerberos/context.h"
#include "base/kerberos/handles.h"
#include "base/smb/nt_status.h"
#include "base/smb/test_messages.h"
#include "base/system/netbuf.h"

namespace zorv {

// Returns a rewrite for a relay to an SMB2 server. The client gets `status`, and with it the
// security token `token`, as the answer to its ticket.
inline Relay::Rewrite refuseSessions(uint32_t status, const std::string& token = "") {
    return [=](const std::string& message) {
        constexpr size_t FRAME_SIZE = 4, HEADER_SIZE = 64, STATUS_AT = 8, COMMAND_AT = 12;
        constexpr char SESSION_SETUP = 1;
        if (message[FRAME_SIZE + COMMAND_AT] != SESSION_SETUP) return message;
        NetBuf answer;
        answer.putBytes(std::string_view(message).substr(FRAME_SIZE, HEADER_SIZE));
        answer.putUint32At(status, STATUS_AT);
        answer.putUint16(9);  // StructureSize
        answer.putUint16(0);  // SessionFlags
        answer.putUint16(HEADER_SIZE + 8);
        answer.putUint16(static_cast<uint16_t>(token.size()));
        answer.putBytes(token);
        return framed(std::string(answer.data()));
    };
}

// What a Windows controller answers to a ticket that it can't decrypt: the authentication seems to
// go on, but the token is a KRB-ERROR.
inline Relay::Rewrite refuseTickets(const std::string& server) {
    const KerberosContext context;
    const KerberosPrincipal principal = parsePrincipal(context, "cifs/" + server);
    krb5_error error{};
    error.error = KRB5KRB_AP_ERR_MODIFIED - ERROR_TABLE_BASE_krb5;
    error.server = principal;
    KerberosData message(context);
    krb5_mk_error(context, &error, message.out());
    std::string token = spnegoWrapKrb5ApReply(textOf(*message));
    // The type of the Kerberos token precedes its message: 2 for AP-REP, 3 for KRB-ERROR.
    token[token.size() - message->length - 2] = 3;
    return refuseSessions(ntstatus::MORE_PROCESSING_REQUIRED, token);
}

}  // namespace zorv
