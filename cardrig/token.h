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

// Throws smartcard::Exception, which names `function` and its result, unless that is CKR_OK.
void checkCardCall(CK_RV result, const char* function);

struct CardKey {
    CK_OBJECT_HANDLE handle;
    // The first certificate with the key's CKA_ID; it is empty when the card has none.
    Certificate certificate;
};

// The private keys that can sign, in the card's order. Throws smartcard::Exception when there are
// none or the card's answers make no sense.
std::vector<CardKey> readCardKeys(const TokenSession& session);

}  // namespace smartcard
