// What is in a credential cache.
#pragma once

#include <krb5.h>

#include <ctime>
#include <optional>
#include <string>

#include "base/kerberos/handles.h"
#include "safe/descriptor.h"

namespace zorv {

// Walks over the credentials of one cache:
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

    // Valid until the next call; null at the end. Throws KerberosException.
    const krb5_creds* next();

private:
    krb5_context m_context;
    krb5_ccache m_cache;
    krb5_cc_cursor m_cursor = nullptr;
    KerberosCreds m_creds;
};

// Walks over the caches that the user's collections hold.
class KerberosCCColCursor final {
public:
    // Throws KerberosException.
    explicit KerberosCCColCursor(krb5_context context);
    KerberosCCColCursor(const KerberosCCColCursor&) = delete;
    KerberosCCColCursor& operator=(const KerberosCCColCursor&) = delete;
    ~KerberosCCColCursor();

    // Null at the end. Throws KerberosException.
    KerberosCCacheHolder next();

private:
    krb5_context m_context;
    krb5_cccol_cursor m_cursor = nullptr;
};

// Throws KerberosException.
KerberosCCacheHolder resolveCCache(krb5_context context, const std::string& name);

// The path of a cache that is a file.
std::optional<std::string> fileOfCCache(krb5_context context, krb5_ccache cache);

// A cache in use. One from a file stays what it was when it was opened, whatever others do to the
// file's name.
struct OpenCCache {
    Descriptor file;
    KerberosCCacheHolder cache;
    operator krb5_ccache() const { return cache; }
};

enum class CCacheUse : bool { read, addTickets };

// Opens a cache whose path a user may control, without ever waiting for that user. A file is read
// from a copy in memory, and tickets that are added reach the file only if it is the caller's
// alone. What is no regular file, and for root also a link, counts as a missing cache. Throws
// KerberosException when there can't be such a cache.
OpenCCache openCCache(krb5_context context, const std::string& name,
                      CCacheUse use = CCacheUse::read);

// Returns the library's code.
inline krb5_error_code storeCreds(krb5_context context, krb5_ccache cache,
                                  const krb5_creds& creds) {
    return krb5_cc_store_cred(context, cache, const_cast<krb5_creds*>(&creds));
}

// Whether the ticket is the ticket-granting ticket of its own realm.
bool isTGT(const krb5_creds& creds);

// The ticket-granting ticket for the realm of the cache's owner that hasn't expired yet. Nothing
// also when the cache can't be read.
std::optional<KerberosCreds> validTgt(krb5_context context, krb5_ccache cache);
// The same by name, as `openCCache` reads it. Throws KerberosException when there can't be such a
// cache.
std::optional<KerberosCreds> hasValidTgt(krb5_context context, const std::string& cacheName);

// The enctype of the session key. Throws KerberosException when there is none.
krb5_enctype getEncTypeFromCreds(const krb5_creds& creds);
// The same for the cache's first ticket-granting ticket, of whatever realm.
krb5_enctype getTgtEncType(krb5_context context, krb5_ccache cache);

// The cache's ticket-granting ticket, expired or not. Nothing also when the cache can't be read.
struct TgtInfo {
    krb5_enctype enctype;
    time_t authtime;
};
std::optional<TgtInfo> isKrb5CC(krb5_context context, krb5_ccache cache);

// Whose cache it is; empty when it has no owner. Throws KerberosException when there can't be such
// a cache.
std::string GetUPN(krb5_context context, const std::string& cacheName);

// Whether there is anything in it. Throws as above.
bool ccacheHasCredentials(krb5_context context, const std::string& cacheName);

// A cache of this process alone, gone with the object.
class MemoryCCache final {
public:
    // These throw KerberosException.
    MemoryCCache(krb5_context context, krb5_const_principal client);
    void store(const krb5_creds& creds);
    // Leaves nothing else in the cache.
    void replace(const krb5_creds& creds);
    MemoryCCache copy() const;
    // Replaces the content of another cache by this one's, in one step where its kind allows.
    void moveTo(krb5_ccache other) &&;

    operator krb5_ccache() const { return m_cache; }
    // Under which others in this process find it: "MEMORY:...".
    std::string name() const;

private:
    krb5_context m_context;
    KerberosPrincipal m_client;
    KerberosHandle<krb5_ccache, krb5_cc_destroy> m_cache;
};

}  // namespace zorv
