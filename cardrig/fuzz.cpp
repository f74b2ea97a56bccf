// The first byte chooses who reads the rest.

#include <cstdlib>
#include <cstring>

#include "cardrig/exceptions.h"
#include "cardrig/name_mapping.h"
#include "cardrig/pam_line.h"
#include "cardrig/reg_policy.h"
#include "cardrig/token.h"

using namespace smartcard;

namespace {

// What the card has not answered with yet.
std::string_view answers;

// Gives 0 once the input has run out, which C_FindObjects then reports as no further object and
// C_GetAttributeValue as a length of 0.
unsigned takeByte() {
    if (answers.empty()) return 0;
    const unsigned char byte = answers.front();
    answers.remove_prefix(1);
    return byte;
}

// A card that says anything about its objects, but writes no more than there is room for.
void readCard(std::string_view bytes) {
    answers = bytes;
    // Functions that are not set below stay null, so a further call made by readCardKeys needs an
    // entry here.
    CK_FUNCTION_LIST card{};
    card.C_FindObjectsInit = [](auto, auto, auto) -> CK_RV { return CKR_OK; };
    card.C_FindObjectsFinal = [](auto) -> CK_RV { return CKR_OK; };
    card.C_FindObjects = [](auto, CK_OBJECT_HANDLE* object, auto, CK_ULONG* count) -> CK_RV {
        *object = *count = takeByte();
        return CKR_OK;
    };
    card.C_GetAttributeValue = [](auto, auto, CK_ATTRIBUTE* attribute, auto) -> CK_RV {
        // The separate variable fixes the order of the two reads, which one expression would leave
        // open. The bytes 0x01 and 0x00 give 256.
        const unsigned high = takeByte(), length = high << 8 | takeByte();
        if (attribute->pValue)
            answers.remove_prefix(
                answers.copy(static_cast<char*>(attribute->pValue), attribute->ulValueLen));
        // The length is not tied to the bytes written, so it may claim more than the caller's
        // buffer holds.
        attribute->ulValueLen = length == 0xffff ? CK_UNAVAILABLE_INFORMATION : length;
        return CKR_OK;
    };
    readCardKeys({&card, 1});
}

// The certificate is followed by a mapping.
void readCertificate(std::string_view bytes) {
    const Certificate certificate = Certificate::fromDer(bytes);
    // A zero byte would cut the name short wherever it is used as a C string. Unlike an exception,
    // abort() gets past the handlers below.
    if (certificate.upn().find('\0') != std::string::npos) abort();
    certificate.subjectName();
    certificate.validEndTime();
    certificate.getPublicKey();
    mappingMatches(mappingOf(certificate), certificate);
    // The minimum keeps substr from throwing when the encoded certificate is longer than the
    // input.
    mappingMatches(bytes.substr(std::min(bytes.size(), certificate.toDer().size())), certificate);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Without a first byte there is nothing to choose by, and `size - 1` would wrap around.
    if (size == 0) return 0;
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    try {
        switch (data[0] % 4) {
            case 0:
                readCertificate(bytes);
                break;
            case 1:
                readCard(bytes);
                break;
            case 2:
                RegValue{bytes};
                break;
            default:
                PAMLine(bytes).print();
        }
    } catch (const Exception&) {
    } catch (const RegNotFoundException&) {
    }
    return 0;
}
