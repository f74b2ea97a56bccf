// A session with a smart card, as its PKCS#11 module offers it.
#pragma once

#include <p11-kit/pkcs11.h>

#include <vector>

#include "cardrig/certificate.h"

namespace smartcard {

struct TokenSession {
    CK_FUNCTION_LIST* functions = nullptr;
    CK_SESSION_HANDLE handle = CK_INVALID_HANDLE;
};

// Throws smartcard::Exception unless `result` is CKR_OK. The message names `function` and `result`.
void checkCardCall(CK_RV result, const char* function);

struct CardKey {
    CK_OBJECT_HANDLE handle;
    // The first certificate with the key's CKA_ID; it is empty when the card has none.
    Certificate certificate;
};

// Returns the card's private keys that can sign, in the card's order. Throws smartcard::Exception
// when the card has no such key or its answers are malformed.
std::vector<CardKey> readCardKeys(const TokenSession& session);

}  // namespace smartcard
