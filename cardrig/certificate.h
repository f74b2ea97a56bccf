// An X.509 certificate, and what cardrig reads out of it.
#pragma once

#include <openssl/x509.h>

#include <ctime>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace smartcard {

// One part of a distinguished name. The type is OpenSSL's short name ("CN"), else a dotted number.
struct NameAttribute {
    std::string type;
    std::string value;
};
using DistinguishedName = std::vector<NameAttribute>;

class Certificate final {
public:
    // An empty object, for a key that has no certificate on the card. It has no names, usages or
    // validity.
    Certificate() = default;
    // Shares `x509` with the caller.
    explicit Certificate(X509* x509);
    // Throws smartcard::Exception when `bytes` is not a DER-encoded certificate.
    static Certificate fromDer(std::string_view bytes);

    // Both return null for an empty object.
    X509* getX509() const { return m_x509.get(); }
    EVP_PKEY* getPublicKey() const;
    std::string toDer() const;
    std::string toPem() const;

    // The first user principal name and e-mail address among the alternative names; empty when
    // there is none. A name that holds a zero byte counts as absent.
    const std::string& upn() const { return m_upn; }
    const std::string& email() const { return m_email; }

    // The names in the form "/DC=test/CN=ann". That form is ambiguous, so use it only for display.
    std::string subjectName() const;
    std::string issuerName() const;
    // The attributes of the names, in the certificate's order. The list is empty when a value can't
    // be read.
    DistinguishedName subjectAttributes() const;
    DistinguishedName issuerAttributes() const;

    // Whether the extended key usage lists smart-card logon by name.
    bool isForLogon() const { return m_smartCardLogon; }

    // The start and the end of the certificate's validity, in UTC.
    tm validStartTime() const;
    tm validEndTime() const;

private:
    void getNames();
    void getUsage();

    std::shared_ptr<X509> m_x509;
    std::string m_upn;
    std::string m_email;
    bool m_smartCardLogon = false;
};

}  // namespace smartcard
