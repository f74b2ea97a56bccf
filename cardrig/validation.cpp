#include "cardrig/validation.h"

#include <fcntl.h>
#include <openssl/pem.h>
#include <sys/stat.h>

#include <new>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "cardrig/exceptions.h"
#include "cardrig/openssl_handles.h"
#include "cardrig/reg_policy.h"
#include "safe/descriptor.h"
#include "safe/read_file.h"

namespace smartcard {
namespace {

zorv::LogCategory logger("smartcard.cert.static");
zorv::LogCategory logonLogger("smartcard.pkinit");

using CertificatePtr = OpenSslPtr<X509, X509_free>;
using CrlPtr = OpenSslPtr<X509_CRL, X509_CRL_free>;

// What is needed to verify the chain of one certificate.
class ChainLookup final {
public:
    // Throws smartcard::Exception.
    explicit ChainLookup(const Certificate& certificate) {
        require(m_store != nullptr, "X509_STORE_new()");
        X509_LOOKUP* lookup = X509_STORE_add_lookup(m_store.get(), X509_LOOKUP_hash_dir());
        require(lookup != nullptr, "X509_STORE_add_lookup()");
        require(X509_LOOKUP_add_dir(lookup, CA_DIRECTORY, X509_FILETYPE_PEM) == 1,
                "X509_LOOKUP_add_dir(PEM)");
        // OpenSSL silently drops a path that it has already, hence the slash.
        require(X509_LOOKUP_add_dir(lookup, (CA_DIRECTORY + std::string("/")).c_str(),
                                    X509_FILETYPE_ASN1) == 1,
                "X509_LOOKUP_add_dir(ASN1)");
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

// The caller can lower the limits of this process at any time. A revocation list that is left out
// for lack of descriptors or memory must not count as missing, so the functions below throw then.
// OpenSSL's own search for lists can't tell the two apart. It also reads no further list after one
// that it can't use.

// Empties OpenSSL's error queue. Throws std::bad_alloc when one of the errors is a lack of memory.
void checkMemory() {
    while (const unsigned long error = ERR_get_error())
        if (ERR_GET_REASON(error) == ERR_R_MALLOC_FAILURE) throw std::bad_alloc();
}

// Returns the contents of the files that `openssl rehash` has named after `name`: "HASH.0" and so
// on for certificates, "HASH.r0" for revocation lists. Files that the user may not read are left
// out, and so are links whose file is gone.
std::vector<std::string> readHashedFiles(const X509_NAME* name, const char* kind) {
    int isHashed = 0;
    const unsigned long hash = X509_NAME_hash_ex(name, nullptr, nullptr, &isHashed);
    // Without SHA-1 no chain could be verified either, so this is a lack of memory.
    if (!isHashed) throw std::bad_alloc();
    std::vector<std::string> contents;
    for (const char* directory : {CA_DIRECTORY, CRL_DIRECTORY}) {
        for (int number = 0;; ++number) {
            const std::string path = zorv::VS("%s/%08lx.%s%d", directory, hash, kind, number);
            // A link whose file was removed must not hide the files with higher numbers.
            struct stat status;
            if (lstat(path.c_str(), &status) != 0) break;
            const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
            std::string content;
            const int error = file < 0 ? errno : readAll(file, &content);
            if (error == 0)
                contents.push_back(std::move(content));
            else if (error == EACCES || error == ENOENT)
                LOG(logger, INFO, "%s can't be read", path.c_str());
            else
                zorv::throwSystemError("Cannot read " + path, error);
        }
    }
    return contents;
}

// Reads what the files of `name` hold, as PEM or as DER. A malformed file is left out.
template <class Pointer, auto readPem, auto readDer>
std::vector<Pointer> readHashed(const X509_NAME* name, const char* kind) {
    std::vector<Pointer> found;
    for (const std::string& content : readHashedFiles(name, kind)) {
        const OpenSslPtr<BIO, BIO_free> bytes(
            BIO_new_mem_buf(content.data(), static_cast<int>(content.size())));
        if (!bytes) throw std::bad_alloc();
        const size_t before = found.size();
        ERR_clear_error();
        // The last argument answers the question for a password.
        while (Pointer next{readPem(bytes.get(), nullptr, nullptr, const_cast<char*>(""))})
            found.push_back(std::move(next));
        // The end of the data is an error too, but not every lack of memory is.
        if (ERR_peek_error() == 0) throw std::bad_alloc();
        if (found.size() == before && BIO_reset(bytes.get()) == 1)
            if (Pointer next{readDer(bytes.get(), nullptr)}) found.push_back(std::move(next));
        checkMemory();
    }
    return found;
}

// An authority that has renewed its key has several certificates of one name.
bool isSignedBy(const std::vector<CertificatePtr>& issuers, X509_CRL* list) {
    for (const CertificatePtr& issuer : issuers) {
        EVP_PKEY* key = X509_get0_pubkey(issuer.get());
        const bool isSigned = key && X509_CRL_verify(list, key) == 1;
        checkMemory();
        if (isSigned) return true;
    }
    LOG(logger, INFO, "%s",
        issuers.empty() ? "getting the certificate of the crl-issuer failed" : "crl is invalid");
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

// Returns why the list can't show that a certificate is not revoked, or null when it can.
const char* faultOf(const X509_CRL* list) {
    // A delta list has only what has changed since the last full list.
    if (X509_CRL_get_ext_by_NID(list, NID_delta_crl, -1) >= 0) return "crl is a delta crl";
    return faultOfDates(list);
}

// Whether the check ran out of what the caller can limit.
bool isLackOfResources(const std::exception& failure) {
    const auto* system = dynamic_cast<const zorv::SystemException*>(&failure);
    const int error = system ? system->rc() : 0;
    return dynamic_cast<const std::bad_alloc*>(&failure) || error == EMFILE || error == ENOMEM;
}

}  // namespace

ChainCheck verify_certificate_trust(const Certificate& certificate) {
    ChainCheck check;
    try {
        LOG(logger, INFO, "adding ca certificate lookup dir %s", CA_DIRECTORY);
        const ChainLookup lookup(certificate);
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
    X509* x509 = certificate.getX509();
    if (!x509) return Revocation::unknown;
    const X509_NAME* issuer = X509_get_issuer_name(x509);
    // Unlike PEM_read_bio_X509, this also reads what `openssl x509 -trustout` writes.
    auto issuers = readHashed<CertificatePtr, PEM_read_bio_X509_AUX, d2i_X509_bio>(issuer, "");
    auto lists = readHashed<CrlPtr, PEM_read_bio_X509_CRL, d2i_X509_CRL_bio>(issuer, "r");
    // Other names may have the same hash.
    std::erase_if(issuers, [&](const CertificatePtr& other) {
        return X509_NAME_cmp(X509_get_subject_name(other.get()), issuer) != 0;
    });
    std::erase_if(lists, [&](const CrlPtr& other) {
        return X509_NAME_cmp(X509_CRL_get_issuer(other.get()), issuer) != 0;
    });
    if (lists.empty()) LOG(logger, INFO, "no dedicated crl available");
    Revocation answer = Revocation::unknown;
    for (const CrlPtr& list : lists) {
        if (!isSignedBy(issuers, list.get())) continue;
        X509_REVOKED* entry = nullptr;
        if (X509_CRL_get0_by_serial(list.get(), &entry, X509_get0_serialNumber(x509)) == 1)
            return Revocation::revoked;
        if (const char* fault = faultOf(list.get()))
            LOG(logger, INFO, "%s", fault);
        else
            answer = Revocation::notRevoked;
    }
    return answer;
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
    Revocation revocation = Revocation::unknown;
    try {
        revocation = checkRevocation(certificate);
    } catch (const std::exception& e) {
        LOG(logger, INFO, "%s", e.what());
    }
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
        } catch (const std::exception& e) {
            LOG(logonLogger, INFO, "%s", e.what());
            verdict = {style == "BestAttempt" && !isLackOfResources(e),
                       "Error while performing CRL check"};
        }
    verdict.reason += verdict.isValid ? " - proceeding with login" : " - rejecting login";
    LOG(logonLogger, DEBUG, "%s", verdict.reason.c_str());
    return verdict;
}

}  // namespace smartcard
