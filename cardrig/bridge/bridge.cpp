/*
 * Implements a small PKCS#11 module whose slot, session and two object handles are constants,
 * while the cryptographic work goes to the callbacks that card points to. A caller takes the
 * function list, searches for an object by class, starts an operation with the key and then
 * finishes it. The search state and the waiting result are shared by the whole process, so one
 * search and one operation can be under way at a time.
 */
#include "cardrig/bridge/bridge.h"

#include <p11-kit/pkcs11.h>

#include <cstdlib>
#include <cstring>
#include <span>
#include <string_view>
#include <utility>

namespace {

using smartcard::CardCallbacks;

constexpr CK_SLOT_ID SLOT = 1;
constexpr CK_SESSION_HANDLE SESSION = 1;
constexpr CK_OBJECT_HANDLE CERTIFICATE = 1, KEY = 2;
// The certificate and the key report the same ID, by which a PKCS#11 caller pairs them.
constexpr std::string_view OBJECT_ID = "\1";

const CardCallbacks* card = nullptr;
// The object that the running search has not returned yet.
CK_OBJECT_HANDLE found = CK_INVALID_HANDLE;

// What a callback has made.
struct Result {
    ~Result() { clear(); }
    void clear() {
        // The data may be a decrypted secret, so it is wiped before it is freed. The exchange
        // leaves an empty value behind, which makes a second call harmless.
        if (data.data) explicit_bzero(data.data, data.length);
        free(std::exchange(data, {}).data);
    }
    std::string_view view() const { return {data.data, data.length}; }

