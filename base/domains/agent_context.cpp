/*
 * Keeps one process-wide Kerberos context and hands it out as clones, one of which also supplies
 * the clock offset that turns the host's wall time into Kerberos time.
 */
#include "base/domains/agent_context.h"

#include "base/foundation/snapshot.h"
#include "safe/clock.h"

namespace zorv {

static Snapshot<KerberosContext>& original() {
    // Allocated once and not deleted, so it stays usable while static objects are destroyed at
    // exit.
    static auto& context = *new Snapshot<KerberosContext>;
    return context;
}

KerberosContext cloneAgentContext() {
    const auto context = original().get();
    return context ? context->clone() : KerberosContext();
}

void setAgentContext(KerberosContext context) { original().set(std::move(context)); }

time_t getTOD() {
    krb5_timestamp offset = 0;
    krb5_int32 microseconds = 0;
    checkKerberos(krb5_get_time_offsets(cloneAgentContext(), &offset, &microseconds),
                  "getting TOD");
    return wallSeconds() + offset;
}

}  // namespace zorv
