#include "base/kerberos/user_ccache.h"

#include <stdlib.h>
#include <unistd.h>

#include <map>
#include <mutex>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/ccache.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.krb5cache");

bool isValid(krb5_context context, const UserCCache& cache) {
    try {
        return validTgt(context, getOps(cache.name).open(context, cache)).has_value();
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "invalidTgt for %s: %s", cache.name.c_str(), e.what());
        return false;
    }
}

// Returns the cache that KRB5CCNAME names if it has a valid TGT, and otherwise an empty string.
std::string ccacheFromEnvironment(krb5_context context) {
    const char* value = secure_getenv("KRB5CCNAME");
    std::string name = value ? value : "";
    if (name.starts_with('/')) name = "FILE:" + name;
    try {
        return !name.empty() && hasValidTgt(context, name) ? name : "";
    } catch (const KerberosException& e) {
        // Such as a cache with a KCM daemon that doesn't run.
        LOG(logger, DEBUG, "KRB5CCNAME is %s: %s", name.c_str(), e.what());
        return "";
    }
}

}  // namespace

std::string getCCacheNameForUid(uid_t user) {
    return getOps(configuredCCacheType()).genFixedName(user);
}

std::string makeUserCCacheName(krb5_context context, uid_t user) {
    if (!Props().getBool(PN::KRB5_UNIQUE_CACHE_FILES, defaults::KRB5_UNIQUE_CACHE_FILES))
        return getCCacheNameForUid(user);
    const std::string name = getOps(configuredCCacheType()).genUniqueName(context, user);
    LOG(logger, DEBUG, "Generated unique ccache name: '%s'", name.c_str());
    return name;
}

std::string findUserCCache(krb5_context context, uid_t user, bool useEnvironment) {
    if (useEnvironment && user == getuid()) {
        const std::string name = ccacheFromEnvironment(context);
        if (!name.empty()) return name;
    }
    for (const UserCCache& cache : getOps(configuredCCacheType()).list(context))
        if (cache.owner == user && isValid(context, cache)) return cache.name;
    return {};
}

std::string getUserCCache(krb5_context context, uid_t user) {
    static auto& mutex = *new std::mutex;
    static auto& names = *new std::map<uid_t, std::string>;
    std::string name;
    {
        const std::lock_guard hold(mutex);
        name = names[user];
    }
    // The search runs without the lock, so that it doesn't hold up the requests for other users.
    if (name.empty() || !isValid(context, {name, user})) {
        name = findUserCCache(context, user, false);
        const std::lock_guard hold(mutex);
        names[user] = name;
    }
    LOG(logger, DEBUG, "getUserCCache: cachename=%s", name.c_str());
    return name;
}

void storeUserCredentials(krb5_context context, const std::string& cacheName,
                          const CCacheOwner& owner, const krb5_creds& creds) {
    getOps(cacheName).store(context, cacheName, owner, creds);
}

}  // namespace zorv
