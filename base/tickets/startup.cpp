#include "base/tickets/startup.h"

#include "base/kerberos/slots.h"
#include "base/kerberos/user_names.h"
#include "base/tickets/user_keys.h"

namespace zorv {

void startTickets() {
    // The cleanup knows the user by the Unix name; keys are kept under the principal's.
    clearUserAuthInfoSlot().fill([](const std::string& userName, int enctype) {
        ADObject user = lookUpUser(userName);
        if (!user.isNull()) clearUserAuthInfo(getKerberosName(userName, user), enctype);
    });
}

}  // namespace zorv
