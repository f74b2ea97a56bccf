/*
 * Lists the signing keys of a card and pairs each with the certificate that has the same CKA_ID.
 * readCardKeys() collects the key handles first, then reads the ID of each key and searches again
 * for its certificate. The searches share one session, so each must be finished before the next
 * begins. PKCS#11 errors become exceptions in checkCardCall(), and lengths and counts that the
 * card reports are bounded before they are used.
 */
#include "cardrig/token.h"

#include <span>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "cardrig/exceptions.h"

namespace smartcard {
namespace {

zorv::LogCategory logger("smartcard.manager");

// Limits far above what any card holds. They keep a broken card from taking all time or memory.
constexpr size_t MOST_OBJECTS = 1000;
constexpr CK_ULONG LONGEST_VALUE = 1 << 20;

// Fetches one handle per call until the card reports none or MOST_OBJECTS is reached; further
// objects are then ignored.
std::vector<CK_OBJECT_HANDLE> findObjects(const TokenSession& session,
                                          std::span<CK_ATTRIBUTE> wanted) {
    const CK_FUNCTION_LIST& card = *session.functions;
    checkCardCall(card.C_FindObjectsInit(session.handle, wanted.data(), wanted.size()),
                  "C_FindObjectsInit");
    std::vector<CK_OBJECT_HANDLE> objects;
    while (objects.size() < MOST_OBJECTS) {
        CK_OBJECT_HANDLE object = CK_INVALID_HANDLE;
        CK_ULONG count = 0;
        checkCardCall(card.C_FindObjects(session.handle, &object, 1, &count), "C_FindObjects");
        if (count == 0) break;
        objects.push_back(object);
    }
    // A session can have only one active search, so without this call the next C_FindObjectsInit
    // would fail.
    checkCardCall(card.C_FindObjectsFinal(session.handle), "C_FindObjectsFinal");
    return objects;
}

// Asks twice: with a null pValue the module gives only the length, then it fills the buffer. If
// the first answer is 1200 and the second 1198, the value is cut to 1198 bytes.
std::string readAttribute(const TokenSession& session, CK_OBJECT_HANDLE object,
                          CK_ATTRIBUTE_TYPE type) {
    CK_ATTRIBUTE attribute{type, nullptr, 0};
    const auto ask = [&](CK_ULONG room) {
        checkCardCall(session.functions->C_GetAttributeValue(session.handle, object, &attribute, 1),
                      "C_GetAttributeValue");
        // This also catches CK_UNAVAILABLE_INFORMATION, which is the largest CK_ULONG. The first
        // call allows up to 1048576 bytes, the second no more than the buffer holds.
        if (attribute.ulValueLen > room)
            throw Exception(
                zorv::VS("C_GetAttributeValue() gave the length %lu", attribute.ulValueLen));
        return attribute.ulValueLen;
    };
    std::string value(ask(LONGEST_VALUE), '\0');
    attribute.pValue = value.data();
    value.resize(ask(value.size()));
    return value;
}

// Takes `id` by value because CK_ATTRIBUTE needs a pointer to non-const data. `number` is used
// only in the log.
Certificate readCertificate(const TokenSession& session, std::string id, size_t number) {
    LOG(logger, INFO, "searching certificate for key #%zu", number);
    CK_OBJECT_CLASS kind = CKO_CERTIFICATE;
    CK_CERTIFICATE_TYPE type = CKC_X_509;
    CK_ATTRIBUTE wanted[] = {{CKA_CLASS, &kind, sizeof kind},
                             {CKA_CERTIFICATE_TYPE, &type, sizeof type},
                             {CKA_ID, id.data(), id.size()}};
    const auto found = findObjects(session, wanted);
    if (found.empty()) return {};
    LOG(logger, INFO, "X.509 certificate found");
    const Certificate certificate =
        Certificate::fromDer(readAttribute(session, found.front(), CKA_VALUE));
    LOG(logger, INFO, "saving certificate #%zu:", number);
    LOG(logger, INFO, "- subject:    %s", certificate.subjectName().c_str());
    LOG(logger, INFO, "- issuer:     %s", certificate.issuerName().c_str());
    ASN1_OBJECT* algorithm = nullptr;
    // The algorithm still belongs to the certificate and must not be freed here.
    X509_PUBKEY_get0_param(&algorithm, nullptr, nullptr, nullptr,
                           X509_get_X509_PUBKEY(certificate.getX509()));
    LOG(logger, INFO, "- algorithm:  %s", OBJ_nid2ln(OBJ_obj2nid(algorithm)));
    return certificate;
}

}  // namespace

// The result is printed in hexadecimal: CKR_DEVICE_ERROR from C_FindObjects gives "C_FindObjects()
// failed: 30".
void checkCardCall(CK_RV result, const char* function) {
    if (result != CKR_OK) throw Exception(zorv::VS("%s() failed: %lx", function, result));
}

std::vector<CardKey> readCardKeys(const TokenSession& session) {
    CK_OBJECT_CLASS kind = CKO_PRIVATE_KEY;
    CK_BBOOL canSign = CK_TRUE;
    CK_ATTRIBUTE wanted[] = {{CKA_CLASS, &kind, sizeof kind}, {CKA_SIGN, &canSign, sizeof canSign}};
    std::vector<CardKey> keys;
    for (const CK_OBJECT_HANDLE key : findObjects(session, wanted)) {
        LOG(logger, INFO, "private key found");
        keys.push_back(
            {key, readCertificate(session, readAttribute(session, key, CKA_ID), keys.size() + 1)});
    }
    if (keys.empty()) throw Exception("no appropriate private keys found");
    return keys;
}

}  // namespace smartcard
