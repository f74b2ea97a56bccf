/*
 * Holds an OpenSSL X.509 object and reads names, usages and validity out of it. The constructor
 * takes its own reference, then runs getNames() and getUsage() once to fill m_upn, m_email and
 * m_smartCardLogon; the remaining getters go back to the X509 on each call. fromDer() parses bytes
 * and ends in the same constructor. An empty object gives empty names and a zeroed time, but
 * toDer() and toPem() throw for it.
 */
#include "cardrig/certificate.h"

#include <openssl/pem.h>

#include "base/foundation/logger.h"
#include "cardrig/exceptions.h"
#include "cardrig/openssl_handles.h"

namespace smartcard {
namespace {

zorv::LogCategory logger("smartcard.cert");
zorv::LogCategory nameLogger("smartcard.cert.static");

// Returns the text, or an empty string when it holds a zero byte: "victim@corp\0x" must not pass
// for the victim.
std::string nameOf(const ASN1_STRING* text) {
    // The explicit length keeps what follows a zero byte, so the search below can find it. A plain
    // C string would end there and hide the rest.
    const std::string name(reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
                           ASN1_STRING_length(text));
    return name.find('\0') == std::string::npos ? name : "";
}

std::string emailOf(const GENERAL_NAME& name) {
    if (name.type != GEN_EMAIL) return {};
    const std::string email = nameOf(name.d.rfc822Name);
    LOG(nameLogger, INFO, "Found E-Mail Entry = '%s'", email.c_str());
    return email;
}

std::string upnOf(const GENERAL_NAME& name) {
    // `d` is a union, so the type must be tested before otherName is touched; && guarantees that
    // order.
    if (name.type != GEN_OTHERNAME || OBJ_obj2nid(name.d.otherName->type_id) != NID_ms_upn)
        return {};
    LOG(nameLogger, INFO, "Found MS Universal Principal Name ");
    const ASN1_TYPE* value = name.d.otherName->value;
    // An otherName can carry any ASN.1 type, so the type is checked before utf8string is read from
    // this second union.
    if (value->type != V_ASN1_UTF8STRING) {
        LOG(nameLogger, INFO, "Found UPN entry is not an utf8string");
        return {};
    }
    const std::string upn = nameOf(value->value.utf8string);
    LOG(nameLogger, INFO, "Adding UPN NAME entry= %s", upn.c_str());
    return upn;
}

std::string dottedText(const ASN1_OBJECT* identifier) {
    char text[100] = "";
    // The final 1 asks for the number even when OpenSSL knows a name: client authentication gives
    // "1.3.6.1.5.5.7.3.2". Text that doesn't fit the buffer is cut off.
    OBJ_obj2txt(text, sizeof text, identifier, 1);
    return text;
}

std::string oneLine(const X509_NAME* name) {
    // With a null buffer OpenSSL allocates the text, and this handle has to free it.
    const OpenSslPtr<char, freeBytes> text(X509_NAME_oneline(name, nullptr, 0));
    return text ? text.get() : "";
}

DistinguishedName attributesOf(const X509_NAME* name) {
    DistinguishedName attributes;
    // A null name counts zero entries, so an empty certificate gives an empty list.
    for (int i = 0; i < X509_NAME_entry_count(name); ++i) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
        unsigned char* bytes = nullptr;
        const int size = ASN1_STRING_to_UTF8(&bytes, X509_NAME_ENTRY_get_data(entry));
        // Takes ownership before the size is tested, so that every way out of the loop body frees
        // the bytes.
        const OpenSslPtr<unsigned char, freeBytes> owner(bytes);
        // One unreadable value empties the whole list, so that a caller doesn't mistake a partial
        // name for a complete one.
        if (size < 0) return {};
        const ASN1_OBJECT* type = X509_NAME_ENTRY_get_object(entry);
        const int number = OBJ_obj2nid(type);
        attributes.push_back({number == NID_undef ? dottedText(type) : OBJ_nid2sn(number),
                              std::string(bytes, bytes + size)});
    }
    return attributes;
}

tm asn1_time_to_tm(const ASN1_TIME* time) {
    tm converted{};
    // OpenSSL takes a null time to mean the current time, hence the test. Without a time the
    // fields stay zero, which timegm() reads as 31 December 1899, so dumpValidity() reports an
    // empty certificate as expired.
    if (time) ASN1_TIME_to_tm(time, &converted);
    converted.tm_zone = "UTC";
    return converted;
}

template <class Write>
std::string writtenBy(Write write) {
    // `write` must return 1 for success, as OpenSSL's BIO writers do. The callers return 0 for an
    // empty object, which leads to the exception.
    const OpenSslPtr<BIO, BIO_free> memory(BIO_new(BIO_s_mem()));
    if (!memory || write(memory.get()) != 1)
        throw Exception("Cannot encode the certificate: " + takeOpenSslError());
    char* bytes = nullptr;
    const long size = BIO_get_mem_data(memory.get(), &bytes);
    // The bytes belong to the BIO and go away with it, so they are copied here. DER can hold zero
    // bytes, so the size must be passed along.
    return std::string(bytes, size);
}

}  // namespace

