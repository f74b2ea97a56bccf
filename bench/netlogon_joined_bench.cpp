// Network logons on one sealed secure channel, beside Samba's Python client making the same calls.
// Neither counts the setup of its channel.

#include <benchmark/benchmark.h>

#include "base/foundation/hex.h"
#include "base/foundation/text.h"
#include "base/rpc/netlogon_service.h"
#include "base/rpc/test_logon.h"
#include "base/smb/test_smb_server.h"
#include "bench/ratio.h"

namespace {

using namespace zorv;

constexpr int CALLS = 200, ROUNDS = 7;

// Prints the seconds that the calls take.
constexpr char YARDSTICK[] = R"END(/usr/bin/python3 - <<'PY'
import time
from samba.credentials import Credentials
from samba.dcerpc import misc, netlogon
from samba.param import LoadParm

lp, machine = LoadParm(), Credentials()
machine.guess(lp)
machine.set_username("HOST1$"); machine.set_password("Machine.password")
machine.set_domain("CORP"); machine.set_workstation("HOST1")
machine.set_secure_channel_type(misc.SEC_CHAN_WKSTA)
channel = netlogon.netlogon("ncacn_np:dc1.corp.test[schannel,seal]", lp, machine)
logon, response = netlogon.netr_NetworkInfo(), list(bytes.fromhex("%s"))
logon.identity_info.domain_name.string = "CORP"
logon.identity_info.account_name.string = "ann"
logon.identity_info.workstation.string = "\\\\HOST1"
logon.challenge = list(b"%s")
logon.nt.length, logon.nt.data = len(response), response
start = time.monotonic()
for _ in range(%d):
    channel.netr_LogonSamLogonEx("\\\\dc1.corp.test", "HOST1", 2, logon, 3, 0)
print(time.monotonic() - start)
PY)END";

void networkLogons(benchmark::State& state) {
    actAsJoinedHost();
    awaitSmbServer();
    const NetworkLogon logon = clientLogon("ann").logon;
    const auto logOn = [&] {
        if (NetLogonSamLogon(logon).status != 0) state.SkipWithError("a logon has failed");
    };
    double ours = 1e99, yardstick = 1e99;
    for (auto _ : state) {
        // The controller keeps only the channel that was set up last.
        ReleaseNetLogonConnection();
        logOn();
        const double seconds = secondsOf([&] {
            for (int call = 0; call < CALLS; ++call) logOn();
        });
        state.SetIterationTime(seconds / CALLS);
        ours = std::min(ours, seconds);
        const std::string script =
            VS(YARDSTICK, toHex(logon.ntResponse).c_str(), logon.challenge.c_str(), CALLS);
        yardstick = std::min(yardstick, std::stod(outputOf(script)));
    }
    reportRatio("network logons to python3-samba", ours / yardstick, Limit::atMost, 1.2);
}
BENCHMARK(networkLogons)->UseManualTime()->Iterations(ROUNDS)->Unit(benchmark::kMillisecond);

}  // namespace
