// Tells the failures that must end an enumeration from those that concern only one object.
#pragma once

#include <ldap.h>

#include <algorithm>

#include "base/cache/categories.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/exception.h"
#include "base/ldap/errors.h"

namespace zorv {

// Returns whether a controller has abandoned a request, which it does when it reaches its own
// limits or has dropped the state of a paged search.
inline bool controllerGaveUp(const ZORVException& error) {
    static constexpr int CODES[] = {LDAP_OPERATIONS_ERROR,
                                    LDAP_TIMELIMIT_EXCEEDED,
                                    LDAP_SIZELIMIT_EXCEEDED,
                                    LDAP_ADMINLIMIT_EXCEEDED,
                                    LDAP_UNAVAILABLE_CRITICAL_EXTENSION,
                                    LDAP_UNWILLING_TO_PERFORM};
    return dynamic_cast<const LDAPException*>(&error) && std::ranges::count(CODES, error.rc()) > 0;
}

// Returns whether `error` leaves open if the object exists: no controller could be reached or
// finished its answer, the roles or a configured list cannot be read now, or the agent is shutting
// down. An enumeration that continued after such an error would leave out existing objects.
inline bool couldNotAsk(const ZORVException& error) {
    return isConnectionFailure(error) || controllerGaveUp(error) || isShuttingDown() ||
           dynamic_cast<const TryAgainException*>(&error) ||
           dynamic_cast<const TimeoutException*>(&error) ||
           dynamic_cast<const ConfFileException*>(&error) ||
           dynamic_cast<const Sqlite::DBException*>(&error);
}

// Logs a warning that an enumeration has stopped at `auto.schema.search.return.max` entries.
void warnOfLimit(DSObjectType type, int limit);

}  // namespace zorv
