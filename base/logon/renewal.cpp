#include "base/logon/renewal.h"

#include <algorithm>
#include <mutex>

#include "base/foundation/config_keys.h"
#include "base/foundation/file_stamp.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/renewal_keytab.h"
#include "base/kerberos/user_ccache.h"
#include "base/kerberos/user_names.h"
#include "base/logon/post_renewal.h"
#include "base/logon/renewal_pass.h"
#include "base/object/unix_id.h"
#include "base/system/account_files.h"
#include "base/system/active_users.h"
#include "base/tickets/cred_store.h"
#include "base/tickets/update_ccache.h"
#include "base/tickets/user_keys.h"
#include "base/users/find.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger(RENEWAL_LOG);

using Due = RenewalPass::Due;

// Returns the number of TGTs that `work` has stored for `name`; 0 when it fails.
template <class Work>
int attemptFor(const std::string& name, Work work) {
    try {
        return work();
    } catch (const ZORVException& e) {
        LOG(logger, INFO, "Kerberos credentials can not be renewed for %s: %s", name.c_str(),
            e.what());
        return 0;
    }
}

bool IsInExclusionList(const std::string& userName) {
    if (!listContains(*Props().getTrustedValueList(PN::KRB5_CACHE_RENEW_EXCLUSION), userName,
                      Case::ignored))
        return false;
    LOG(logger, DEBUG, "User %s is in krb5 cache renew exclusion list", userName.c_str());
    return true;
}

// Returns the owner of the user's caches, or nothing unless `user` is a Unix user of the directory.
std::optional<CCacheOwner> ownerOf(const ADObject& user) {
    if (!isUsable(user)) return std::nullopt;
    const auto uid = getUnixId(user, PN::ZORV_UID), gid = getUnixId(user, PN::ZORV_GID);
    const std::string name = user.getString(PN::ZORV_UNIXNAME);
    if (!uid || !gid || name.empty()) return std::nullopt;
    return CCacheOwner{*uid, *gid, name};
}

// Returns a test for the user's principal names: the account name and the user principal name,
// ignoring case.
std::function<bool(const std::string&)> principalTestFor(ADObject user) {
    const std::vector<std::string> names = {getKerberosNameByNameType({}, user, true),
                                            getKerberosNameByNameType({}, user, false)};
    return [names](const std::string& name) { return listContains(names, name, Case::ignored); };
}

// Users who are logged on.

bool isNobody(const CCacheOwner& owner) {
    constexpr unsigned NOBODY = 65534;
    return owner.uid == Props().getUInt(PN::NSS_NOBODY_UID, NOBODY) ||
           owner.gid == Props().getUInt(PN::NSS_NOBODY_GID, NOBODY);
}

// Gets a new TGT with the kept key of the old TGT's enctype. Returns nothing when no such key is
// kept, and throws when the KDC refuses the key.
std::optional<KerberosCreds> reissueFromKey(KerberosContext& context, const std::string& principal,
                                            krb5_ccache cache) {
    Logon logon = logonWithUserAuthInfo(context, principal, getTgtEncType(context, cache));
    if (logon.code == KRB5KRB_AP_ERR_NOKEY) return std::nullopt;
    checkKerberos(logon.code, "while reissue credentials");
    return std::move(logon.creds);
}

// A user who logged on while no controller answered has no cache, but keys of all enctypes.
bool getKrb5Credentials(KerberosContext& context, const std::string& principal,
                        const CCacheOwner& owner) {
    const Logon logon = getKrb5CredsWithUserAuthInfo(context, principal);
    if (logon.code) return false;
    transientCredStore().storeCreds(owner.uid, *logon.creds);
    updateUserCCache(context, principal, *logon.creds, owner.uid, owner.gid);
    LOG(logger, INFO,
        "Success in obtain TGT after login in disconnected mode, stored credentials for user %s "
        "(uid=%u)",
        principal.c_str(), owner.uid);
    for (const krb5_enctype enctype : readKrb5EncListFromConf()) {
        if (saveUserAuthInfoRequired() && enctype == getEncTypeFromCreds(*logon.creds)) continue;
        LOG(logger, DEBUG, "Clear out auth token enctype %d.", enctype);
        clearUserAuthInfo(principal, enctype);
    }
    return true;
}

