#include "base/agent/pending_keys.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <optional>

#include "base/directory/machine_ticket.h"
#include "base/domains/agent_context.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/machine_credentials.h"
#include "base/tickets/kpasswd_server.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.pwdchange");

// A pending keytab's file name is PREFIX, the controller's name and SUFFIX.
constexpr std::string_view PREFIX = "pending.";
constexpr std::string_view SUFFIX = ".keytab";

// Only the controller can tell the real version of the keys, once it has them.
constexpr krb5_kvno UNKNOWN_KVNO = 255;

// How long a change request may still arrive. The controller refuses older requests for their time
// stamp.
constexpr time_t REQUEST_LIFETIME = 10 * 60;

struct PendingKeytab {
    std::string path;
    std::string controller;
};

std::vector<PendingKeytab> listPendingKeytabs() {
    std::vector<PendingKeytab> found;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(getDataDir(), error)) {
        const std::string name = entry.path().filename();
        if (!name.starts_with(PREFIX) || !name.substr(PREFIX.size()).ends_with(SUFFIX)) continue;
        const size_t length = name.size() - PREFIX.size() - SUFFIX.size();
        found.push_back({entry.path(), unescapeFileName(name.substr(PREFIX.size(), length))});
    }
    return found;
}

void remove(const PendingKeytab& pending) {
    if (const int error = removeFile(pending.path))
        LOG_ERRNO(logger, WARN, error, "Cannot remove %s", pending.path.c_str());
}

// Gets a TGT with the pending keys. Tries each enctype, since the controller may have chosen
// another salt for some of the keys. Returns nothing when it refuses all keys, and throws when it
// can't be asked.
std::optional<KerberosCreds> logOn(krb5_context context, krb5_principal machine,
                                   const PendingKeytab& pending) {
    for (const krb5_enctype enctype : getKrb5EncList("")) {
        try {
            return getCredentialWithKeytab(context, machine, pending.path, {enctypeName(enctype)});
        } catch (const KerberosException& e) {
            const bool isRefusal = e.rc() == KRB5KDC_ERR_PREAUTH_FAILED ||
                                   e.rc() == KRB5KDC_ERR_ETYPE_NOSUPP ||
                                   e.rc() == KRB5KRB_AP_ERR_BAD_INTEGRITY;
            if (!isRefusal) throw;
        }
    }
    return std::nullopt;
}

krb5_kvno currentKvno(KerberosContext& context, krb5_principal machine, const krb5_creds& tgt) {
    MemoryCCache cache(context, machine);
    cache.store(tgt);
    return kvnoFromCreds(context, *getServiceTicket(context, cache, machine));
}

void copyIntoHostKeytab(krb5_context context, const PendingKeytab& pending, krb5_kvno kvno) {
    const auto keys = readKeytab(context, openKeytab(context, pending.path));
    SpnList names;
    for (const KerberosKeytabEntry& key : keys)
        names.push_back(unparsePrincipal(context, key->principal));
    KerberosKeytab host(context);
    // The library logs on with the highest version, so none may stay above that of these keys.
    auto replaced = readKeytab(context, host);
    std::erase_if(replaced, [&](const KerberosKeytabEntry& entry) {
        return entry->vno < kvno ||
               !listContains(names, unparsePrincipal(context, entry->principal), Case::ignored);
    });
    DeleteKeytabEntries(context, host, replaced);
    for (const KerberosKeytabEntry& key : keys)
        host.add(key->principal, kvno, key->key.enctype, bytesOf(key->key));
    host.commit();
}

bool mayStillArrive(const PendingKeytab& pending) {
    struct stat status {};
    return stat(pending.path.c_str(), &status) != 0 ||
           wallSeconds() - status.st_mtime < REQUEST_LIFETIME;
}

// Any controller's acceptance proves the keys, but a refusal counts only from the controller that
// the password was sent to.
bool installIfAccepted(const PendingKeytab& pending, const std::string& controller) {
    const ControllerPin pin(controller);
    KerberosContext context = cloneAgentContext();
    const KerberosPrincipal machine = parsePrincipal(context, requireJoinedDomain()->principal);
    const bool isTooLate = !mayStillArrive(pending);
    if (const std::optional<KerberosCreds> tgt = logOn(context, machine, pending)) {
        copyIntoHostKeytab(context, pending, currentKvno(context, machine, **tgt));
        getInitCreds({.force = true});
        LOG(logger, INFO, "Recovered the keys of an unfinished machine password change at %s",
            controller.c_str());
        return true;
    }
    if (isTooLate && controller == pending.controller) {
        // Throws unless the controller still has the old password.
        getMachineCreds(context, machine, std::chrono::hours(1));
        remove(pending);
    }
    return false;
}

// Returns whether the keys were installed; nothing when the controller could not be asked.
std::optional<bool> tryKeysAt(const std::string& controller, const PendingKeytab& pending) {
    try {
        return installIfAccepted(pending, controller);
    } catch (const ZORVException& e) {
        LOG(logger, INFO, "Can't tell yet whether %s has the keys in %s: %s", controller.c_str(),
            pending.path.c_str(), e.what());
        return std::nullopt;
    }
}

bool tryKeys(const PendingKeytab& pending) {
    if (const std::optional<bool> installed = tryKeysAt(pending.controller, pending))
        return *installed;
    // The controller may have replicated the password, and may never come back.
    const std::string other = choosePasswordServer();
    return !other.empty() && other != pending.controller && tryKeysAt(other, pending) == true;
}

}  // namespace

std::string choosePasswordServer() {
    const std::string domain = joinedDomainName();
    const KPasswdServerPin pin(domain);
    return getForcedKdc(domain);
}

ControllerPin::ControllerPin(const std::string& controller)
    : m_controller(joinedDomainName(), controller) {}

krb5_kvno kvnoFromCreds(krb5_context context, const krb5_creds& creds) {
    KerberosTicket ticket(context);
    checkKerberos(krb5_decode_ticket(&creds.ticket, ticket.out()), "kvnoFromCreds");
    return ticket->enc_part.kvno;
}

void savePendingKeys(krb5_context context, const std::string& controller, std::string_view password,
                     KeytabAccount account) {
    account.keytabFile =
        getDataDir() + std::string(PREFIX) + escapeFileName(controller) + std::string(SUFFIX);
    account.kvno = UNKNOWN_KVNO;
    writeKrb5Keytab(context, password, account);
}

void removePendingKeys() {
    for (const PendingKeytab& pending : listPendingKeytabs()) remove(pending);
}

bool installAcceptedKeys() { return std::ranges::any_of(listPendingKeytabs(), tryKeys); }

}  // namespace zorv
