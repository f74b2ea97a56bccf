#include "base/binding/machine_binding.h"

#include "base/binding/ad_binding.h"
#include "base/foundation/setting.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/machine_credentials.h"

namespace zorv {

std::string bindWithMachineCredentials() {
    const auto context = std::make_shared<const KerberosContext>();
    const std::string cacheName = getMachineCCacheName();
    if (hasValidTgt(*context, cacheName)) return cacheName;
    getMachineCredsToCCache(*context, cacheName, snameToPrincipal(*context), std::chrono::days(1));
    ADBinding binding({.domain = loadSetting("domain")}, cacheName, context);
    binding.setGicCallback(gic_with_keytab_callback);
    binding.connect();
    return cacheName;
}

}  // namespace zorv
