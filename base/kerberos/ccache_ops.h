// Users' credential caches by where they are kept: in files, by the KCM daemon, or in the memory of
// this process.
//
// All of this throws members of the ZORVException family when it can't do what it says.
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
    // As the Kerberos library takes it: "FILE:/tmp/krb5cc_1000".
    std::string name;
    uid_t owner;
};

struct CCacheOwner {
    uid_t uid;
    gid_t gid;
    // For messages.
    std::string name;
};

class Krb5CCacheOps {
public:
    virtual ~Krb5CCacheOps() = default;

    // The name of the one cache that every user has, and one that no other cache has.
    virtual std::string genFixedName(uid_t user) const = 0;
    virtual std::string genUniqueName(krb5_context context, uid_t user) const = 0;
    // Whether `genUniqueName` made the name.
    virtual bool isVxqCCache(const std::string& name) const = 0;

    // The caches of all users; none of those in memory.
    virtual std::vector<UserCCache> list(krb5_context context) const = 0;
    // Throws BaseException PERMISSION_ERROR when the cache is somebody else's by now.
    virtual OpenCCache open(krb5_context context, const UserCCache& cache) const;
    // Replaces the cache by one of that owner with nothing but `creds` in it.
    virtual void store(krb5_context context, const std::string& name, const CCacheOwner& owner,
                       const krb5_creds& creds) const = 0;
    // Removes the cache. One that isn't there is no error. The user's name is for the log.
    // Throws BaseException PERMISSION_ERROR when the cache is somebody else's.
    virtual void cleanup(krb5_context context, const UserCCache& cache,
                         const std::string& userName) const;
};

const Krb5CCacheOps& getOps(CCacheType type);
// For the kind that the cache's name says. Throws BadDataException when it is none of the three.
const Krb5CCacheOps& getOps(const std::string& name);

}  // namespace zorv
