// Changing the password of this computer's account. When a routine change is due is the daemon's
// choice; the agent itself changes the password only after an administrator has reset the account.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

// Whether the keys of the host's keytab are tried before the password of an account that was reset.
enum class UseKrbCache : bool { no, yes };

// Sets the password at one controller, proves it there, writes its keys into the keytab, and tells
// Samba and the administrator's hook. Throws what the step that failed throws.
//
// Throws BaseException IN_PROGRESS when another change is under way, and also when the proof failed
// and will be tried again on "bg-MAIN" (`quorad.krb5.password.change.verify.retries`).
void changePassword(std::string_view password, UseKrbCache useKrbCache);

// Completes a change that a controller has taken although it failed or was interrupted on this
// host. Returns whether there was one. Costs no network traffic unless a change is unsettled.
bool finishInterruptedChange();

// For when the KDC refuses the keytab's keys: finishes an interrupted change, or else sets a new
// password as for an account that was reset. False when another change is under way; throws what
// `changePassword` throws.
bool replaceRefusedKeys();

enum class PwdChangeStatus : int {
    none = 0,
    inProgress = 1,
    success = 2,
    failedBeforeChange = 3,
    changeFailed = 4,
    verificationFailed = 5,
    keytabFailed = 6,
};

// How the last attempt went. These never wait for a change that is running.
PwdChangeStatus pwdChangeStatus();
const char* pwdChangeStatusName(PwdChangeStatus status);
// One line with the time of the last attempt and its status.
std::string pwdChangeStatusText();

// Forgets the last attempt, and drops one that waits for its next proof; its keys stay on the disk.
void forgetPasswordChange();

}  // namespace zorv
