// The machine's TGT, with which the agent logs on to the directory. The daemon gets it with the
// host's keytab; `joinedDomain` names the principal and the credential cache.
#pragma once

namespace zorv {

struct InitCredsOptions {
    // A ticket that has used up half of its life is replaced.
    bool checkStale = false;
    // When the KDC refuses the keytab's keys, the machine's password is replaced
    // (`changeMachinePasswordSlot`) and the refusal is not thrown.
    bool allowPasswordReset = false;
    // The ticket is replaced in any case.
    bool force = false;
};

// Gets the machine's TGT if it was never acquired or `options` ask for a new one, and reports the
// outcome to the health table. Throws KerberosException. When no KDC answers, the bindings of the
// joined domain and of the global catalog also go into disconnected mode. Does nothing in a
// command-line agent, which uses its user's tickets.
void getInitCreds(const InitCredsOptions& options);

// Whether more than half of the TGT's lifetime has passed, the clock was set back to a time before
// it, or there is no TGT yet.
bool isTGTStale();
// Asks the next ageing pass to get a new TGT, unless a thread is getting one right now. Returns
// `isReacquireTGTWanted`. Never waits.
bool setReacquireTGT();
// Whether `setReacquireTGT` has asked for a new TGT. The ageing pass passes this as `force`.
bool isReacquireTGTWanted();

// Records that the credential cache already holds a TGT that `getInitCreds` did not get.
void adoptInitCreds();
// Forgets that a TGT was acquired, so that the next `getInitCreds` gets one.
void forgetInitCreds();

}  // namespace zorv
