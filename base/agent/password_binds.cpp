#include "base/agent/password_binds.h"

#include "base/binding/machine_binding.h"
#include "base/directory/bindings.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/logger.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/machine_credentials.h"
#include "base/locate/thread_context.h"
#include "base/system/host_names.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

constexpr char CHANGE_PASSWORD_SERVICE[] = "kadmin/changepw";

// Active Directory derives it from the computer's name, so it is no secret of ours.
Shredder defaultMachinePassword() {
    constexpr size_t LONGEST = 14;
    return Shredder(lower(preWin2kHostName()).substr(0, LONGEST));
}

ADTarget pinnedController(const JoinedDomain& joined) {
    return {.domain = joined.domain, .server = getForcedKdc(joined.domain), .site = joined.site};
}

MachineLogon logOnWithKeytab(KerberosContext& context) {
    const JoinedDomainPtr joined = requireJoinedDomain();
    MachineCredentials machine =
        getMachineCreds(context, parsePrincipal(context, joined->principal), std::chrono::days(1),
                        CHANGE_PASSWORD_SERVICE);
    auto binding = std::make_shared<ADBinding>(
        pinnedController(*joined), bindWithMachineCredentials(), dcBinding()->getKerberosContext());
    binding->connect();
    return {std::move(binding), std::move(machine.creds)};
}

}  // namespace

std::optional<MachineLogon> krbCacheBind(KerberosContext& context) {
    LOG(logger, DEBUG, "Attempting binding with current machine credentials");
    std::optional<MachineLogon> logon;
    try {
        if (dcBinding()->isAvailable()) logon = logOnWithKeytab(context);
    } catch (const ZORVException&) {
        LOG(logger, WARN, "Can't bind using current machine credentials.");
    }
    LOG(logger, DEBUG, "Bind using current machine credentials: %s", logon ? "Yes" : "No");
    return logon;
}

MachineLogon krbResetBind(KerberosContext& context) {
    const JoinedDomainPtr joined = requireJoinedDomain();
    const std::string account = machineAccountName();
    const Shredder password = defaultMachinePassword();
    LOG(logger, DEBUG, "Trying a machine password reset bind as %s", account.c_str());
    Logon logon = getCredentialsForPrincipal(context, account, password,
                                             {.service = CHANGE_PASSWORD_SERVICE}, joined->domain);
    if (logon.code != 0) {
        LOG(logger, ERROR,
            "Can't use default machine password. Please reset computer account in Active "
            "Directory");
        throw KerberosException(KerbMessage(logon.code, "resetPassword"), logon.code);
    }
    try {
        auto binding = std::make_shared<ADBinding>(pinnedController(*joined), account, password);
        binding->connect();
        LOG(logger, DEBUG, "Machine password reset bind: Success");
        return {std::move(binding), std::move(logon.creds)};
    } catch (const ZORVException& e) {
        LOG(logger, ERROR,
            "Can't bind using default machine password (%s). Please reset the computer account in "
            "Active Directory",
            e.what());
        throw;
    }
}

}  // namespace zorv
