// A password logon with the proof of the KDC, beside the stock programs that do the same exchanges.

#include "base/dns/test_daemon.h"
#include "base/logon/password_logon.h"
#include "base/users/find.h"
#include "bench/ratio.h"
#include "tests/agent_console/stand_in_daemon.h"

using namespace zorv;

int main() {
    constexpr int LOGONS = 10;
    const StandInDaemon daemon;
    daemon.awaitBackgroundWork();
    const auto ours = [] {
        for (int i = 0; i < LOGONS; ++i) {
            ADObject user = findUserByName("ann");
            getPlainTextUser("ann", "Sample.pass1", user);
        }
    };
    const auto stock = [] {
        outputOf(
            VS("set -e; export KRB5CCNAME=/tmp/stock; for i in $(seq %d); do "
               "echo Sample.pass1 | kinit ann; kvno -k /etc/krb5.keytab host/host1.corp.test; "
               "done",
               LOGONS));
    };
    reportRatio("password logon with the KDC's proof beside kinit and kvno", timeRatio(ours, stock),
                Limit::atMost, 1);
}