int renewUser(KerberosContext& context, RenewalPass& pass, const std::string& name, Due due,
              const PostRenewalProgram& program) {
    ADObject user = findUserByUnixName(name);
    const auto owner = ownerOf(user);
    if (!owner) LOG(logger, TRACE, "%s is not an Active Directory user.", name.c_str());
    if (!owner || IsInExclusionList(owner->name) || isNobody(*owner)) return 0;

    const std::string principal = getKerberosName(name, user);
    const auto reissue = [&](krb5_ccache cache, krb5_principal) {
        return reissueFromKey(context, principal, cache);
    };
    const RenewalPass::Outcome outcome =
        pass.refresh({*owner, principalTestFor(user), reissue}, due);
    if (pass.needsCache(outcome)) {
        LOG(logger, DEBUG,
            "No Kerberos credentials caches found for %s - user login while disconnected.",
            name.c_str());
        return getKrb5Credentials(context, principal, *owner);
    }
    if (outcome.updated)
        program.run(owner->name);
    else
        LOG(logger, DEBUG, "No Kerberos credentials caches renewed for %s", name.c_str());
    return outcome.updated;
}

// Holders of a keytab.

// The keytabs whose keys a KDC has refused. Offering such keys for every cache would lock the
// account, so a keytab is skipped until its file has changed or an hour has passed. The next pass
// tries it again, since the account's password may have been set after its keytab was written.
class RefusedKeytabs final {
public:
    static RefusedKeytabs& instance() {
        static auto& keytabs = *new RefusedKeytabs;
        return keytabs;
    }
    void add(const std::string& path, const std::string& principal) {
        const std::optional<FileStamp> version = stampOf(path.c_str());
        const std::lock_guard hold(m_mutex);
        m_refusals[{path, principal}] = {version, monotonicNow()};
    }
    bool contains(const std::string& path, const std::string& principal) const {
        const std::optional<FileStamp> version = stampOf(path.c_str());
        const std::lock_guard hold(m_mutex);
        const auto refusal = m_refusals.find({path, principal});
        return refusal != m_refusals.end() && refusal->second.version == version &&
               monotonicNow() - refusal->second.time < MEMORY;
    }

private:
    static constexpr std::chrono::hours MEMORY{1};
    struct Refusal {
        std::optional<FileStamp> version;
        Clock::Monotonic time;
    };

    mutable std::mutex m_mutex;
    std::map<std::pair<std::string, std::string>, Refusal> m_refusals;
};

// `account` may have enctypes of its own in the configuration.
KerberosCreds logonWithKeytab(krb5_context context, krb5_principal client, const std::string& path,
                              const std::string& account = {}) {
    const std::string principal = unparsePrincipal(context, client);
    if (RefusedKeytabs::instance().contains(path, principal))
        throw KerberosException(VS("The KDC has refused the keys in %s before", path.c_str()),
                                KRB5KDC_ERR_PREAUTH_FAILED);
    ValueListPtr enctypes = Props().getValueList(account + "." + PN::KRB5_TKT_ENCRYPTION_TYPES);
    if (enctypes->empty())
        enctypes = Props().getValueList(PN::QUORAD_KRB5_TKT_ENCRYPTION_TYPES, DEFAULT_ENCTYPES);
    try {
        return getCredentialWithKeytab(context, client, path, *enctypes);
    } catch (const KerberosException& e) {
        if (e.rc() == KRB5KDC_ERR_PREAUTH_FAILED) RefusedKeytabs::instance().add(path, principal);
        throw;
    }
}

