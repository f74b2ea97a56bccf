/*
 * Serves the bridge's requests with a card identity. BridgedIdentity loads the bridge and gives it
 * three functions and the identity's address; each of them runs its card operation inside answer,
 * which turns the result into malloc'ed data and exceptions into error codes.
 */
#include "cardrig/card_callbacks.h"

#include <dlfcn.h>

#include <cerrno>
#include <cstdlib>

#include "base/foundation/logger.h"
#include "base/kerberos/handles.h"
#include "cardrig/exceptions.h"

namespace smartcard {
namespace {

using zorv::textOf;

zorv::LogCategory logger("smartcard.pkinit");

// Puts what `work` returns into `out`. No exception may cross the Kerberos library's frames.
template <class Work>
int answer(krb5_data* out, const void* identity, Work work) {
    try {
        const std::string bytes = work(*static_cast<const Identity*>(identity));
        // The extra byte keeps an empty result from asking for malloc(0), whose null would look
        // like a lack of memory.
        out->data = static_cast<char*>(malloc(bytes.size() + 1));
        if (!out->data) return ENOMEM;
        out->length = static_cast<unsigned>(bytes.copy(out->data, bytes.size()));
        return 0;
    } catch (const std::exception& e) {
        LOG(logger, INFO, "The card has failed: %s", e.what());
        return EIO;
    }
}

int scLoadCert(krb5_data* out, const void* identity) {
    return answer(out, identity, [](const Identity& card) { return card.certificate().toDer(); });
}

int scSign(const krb5_data* in, krb5_data* out, const void* identity) {
    return answer(out, identity, [&](const Identity& card) {
        // Decrypting the signature with the certificate's public key must give back the input
        // before the signature leaves this function.
        const std::string signature = card.encrypt(textOf(*in), Key::privateKey);
        // A false KDC would accept a signature by any key.
        if (card.decrypt(signature, Key::publicKey) != textOf(*in))
            throw Exception("The card's key does not belong to its certificate");
        return signature;
    });
}

int scDecryptKey(const krb5_data* in, krb5_data* out, const void* identity) {
    return answer(out, identity,
                  [&](const Identity& card) { return card.decrypt(textOf(*in), Key::privateKey); });
}

}  // namespace

BridgedIdentity::BridgedIdentity(const Identity& identity)
    : m_callbacks{scLoadCert, scSign, scDecryptKey, &identity},
      m_bridge(dlopen(BRIDGE_PATH, RTLD_NOW)) {
    if (m_bridge)
        m_setCallbacks =
            reinterpret_cast<decltype(m_setCallbacks)>(dlsym(m_bridge, "cardrigSetCallbacks"));
    if (!m_setCallbacks) {
        // The message is read before dlclose, which could replace it.
        const std::string reason = dlerror();
        if (m_bridge) dlclose(m_bridge);
        throw Exception("Cannot load the bridge to the Kerberos library: " + reason);
    }
    m_setCallbacks(&m_callbacks);
}

BridgedIdentity::~BridgedIdentity() {
    // The module may stay loaded through the Kerberos library's own handle, so it must drop its
    // pointer to the callbacks before that member is destroyed.
    m_setCallbacks(nullptr);
    dlclose(m_bridge);
}

}  // namespace smartcard
