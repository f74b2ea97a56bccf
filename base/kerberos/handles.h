// RAII owners for the objects of the Kerberos library, and small helpers for its types. An owner
// must be destroyed before the context that it was made in. Owners convert to the library's own
// types:
//
//   KerberosCCacheHolder cache(context);
//   checkKerberos(krb5_cc_resolve(context, name, cache.out()), "resolve cache");
//   krb5_cc_initialize(context, cache, parsePrincipal(context, "host1$@CORP.TEST"));
#pragma once

#include <krb5.h>
#include <string.h>

#include <cstdint>
#include <ctime>
#include <source_location>
#include <string>
#include <string_view>
#include <utility>

#include "base/foundation/exception.h"

namespace zorv {

// Returns the Kerberos library's text for an error code.
std::string kerberosErrorText(krb5_error_code code);
// Returns `text`, ": " and the library's text for `code`.
std::string KerbMessage(krb5_error_code code, std::string_view text);

// Throws KerberosException unless `code` is 0. The message is `step`, ":" and the library's text
// for the code.
void checkKerberos(krb5_error_code code, std::string_view step,
                   const std::source_location& where = std::source_location::current());

// Owns a pointer to an object that the library has allocated.
template <class Pointer, auto free>
class KerberosHandle final {
public:
    explicit KerberosHandle(krb5_context context) : m_context(context) {}
    KerberosHandle(KerberosHandle&& other) noexcept
        : m_context(other.m_context), m_object(other.release()) {}
    KerberosHandle& operator=(KerberosHandle&& other) noexcept {
        std::swap(m_context, other.m_context);
        std::swap(m_object, other.m_object);
        return *this;
    }
    ~KerberosHandle() { reset(); }

    operator Pointer() const { return m_object; }
    Pointer operator->() const { return m_object; }

    // Frees the current object and returns the address to pass as a library function's output
    // parameter.
    Pointer* out() {
        reset();
        return &m_object;
    }
    Pointer release() { return std::exchange(m_object, nullptr); }
    void reset() {
        if (Pointer object = release()) free(m_context, object);
    }

private:
    krb5_context m_context;
    Pointer m_object = nullptr;
};

using KerberosPrincipal = KerberosHandle<krb5_principal, krb5_free_principal>;
// Only closes the cache. To remove a cache, call `krb5_cc_destroy(context, cache.release())`.
using KerberosCCacheHolder = KerberosHandle<krb5_ccache, krb5_cc_close>;
using KerberosKeytabHolder = KerberosHandle<krb5_keytab, krb5_kt_close>;
using KerberosTicket = KerberosHandle<krb5_ticket*, krb5_free_ticket>;
using KerberosAuthContext = KerberosHandle<krb5_auth_context, krb5_auth_con_free>;

// Owns the contents of a structure that the caller provides and the library fills.
template <class Struct, auto freeContents>
class KerberosContents final {
public:
    explicit KerberosContents(krb5_context context) : m_context(context) {}
    KerberosContents(KerberosContents&& other) noexcept
        : m_context(other.m_context), m_contents(std::exchange(other.m_contents, Struct{})) {}
    KerberosContents& operator=(KerberosContents&& other) noexcept {
        std::swap(m_context, other.m_context);
        std::swap(m_contents, other.m_contents);
        return *this;
    }
    ~KerberosContents() { reset(); }

    const Struct* get() const { return &m_contents; }
    const Struct* operator->() const { return &m_contents; }
    const Struct& operator*() const { return m_contents; }

    Struct* out() {
        reset();
        return &m_contents;
    }
    void reset() {
        freeContents(m_context, &m_contents);
        m_contents = Struct{};
    }

private:
    krb5_context m_context;
    Struct m_contents{};
};

inline void wipeData(krb5_context context, krb5_data* data) {
    if (data->data) explicit_bzero(data->data, data->length);
    krb5_free_data_contents(context, data);
}

// A ticket and its session key.
using KerberosCreds = KerberosContents<krb5_creds, krb5_free_cred_contents>;
using KerberosKeyblock = KerberosContents<krb5_keyblock, krb5_free_keyblock_contents>;
using KerberosData = KerberosContents<krb5_data, wipeData>;

// Parses a principal. A name without a realm gets `defaultRealm`, or else the context's default
// realm. This and the next four functions throw KerberosException.
KerberosPrincipal parsePrincipal(krb5_context context, const std::string& name,
                                 const std::string& defaultRealm = {});
KerberosPrincipal copyPrincipal(krb5_context context, krb5_const_principal principal);
// Returns a copy with the realm in upper case. A KDC accepts its realm in any case, but uses upper
// case in replies and salts.
KerberosPrincipal withUpperCaseRealm(krb5_context context, krb5_const_principal principal);
std::string unparsePrincipal(krb5_context context, krb5_const_principal principal);
KerberosCreds copyKrb5Creds(krb5_context context, const krb5_creds& creds);

// Compares two principals as Active Directory does, without regard to case.
inline bool isSamePrincipal(krb5_context context, krb5_const_principal a, krb5_const_principal b) {
    return krb5_principal_compare_flags(context, a, b, KRB5_PRINCIPAL_COMPARE_CASEFOLD);
}

// Converts a time of the library, which counts its 32 bits without sign and so lasts until 2106.
inline time_t toUnixTime(krb5_timestamp time) { return static_cast<uint32_t>(time); }

// Takes ownership of a `krb5_creds` structure that the library has allocated.
KerberosCreds takeCreds(krb5_context context, krb5_creds* creds);

// These two wrap bytes for input to the library. Nothing is copied, so the bytes must outlive the
// result.
inline krb5_data dataOf(std::string_view bytes) {
    return {KV5M_DATA, static_cast<unsigned>(bytes.size()), const_cast<char*>(bytes.data())};
}
inline krb5_keyblock keyblockOf(krb5_enctype enctype, std::string_view key) {
    return {KV5M_KEYBLOCK, enctype, static_cast<unsigned>(key.size()),
            reinterpret_cast<krb5_octet*>(const_cast<char*>(key.data()))};
}
inline std::string_view textOf(const krb5_data& data) { return {data.data, data.length}; }
inline std::string_view bytesOf(const krb5_keyblock& key) {
    return {reinterpret_cast<const char*>(key.contents), key.length};
}

}  // namespace zorv
