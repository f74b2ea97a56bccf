// A Kerberos logon to a Windows service, as SMB and DCE/RPC make it: finds the credentials, gets
// the service's ticket, sets up a `GssSession` and tells the audit trail how that ended.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/binding/gss_session.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/context.h"

namespace zorv {

// Whose tickets a logon uses.
struct GSSCredential {
    // Empty stands for the cache of the user who runs this process.
    std::string ccacheName{};
    // Gets a TGT when the cache has none that is valid. May be empty.
    GicCallbackFn gicCallback{};
    // The principal for whom the callback makes the cache anew when it is gone. May be empty.
    std::string owner{};
};

// The name of a cache in which the user who runs this process has a valid TGT; KRB5CCNAME comes
// first. Empty when there is none.
std::string findOwnCCache();

class GSSKerberos final {
public:
    // `targetName` is the service's principal; without a realm it is one of the default realm.
    // Throws GSSCredException when the cache can't be used, and KerberosException when there is no
    // ticket for the service.
    GSSKerberos(const std::string& targetName, const GSSCredential& credential,
                Protection protection, GssStyle style);

    // Takes the service's last token, none at first, and returns the one to send next, which may be
    // empty at the end. Throws KerberosException.
    std::string initSecurityContext(std::string_view received);
    bool isEstablished() const { return m_session->isEstablished(); }

    // For keys, signing and sealing, once the context is established.
    const GssSession& session() const { return *m_session; }
    // With its realm.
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
