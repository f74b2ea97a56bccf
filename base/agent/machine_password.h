// Changes the password of this computer's account. The daemon decides when a routine change is due;
// the agent starts one by itself only when the KDC refuses the keytab's keys.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

// Whether a change first tries to log on with the host's keytab. The alternative is the default
// password that an account has after an administrator has reset it.
enum class UseKrbCache : bool { no, yes };

// Sets the password at one controller, verifies it there, writes its keys into the keytab, passes
// it to Samba and runs `quorad.krb5.password.change.hook`. When a step fails, its exception reaches
// the caller.
//
// Throws BaseException IN_PROGRESS when another change is under way, and also when the verification
// has failed and will be repeated on "bg-MAIN" (`quorad.krb5.password.change.verify.retries`).
void changePassword(std::string_view password, UseKrbCache useKrbCache);

// Completes a change that failed or was interrupted on this host although the controller accepted
// the new password. Returns whether it has completed one. Uses the network only when there are
// pending keys (pending_keys.h).
bool finishInterruptedChange();

// Recovers after the KDC has refused the keytab's keys: completes an interrupted change, or else
// logs on with the default password of a reset account and sets a new one. Returns false when
// another change is under way. Throws as `changePassword` does.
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

// The status of the last attempt, and the display text of a status. None of these three functions
// waits for a running change.
PwdChangeStatus pwdChangeStatus();
const char* pwdChangeStatusName(PwdChangeStatus status);
// Returns one line with the time of the last attempt and its status.
std::string pwdChangeStatusText();

// Clears the status of the last attempt, and drops an attempt that waits for its next verification.
// That attempt's pending keys stay on the disk.
void forgetPasswordChange();

}  // namespace zorv
