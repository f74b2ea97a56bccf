#include "base/kerberos/ccache.h"

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/kerberos/ccache_file.h"
#include "base/kerberos/memory_file.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory wrapLogger("base.kerberos.wrap");
LogCategory logger("base.kerberos.krb5cache");

constexpr std::string_view TGS_NAME = "krbtgt";
constexpr const char* NO_TGT = "getEncTypeFromCache found no TGT credentials";

bool hasExpired(const krb5_creds& creds) {
    return wallSeconds() >= toUnixTime(creds.times.endtime);
}

void logUnreadable(krb5_context context, krb5_ccache cache, const ZORVException& e) {
    const char* name = krb5_cc_get_name(context, cache);
    LOG(logger, DEBUG, "invalidTgt for %s: %s", name ? name : "", e.what());
}

}  // namespace

KerberosCCacheCursor::KerberosCCacheCursor(krb5_context context, krb5_ccache cache)
    : m_context(context), m_cache(cache), m_creds(context) {
    if (const auto code = krb5_cc_start_seq_get(context, cache, &m_cursor))
        throw KerberosException(KerbMessage(code, "Scanning Credentials Cache"), code);
}

KerberosCCacheCursor::~KerberosCCacheCursor() {
    if (const auto code = krb5_cc_end_seq_get(m_context, m_cache, &m_cursor))
        LOG(wrapLogger, DEBUG, "Kerberos Credentials Cache scanning error code %d error string %s",
            code, KerbMessage(code, "Scanning Credentials Cache").c_str());
}

const krb5_creds* KerberosCCacheCursor::next() {
    do {
        const auto code = krb5_cc_next_cred(m_context, m_cache, &m_cursor, m_creds.out());
        if (code == KRB5_CC_END) return nullptr;
        checkKerberos(code, "get next creds");
    } while (krb5_is_config_principal(m_context, m_creds->server));
    return m_creds.get();
}

KerberosCCColCursor::KerberosCCColCursor(krb5_context context) : m_context(context) {
    if (const auto code = krb5_cccol_cursor_new(context, &m_cursor))
        throw KerberosException(KerbMessage(code, "Initialize CCache collection cursor"), code);
}

KerberosCCColCursor::~KerberosCCColCursor() {
    if (const auto code = krb5_cccol_cursor_free(m_context, &m_cursor))
        LOG(wrapLogger, DEBUG, "Kerberos CCache collection scanning error code %d error string %s",
            code, KerbMessage(code, "Scanning Credentials Cache collection").c_str());
}

KerberosCCacheHolder KerberosCCColCursor::next() {
    KerberosCCacheHolder cache(m_context);
    checkKerberos(krb5_cccol_cursor_next(m_context, m_cursor, cache.out()), "get next cache");
    return cache;
}

KerberosCCacheHolder resolveCCache(krb5_context context, const std::string& name) {
    KerberosCCacheHolder cache(context);
    checkKerberos(krb5_cc_resolve(context, name.c_str(), cache.out()), "resolve cache");
    return cache;
}

std::optional<std::string> fileOfCCache(krb5_context context, krb5_ccache cache) {
    if (std::string_view(krb5_cc_get_type(context, cache)) != "FILE") return std::nullopt;
    return krb5_cc_get_name(context, cache);
}

OpenCCache openCCache(krb5_context context, const std::string& name, CCacheUse use) {
    KerberosCCacheHolder cache = resolveCCache(context, name);
    const auto path = fileOfCCache(context, cache);
    if (!path) return {Descriptor(), std::move(cache)};
    Descriptor file;
    try {
        file = use == CCacheUse::addTickets ? holdCCacheFile(*path) : copyCCacheFile(*path);
    } catch (const ZORVException& e) {
        logUnreadable(context, cache, e);
    }
    // No file has the path of a closed descriptor, so the library finds no cache there.
    cache = resolveCCache(context, "FILE:" + pathOfDescriptor(file));
    return {std::move(file), std::move(cache)};
}

bool isTGT(const krb5_creds& creds) {
    const krb5_principal server = creds.server;
    return server->length == 2 && textOf(server->data[0]) == TGS_NAME &&
           textOf(server->data[1]) == textOf(server->realm);
}

