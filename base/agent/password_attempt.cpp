/*
 * Carries one password change through a chain of states, with one step for each. The state
 * advances only when a step returns, so an attempt whose verification has failed can be run again
 * and resumes there. The first step obtains the credential for the change and the service
 * principal names, and the verification finds the key version that the keytab needs. The pending
 * keys are on the disk from before the change until the new keytab has passed its test, so an
 * interrupted change can be completed later.
 */
#include "base/agent/password_attempt.h"

#include "base/agent/ageing.h"
#include "base/agent/password_binds.h"
#include "base/agent/password_dependents.h"
#include "base/agent/pending_keys.h"
#include "base/agent/start.h"
#include "base/directory/bindings.h"
#include "base/directory/machine_ticket.h"
#include "base/directory/own_computer.h"
#include "base/domains/agent_context.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/kerberos/change_password.h"
#include "base/kerberos/logon.h"
#include "base/system/host_names.h"
#include "base/tickets/host_key_change.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.pwdchange");

// A bit of "userAccountControl".
constexpr unsigned USE_DES_KEY_ONLY = 0x200000;

// Throws when the account is such that no usable keytab could be written for the new password.
void checkComputer(const ADObject& computer) {
    if (!computer.hasValue(PN::AD_SERVICEPRINCIPALNAME) ||
        !computer.hasValue(PN::AD_SAMACCOUNTNAME))
        throw BaseException("Missing computer attributes (SPN or Name) needed to write the keytab",
                            result::INVALID_HOST_NAME);
    // The keytab gets only RC4 and AES keys, which such an account can't use. For example,
    // 0x201000 contains the bit and is refused, while 0x1000 passes.
    if (computer.getUInt(PN::AD_USERACCOUNTCONTROL, 0) & USE_DES_KEY_ONLY)
        throw KerberosException("The computer account is restricted to DES, which is not supported",
                                KRB5_PROG_ETYPE_NOSUPP);
}

}  // namespace

// The account is incomplete at first: `pwdChangeStart` fills in its service principal names, and
// `pwdChangeVerify` replaces the key version 0.
PasswordAttempt::PasswordAttempt(std::string_view password, UseKrbCache useKrbCache)
    : m_password(password),
      m_useKrbCache(useKrbCache),
      m_controller(choosePasswordServer()),
      m_context(cloneAgentContext()),
      m_principal(parsePrincipal(m_context, requireJoinedDomain()->principal)),
      m_changePwCreds(m_context),
      m_account{.principal = m_principal,
                .computerName = machineAccountName(),
                .kvno = 0,
                .enctypes = {ENCTYPE_ARCFOUR_HMAC, ENCTYPE_AES128_CTS_HMAC_SHA1_96,
                             ENCTYPE_AES256_CTS_HMAC_SHA1_96}} {}

void PasswordAttempt::run() {
    constexpr struct {
        PwdChangeState state, next;
        void (PasswordAttempt::*run)();
    } STEPS[] = {
        {PwdChangeState::start, PwdChangeState::change, &PasswordAttempt::pwdChangeStart},
        {PwdChangeState::change, PwdChangeState::verify, &PasswordAttempt::pwdChange},
        {PwdChangeState::verify, PwdChangeState::keytab, &PasswordAttempt::pwdChangeVerify},
        {PwdChangeState::keytab, PwdChangeState::post, &PasswordAttempt::pwdChangeKeytab},
    };
    Gate::Pass keysAreChanging;
    for (const auto& step : STEPS) {
        // Skips the steps that are already done. An attempt that resumes in `verify` passes over
        // the first two entries and runs the last two.
        if (m_state != step.state) continue;
        // The pass is held from the change until the keytab is written, and an exception releases
        // it. It is only tried for: if it isn't free, the step runs without it and the next step
        // tries again.
        if (m_state != PwdChangeState::start && !keysAreChanging)
            keysAreChanging = hostKeyChangeGate().tryEnter();
        // Each step has to use the same controller, because the others may not have received the
        // new password yet.
        const ControllerPin pin(m_controller);
        (this->*step.run)();
        // Not reached when the step throws. The state then still names the failed step, from which
        // the caller derives the status and whether to retry.
        m_state = step.next;
    }
    // The keytab has the new keys by now, so the follow-up work runs without the pass.
    keysAreChanging.reset();
    pwdChangePost();
    m_state = PwdChangeState::idle;
}

