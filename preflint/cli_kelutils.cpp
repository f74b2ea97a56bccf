/*
 * Finds or obtains Kerberos credentials for the command line and binds to Active Directory with
 * them. A request is turned into the name of a credential cache, either by taking over tickets
 * that the caller already has or by logging on with a password, and the binding is then connected
 * with that cache. A password that was typed in on the way travels back in the request, so that
 * the binding can use it while it connects. Separately, a server that the user named can be
 * checked against what a command demands of it.
 */
#include "preflint/cli_kelutils.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

#include "base/binding/machine_binding.h"
#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/ccache_cleanup.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/user_ccache.h"
#include "base/locate/dc_info.h"
#include "base/system/password_prompt.h"

namespace preflint {
namespace {

using namespace zorv;

LogCategory logger("cli.credentials");

constexpr const char* DEFAULT_USER = "Administrator";

// Never returns an empty password, since an empty one means "none given" in a CredentialChoice.
Shredder promptForPassword(const std::string& user) {
    Shredder password = readPasswordFromTty(user + "'s password: ");
    if (password.empty()) throw BadDataException("No password was given for " + user);
    return password;
}

// Returns `user` with its realm in upper case. A missing realm is taken from `domain`.
std::string completeUserName(const std::string& user, const std::string& domain) {
    const size_t at = std::min(user.find('@'), user.size());
    std::string realm = user.substr(std::min(at + 1, user.size()));
    if (realm.empty()) realm = domain;
    return user.substr(0, at) + (realm.empty() ? "" : "@" + upper(realm));
}

// Tries the cache by really connecting, and drops the binding again. A failure is no error here:
// it is logged, and the caller goes on without the cache.
bool worksFor(const std::string& domain, const CredentialChoice& choice, Prompting prompting) {
    try {
        ADBinding binding({.domain = domain}, choice.cacheName);
        if (prompting == Prompting::yes)
            binding.setGicCallback(cli_gic_with_password_prompt_callback);
        binding.connect();
        return true;
    } catch (const ZORVException& e) {
        LOG_DIAG(logger,
                 "The discovered credential cache for user: %sdoes not work for domain: %s."
                 "reason: %s Using Administrator user instead",
                 choice.user.c_str(), domain.c_str(), e.what());
        return false;
    }
}

// Copies the TGT that `kinit` has stored into a cache in memory, and returns the name of the copy.
// Returns an empty name when there is no valid TGT.
std::string copyDefaultCache() {
    // krb5.conf may put tickets where the agent doesn't, such as in a keyring. A KerberosContext
    // wouldn't find those of the operating system's KCM daemon, since it asks the agent's.
    krb5_context plain = nullptr;
    if (krb5_init_context(&plain) != 0) return {};
    // Frees the context on every way out, including the early returns below.
    const std::unique_ptr<_krb5_context, decltype(&krb5_free_context)> owner(plain,
                                                                             krb5_free_context);
    try {
        const char* name = krb5_cc_default_name(plain);
        const auto tgt = name ? hasValidTgt(plain, name) : std::nullopt;
        if (!tgt) return {};
        // A cache in memory lasts no longer than this process, so the user's own tickets aren't
        // changed.
        const std::string copy = "MEMORY:kinit";
        storeUserCredentials(plain, copy, {getuid(), getgid(), name}, **tgt);
        return copy;
    } catch (const ZORVException&) {
        return {};
    }
}

// Finds tickets of the caller that are good for the domain.
bool chooseCache(CredentialChoice& choice, const std::string& domain, Prompting prompting) {
    // Must be noted before the name is filled in below, because a cache that the caller named is
    // taken without trying it against the domain.
    const bool isGiven = !choice.cacheName.empty();
    const KerberosContext context;
    // The agent's cache comes first, and the one of `kinit` is copied only when there is none.
    if (!isGiven) choice.cacheName = findUserCCache(context, getuid(), true);
    if (choice.cacheName.empty()) choice.cacheName = copyDefaultCache();
    if (choice.cacheName.empty()) return false;
    choice.user = GetUPN(context, choice.cacheName);
    if (!isGiven && !domain.empty()) return worksFor(domain, choice, prompting);
    LOG(logger, DEBUG,
        "No AD domain supplied, so cannot verify if credential is good for binding.");
    return true;
}

// Leaves either a cache name or a password set, not both. A user or password given by the caller
// rules out any cache, even one that was named along with it.
void complete(CredentialChoice& choice, const std::string& domain, Prompting prompting) {
    if (choice.user.empty() && choice.password.empty()) {
        if (chooseCache(choice, domain, prompting)) return;
        // A cache that was found but didn't work has left its user here, which would keep the
        // default user from being chosen.
        choice.user.clear();
    }
    choice.cacheName.clear();
    if (choice.user.empty()) choice.user = DEFAULT_USER;
    // A given password ends the work here, so the user name is then left without a realm if it had
    // none. The domain is added only before prompting.
    if (!choice.password.empty()) return;
    if (prompting == Prompting::no)
        throw BadDataException("No credentials found, need user and password");
    if (!domain.empty()) choice.user = completeUserName(choice.user, domain);
    choice.password = promptForPassword(choice.user);
}

// Gets tickets for the user, or finds the caller's when there is no user.
std::string fillUserCache(CacheRequest& request) {
    // The domain is left empty, so tickets that are found here aren't tried out. That is left to
    // the connection that follows.
    const CredentialChoice choice = DetermineCredentials(
        {completeUserName(request.user, {}), request.password}, {}, request.prompting);
    if (!choice.cacheName.empty()) return choice.cacheName;
    // Hands a password that was typed in back to getBindingPtr, which needs it again for
    // connecting.
    request.password = choice.password;
    KerberosContext context;
    const Logon logon = getCredentialsForPrincipal(context, choice.user, choice.password);
    checkKerberos(logon.code, "get user credentials");
    // The address of the key makes the name differ between keys that exist at the same time.
    // Without a key the cache is named after the calling user.
    const std::string name = request.memoryKey ? VS("MEMORY:%p", request.memoryKey)
                                               : makeUserCCacheName(context, getuid());
    storeUserCredentials(context, name, {getuid(), getgid(), choice.user}, *logon.creds);
    return name;
}

// The reasons to turn a server down. checkServer stops at the first that applies, and textOf words
// it.
enum class Complaint : int {
    none = 0,
    notReachable = 1,
    notCatalog = 2,
    notWritable = 3,
    isAddress = 5,
    otherDomain = 6,
};

bool looksLikeAddress(const std::string& server) {
    return server.find_first_not_of("0123456789.") == server.npos;
}

Complaint checkServer(const std::string& server, const ServerDemands& demands) {
    constexpr std::chrono::seconds TIMEOUT{30};
    // No server named means nothing to complain about.
    if (server.empty()) return Complaint::none;
    // Comes before the look-up, so an address is refused without any network traffic.
    if (demands.noAddress && looksLikeAddress(server)) return Complaint::isAddress;
    DCInfoPtr dc;
    try {
        dc = getDCInfo(server, Sniff::ifNeeded, Deadline::after(TIMEOUT));
    } catch (const ZORVException&) {
        return Complaint::notReachable;
    }
    // A controller that was found but isn't up is reported just like one whose look-up threw.
    if (!dc->up) return Complaint::notReachable;
    if (demands.globalCatalog && !dc->has(DS_GC)) return Complaint::notCatalog;
    if (demands.writable && !dc->has(DS_WRITABLE)) return Complaint::notWritable;
    // An empty domain in the demands accepts a server of any domain.
    const bool isInDomain = demands.domain.empty() || equalNoCase(dc->domain, demands.domain);
    return isInDomain ? Complaint::none : Complaint::otherDomain;
}

std::vector<std::string> textOf(Complaint complaint, const std::string& server,
                                const std::string& domain) {
    const std::string subject = "Server '" + server + "' ";
    switch (complaint) {
        case Complaint::none:
            return {};
        case Complaint::notReachable:
            return {subject + "is not reachable"};
        case Complaint::notCatalog:
            return {subject + "must be a global catalog server"};
        case Complaint::notWritable:
            return {subject + "is not a writable server"};
        case Complaint::isAddress:
            return {subject + "appears to be an IP address",
                    "Server must be a fully qualified DNS name", "For example, dc1.example.com"};
        case Complaint::otherDomain:
            return {subject + "does not host AD domain '" + domain,
                    "Please select a server that does"};
    }
    return {};
}

}  // namespace

// Works on its own copy of `given` and returns it completed. It throws when a password is needed
// but can't be asked for, or when none is typed in.
CredentialChoice DetermineCredentials(CredentialChoice given, const std::string& domain,
                                      Prompting prompting) {
    complete(given, domain, prompting);
    LOG_DIAG(logger, "Using %s's %s credentials", given.user.c_str(),
             given.cacheName.empty() ? "password" : "cached");
    return given;
}

krb5_error_code cli_gic_with_password_prompt_callback(KerberosContext& context,
                                                      KerberosCreds& creds, krb5_principal client) {
    try {
        const Shredder password = promptForPassword(unparsePrincipal(context, client));
        // A refused logon doesn't throw here but comes back as the code, along with whatever
        // credentials there are.
        Logon logon = getCredentials(context, client, password);
        creds = std::move(logon.creds);
        return logon.code;
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Failed to get init cred in password prompt callback, rc=%d", e.rc());
        // Returning `e.rc()` could report success, because that code may be 0.
        throw;
    }
}

// For the caller's own cache the name may come back empty, which getBindingPtr reports as not
// found.
std::string getCredentialCache(CacheRequest& request) {
    switch (request.kind) {
        case CacheKind::own:
            return findUserCCache(KerberosContext(), getuid(), true);
        case CacheKind::machine:
            return bindWithMachineCredentials();
        case CacheKind::user:
            return fillUserCache(request);
    }
    return {};
}

// Takes the request by value, so a password filled in by getCredentialCache stays in this copy. A
// domain that is missing from the target is read from the settings before the binding is made.
std::shared_ptr<ADBinding> getBindingPtr(ADTarget target, CacheRequest request) {
    const std::string cacheName = getCredentialCache(request);
    if (cacheName.empty()) throw BaseException("No credential cache found", result::NOT_FOUND);
    if (target.domain.empty()) target.domain = loadSetting("domain");
    auto binding = std::make_shared<ADBinding>(target, cacheName);
    // Only a logon with a password gets here with one. With cached tickets the binding connects
    // without a callback.
    if (!request.password.empty()) {
        LOG(logger, DEBUG, "Set get init credential callback function and data for user %s.",
            request.user.c_str());
        binding->setGicCallback(gic_with_password_callback(request.password));
    }
    binding->connect();
    // The binding keeps the password only while it connects.
    binding->setGicCallback({});
    return binding;
}

// Returns an empty name when Kerberos can't tell the principal. Other exceptions pass through.
std::string getBindingPrincipal(const ADBinding& binding) {
    try {
        return GetUPN(binding.getKerberosContext()->clone(), binding.getCCacheName());
    } catch (const KerberosException&) {
        return {};
    }
}

void selectSecurityDescriptorFlags(ADBinding& binding, bool withOwner) {
    binding.makeSDFlagsControl(withOwner ? SD_OWNER | SD_GROUP | SD_DACL : SD_DACL);
}

void clearUserCCache(const std::string& user, const std::string& cacheName) {
    clearCCache(KerberosContext(), user, cacheName, getuid());
}

// Tells the user and the caller's log the same lines, and returns true only when there was no
// complaint.
bool ValidateServer(Logger& callersLogger, const std::string& server,
                    const ServerDemands& demands) {
    const Complaint complaint = checkServer(server, demands);
    for (const std::string& line : textOf(complaint, server, demands.domain)) {
        fprintf(stderr, "%s\n", line.c_str());
        LOG(callersLogger, DEBUG, "%s", line.c_str());
    }
    return complaint == Complaint::none;
}

}  // namespace preflint