std::optional<KerberosCreds> validTgt(krb5_context context, krb5_ccache cache) {
    try {
        KerberosPrincipal owner(context);
        checkKerberos(krb5_cc_get_principal(context, cache, owner.out()), "get owner");
        KerberosCCacheCursor cursor(context, cache);
        while (const krb5_creds* creds = cursor.next())
            if (isTGT(*creds) && krb5_realm_compare(context, creds->server, owner) &&
                !hasExpired(*creds))
                return copyKrb5Creds(context, *creds);
    } catch (const ZORVException& e) {
        logUnreadable(context, cache, e);
    }
    return std::nullopt;
}

std::optional<KerberosCreds> hasValidTgt(krb5_context context, const std::string& cacheName) {
    return validTgt(context, openCCache(context, cacheName));
}

krb5_enctype getEncTypeFromCreds(const krb5_creds& creds) {
    if (creds.keyblock.length == 0)
        throw KerberosException("getEncTypeFromCreds recieved empty credentials",
                                KRB5_NO_TKT_SUPPLIED);
    return creds.keyblock.enctype;
}

krb5_enctype getTgtEncType(krb5_context context, krb5_ccache cache) {
    KerberosCCacheCursor cursor(context, cache);
    while (const krb5_creds* creds = cursor.next())
        if (unparsePrincipal(context, creds->server).find(TGS_NAME) != std::string::npos)
            return getEncTypeFromCreds(*creds);
    throw KerberosException(NO_TGT, KRB5_BAD_ENCTYPE);
}

std::optional<TgtInfo> isKrb5CC(krb5_context context, krb5_ccache cache) {
    try {
        KerberosCCacheCursor cursor(context, cache);
        while (const krb5_creds* creds = cursor.next())
            if (isTGT(*creds))
                return TgtInfo{getEncTypeFromCreds(*creds), toUnixTime(creds->times.authtime)};
    } catch (const ZORVException& e) {
        logUnreadable(context, cache, e);
    }
    return std::nullopt;
}

std::string GetUPN(krb5_context context, const std::string& cacheName) {
    const OpenCCache cache = openCCache(context, cacheName);
    KerberosPrincipal owner(context);
    if (const auto code = krb5_cc_get_principal(context, cache, owner.out())) {
        LOG(logger, DEBUG, "%s", KerbMessage(code, "krb5_cc_get_principal").c_str());
        return {};
    }
    return unparsePrincipal(context, owner);
}

bool ccacheHasCredentials(krb5_context context, const std::string& cacheName) {
    if (cacheName.empty()) return false;
    const OpenCCache cache = openCCache(context, cacheName);
    try {
        return KerberosCCacheCursor(context, cache).next() != nullptr;
    } catch (const ZORVException& e) {
        logUnreadable(context, cache, e);
        return false;
    }
}

MemoryCCache::MemoryCCache(krb5_context context, krb5_const_principal client)
    : m_context(context), m_client(copyPrincipal(context, client)), m_cache(context) {
    checkKerberos(krb5_cc_new_unique(context, "MEMORY", nullptr, m_cache.out()),
                  "krb5_cc_new_unique");
    checkKerberos(krb5_cc_initialize(context, m_cache, m_client), "krb5_cc_initialize");
}

void MemoryCCache::store(const krb5_creds& creds) {
    checkKerberos(storeCreds(m_context, m_cache, creds), "krb5_cc_store_cred");
}

void MemoryCCache::replace(const krb5_creds& creds) {
    checkKerberos(krb5_cc_initialize(m_context, m_cache, m_client), "krb5_cc_initialize");
    store(creds);
}

MemoryCCache MemoryCCache::copy() const {
    MemoryCCache other(m_context, m_client);
    checkKerberos(krb5_cc_copy_creds(m_context, m_cache, other.m_cache), "krb5_cc_copy_creds");
    return other;
}

void MemoryCCache::moveTo(krb5_ccache other) && {
    checkKerberos(krb5_cc_move(m_context, m_cache, other), "store creds");
    // The library has destroyed it.
    m_cache.release();
}

std::string MemoryCCache::name() const {
    return std::string("MEMORY:") + krb5_cc_get_name(m_context, m_cache);
}

}  // namespace zorv
