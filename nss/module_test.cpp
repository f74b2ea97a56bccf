// The module as 32-bit programs meet it, through the C library.

#include <gmock/gmock.h>

#include "nss/test_host.h"

using testing::HasSubstr;

namespace {

// What a command prints, errors as well.
std::string outputOf(const std::string& command) {
    FILE* output = popen((command + " 2>&1").c_str(), "r");
    std::string text;
    for (int c; (c = fgetc(output)) != EOF;) text += static_cast<char>(c);
    pclose(output);
    return text;
}

std::string host(const std::string& arguments) {
    // Not every kernel runs 32-bit programs.
    static const bool isRunnable = system(NSS_HOST " 2>/dev/null") == 0;
    const std::string folder = std::filesystem::path(MODULE).parent_path();
    // Without its caches the allocator knows what is in use.
    const std::string variables = "LD_LIBRARY_PATH=" + folder +
                                  " STANDIN_DIRECTORY=/tmp/directory"
                                  " GLIBC_TUNABLES=glibc.malloc.tcache_count=0";
    return outputOf("env " + variables + (isRunnable ? " " : " qemu-i386 ") + NSS_HOST " " +
                    arguments);
}

class Module : public testing::Test {
protected:
    void SetUp() override {
        makeAuditedHost();
        writeFile("/etc/nsswitch.conf", "passwd: velmorta\n");
        writeFile("/tmp/directory", "_UnixName=eve;_AuditLevel=1\n");
        std::filesystem::create_directory("/opt/velmora/lib");
        std::filesystem::copy(STANDIN_QUERN32, "/opt/velmora/lib/libquern.so");
    }
};

TEST_F(Module, AnswersTheCLibrary) {
    configure("nss.user.override.userlist: tom:no_audit off:audit_required bob:audit_required");
    {
        const DaemonProcess daemon(withUsers());
        EXPECT_EQ(host("eve 10001 bob eve/10 nobody 4711"),
                  "eve:*:10001:10002:sxd:/home/eve:/bin/bash\n"
                  "eve:*:10001:10002:sxd:/home/eve:/bin/bash\n"
                  "bob:x:10005:10005:sxd:/home/bob:/opt/velmora/libexec/velmorta\n"
                  "ERANGE\n"
                  "none\n"
                  "none\n");
    }
    unlink(DaemonProcess::SOCKET);
    writeFile("/etc/passwd",
              "tom:x:1002:1002::/home/tom:/bin/bash\n"
              "bob:x:1003:1003::/home/bob:/bin/bash\n"
              "ann:x:1004:1004::/home/ann:/bin/bash\n");
    EXPECT_EQ(host("tom 1003 ann eve"),
              "tom:x:1002:1002::/home/tom:/bin/bash\n"
              "bob:x:1003:1003::/home/bob:/bin/false\n"
              "EIO\n"
              "none\n");
}

TEST_F(Module, LeavesItsHostAsItWas) {
    const DaemonProcess daemon(withUsers());
    configure("log: DEBUG");
    EXPECT_EQ(host("--unload eve"),
              "memory unchanged\nunchanged\nrandom unchanged\nhost: unchanged\n");
}

TEST_F(Module, ShowsItsEntryPointsOnly) {
    EXPECT_EQ(outputOf("nm --dynamic --defined-only --format=just-symbols " MODULE),
              "_nss_velmorta_getpwnam_r\n_nss_velmorta_getpwuid_r\n");
#ifndef VELMORA_SANITIZED
    EXPECT_EQ(outputOf("objdump -p " MODULE " | grep NEEDED | grep -v 'libc.so.6\\|ld-linux.so.2'"),
              "");
#endif
}

}  // namespace