void PasswordAttempt::pwdChangeStart() {
    LOG(logger, DEBUG, "PWD FSM: Start");
    std::optional<MachineLogon> logon;
    if (m_useKrbCache == UseKrbCache::yes) logon = krbCacheBind(m_context);
    // Reached when the keytab wasn't to be tried, or when trying it gave no logon.
    if (!logon) logon = krbResetBind(m_context);
    m_changePwCreds = std::move(logon->changePwCreds);
    LOG(logger, DEBUG, "Refreshing computer object before password change");
    // Read over the new logon's own binding and past the cache, since the keytab entries depend on
    // the current names.
    const ADObject computer = findComputer(logon->binding.get(), UseCache::no);
    checkComputer(computer);
    m_account.spns = computer[PN::AD_SERVICEPRINCIPALNAME].getValues();
    // Must come before the change. If the process stops after the controller has accepted the
    // password, these are the only keys on the host that still work.
    savePendingKeys(m_context, m_controller, m_password, m_account);
}

// A refusal by the password policy is definite and ends the attempt. After another KELException
// the state still moves on to `verify`.
void PasswordAttempt::pwdChange() {
    LOG(logger, DEBUG, "Changing the machine password now");
    try {
        changeKrb5Password(m_context, *m_changePwCreds, m_password);
    } catch (const KELException& e) {
        // Perhaps only the answer was lost or garbled. The verification tells.
        if (e.rc() == result::PASSWORD_POLICY_NOT_MATCHED) throw;
        LOG(logger, DEBUG, "Change password exception %s. Proceeding away.", e.what());
    }
}

// A ticket for the account itself is encrypted in the account's key, and names that key's version.
void PasswordAttempt::pwdChangeVerify() {
    LOG(logger, DEBUG, "Testing new machine password");
    const Logon logon =
        getCredentials(m_context, m_principal, m_password, {.service = m_account.computerName});
    // Throws when the logon failed, before the credentials are used. This is the step that may be
    // repeated later.
    checkKerberos(logon.code, "Testing new machine password");
    m_account.kvno = kvnoFromCreds(m_context, *logon.creds);
    LOG(logger, DEBUG, "Get credentials with new machine password: Success. New kvno=%u",
        m_account.kvno);
}

void PasswordAttempt::pwdChangeKeytab() {
    LOG(logger, DEBUG, "Updating keytab after password change");
    ProxyCredentialKeeper proxyCredential;
    writeKrb5Keytab(m_context, m_password, m_account);
    proxyCredential.reseal();
    LOG(logger, DEBUG, "Testing new keytab entries");
    try {
        // Forces a new logon, so that the keys just written are tested and not an earlier ticket.
        getInitCreds({.force = true});
    } catch (const ZORVException& e) {
        LOG(logger, ERROR, "Failed to obtain ticket via new keytab after successful change (%s).",
            e.what());
        // The pending keys are still on the disk at this point, so `finishInterruptedChange` can
        // pick them up.
        throw;
    }
    LOG(logger, DEBUG, "New keytab entries test: Success");
}

void PasswordAttempt::pwdChangePost() {
    sambaSync(m_password);
    // Follows the Samba update, so that a restart before this line still finds the keys.
    removePendingKeys();
    resumeWithNewKeys();
    runPasswordChangeHook();
    LOG(logger, DEBUG, "Machine password complete: Changed and tested successfully!");
}

// Failures are only logged, because the keytab is already good and an exception would make the
// finished change look failed.
void resumeWithNewKeys() {
    try {
        postStart();
        // If either binding is still unavailable, the ageing pass is scheduled to deal with it.
        if (dcBinding()->isAvailable() && gcBinding()->isAvailable()) return;
        LOG(logger, DEBUG, "Post event for running ageBinding");
        scheduleAgeBindings({});
    } catch (const std::exception& e) {
        LOG(logger, INFO, "The agent can't use the new machine password yet: %s", e.what());
    }
}

}  // namespace zorv
