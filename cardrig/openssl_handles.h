// Smart pointers for OpenSSL's objects, and the text of OpenSSL's errors.
#pragma once

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/x509v3.h>

#include <memory>
#include <string>

namespace smartcard {

template <auto release>
struct Release {
    void operator()(auto* object) const { release(object); }
};
template <class Object, auto release>
using OpenSslPtr = std::unique_ptr<Object, Release<release>>;

inline void freeCertificates(STACK_OF(X509) * list) { sk_X509_pop_free(list, X509_free); }
inline void freeCrls(STACK_OF(X509_CRL) * list) { sk_X509_CRL_pop_free(list, X509_CRL_free); }
inline void freeBytes(void* bytes) { OPENSSL_free(bytes); }

using CertificateListPtr = OpenSslPtr<STACK_OF(X509), freeCertificates>;
using CrlListPtr = OpenSslPtr<STACK_OF(X509_CRL), freeCrls>;

// Returns the text of the oldest error in this thread's OpenSSL error queue, and empties the queue.
inline std::string takeOpenSslError() {
    char text[256];
    ERR_error_string_n(ERR_get_error(), text, sizeof text);
    ERR_clear_error();
    return text;
}

}  // namespace smartcard
