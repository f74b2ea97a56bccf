// Which failures end a walk over all objects of a type, and which concern one object alone.
#pragma once

#include "base/domains/joined_domain.h"
#include "base/foundation/exception.h"
#include "base/ldap/errors.h"

namespace zorv {

// Whether the error says nothing about the object that was asked for: no controller could be
// reached, the roles or a configured list can't be read now, or the agent shuts down. A walk that
// went on would leave out objects that exist.
inline bool couldNotAsk(const ZORVException& error) {
    return isConnectionFailure(error) || isShuttingDown() ||
           dynamic_cast<const TryAgainException*>(&error) ||
           dynamic_cast<const TimeoutException*>(&error) ||
           dynamic_cast<const ConfFileException*>(&error) ||
           dynamic_cast<const Sqlite::DBException*>(&error);
}

}  // namespace zorv
