#include "cardrig/validation.h"

#include "base/foundation/logger.h"
#include "cardrig/exceptions.h"
#include "cardrig/openssl_handles.h"
#include "cardrig/reg_policy.h"

namespace smartcard {
namespace {

zorv::LogCategory logger("smartcard.cert.static");
zorv::LogCategory logonLogger("smartcard.pkinit");

// What is needed to look up the authorities and lists for one certificate.
class Lookup final {
public:
    // Throws smartcard::Exception.
    Lookup(const Certificate& certificate, std::initializer_list<const char*> directories) {
        require(m_store != nullptr, "X509_STORE_new()");
        X509_LOOKUP* lookup = X509_STORE_add_lookup(m_store.get(), X509_LOOKUP_hash_dir());
        require(lookup != nullptr, "X509_STORE_add_lookup()");
        for (const char* directory : directories) {
            require(X509_LOOKUP_add_dir(lookup, directory, X509_FILETYPE_PEM) == 1,
                    "X509_LOOKUP_add_dir(PEM)");
            require(X509_LOOKUP_add_dir(lookup, directory, X509_FILETYPE_ASN1) == 1,
                    "X509_LOOKUP_add_dir(ASN1)");
        }
        require(m_context != nullptr, "X509_STORE_CTX_new()");
        require(X509_STORE_CTX_init(*this, m_store.get(), certificate.getX509(), nullptr) == 1,
                "X509_STORE_CTX_init()");
    }

    operator X509_STORE_CTX*() const { return m_context.get(); }

private:
    static void require(bool hasWorked, const std::string& step) {
        if (!hasWorked) throw Exception(step + " failed\n" + takeOpenSslError());
    }

    const OpenSslPtr<X509_STORE, X509_STORE_free> m_store{X509_STORE_new()};
    const OpenSslPtr<X509_STORE_CTX, X509_STORE_CTX_free> m_context{X509_STORE_CTX_new()};
};

// An authority that has renewed its key has several certificates of one name.
bool isSignedByIssuer(X509_CRL* list, const Lookup& lookup) {
    const CertificateListPtr issuers(X509_STORE_CTX_get1_certs(lookup, X509_CRL_get_issuer(list)));
    for (int i = 0; i < sk_X509_num(issuers.get()); ++i) {
        EVP_PKEY* key = X509_get0_pubkey(sk_X509_value(issuers.get(), i));
        if (key && X509_CRL_verify(list, key) == 1) return true;
    }
    LOG(logger, INFO, "%s",
        issuers ? "crl is invalid" : "getting the certificate of the crl-issuer failed");
    return false;
}

// Returns why the revocation list is not current, or null when it is current.
const char* faultOfDates(const X509_CRL* list) {
    const int issued = X509_cmp_current_time(X509_CRL_get0_lastUpdate(list));
    if (issued == 0) return "crl has an invalid last update field";
    if (issued > 0) return "crl is not yet valid";
    const ASN1_TIME* next = X509_CRL_get0_nextUpdate(list);
    const int due = next ? X509_cmp_current_time(next) : 0;
    if (due == 0) return "crl has an invalid next update field";
    return due < 0 ? "crl has expired" : nullptr;
}

Revocation searchLists(X509* certificate, const Lookup& lookup) {
    const CrlListPtr lists(X509_STORE_CTX_get1_crls(lookup, X509_get_issuer_name(certificate)));
    if (!lists) LOG(logger, INFO, "no dedicated crl available");
    Revocation answer = Revocation::unknown;
    for (int i = 0; i < sk_X509_CRL_num(lists.get()); ++i) {
        X509_CRL* list = sk_X509_CRL_value(lists.get(), i);
        if (!isSignedByIssuer(list, lookup)) continue;
        X509_REVOKED* entry = nullptr;
        if (X509_CRL_get0_by_serial(list, &entry, X509_get0_serialNumber(certificate)) == 1)
            return Revocation::revoked;
        if (const char* fault = faultOfDates(list))
            LOG(logger, INFO, "%s", fault);
        else
            answer = Revocation::notRevoked;
    }
    return answer;
}

}  // namespace

ChainCheck verify_certificate_trust(const Certificate& certificate) {
    ChainCheck check;
    try {
        LOG(logger, INFO, "adding ca certificate lookup dir %s", CA_DIRECTORY);
        const Lookup lookup(certificate, {CA_DIRECTORY});
        const bool isVerified = X509_verify_cert(lookup) == 1;
        if (!isVerified)
            check.reason = X509_verify_cert_error_string(X509_STORE_CTX_get_error(lookup));
        const CertificateListPtr chain(X509_STORE_CTX_get1_chain(lookup));
        for (int i = 1; i < sk_X509_num(chain.get()); ++i)
            check.issuers.emplace_back(sk_X509_value(chain.get(), i));
        check.isValid = isVerified;
    } catch (const Exception& e) {
        check.reason = e.what();
    }
    ERR_clear_error();
    LOG(logger, INFO, "verify_ceritificate_trust() returning %d, [%s]", check.isValid,
        check.reason.c_str());
    return check;
}

Revocation checkRevocation(const Certificate& certificate) {
    if (!certificate.getX509()) return Revocation::unknown;
    try {
        const Revocation answer =
            searchLists(certificate.getX509(), Lookup(certificate, {CA_DIRECTORY, CRL_DIRECTORY}));
        ERR_clear_error();
        return answer;
    } catch (const Exception& e) {
        LOG(logger, INFO, "%s", e.what());
        return Revocation::unknown;
    }
}

std::string getRevocationGPValue() {
    LOG(logger, DEBUG, "Reading revocation GP info from registry...");
    std::string style;
    try {
        style = RegPolicy().getValue(
            "software/policies/velmora/unixsettings/security/rhelcertrevocationcheck", "CRLStyle");
    } catch (const RegNotFoundException&) {
        LOG(logger, DEBUG, "Revocation GP not found!");
    }
    LOG(logger, DEBUG, "Revocation GP: CRLStyle=[%s]", style.c_str());
    return style;
}

Verdict validate(const Certificate& certificate) {
    const Verdict chain = verify_certificate_trust(certificate);
    const std::string style = getRevocationGPValue();
    LOG(logger, INFO, "[%s], [%d]", style.c_str(), chain.isValid);
    if (!chain.isValid) return chain;
    const Revocation revocation = checkRevocation(certificate);
    if (revocation == Revocation::notRevoked) return chain;
    return {style.empty() || style == "None" || style == "BestAttempt",
            revocation == Revocation::revoked ? "Revoked by CRL" : "CRL check failed"};
}

Verdict checkRevokedCert(const Certificate& certificate) {
    const std::string style = getRevocationGPValue();
    Verdict verdict{true, "Skipping revocation check"};
    if (style != "None") try {
            LOG(logonLogger, DEBUG, "Performing CRL check");
            verdict.isValid = checkRevocation(certificate) != Revocation::revoked;
            verdict.reason =
                verdict.isValid ? "Certificate has not been revoked" : "Revoked certificate";
        } catch (const std::exception&) {
            verdict = {style == "BestAttempt", "Error while performing CRL check"};
        }
    verdict.reason += verdict.isValid ? " - proceeding with login" : " - rejecting login";
    LOG(logonLogger, DEBUG, "%s", verdict.reason.c_str());
    return verdict;
}

}  // namespace smartcard