Certificate::Certificate(X509* x509) {
    // The shared pointer frees one reference when the last copy of this object goes, so one is
    // added for it and the caller keeps its own. `x509` must not be null.
    X509_up_ref(x509);
    m_x509.reset(x509, X509_free);
    getNames();
    getUsage();
}

Certificate Certificate::fromDer(std::string_view bytes) {
    // d2i_X509() moves the pointer it is given, so it gets a separate cursor.
    auto* cursor = reinterpret_cast<const unsigned char*>(bytes.data());
    const OpenSslPtr<X509, X509_free> x509(
        d2i_X509(nullptr, &cursor, static_cast<long>(bytes.size())));
    if (!x509) throw Exception("d2i_x509() failed: " + takeOpenSslError());
    return Certificate(x509.get());
}

void Certificate::getNames() {
    const OpenSslPtr<GENERAL_NAMES, GENERAL_NAMES_free> names(static_cast<GENERAL_NAMES*>(
        X509_get_ext_d2i(getX509(), NID_subject_alt_name, nullptr, nullptr)));
    // Null also stands for an extension that can't be decoded; the names then stay empty.
    if (!names) {
        LOG(nameLogger, INFO, "No alternate name extensions found");
        return;
    }
    for (int i = 0; i < sk_GENERAL_NAME_num(names.get()); ++i) {
        const GENERAL_NAME& name = *sk_GENERAL_NAME_value(names.get(), i);
        // A rejected entry leaves the field empty, so a later one can still fill it. With the UPNs
        // "a\0b", "ann@corp" and "bob@corp", the second is kept.
        if (m_upn.empty()) m_upn = upnOf(name);
        if (m_email.empty()) m_email = emailOf(name);
    }
    if (m_upn.empty()) LOG(nameLogger, INFO, "Certificate does not contain a MS UPN entry");
    if (m_email.empty()) LOG(nameLogger, INFO, "Certificate does not contain an email entry");
}

void Certificate::getUsage() {
    LOG(logger, INFO, "Trying to find extended key usage");
    const OpenSslPtr<EXTENDED_KEY_USAGE, EXTENDED_KEY_USAGE_free> usages(
        static_cast<EXTENDED_KEY_USAGE*>(
            X509_get_ext_d2i(getX509(), NID_ext_key_usage, nullptr, nullptr)));
    if (!usages) LOG(logger, INFO, "No extended key usage found");
    bool clientAuth = false, emailProtection = false;
    // The count is -1 for a null list, so without the extension the loop doesn't run and the
    // certificate is not for logon.
    const int count = sk_ASN1_OBJECT_num(usages.get());
    for (int i = 0; i < count; ++i) {
        const ASN1_OBJECT* usage = sk_ASN1_OBJECT_value(usages.get(), i);
        const int number = OBJ_obj2nid(usage);
        clientAuth |= number == NID_client_auth;
        emailProtection |= number == NID_email_protect;
        m_smartCardLogon |= number == NID_ms_smartcard_login;
        // Shows the flags gathered so far: client authentication followed by smart-card logon logs
        // "1,0,0" and then "1,0,1". Only the last flag is kept in the object.
        LOG(logger, INFO, "[%d/%d] - [%s] %d,%d,%d", i + 1, count, dottedText(usage).c_str(),
            clientAuth, emailProtection, m_smartCardLogon);
    }
}

EVP_PKEY* Certificate::getPublicKey() const {
    // The key is borrowed from the X509: callers must not free it, nor use it after the last copy
    // of the certificate is gone.
    return m_x509 ? X509_get0_pubkey(getX509()) : nullptr;
}

std::string Certificate::toDer() const {
    return writtenBy([&](BIO* out) { return m_x509 ? i2d_X509_bio(out, getX509()) : 0; });
}

std::string Certificate::toPem() const {
    return writtenBy([&](BIO* out) { return m_x509 ? PEM_write_bio_X509(out, getX509()) : 0; });
}

std::string Certificate::subjectName() const {
    return m_x509 ? oneLine(X509_get_subject_name(getX509())) : "";
}
std::string Certificate::issuerName() const {
    return m_x509 ? oneLine(X509_get_issuer_name(getX509())) : "";
}

DistinguishedName Certificate::subjectAttributes() const {
    return attributesOf(m_x509 ? X509_get_subject_name(getX509()) : nullptr);
}

DistinguishedName Certificate::issuerAttributes() const {
    return attributesOf(m_x509 ? X509_get_issuer_name(getX509()) : nullptr);
}

tm Certificate::validStartTime() const {
    return asn1_time_to_tm(m_x509 ? X509_get0_notBefore(getX509()) : nullptr);
}
tm Certificate::validEndTime() const {
    return asn1_time_to_tm(m_x509 ? X509_get0_notAfter(getX509()) : nullptr);
}

}  // namespace smartcard
