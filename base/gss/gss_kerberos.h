// A Kerberos logon to a Windows service, for SMB and DCE/RPC. It finds the credentials, gets the
// service ticket, sets up a `GssSession` and writes the outcome to the audit trail.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/binding/gss_session.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/context.h"

namespace zorv {

// The Kerberos credentials that a logon uses.
struct GSSCredential {
    // The credential cache; empty for the cache of the user who runs this process.
    std::string ccacheName{};
    // Called to get a TGT when the cache has no valid TGT. May be empty.
    GicCallbackFn gicCallback{};
    // The principal for which the cache is created anew, with `gicCallback`, when the cache is
    // gone. May be empty.
    std::string owner{};
};

// Returns the name of a cache in which the user who runs this process has a valid TGT, or an empty
// string. KRB5CCNAME is tried first.
std::string findOwnCCache();

class GSSKerberos final {
public:
    // `targetName` is the service's principal name; the default realm is added when it has no
    // realm. Throws GSSCredException when the cache can't be used, and KerberosException when there
    // is no ticket for the service.
    GSSKerberos(const std::string& targetName, const GSSCredential& credential,
                Protection protection, GssStyle style);

    // Runs one step of the handshake. `received` is the service's last token, and is empty in the
    // first step. Returns the token to send next, which may be empty in the last step. Throws
    // KerberosException.
    std::string initSecurityContext(std::string_view received);
    bool isEstablished() const { return m_session->isEstablished(); }

    // The session that gives the keys, signs and seals. Use it only once `isEstablished`.
    const GssSession& session() const { return *m_session; }
    // The service's principal name, with its realm.
    const std::string& getTargetName() const { return m_targetName; }

private:
    [[noreturn]] void deny(const ZORVException& reason) const;

    std::string m_targetName;
    std::string m_principalName;
    // GSS-API reads the ticket from the cache only when the first token is made.
    KerberosContext m_context;
    std::optional<OpenCCache> m_cache;
    std::optional<GssSession> m_session;
};

}  // namespace zorv
