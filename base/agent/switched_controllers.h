// Keeping krb5.conf in step when bindings go to other controllers, for the programs of this host
// that find their KDC there.
#pragma once

#include "base/kerberos/krb5_conf.h"

namespace zorv {

// Puts the controllers first in the realms of their domains, unless there are none or
// `quorad.dc.switch.update.krb5.conf` is false. A failure is only logged.
void announceControllers(const NamesByRealm& controllers);

}  // namespace zorv
