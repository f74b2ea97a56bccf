// The steps of one change of the machine's password. All of them talk to one controller.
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

// One thread at a time may use an attempt. Throws KerberosException when it can't be created.
class PasswordAttempt final {
public:
    PasswordAttempt(std::string_view password, UseKrbCache useKrbCache);

    // Runs the steps that are left. When one throws, `state` names it, and a later call goes on
    // with that step.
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
    // Empty when no controller with the password-change service was found.
    const std::string m_controller;
    PwdChangeState m_state = PwdChangeState::start;

    KerberosContext m_context;
    const KerberosPrincipal m_principal;
    KerberosCreds m_changePwCreds;
    KeytabAccount m_account;
};

// Lets the agent use new keys at once, if it could not start or connect with the old ones.
void resumeWithNewKeys();

}  // namespace zorv
