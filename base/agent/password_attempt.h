// The steps of one attempt to change the machine's password. All steps use the same controller.
#pragma once

#include <string>
#include <string_view>

#include "base/agent/machine_password.h"
#include "base/foundation/shredder.h"
#include "base/kerberos/context.h"
#include "base/kerberos/keytab_writer.h"

namespace zorv {

enum class PwdChangeState : int {
    idle = 0,
    start = 1,
    change = 2,
    verify = 3,
    keytab = 4,
    post = 5
};

// Only one thread at a time may use an attempt. The constructor throws KerberosException.
class PasswordAttempt final {
public:
    PasswordAttempt(std::string_view password, UseKrbCache useKrbCache);

    // Runs the remaining steps. When a step throws, `state` names that step, and the next call
    // starts with it.
    void run();
    PwdChangeState state() const { return m_state; }

private:
    void pwdChangeStart();
    void pwdChange();
    void pwdChangeVerify();
    void pwdChangeKeytab();
    void pwdChangePost();

    const Shredder m_password;
    const UseKrbCache m_useKrbCache;
    // The controller that all steps use; empty when none with the password-change service was
    // found.
    const std::string m_controller;
    PwdChangeState m_state = PwdChangeState::start;

    KerberosContext m_context;
    const KerberosPrincipal m_principal;
    KerberosCreds m_changePwCreds;
    KeytabAccount m_account;
};

// Completes the agent's start and schedules a reconnect of its bindings, in case the old keys had
// prevented them. A failure is only logged.
void resumeWithNewKeys();

}  // namespace zorv
