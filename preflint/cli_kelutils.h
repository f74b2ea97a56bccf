// Helpers for command-line tools: choosing Kerberos credentials, making an LDAP binding with them,
// and validating a server name from the command line.
#pragma once

#include <memory>
#include <string>

#include "base/binding/ad_binding.h"
#include "base/foundation/logger.h"
#include "base/foundation/shredder.h"
#include "base/kerberos/context.h"

namespace preflint {

enum class Prompting : bool { no, yes };

struct CredentialChoice {
    std::string user;
    Shredder password{};
    // The credential cache to use in place of the password; empty when the password is to be used.
    std::string cacheName{};
};

// Completes the user and password from the command line, either or both of which may be empty. With
// neither, the caller's credential cache is chosen if it works for `domain` (not verified when
// `domain` is empty). Otherwise the user defaults to "Administrator", and a missing password is
// prompted for. Throws BadDataException when a password is needed and can't be obtained.
CredentialChoice DetermineCredentials(CredentialChoice given, const std::string& domain,
                                      Prompting prompting);

// A callback for `setGicCallback` that prompts on the terminal for the password of `client` and
// gets a TGT with it.
krb5_error_code cli_gic_with_password_prompt_callback(zorv::KerberosContext& context,
                                                      zorv::KerberosCreds& creds,
                                                      krb5_principal client);

enum class CacheKind : int {
    own = 0,      // the cache of the calling user
    machine = 1,  // the cache of the computer account
    user = 2,     // a cache filled with a new TGT for `CacheRequest::user`
};

struct CacheRequest {
    CacheKind kind = CacheKind::own;
    // The credentials for CacheKind::user. DetermineCredentials completes them.
    std::string user{};
    Shredder password{};
    Prompting prompting = Prompting::no;
    // When not null, the new TGT goes into a MEMORY cache named after this pointer, and not into
    // the calling user's cache.
    const void* memoryKey = nullptr;
};

// Returns the name of the credential cache that `request` asks for, or an empty name when there is
// none. A password that was prompted for is stored in `request`. Throws ZORVException.
std::string getCredentialCache(CacheRequest& request);

// Returns a binding to `target`, connected with the credentials of `request`. An empty
// `target.domain` means the joined domain. Throws ZORVException.
std::shared_ptr<zorv::ADBinding> getBindingPtr(zorv::ADTarget target, CacheRequest request);
// Returns the principal of the binding's credential cache, or an empty text when it can't be read.
std::string getBindingPrincipal(const zorv::ADBinding& binding);
// Makes `binding` read security descriptors with owner, group and DACL, or with the DACL only.
void selectSecurityDescriptorFlags(zorv::ADBinding& binding, bool withOwner);

// Destroys the credential cache `cacheName` of `user`, unless the configuration says to keep it.
void clearUserCCache(const std::string& user, const std::string& cacheName);

// What ValidateServer requires of a server.
struct ServerDemands {
    bool globalCatalog = false;
    bool writable = false;
    bool noAddress = false;  // refuse a name that is an IP address
    // The domain that the server must be a controller of; empty accepts any domain.
    std::string domain{};
};

// Returns whether `server` is reachable and meets `demands`. If not, the reason is printed on
// standard error and logged to `logger`. An empty name is accepted.
bool ValidateServer(zorv::Logger& logger, const std::string& server, const ServerDemands& demands);

}  // namespace preflint
