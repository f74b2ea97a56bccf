// The Kerberos library's PKINIT plug-in can reach a card only by loading a PKCS#11 module itself.
// It would open the vendor's module a second time and send the PIN again. So it is given the
// bridge: a module of ours that shows one certificate and one key, needs no PIN, and passes the
// work on to the card that cardrig has logged in to.
#pragma once

#include <krb5.h>

namespace smartcard {

inline constexpr char BRIDGE_PATH[] = "/opt/velmora/lib64/libcardrig_bridge.so";

// Each function returns 0 on success. What it puts into `out` comes from malloc and is the
// caller's.
struct CardCallbacks {
    // Gives the certificate as DER.
    int (*loadCert)(krb5_data* out, const void* identity);
    // `in` is a finished DigestInfo.
    int (*sign)(const krb5_data* in, krb5_data* out, const void* identity);
    int (*decryptKey)(const krb5_data* in, krb5_data* out, const void* identity);
    const void* identity;
};

}  // namespace smartcard

// The bridge uses `callbacks` until this is called again; with null it has no card.
extern "C" __attribute__((visibility("default"))) void cardrigSetCallbacks(
    const smartcard::CardCallbacks* callbacks);
