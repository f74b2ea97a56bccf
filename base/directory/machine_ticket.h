// The ticket-granting ticket with which the agent logs on to the directory. The daemon gets it with
// the host's keytab, for the principal and into the credential cache of `joinedDomain`.
#pragma once

namespace zorv {

struct InitCredsOptions {
    // A ticket that has used up half of its life is replaced.
    bool checkStale = false;
    // When the KDC refuses the keytab's keys, a change of the machine's password is started in
    // place of throwing.
    bool allowPasswordReset = false;
    // The ticket is replaced in any case.
    bool force = false;
};

// Gets a ticket if there never was one, or as the options say, and reports the outcome to the
// health table. Throws KerberosException. When no KDC answers, the bindings of the joined domain
// and of the global catalog go into disconnected mode. Does nothing in a command-line agent, whose
// tickets are its user's.
void getInitCreds(const InitCredsOptions& options);

bool isTGTStale();
// Asks for a new ticket at the next periodic check, unless one is being fetched right now. Returns
// `isReacquireTGTWanted`. Never waits.
bool setReacquireTGT();
// For the periodic check to pass as `force`.
bool isReacquireTGTWanted();

// The credential cache has been given a ticket by somebody else.
void adoptInitCreds();
// As at the start of the process, there is no ticket.
void forgetInitCreds();

}  // namespace zorv