// The account's name as a principal, and the principals in its keytab.
std::vector<std::string> principalsOf(krb5_context context, const std::string& account,
                                      const std::string& keytab) {
    std::vector<std::string> names = {unparsePrincipal(context, parsePrincipal(context, account))};
    if (keytab.empty()) return names;
    try {
        for (const KerberosKeytabEntry& entry : readKeytab(context, openKeytab(context, keytab)))
            names.push_back(unparsePrincipal(context, entry->principal));
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "The keytab of service account '%s' cannot be read: %s", account.c_str(),
            e.what());
    }
    return names;
}

// Looks the user up in the directory, and then in the local passwd file.
std::optional<CCacheOwner> findUnixUser(const std::string& name) {
    if (const auto owner = ownerOf(findUserByUnixName(name))) return owner;
    if (const auto local = localGetpwnam(name)) return CCacheOwner{local->uid, local->gid, name};
    LOG(logger, DEBUG, "Failed to resolve legacy username '%s'", name.c_str());
    return std::nullopt;
}

int renewServiceAccount(krb5_context context, RenewalPass& pass, const std::string& account) {
    const std::string keytab = Props().getProperty(account + "." + PN::KRB5_KEYTAB);
    if (keytab.empty())
        LOG(logger, WARN,
            "The keytab of service account '%s' is not configured, renew its credential using "
            "existing TGT.",
            account.c_str());
    const std::vector<std::string> principals = principalsOf(context, account, keytab);
    const auto isOwn = [&](const std::string& name) {
        return listContains(principals, name, Case::ignored);
    };
    const auto reissue = [&](krb5_ccache, krb5_principal client) -> std::optional<KerberosCreds> {
        if (keytab.empty()) return std::nullopt;
        return logonWithKeytab(context, client, keytab, account);
    };

    int count = 0;
    const ValueListPtr names = Props().getValueList(account + "." + PN::KRB5_CCACHE_UNIXNAMES);
    for (const std::string& name : *names)
        count += attemptFor(name, [&] {
            const auto owner = IsInExclusionList(name) ? std::nullopt : findUnixUser(name);
            if (!owner) return 0;
            const TgtHolder holder{*owner, isOwn, reissue, "service account " + account};
            return pass.refresh(holder, Due::soonEnding).updated;
        });
    return count;
}

int renewServiceAccounts(krb5_context context, RenewalPass& pass) {
    const ValueListPtr accounts = Props().getValueList(
        PN::QUORAD_KRB5_CACHE_RENEWAL_SERVICE_ACCOUNTS, "file:/etc/velmorix/service_accts.lst");
    int count = 0;
    for (const std::string& account : *accounts)
        count += attemptFor(account, [&] { return renewServiceAccount(context, pass, account); });
    LOG(logger, DEBUG, "renew / reissue %d service account TGT.", count);
    return count;
}

int renewBatchUser(krb5_context context, RenewalPass& pass, const RenewalKeytab& keytab) {
    ADObject user = findUserByUID(keytab.uid);
    const auto owner = ownerOf(user);
    if (!owner)
        LOG(logger, DEBUG,
            "The user (uid=%u) is not an Active Directory user.  Skipping this keytab file!",
            keytab.uid);
    if (!owner || IsInExclusionList(owner->name)) return 0;

    const std::string principal = getKerberosName(owner->name, user);
    const KerberosPrincipal client = parsePrincipal(context, principal);
    const auto logon = [&](auto...) { return logonWithKeytab(context, client, keytab.path); };
    const RenewalPass::Outcome outcome = pass.refresh(
        {*owner, principalTestFor(user), logon, "user " + owner->name}, Due::soonEnding);
    if (!pass.needsCache(outcome)) return outcome.updated;

    LOG(logger, DEBUG, "Get credential for infinite renewal user %s.", owner->name.c_str());
    const std::string cache =
        updateUserCCache(context, principal, *logon(), owner->uid, owner->gid,
                         outcome.fixedCacheIsTaken ? "" : getCCacheNameForUid(owner->uid));
    LOG(logger, DEBUG, "Successfully get credential for user %s into ccache %s using keytab.",
        owner->name.c_str(), cache.c_str());
    return 1;
}

