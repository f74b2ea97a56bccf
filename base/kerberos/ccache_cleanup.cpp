#include "base/kerberos/ccache_cleanup.h"

#include <atomic>
#include <map>
#include <set>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/ccache_ops.h"
#include "base/kerberos/infinite_renewal.h"
#include "base/kerberos/slots.h"
#include "base/kerberos/user_names.h"
#include "base/system/account_files.h"
#include "base/system/active_users.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.krb5cache");

enum class Mode { off, ownCaches, allCaches };

Mode configuredMode() {
    constexpr struct {
        std::string_view value;
        Mode mode;
    } MODES[] = {{"off", Mode::off},
                 {"none", Mode::off},
                 {"vxq", Mode::ownCaches},
                 {"all", Mode::allCaches}};
    const std::string value = Props().getProperty(PN::KRB5_CACHE_CLEAN, "vxq");
    for (const auto& known : MODES)
        if (equalNoCase(known.value, value)) return known.mode;
    static std::atomic_flag warned;
    if (!warned.test_and_set())
        LOG(logger, WARN,
            "invalid %s option: %s, legal options none, vxq, or all. Krb5 creds cleaning disabled.",
            PN::KRB5_CACHE_CLEAN, value.c_str());
    return Mode::off;
}

bool IsInExclusionList(const std::string& userName) {
    return listContains(*Props().getTrustedValueList(PN::KRB5_CACHE_CLEAN_EXCLUSION), userName,
                        Case::ignored);
}

uid_t uidOf(const std::string& userName) {
    const ADObject user = lookUpUser(userName);
    if (!user.isNull() && user.hasValue("_Uid")) return user["_Uid"].toUInt();
    if (const auto local = localGetpwnam(userName)) return local->uid;
    throw BaseException("Invalid unix user " + userName, result::INVALID_USER);
}

struct Owner {
    // Empty when the owner is not a directory user, or the directory could not be asked.
    std::string name;
    bool mayLoseCaches = false;
};

class Pass final {
public:
    Pass(krb5_context context, Mode mode) : m_context(context), m_mode(mode) {}

    void clean(const Krb5CCacheOps& ops);

private:
    void clean(const Krb5CCacheOps& ops, const UserCCache& cache);
    const Owner& ownerOf(uid_t uid);
    Owner findOwner(uid_t uid) const;
    bool mayLoseCaches(uid_t uid, const std::string& name) const;

    const krb5_context m_context;
    const Mode m_mode;
    const time_t m_maximumAge = Props().getTime(PN::KRB5_CACHE_CLEAN_FORCE_MAX, 'd', 0);
    const std::set<uid_t> m_currentUsers = CurrentUsers();
    std::map<uid_t, Owner> m_owners;
};

bool Pass::mayLoseCaches(uid_t uid, const std::string& name) const {
    if (IsInExclusionList(name)) {
        LOG(logger, DEBUG, "User %s is in user defined exclusion list.  Not cleaning-up ccache",
            name.c_str());
        return false;
    }
    if (IsInInfiniteRenewalList(name)) {
        LOG(logger, DEBUG, "User %s is in infinite renewal list. Not cleaning-up ccache",
            name.c_str());
        return false;
    }
    return !m_currentUsers.contains(uid);
}

Owner Pass::findOwner(uid_t uid) const {
    try {
        const ADObject user = lookUpUser(uid);
        const std::string name = user.isNull() ? "" : user.getString("_UnixName");
        if (!name.empty()) return {name, mayLoseCaches(uid, name)};
        LOG(logger, TRACE, "uid %u is not an Active Directory user.  Skipping file", uid);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Not cleaning-up ccaches of uid %u: %s", uid, e.what());
    }
    return {};
}

const Owner& Pass::ownerOf(uid_t uid) {
    const auto known = m_owners.find(uid);
    return known != m_owners.end() ? known->second : m_owners[uid] = findOwner(uid);
}

void Pass::clean(const Krb5CCacheOps& ops, const UserCCache& cache) {
    // The owner is looked up before the cache is read, since the user may replace the cache during
    // a slow lookup.
    const Owner& owner = ownerOf(cache.owner);
    if (owner.name.empty()) return;
    const auto tgt = isKrb5CC(m_context, ops.open(m_context, cache));
    if (!tgt) return;
    LOG(logger, DEBUG, "ccache %s authtime %s", cache.name.c_str(),
        timeToString(tgt->authtime).c_str());

    const bool isTooOld = m_maximumAge > 0 && wallSeconds() - tgt->authtime >= m_maximumAge;
    if (isTooOld)
        LOG(logger, DEBUG, "ccache %s exceed max tgt life time, will be force cleaned-up",
            cache.name.c_str());
    if (!isTooOld && !owner.mayLoseCaches) return;

    if (m_mode == Mode::allCaches || ops.isVxqCCache(cache.name)) {
        // The user may have logged in since the pass began.
        if (!isTooOld && IsActiveUsername(cache.owner)) {
            LOG(logger, DEBUG, "%s has active processes running, preserving credentials cache.",
                owner.name.c_str());
            return;
        }
        ops.cleanup(m_context, cache, owner.name);
    }
    clearUserAuthInfoSlot()(owner.name, tgt->enctype);
}

void Pass::clean(const Krb5CCacheOps& ops) {
    for (const UserCCache& cache : ops.list(m_context)) {
        try {
            clean(ops, cache);
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "Not cleaning-up ccache %s: %s", cache.name.c_str(), e.what());
        }
    }
}

}  // namespace

void clearCCache(krb5_context context, const std::string& userName, const std::string& cacheName,
                 std::optional<uid_t> owner) {
    if (cacheName.empty()) return;
    const char* reason = nullptr;
    if (IsInExclusionList(userName))
        reason = "user defined krb5.cache.clean.exclusion list";
    else if (IsInInfiniteRenewalList(userName))
        reason = "infinite renewal list";
    if (reason) {
        LOG(logger, DEBUG, "User %s is in %s. Cache %s will not be cleared", userName.c_str(),
            reason, cacheName.c_str());
        return;
    }
    const Krb5CCacheOps& ops = getOps(cacheName);
    const uid_t uid = owner ? *owner : uidOf(userName);
    if (!Props().getBool(PN::KRB5_UNIQUE_CACHE_FILES, defaults::KRB5_UNIQUE_CACHE_FILES) &&
        IsActiveUsername(uid)) {
        LOG(logger, DEBUG, "Preserve credentials cache %s for active user %s", cacheName.c_str(),
            userName.c_str());
        return;
    }
    ops.cleanup(context, {cacheName, uid}, userName);
}

void cleanCCaches(krb5_context context) {
    const Mode mode = configuredMode();
    if (mode == Mode::off) return;
    LOG(logger, DEBUG, "cleanCCaches mode: %d", static_cast<int>(mode));
    Pass pass(context, mode);
    for (const CCacheType type : {CCacheType::file, CCacheType::kcm}) {
        try {
            pass.clean(getOps(type));
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "Next Kerberos ccache for type:%d is not available: %s",
                static_cast<int>(type), e.what());
        }
    }
}

}  // namespace zorv
