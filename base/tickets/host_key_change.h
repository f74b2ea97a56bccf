// While the machine's password is changed, the KDC issues tickets in the new key a moment before
// the host's keytab has that key. Code that decrypts tickets for this host waits for the keytab.
#pragma once

#include "base/foundation/exception.h"
#include "base/foundation/gate.h"

namespace zorv {

// The thread that changes the machine's password is inside this gate from before it sends the
// password until it has written the keytab.
Gate& hostKeyChangeGate();

// Waits until no thread is inside that gate. Returns false after five seconds, and at once when the
// calling thread is inside.
bool awaitHostKeyChange();

// Returns the result of `decrypt`, which opens the host's keytab and decrypts a ticket that the
// caller has already. When it throws during a password change, it is called once more after the
// change. At other times a bad ticket is refused at once, so a client can't tie up threads.
template <class Decrypt>
auto decryptWithHostKeys(const Decrypt& decrypt) {
    const bool isChanging = hostKeyChangeGate().isOccupied();
    try {
        return decrypt();
    } catch (const ZORVException&) {
        if (!isChanging || !awaitHostKeyChange()) throw;
    }
    return decrypt();
}

}  // namespace zorv
