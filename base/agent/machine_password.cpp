#include "base/agent/machine_password.h"

#include <atomic>
#include <memory>

#include "base/agent/password_attempt.h"
#include "base/agent/password_dependents.h"
#include "base/agent/pending_keys.h"
#include "base/directory/bindings.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/gate.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/runqueue.h"
#include "base/host/health.h"
#include "base/system/random_util.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.pwdchange");

// The positions are the numbers of `PwdChangeStatus` and `PwdChangeState`.
constexpr const char* STATUS_NAMES[] = {"No password change attempts since last quorad restart",
                                        "In progress",
                                        "Success",
                                        "Failed prior to password change attempt",
                                        "Password change failed",
                                        "Password verification process failed",
                                        "Updating Keytab failed"};
constexpr struct {
    const char* name;
    PwdChangeStatus failure;
} STATES[] = {
    {"Idle", PwdChangeStatus::failedBeforeChange},
    {"Start", PwdChangeStatus::failedBeforeChange},
    {"Change", PwdChangeStatus::changeFailed},
    {"Verify", PwdChangeStatus::verificationFailed},
    {"Keytab", PwdChangeStatus::keytabFailed},
    // The password and the keytab are good by then.
    {"Unknown", PwdChangeStatus::success},
};

struct PasswordChange {
    std::atomic<time_t> lastAttemptTime{0};
    std::atomic<PwdChangeStatus> status{PwdChangeStatus::none};

    // Only the thread that is inside this gate may use the members below.
    Gate gate{"changing the machine's password"};
    // Between two passes this is set only while the attempt waits for its next verification.
    std::unique_ptr<PasswordAttempt> attempt;
    int retryRemaining = 0;
    std::chrono::seconds verifyRetryInterval{};
};

PasswordChange& change() {
    static auto& instance = *new PasswordChange;
    return instance;
}

// Enters the gate. Returns null when a change is running or waits for its next verification.
Gate::Pass enterIfIdle() {
    Gate::Pass pass = change().gate.tryEnter();
    if (pass && change().attempt) pass.reset();
    return pass;
}

PwdChangeState currentState() {
    return change().attempt ? change().attempt->state() : PwdChangeState::idle;
}

void pwdChangeReset(PwdChangeStatus status) {
    change().attempt.reset();
    change().status = status;
}

void pwdChangeRetry();

// Returns whether the verification will be tried again.
bool pwdChangeReschedule() {
    LOG_DIAG(logger, "pwdChangeReschedule: state=%s retryRemaining=%d",
             STATES[static_cast<int>(currentState())].name, change().retryRemaining);
    if (currentState() != PwdChangeState::verify || change().retryRemaining <= 0) return false;
    --change().retryRemaining;
    try {
        return postEvent("Verify Password", change().verifyRetryInterval, pwdChangeRetry,
                         /*deDup=*/true, /*periodic=*/false, "bg-MAIN");
    } catch (const ZORVException& e) {
        LOG(logger, ERROR, "pwdChangeReschedule: TimeQ post failed: %s", e.what());
        return false;
    }
}

// Ends the attempt after a failed step, unless that step will be tried again.
void handleFailure(const std::exception& error) {
    const auto* ours = dynamic_cast<const ZORVException*>(&error);
    SetSubSystemHealth(HEALTH_HOST_PWD, ours ? *ours : ZORVException(error.what(), "Unknown", -1),
                       "Host change password");
    if (!pwdChangeReschedule()) pwdChangeReset(STATES[static_cast<int>(currentState())].failure);
}

void runAttempt() {
    change().attempt->run();
    ResetSubSystemHealth(HEALTH_HOST_PWD);
    pwdChangeReset(PwdChangeStatus::success);
}

void pwdChangeRetry() {
    // The thread that has queued this pass may not have left yet.
    const Gate::Pass pass = change().gate.enter(Deadline::never());
    if (!change().attempt) return;
    LOG_DIAG(logger, "chgPwdRetry RetryCount=%d", change().retryRemaining);
    try {
        runAttempt();
    } catch (const std::exception& e) {
        handleFailure(e);
    }
}

