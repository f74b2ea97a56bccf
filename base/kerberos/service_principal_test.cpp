#include "base/kerberos/service_principal.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "base/foundation/files.h"
#include "base/kerberos/context.h"

namespace zorv {
namespace {

TEST(ServicePrincipal, NamesThisComputerAsItJoined) {
    ASSERT_EQ(sethostname("here", 4), 0);
    writeFile("/etc/hosts", "10.1.0.1 dc1.corp.test dc1\n10.1.0.2 here.corp.test here\n");
    writeFile("/etc/krb5.conf", "");
    const KerberosContext context;
    const auto name = [&](const std::string& service, const std::string& host) {
        return unparsePrincipal(context, servicePrincipal(context, service, host));
    };
    EXPECT_EQ(name("", ""), "host/here.corp.test@");
    EXPECT_EQ(name("ldap", "dc1"), "ldap/dc1.corp.test@");

    std::filesystem::create_directories("/opt/velmora/lib64");
    std::filesystem::copy_file(STANDIN_JOINNAMES, "/opt/velmora/lib64/libjoinnames.so");
    const struct {
        const char *service, *host, *principal;
    } cases[] = {
        {"", "", "host/joined.corp.test@"},
        {"cifs", "localhost", "cifs/joined.corp.test@"},
        {"cifs", "here", "cifs/joined.corp.test@"},
        {"ldap", "dc1", "ldap/dc1.corp.test@"},
        {"mapped", "dc1", "mapped/dc1@MAPPED.TEST"},
    };
    for (const auto& c : cases) EXPECT_EQ(name(c.service, c.host), c.principal) << c.host;
    EXPECT_THROW(name("secret", "dc1"), KerberosException);
}

}  // namespace
}  // namespace zorv
