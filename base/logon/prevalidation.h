// Prevalidation lets chosen users log on offline even if they have never logged on to this host.
// For each of these users the agent saves a ticket for a service principal of the user's own
// account. Only the user's password decrypts that ticket (see `validateUserServiceTicket`).
#pragma once

#include <string>

#include "base/object/object.h"

namespace zorv {

// Saves a new ticket for each user of the "quorad.prevalidate." lists whose account has changed,
// and drops the tickets of users who have left the lists. Failures are logged. The daemon calls
// this on a timer.
void updateUserServiceTickets();

// Requests the user's prevalidation ticket from the KDC and returns it DER-encoded. Throws
// NotFoundException when the account lacks the service principal name, and KerberosException for
// other failures.
std::string getUserServiceTicket(ADObject user);

// Asks the KDC for the salt of the user's keys. Returns an empty string when that fails.
std::string getUserKDCSalt(ADObject user);

// Removes the saved ticket from the user and from the user's cached copy.
void dropUserServiceTicket(const ADObject& user);

}  // namespace zorv
