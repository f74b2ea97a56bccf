// Which failures end a walk over all objects of a type, and which concern one object alone.
#pragma once

#include <ldap.h>

#include <algorithm>

#include "base/cache/categories.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/exception.h"
#include "base/ldap/errors.h"

namespace zorv {

// Whether a controller has given up a request, as it does at its own limits and when it has dropped
// the state of a paged search.
inline bool controllerGaveUp(const ZORVException& error) {
    static constexpr int CODES[] = {LDAP_OPERATIONS_ERROR,
                                    LDAP_TIMELIMIT_EXCEEDED,
                                    LDAP_SIZELIMIT_EXCEEDED,
                                    LDAP_ADMINLIMIT_EXCEEDED,
                                    LDAP_UNAVAILABLE_CRITICAL_EXTENSION,
                                    LDAP_UNWILLING_TO_PERFORM};
    return dynamic_cast<const LDAPException*>(&error) && std::ranges::count(CODES, error.rc()) > 0;
}

// Whether the error says nothing about the object that was asked for: no controller could be
// reached or finished its answer, the roles or a configured list can't be read now, or the agent
// shuts down. A walk that went on would leave out objects that exist.
inline bool couldNotAsk(const ZORVException& error) {
    return isConnectionFailure(error) || controllerGaveUp(error) || isShuttingDown() ||
           dynamic_cast<const TryAgainException*>(&error) ||
           dynamic_cast<const TimeoutException*>(&error) ||
           dynamic_cast<const ConfFileException*>(&error) ||
           dynamic_cast<const Sqlite::DBException*>(&error);
}

// Logs that a walk has stopped at the configured number of entries.
void warnOfLimit(DSObjectType type, int limit);

}  // namespace zorv
