#include "base/tickets/update_ccache.h"

#include <algorithm>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/user_ccache.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.user");

// The user, or anybody else, may have put anything under the name. So the cache is not opened by
// its name but as one of the listed caches, which follows no link and waits for no FIFO.
bool holdsCredentials(krb5_context context, const std::string& name) {
    const Krb5CCacheOps& ops = getOps(name);
    const std::vector<UserCCache> caches = ops.list(context);
    const auto cache = std::ranges::find(caches, name, &UserCCache::name);
    if (cache == caches.end()) return false;
    try {
        const OpenCCache open = ops.open(context, *cache);
        return KerberosCCacheCursor(context, open).next() != nullptr;
    } catch (const KerberosException&) {
        return false;
    }
}

std::string chooseName(krb5_context context, uid_t uid) {
    if (Props().getBool(PN::KRB5_CACHE_FILE_NAME_COMPAT, true)) {
        const std::string fixed = getCCacheNameForUid(uid);
        LOG(logger, DEBUG, "Checking if ccache '%s' has any credential in it .....", fixed.c_str());
        if (!holdsCredentials(context, fixed)) return fixed;
    }
    return makeUserCCacheName(context, uid);
}

}  // namespace

std::string updateUserCCache(krb5_context context, const std::string& principal,
                             const krb5_creds& creds, uid_t uid, gid_t gid,
                             std::string ccacheName) {
    KerberosPrincipal parsed(context);
    if (const auto code = krb5_parse_name(context, principal.c_str(), parsed.out()))
        throw BadDataException("parse name", code);
    if (ccacheName.empty()) ccacheName = chooseName(context, uid);
    LOG(logger, DEBUG, "Storing credentials for %s in %s", principal.c_str(), ccacheName.c_str());
    storeUserCredentials(context, ccacheName, {uid, gid, principal}, creds);
    return ccacheName;
}

}  // namespace zorv