    krb5_data data{};
};
// The card's last result. It is kept while the caller asks for its size or finds a larger buffer,
// so that the card computes it only once.
Result pending;

// Copies `bytes` to `output`. When `output` is null, only `size` is set.
CK_RV handOut(std::string_view bytes, void* output, CK_ULONG* size) {
    // The caller's room must be read before the needed size replaces it. A result of 256 bytes
    // with room for 128 sets the size to 256 and copies nothing.
    const CK_ULONG room = std::exchange(*size, bytes.size());
    if (!output) return CKR_OK;
    if (room < bytes.size()) return CKR_BUFFER_TOO_SMALL;
    memcpy(output, bytes.data(), bytes.size());
    return CKR_OK;
}

CK_RV getSlotList(CK_BBOOL, CK_SLOT_ID* slots, CK_ULONG* count) {
    const CK_ULONG room = std::exchange(*count, 1);
    if (slots && room == 0) return CKR_BUFFER_TOO_SMALL;
    if (slots) *slots = SLOT;
    return CKR_OK;
}

CK_RV getTokenInfo(CK_SLOT_ID, CK_TOKEN_INFO* info) {
    constexpr std::string_view LABEL = "cardrig";
    *info = {};
    // PKCS#11 labels are padded with blanks and have no terminating NUL.
    memset(info->label, ' ', sizeof info->label);
    memcpy(info->label, LABEL.data(), LABEL.size());
    info->flags = CKF_TOKEN_INITIALIZED;
    return CKR_OK;
}

CK_RV openSession(CK_SLOT_ID, CK_FLAGS, void*, CK_NOTIFY, CK_SESSION_HANDLE* session) {
    *session = SESSION;
    return card ? CKR_OK : CKR_TOKEN_NOT_PRESENT;
}

CK_RV findObjectsInit(CK_SESSION_HANDLE, CK_ATTRIBUTE* wanted, CK_ULONG count) {
    found = CK_INVALID_HANDLE;
    for (const CK_ATTRIBUTE& attribute : std::span(wanted, count)) {
        // Other criteria are ignored, and a search without a class finds nothing.
        if (attribute.type != CKA_CLASS) continue;
        const CK_OBJECT_CLASS kind = *static_cast<const CK_OBJECT_CLASS*>(attribute.pValue);
        if (kind == CKO_CERTIFICATE) found = CERTIFICATE;
        if (kind == CKO_PRIVATE_KEY) found = KEY;
    }
    return CKR_OK;
}

CK_RV findObjects(CK_SESSION_HANDLE, CK_OBJECT_HANDLE* objects, CK_ULONG room, CK_ULONG* count) {
    *count = found != CK_INVALID_HANDLE && room > 0 ? 1 : 0;
    // Handing the object out ends the search, so the next call reports 0 objects and the caller's
    // loop stops.
    if (*count > 0) *objects = std::exchange(found, CK_INVALID_HANDLE);
    return CKR_OK;
}

CK_RV getAttribute(CK_OBJECT_HANDLE object, CK_ATTRIBUTE& attribute) {
    if (attribute.type == CKA_ID)
        return handOut(OBJECT_ID, attribute.pValue, &attribute.ulValueLen);
    if (attribute.type != CKA_VALUE || object != CERTIFICATE) return CKR_ATTRIBUTE_TYPE_INVALID;
    Result certificate;
    if (!card || card->loadCert(&certificate.data, card->identity) != 0) return CKR_DEVICE_ERROR;
    return handOut(certificate.view(), attribute.pValue, &attribute.ulValueLen);
}

CK_RV getAttributeValue(CK_SESSION_HANDLE, CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes,
                        CK_ULONG count) {
    for (CK_ATTRIBUTE& attribute : std::span(attributes, count))
        if (const CK_RV result = getAttribute(object, attribute)) return result;
    return CKR_OK;
}

CK_RV beginOperation(CK_SESSION_HANDLE, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    // A result left over from an earlier operation must not be returned for the new input.
    pending.clear();
    if (key != KEY) return CKR_KEY_HANDLE_INVALID;
    return mechanism->mechanism == CKM_RSA_PKCS ? CKR_OK : CKR_MECHANISM_INVALID;
}

template <auto CardCallbacks::*operation>
CK_RV finishOperation(CK_SESSION_HANDLE, CK_BYTE* input, CK_ULONG inputSize, CK_BYTE* output,
                      CK_ULONG* outputSize) {
    const krb5_data in{KV5M_DATA, static_cast<unsigned>(inputSize), reinterpret_cast<char*>(input)};
    // The callback runs only when no result is waiting: a call with a null output computes it and
    // reports the size, and the next call with enough room copies and clears it.
    if (!pending.data.data &&
        (!card || (card->*operation)(&in, &pending.data, card->identity) != 0))
        return CKR_DEVICE_ERROR;
    const CK_RV result = handOut(pending.view(), output, outputSize);
    if (output && result == CKR_OK) pending.clear();
    return result;
}

// A generic lambda converts to each of the function pointer types it is assigned to below, as
// these functions take one argument.
constexpr auto nothingToDo = [](auto) -> CK_RV { return CKR_OK; };

// Fills in only the functions that the PKINIT plug-in calls.
CK_FUNCTION_LIST makeFunctions() {
    CK_FUNCTION_LIST list{};
    list.version = {2, 20};
    list.C_Initialize = list.C_Finalize = nothingToDo;
    list.C_CloseSession = list.C_FindObjectsFinal = nothingToDo;
    list.C_GetSlotList = getSlotList;
    list.C_GetTokenInfo = getTokenInfo;
    list.C_OpenSession = openSession;
    list.C_FindObjectsInit = findObjectsInit;
    list.C_FindObjects = findObjects;
    list.C_GetAttributeValue = getAttributeValue;
    list.C_SignInit = list.C_DecryptInit = beginOperation;
    list.C_Sign = finishOperation<&CardCallbacks::sign>;
    list.C_Decrypt = finishOperation<&CardCallbacks::decryptKey>;
    return list;
}

}  // namespace

void cardrigSetCallbacks(const CardCallbacks* callbacks) {
    // The pointer is kept and the callbacks are not copied, so they must stay alive until they are
    // replaced or withdrawn with null.
    card = callbacks;
    pending.clear();
}

extern "C" __attribute__((visibility("default"))) CK_RV C_GetFunctionList(CK_FUNCTION_LIST** list) {
    static CK_FUNCTION_LIST functions = makeFunctions();
    *list = &functions;
    return CKR_OK;
}
