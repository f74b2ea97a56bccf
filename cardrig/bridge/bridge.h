// The bridge is a PKCS#11 module of our own for the Kerberos library's PKINIT plug-in. The plug-in
// can reach a card only by loading a module itself, and with the vendor's module it would open the
// card a second time and send the PIN again. The bridge shows one certificate and one key, needs no
// PIN, and passes the work on to the card that cardrig has logged in to.
#pragma once

#include <krb5.h>

namespace smartcard {

inline constexpr char BRIDGE_PATH[] = "/opt/velmora/lib64/libcardrig_bridge.so";

// The operations that the bridge passes on to cardrig. Each function returns 0 on success. It
// allocates the data of `out` with malloc, and the caller frees that data.
struct CardCallbacks {
    // Gives the certificate as DER.
    int (*loadCert)(krb5_data* out, const void* identity);
    // Signs `in`, a complete DigestInfo, with the card's key.
    int (*sign)(const krb5_data* in, krb5_data* out, const void* identity);
    int (*decryptKey)(const krb5_data* in, krb5_data* out, const void* identity);
    const void* identity;
};

}  // namespace smartcard

// Makes the bridge use `callbacks` until the next call. With null, the bridge shows no card.
extern "C" __attribute__((visibility("default"))) void cardrigSetCallbacks(
    const smartcard::CardCallbacks* callbacks);
