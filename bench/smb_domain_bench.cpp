// A download of 100 MB beside `smbclient` doing the same: SMB 3.0, signed or encrypted, in blocks
// of 64 KiB. Both find the ticket in a cache, connect, log on, and write the file to /dev/null.

#include <benchmark/benchmark.h>

#include "base/smb/smb_client.h"
#include "base/smb/test_smb_server.h"
#include "bench/ratio.h"

namespace {

using namespace zorv;

void downloadOurselves(const std::string& share) {
    const std::unique_ptr<FILE, int (*)(FILE*)> sink(fopen("/dev/null", "w"), fclose);
    SMBClient(shareOfDc1(share)).getRemoteFile("large", sink.get());
}

void runSmbclient(const std::string& share, const std::string& protection) {
    outputOf("smbclient //dc1.corp.test/" + share + " -N --use-krb5-ccache=" + ADMINISTRATOR_CACHE +
             " -m SMB3_00 --client-protection=" + protection +
             " -c 'iosize 65536; get large /dev/null' 2>&1");
}

void download(benchmark::State& state) {
    logOnAdministrator();
    setenv("KRB5CCNAME", ADMINISTRATOR_CACHE.c_str(), 1);
    // With a larger limit smbclient would ask for more at once than the block size that it is
    // given.
    restartDc1("smb2 max read = 65536");
    outputOf("head -c 100000000 /dev/urandom >" + SHARED_FOLDER + "/large");
    for (auto _ : state) {
        for (const auto& [share, protection] :
             {std::pair("files", "sign"), {"secret", "encrypt"}}) {
            const double ratio = timeRatio([&] { downloadOurselves(share); },
                                           [&] { runSmbclient(share, protection); });
            reportRatio(std::string("SMB download of 100 MB (") + protection + ") to smbclient",
                        ratio, Limit::atMost, 2);
        }
    }
}
BENCHMARK(download)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
