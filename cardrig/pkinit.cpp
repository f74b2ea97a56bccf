#include "cardrig/pkinit.h"

#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <optional>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "cardrig/card_user.h"
#include "cardrig/crl_download.h"
#include "cardrig/exceptions.h"
#include "cardrig/name_mapping.h"
#include "cardrig/validation.h"

namespace smartcard {
namespace {

using namespace zorv;

LogCategory logger("smartcard.pkinit");

std::string principalPrefix(const Identity& identity) {
    return substringBefore(identity.certificate().upn(), "@");
}

void printResult(const CardUser& user, const Identity& identity) {
    printf("%s\n%s", user.unixName().c_str(), principalPrefix(identity).c_str());
}

void checkOffline(const Identity& identity) {
    if (const Verdict verdict = checkRevokedCert(identity.certificate()); !verdict.isValid)
        throw VXQ::Exception(VXQ_CODE_FAILURE, verdict.reason);
    // Anybody can copy a certificate.
    if (!identity.provesPrivateKey())
        throw VXQ::Exception(VXQ_CODE_FAILURE, "The card's key does not belong to its certificate");
}

void removeLinkAtCache(uid_t user) {
    const std::string path = VS("/tmp/krb5cc_%u", user);
    std::error_code ignored;
    if (!std::filesystem::is_symlink(path, ignored)) return;
    LOG(logger, DEBUG, "%s is a symlink, removing it", path.c_str());
    unlink(path.c_str());
}

void logOn(const Identity& identity, RootHelper& helper, const std::optional<std::string>& unixName,
           const LogonOptions& options) {
    const std::string& upn = identity.certificate().upn();
    LOG(logger, INFO, "kerberosPrincipal: [%s]", upn.c_str());
    AgentSession session;
    const bool isOnline = session.reachesDomain();
    if (!isOnline) checkOffline(identity);
    const std::string name = unixName.value_or(upn);
    const CardUser user(session, name, upn);
    // The agent also finds users by other names, which may be somebody else's Unix name.
    if (unixName && user.unixName() != *unixName)
        throw VXQ::Exception(VXQ_CODE_FAILURE, "Could not find user " + name);
    if (!isOnline) {
        printResult(user, identity);
        throw VXQ::OfflineLogon();
    }

    const uid_t uid = user.uid();
    const gid_t gid = user.gid();
    LOG(logger, INFO, "samName=[%s], cpUnixName=[%s], ntPrincipalName=[%s], uid=[%u], gid=[%u]",
        user.samName().c_str(), user.unixName().c_str(), principalPrefix(identity).c_str(), uid,
        gid);
    KerberosContext context;
    const KerberosCreds creds = krb5_get_init_creds_pkinit(
        context, session.kerberosName(user.samName()), identity, options.kdcUsage);
    removeLinkAtCache(uid);
    helper.storeCredentials(context, name, options.cacheName, *creds);
    printResult(user, identity);
}

bool isUsageFine(const Identity& identity, const LogonOptions& options) {
    return options.noEku || identity.certificate().isForLogon();
}

bool isUserOfZone(const std::string& upn) {
    LOG(logger, DEBUG, "Checking UPN [%s] in the AD and the zone", upn.c_str());
    const SamAccount account = upn.empty() ? SamAccount{} : GetSamAccountName(upn);
    if (account.name.empty())
        LOG(logger, INFO, "UPN [%s] does not exist in AD, skipping", upn.c_str());
    else if (!account.zoned)
        LOG(logger, INFO, "UPN [%s] (AD [%s]) is not zoned, skipping", upn.c_str(),
            account.name.c_str());
    else
        LOG(logger, DEBUG, "UPN [%s] (AD [%s]) valid", upn.c_str(), account.name.c_str());
    return !account.name.empty() && account.zoned;
}

std::vector<std::string> mappingsOf(const std::string& unixName) {
    AgentSession session;
    return session.findUser(unixName, VS("Could not find AD user with uid %d", getuid()))
        .texts("altSecurityIdentities", "Could not get subject name(s)");
}

bool isEligible(const Identity& identity, bool isValid, const std::string& mapping,
                const LogonOptions& options) {
    const Certificate& certificate = identity.certificate();
    LOG(logger, INFO,
        "allowNoEKU [%d] certificate.isForLogon() [%d] certificate.isValid() [%d] certificateSN "
        "[%s] subjectName [%s]",
        options.noEku, certificate.isForLogon(), isValid, certificate.subjectName().c_str(),
        mapping.c_str());
    return isUsageFine(identity, options) && isValid && mappingMatches(mapping, certificate);
}

}  // namespace

void pkinit(const SmartCardManager& manager, RootHelper& helper, const LogonOptions& options) {
    bool hasCandidate = false;
    std::optional<std::string> whyInvalid;
    for (const Identity& identity : manager.getIdentities()) {
        if (!isUsageFine(identity, options)) continue;
        hasCandidate = true;
        if (!isUserOfZone(identity.certificate().upn())) continue;
        initiateAsynchCRLDownload(identity.certificate());
        const Verdict verdict = validate(identity.certificate());
        if (verdict.isValid) return logOn(identity, helper, std::nullopt, options);
        whyInvalid = verdict.reason;
    }
    // The texts have room for a name after "keychain", which stays empty.
    if (!hasCandidate)
        throw CertificateNotFoundException("No login certificate found in keychain ");
    if (!whyInvalid) throw CertificateNotFoundException("No AD user found in keychain ");
    throw CertificateNotValidException("Login certificate in keychain  is not valid" +
                                       (whyInvalid->empty() ? "" : ": " + *whyInvalid));
}

void altpkinit(const SmartCardManager& manager, RootHelper& helper, const std::string& unixName,
               const LogonOptions& options) {
    const std::vector<std::string> mappings = mappingsOf(unixName);
    LOG(logger, INFO, "altSecIDCount [%zu]", mappings.size());
    const std::vector<Identity>& identities = manager.getIdentities();
    // Each certificate is checked at most once, since it can take a second to read a long
    // revocation list.
    std::vector<std::optional<bool>> areValid(identities.size());
    for (const std::string& mapping : mappings) {
        for (size_t i = 0; i < identities.size(); ++i) {
            const Identity& identity = identities[i];
            if (!areValid[i]) areValid[i] = validate(identity.certificate()).isValid;
            if (!isEligible(identity, *areValid[i], mapping, options)) continue;
            LOG(logger, INFO, "Match!");
            initiateAsynchCRLDownload(identity.certificate());
            return logOn(identity, helper, unixName, options);
        }
    }
    throw VXQ::Exception(VXQ_CODE_FAILURE, "Could not find any matching certificate(s)");
}

}  // namespace smartcard
