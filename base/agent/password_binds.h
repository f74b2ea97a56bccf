// The two ways in which this computer can prove who it is before it changes its password. Both use
// the controller that the calling thread is pinned to, and none of the agent's own bindings.
#pragma once

#include <memory>
#include <optional>

#include "base/binding/ad_binding.h"

namespace zorv {

struct MachineLogon {
    // Connected to the joined domain.
    std::shared_ptr<ADBinding> binding;
    // A ticket for the password-change service, made in the caller's context.
    KerberosCreds changePwCreds;
};

// With the keys of the host's keytab. Nothing when that fails, or when the joined domain's binding
// is in disconnected mode.
std::optional<MachineLogon> krbCacheBind(KerberosContext& context);

// With the password that a computer's account has after an administrator has reset it. Throws
// KerberosException when that is refused, and what `ADBinding::connect` throws.
MachineLogon krbResetBind(KerberosContext& context);

}  // namespace zorv
