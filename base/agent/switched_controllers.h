// Updates krb5.conf when bindings move to other controllers, for the host's other programs, which
// find their KDC there.
#pragma once

#include "base/kerberos/krb5_conf.h"

namespace zorv {

// Lists each of `controllers` as the first KDC of its realm. Does nothing when `controllers` is
// empty or `quorad.dc.switch.update.krb5.conf` is false. A failure is only logged.
void announceControllers(const NamesByRealm& controllers);

}  // namespace zorv
