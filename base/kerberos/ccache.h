// Opening and reading Kerberos credential caches, and caches in memory.
#pragma once

#include <krb5.h>

#include <ctime>
#include <optional>
#include <string>

#include "base/kerberos/handles.h"
#include "safe/descriptor.h"

namespace zorv {

// Walks over the credentials of one cache, without the entries in which the library keeps settings:
//
//   KerberosCCacheCursor cursor(context, cache);
//   while (const krb5_creds* creds = cursor.next()) ...
class KerberosCCacheCursor final {
public:
    // Throws KerberosException.
    KerberosCCacheCursor(krb5_context context, krb5_ccache cache);
    KerberosCCacheCursor(const KerberosCCacheCursor&) = delete;
    KerberosCCacheCursor& operator=(const KerberosCCacheCursor&) = delete;
    ~KerberosCCacheCursor();

    // Returns the next credential, or null at the end. The result is valid until the next call.
    // Throws KerberosException.
    const krb5_creds* next();

private:
    krb5_context m_context;
    krb5_ccache m_cache;
    krb5_cc_cursor m_cursor = nullptr;
    KerberosCreds m_creds;
};

// Walks over the caches in the calling user's cache collections.
class KerberosCCColCursor final {
public:
    // Throws KerberosException.
    explicit KerberosCCColCursor(krb5_context context);
    KerberosCCColCursor(const KerberosCCColCursor&) = delete;
    KerberosCCColCursor& operator=(const KerberosCCColCursor&) = delete;
    ~KerberosCCColCursor();

    // Returns the next cache, or a null holder at the end. Throws KerberosException.
    KerberosCCacheHolder next();

private:
    krb5_context m_context;
    krb5_cccol_cursor m_cursor = nullptr;
};

// Throws KerberosException.
KerberosCCacheHolder resolveCCache(krb5_context context, const std::string& name);

// Returns the path of a FILE cache, and nothing for other types of cache.
std::optional<std::string> fileOfCCache(krb5_context context, krb5_ccache cache);

// An open cache. A FILE cache is held by descriptor, so renaming or replacing the file afterwards
// doesn't affect it.
struct OpenCCache {
    Descriptor file;
    KerberosCCacheHolder cache;
    operator krb5_ccache() const { return cache; }
};

enum class CCacheUse : bool { read, addTickets };

// Opens a cache whose path a user may control, in a way that the user can't block with a lock or a
// FIFO. A FILE cache is read from a copy in memory. With `CCacheUse::addTickets`, new tickets reach
// the file itself if only the caller has access to it. Anything but a regular file, and for root
// also a symbolic link, counts as a missing cache. Throws KerberosException when `name` is not a
// valid cache name.
OpenCCache openCCache(krb5_context context, const std::string& name,
                      CCacheUse use = CCacheUse::read);

// Adds `creds` to the cache. Returns 0 or the Kerberos library's error code.
inline krb5_error_code storeCreds(krb5_context context, krb5_ccache cache,
                                  const krb5_creds& creds) {
    return krb5_cc_store_cred(context, cache, const_cast<krb5_creds*>(&creds));
}

// Whether `creds` is a ticket-granting ticket (TGT) for the realm that issued it, and so not a
// cross-realm TGT.
bool isTGT(const krb5_creds& creds);

// Returns the cache's unexpired TGT for the realm of its principal. Returns nothing when there is
// no such TGT or the cache can't be read.
std::optional<KerberosCreds> validTgt(krb5_context context, krb5_ccache cache);
// Like `validTgt`, for a cache that is opened by `openCCache`. Throws KerberosException when
// `cacheName` is not a valid cache name.
std::optional<KerberosCreds> hasValidTgt(krb5_context context, const std::string& cacheName);

// Returns the enctype of the session key. Throws KerberosException when `creds` has no session key.
krb5_enctype getEncTypeFromCreds(const krb5_creds& creds);
// Returns the session key's enctype of the first TGT in the cache, of any realm. Throws
// KerberosException when the cache has no TGT.
krb5_enctype getTgtEncType(krb5_context context, krb5_ccache cache);

// The enctype of a TGT's session key, and the time of the logon that the TGT stems from.
struct TgtInfo {
    krb5_enctype enctype;
    time_t authtime;
};
// Describes the cache's TGT, expired or not. Returns nothing when the cache has no TGT or can't be
// read.
std::optional<TgtInfo> isKrb5CC(krb5_context context, krb5_ccache cache);

// Returns the name of the cache's principal, or an empty string when the cache is missing or has no
// principal. Throws KerberosException when `cacheName` is not a valid cache name.
std::string GetUPN(krb5_context context, const std::string& cacheName);

// Whether the cache holds at least one credential. Throws like `GetUPN`.
bool ccacheHasCredentials(krb5_context context, const std::string& cacheName);

// A credential cache in this process's memory, which is destroyed with the object. The constructor
// and all operations throw KerberosException.
class MemoryCCache final {
public:
    // Creates an empty cache for the principal `client`.
    MemoryCCache(krb5_context context, krb5_const_principal client);
    void store(const krb5_creds& creds);
    // Empties the cache and stores `creds` in it.
    void replace(const krb5_creds& creds);
    MemoryCCache copy() const;
    // Replaces the content of `other` by this cache's content, atomically if the type of `other`
    // allows it. This cache is destroyed.
    void moveTo(krb5_ccache other) &&;

    operator krb5_ccache() const { return m_cache; }
    // Returns the name ("MEMORY:...") by which other code in this process can open the cache.
    std::string name() const;

private:
    krb5_context m_context;
    KerberosPrincipal m_client;
    KerberosHandle<krb5_ccache, krb5_cc_destroy> m_cache;
};

}  // namespace zorv
