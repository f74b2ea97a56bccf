#include "base/access/startup.h"

#include "base/access/post_extend.h"
#include "base/access/shell.h"
#include "base/access/user_access.h"
#include "base/directory/slots.h"
#include "base/membership/slots.h"
#include "base/zones/slots.h"

namespace zorv {

void startAccess() {
    setShellSlot().fill(setShell);
    postExtendObjectSlot().fill(postExtendObject);
    isUserVisibleSlot().fill(isUserVisible);
}

}  // namespace zorv
