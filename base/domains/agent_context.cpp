#include "base/domains/agent_context.h"

#include <cstdint>

#include "base/foundation/snapshot.h"

namespace zorv {

static Snapshot<KerberosContext>& original() {
    static auto& context = *new Snapshot<KerberosContext>;
    return context;
}

KerberosContext cloneAgentContext() {
    const auto context = original().get();
    return context ? context->clone() : KerberosContext();
}

void setAgentContext(KerberosContext context) { original().set(std::move(context)); }

time_t getTOD() {
    krb5_timestamp now = 0;
    checkKerberos(krb5_timeofday(cloneAgentContext(), &now), "getting TOD");
    // The library means its signed time stamps to be read as unsigned ones.
    return static_cast<uint32_t>(now);
}

}  // namespace zorv