int renewInfiniteRenewalBatchUsersCredentials(KerberosContext& context) {
    const std::vector<RenewalKeytab> keytabs = listRenewalKeytabs();
    if (keytabs.empty()) return 0;
    // The caches are listed anew, since such a user may have just got one for being logged on.
    RenewalPass pass(context);
    int count = 0;
    for (const RenewalKeytab& keytab : keytabs)
        count += attemptFor(keytab.path, [&] { return renewBatchUser(context, pass, keytab); });
    LOG(logger, DEBUG, "renew / reissue %d infinite renewal batch users TGT.", count);
    return count;
}

}  // namespace

std::set<std::string> getLoggedInUserNames() {
    std::set<std::string> names;
    for (const uid_t uid : CurrentUsers())
        attemptFor("uid " + std::to_string(uid), [&] {
            const ADObject user =
                findUserByUID(uid, CacheOps::read | CacheOps::store | CacheOps::neverExpire);
            if (const auto owner = ownerOf(user)) names.insert(owner->name);
            return 0;
        });
    return names;
}

int renewKrb5Credentials(KerberosContext& context, const std::string& userName) {
    LOG(logger, DEBUG, "Updating creds (userName=%s)",
        userName.empty() ? "none" : userName.c_str());
    const Due due = userName.empty() ? Due::soonEnding : Due::all;
    const PostRenewalProgram program;
    RenewalPass pass(context);
    int count = 0;
    for (const std::string& name : userName.empty() ? getLoggedInUserNames() : std::set{userName})
        count += attemptFor(name, [&] { return renewUser(context, pass, name, due, program); });
    count += renewServiceAccounts(context, pass);
    return count + renewInfiniteRenewalBatchUsersCredentials(context);
}

int renewServiceAccountCredentials(KerberosContext& context) {
    RenewalPass pass(context);
    return renewServiceAccounts(context, pass);
}

void renewKrb5CredentialsByCCName(KerberosContext& context, ADObject user,
                                  const std::string& cacheName, Reissue reissue) {
    const auto owner = ownerOf(user);
    if (!owner) throw BaseException("Invalid unix user " + user.toString(), result::INVALID_USER);
    const std::string principal = getKerberosName(owner->name, user);
    const OpenCCache cache = getOps(cacheName).open(context, {cacheName, owner->uid});
    KerberosPrincipal client(context);
    checkKerberos(krb5_cc_get_principal(context, cache, client.out()), "while resolving ccache");
    if (!principalTestFor(user)(unparsePrincipal(context, client)))
        throw BaseException(VS("%s is no cache of %s", cacheName.c_str(), principal.c_str()),
                            result::PERMISSION_ERROR);

    std::optional<KerberosCreds> tgt;
    if (reissue == Reissue::allowed) {
        LOG(logger, DEBUG, "Reissuing TGT for user %s", owner->name.c_str());
        tgt = reissueFromKey(context, principal, cache);
        if (!tgt)
            LOG(logger, INFO,
                "Unable to reissue credential for user %s (ccache name:%s): user's key is not "
                "available, will try to renew credential.",
                principal.c_str(), cacheName.c_str());
    }
    if (!tgt) {
        LOG(logger, DEBUG, "Renewing TGT for user %s", owner->name.c_str());
        checkKerberos(renewTgt(context, cache, client, tgt.emplace(context)),
                      "while get renewed creds");
    }
    storeUserCredentials(context, cacheName, *owner, **tgt);
    LOG(logger, DEBUG, "Kerberos Credential cache %s updated successfully for user %s",
        cacheName.c_str(), owner->name.c_str());
}

}  // namespace zorv
