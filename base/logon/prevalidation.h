// Prevalidation lets chosen users log on without a controller although they never logged on here.
// For each of them the agent saves a ticket for a service principal of the user's own account,
// which only the user's password decrypts (`validateUserServiceTicket`).
#pragma once

#include <string>

#include "base/object/object.h"

namespace zorv {

// For the daemon's timer. Saves a new ticket for each user of the "quorad.prevalidate." lists whose
// account has changed, and drops the tickets of users who have left the lists. Logs failures.
void updateUserServiceTickets();

// Returns the encoded ticket. Throws NotFoundException when the account lacks the service principal
// name, else KerberosException.
std::string getUserServiceTicket(ADObject user);

// The salt of the user's keys; empty when the KDC doesn't tell it.
std::string getUserKDCSalt(ADObject user);

// Removes the saved ticket from the user and from the user's cached copy.
void dropUserServiceTicket(const ADObject& user);

}  // namespace zorv
