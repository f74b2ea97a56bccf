// The audit-trail events of the category "Local Account Management".
#pragma once

#include <cstdint>
#include <string_view>

namespace zorv {

enum class AccountEvent : uint32_t {
    enabledUserAdded = 100,
    passwdUpdateFailed = 101,
    disabledUserAdded = 200,
    userRemoved = 300,
    userDisabled = 400,
    userEnabled = 500,
    notificationStarted = 600,
    notificationFailed = 601,
    groupAdded = 1000,
    groupUpdateFailed = 1001,
    groupRemoved = 1100,
};

// Records the event under the account that this process runs as. `parameter` is an account name, a
// command line or the reason of a failure, depending on the event.
void recordAccountEvent(AccountEvent event, std::string_view parameter);

}  // namespace zorv
