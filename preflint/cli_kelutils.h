// Whose credentials a command-line tool uses, the bindings that it makes with them, and whether a
// server that it is given will do.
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
    // Whose tickets are used in place of the password; empty when it is the password.
    std::string cacheName{};
};

// Completes what the command line says: a user and a password, one of them, or neither. Then the
// tickets of the caller are taken if they are good for the domain; an empty one leaves that open.
// Throws BadDataException when there is no password to be had.
CredentialChoice DetermineCredentials(CredentialChoice given, const std::string& domain,
                                      Prompting prompting);

// For `setGicCallback`: asks the person at the terminal for the password.
krb5_error_code cli_gic_with_password_prompt_callback(zorv::KerberosContext& context,
                                                      zorv::KerberosCreds& creds,
                                                      krb5_principal client);

enum class CacheKind : int {
    own = 0,      // the caller's
    machine = 1,  // this computer's
    user = 2,     // filled for the user
};

struct CacheRequest {
    CacheKind kind = CacheKind::own;
    // For `user`; what is missing is found as above.
    std::string user{};
    Shredder password{};
    Prompting prompting = Prompting::no;
    // Keeps the new tickets in memory, in a cache of its own for each key.
    const void* memoryKey = nullptr;
};

// Returns the cache's name, empty when there is none. A password that was typed is in the request
// afterwards. Throws members of the ZORVException family.
std::string getCredentialCache(CacheRequest& request);

// A binding that has logged on. The joined domain when the target names none. Throws as above.
std::shared_ptr<zorv::ADBinding> getBindingPtr(zorv::ADTarget target, CacheRequest request);
// Who has logged on; empty when that isn't known.
std::string getBindingPrincipal(const zorv::ADBinding& binding);
// Whether owner and group of objects are read too, or only who may do what.
void selectSecurityDescriptorFlags(zorv::ADBinding& binding, bool withOwner);

// Removes a user's cache unless the configuration keeps it.
void clearUserCCache(const std::string& user, const std::string& cacheName);

struct ServerDemands {
    bool globalCatalog = false;
    bool writable = false;
    bool noAddress = false;
    // Empty: any.
    std::string domain{};
};

// Says on standard error why the server won't do. No name at all is fine.
bool ValidateServer(zorv::Logger& logger, const std::string& server, const ServerDemands& demands);

}  // namespace preflint