void beginAndRun(std::string_view password, UseKrbCache useKrbCache) {
    change().lastAttemptTime = wallSeconds();
    change().status = PwdChangeStatus::inProgress;
    change().retryRemaining = Props().getInt(PN::QUORAD_KRB5_PASSWORD_CHANGE_VERIFY_RETRIES, 0);
    change().verifyRetryInterval =
        std::chrono::seconds(Props().getInt(PN::QUORAD_KRB5_PASSWORD_CHANGE_VERIFY_INTERVAL, 0));
    try {
        change().attempt = std::make_unique<PasswordAttempt>(password, useKrbCache);
        runAttempt();
    } catch (const std::exception& e) {
        handleFailure(e);
        if (!change().attempt) throw;
        throw BaseException("Password change verification is in progress", result::IN_PROGRESS);
    }
}

// Samba needs the password itself, which recovered keys don't reveal, so the password is changed
// once more. The pending keys stay on the disk until then, so that a restart repeats this.
void scheduleChangeForSamba() {
    const auto changeAgain = [] {
        // The thread that has queued this change may not have left yet.
        const Gate::Pass pass = change().gate.enter(Deadline::never());
        if (change().attempt || !isConnected() || isShuttingDown()) return;
        if (installAcceptedKeys()) beginAndRun(newPassword(), UseKrbCache::yes);
    };
    postEvent("Change Password for Samba", {}, changeAgain, /*deDup=*/true, /*periodic=*/false,
              "bg-MAIN");
}

bool recoverPendingKeys() {
    if (!installAcceptedKeys()) return false;
    ProxyCredentialKeeper().reseal();
    if (sambaSharesAccount()) {
        scheduleChangeForSamba();
        return true;
    }
    removePendingKeys();
    ResetSubSystemHealth(HEALTH_HOST_PWD);
    if (change().lastAttemptTime != 0) change().status = PwdChangeStatus::success;
    runPasswordChangeHook();
    return true;
}

}  // namespace

void changePassword(std::string_view password, UseKrbCache useKrbCache) {
    LOG_DIAG(logger, "changePassword - useKrbCache=%d", useKrbCache == UseKrbCache::yes);
    const Gate::Pass pass = enterIfIdle();
    if (!pass) throw BaseException("Password change is in progress", result::IN_PROGRESS);
    // The controller may have accepted the pending keys of an earlier attempt, which the new
    // attempt would overwrite.
    installAcceptedKeys();
    beginAndRun(password, useKrbCache);
}

bool finishInterruptedChange() {
    if (!requireJoinedDomain()->isDaemon) return false;
    const Gate::Pass pass = enterIfIdle();
    return pass && recoverPendingKeys();
}

bool replaceRefusedKeys() {
    const Gate::Pass pass = enterIfIdle();
    if (!pass) return false;
    if (recoverPendingKeys())
        resumeWithNewKeys();
    else
        beginAndRun(newPassword(), UseKrbCache::no);
    return true;
}

PwdChangeStatus pwdChangeStatus() { return change().status; }

const char* pwdChangeStatusName(PwdChangeStatus status) {
    const auto number = static_cast<size_t>(status);
    return number < std::size(STATUS_NAMES) ? STATUS_NAMES[number] : "Unknown";
}

std::string pwdChangeStatusText() {
    const time_t time = change().lastAttemptTime;
    if (time == 0) return "No password change attempt since last quorad restart";
    return "Last Password Change Attempt: " + timeToString(time) +
           " Status: " + pwdChangeStatusName(pwdChangeStatus());
}

void forgetPasswordChange() {
    const Gate::Pass pass = change().gate.enter(Deadline::never());
    pwdChangeReset(PwdChangeStatus::none);
    change().lastAttemptTime = 0;
}

}  // namespace zorv
