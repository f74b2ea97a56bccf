// The two ways in which this computer can log on in order to change its password. Both use the
// controller that the calling thread is pinned to, and make a binding of their own.
#pragma once

#include <memory>
#include <optional>

#include "base/binding/ad_binding.h"

namespace zorv {

struct MachineLogon {
    // A binding that is connected to the joined domain.
    std::shared_ptr<ADBinding> binding;
    // A ticket for the password-change service, made in the caller's context.
    KerberosCreds changePwCreds;
};

// Logs on with the keys of the host's keytab. Returns nothing when that fails, or when the joined
// domain's binding is in disconnected mode.
std::optional<MachineLogon> krbCacheBind(KerberosContext& context);

// Logs on with the default password that a computer account has after an administrator has reset
// it. Throws KerberosException when the KDC refuses that password, and passes on the exceptions of
// `ADBinding::connect`.
MachineLogon krbResetBind(KerberosContext& context);

}  // namespace zorv
