// The operations on users' credential caches that depend on the type of the cache: FILE, KCM or
// MEMORY.
//
// All operations report failures by a ZORVException.
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>
#include <vector>

#include "base/kerberos/ccache.h"
#include "base/kerberos/ccache_location.h"
#include "base/kerberos/handles.h"

namespace zorv {

struct UserCCache {
    // The full cache name, such as "FILE:/tmp/krb5cc_1000".
    std::string name;
    uid_t owner;
};

struct CCacheOwner {
    uid_t uid;
    gid_t gid;
    // The user's name, which is used in messages only.
    std::string name;
};

class Krb5CCacheOps {
public:
    virtual ~Krb5CCacheOps() = default;

    // Returns the user's fixed cache name, such as "FILE:/tmp/krb5cc_1000".
    virtual std::string genFixedName(uid_t user) const = 0;
    // Returns a new cache name that no other cache has.
    virtual std::string genUniqueName(krb5_context context, uid_t user) const = 0;
    // Whether `genUniqueName` made the name.
    virtual bool isVxqCCache(const std::string& name) const = 0;

    // Lists the caches of this type of all users. MEMORY caches can't be listed.
    virtual std::vector<UserCCache> list(krb5_context context) const = 0;
    // Opens the cache for reading. Throws BaseException PERMISSION_ERROR when it no longer belongs
    // to `cache.owner`.
    virtual OpenCCache open(krb5_context context, const UserCCache& cache) const;
    // Replaces the cache `name` by a cache that belongs to `owner` and holds only `creds`.
    virtual void store(krb5_context context, const std::string& name, const CCacheOwner& owner,
                       const krb5_creds& creds) const = 0;
    // Removes the cache; a missing cache is no error. `userName` is used in the log only. Throws
    // BaseException PERMISSION_ERROR when the cache doesn't belong to `cache.owner`.
    virtual void cleanup(krb5_context context, const UserCCache& cache,
                         const std::string& userName) const;
};

const Krb5CCacheOps& getOps(CCacheType type);
// Returns the operations for the type in a full cache name; an absolute path means FILE. Throws
// BadDataException for other types than FILE, KCM and MEMORY.
const Krb5CCacheOps& getOps(const std::string& name);

}  // namespace zorv
