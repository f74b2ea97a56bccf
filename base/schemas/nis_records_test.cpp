#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/foundation/properties.h"
#include "base/foundation/test_log.h"
#include "base/schemas/slots.h"
#include "base/schemas/test_zone_data.h"

using namespace zorv;

TEST(NisRecords, AreSplitIntoTheirFields) {
    const struct {
        const char *category, *key, *text;
        std::map<std::string, std::string> fields;
    } cases[] = {
        {"IpProtocol",
         " tcp ",
         "tcp +6 TCP a\\ b # c",
         {{"_protoName", "tcp"}, {"_protoNumber", "6"}, {"_protoAliases", "TCP|a\\ b"}}},
        {"oncRpc", "nfs", "nfs\t100003x", {{"_rpcNumber", "100003"}, {"_rpcAliases", ""}}},
        {"ipNetwork", "lab", "lab 10.1", {{"_netNet", "10.1"}}},
        {"ipService", "ssh", "ssh 022/tcp s", {{"_servicePort", "22"}, {"_serviceProto", "tcp"}}},
        {"ipHost",
         " ::1 ",
         "::1 alpha beta gamma # lab",
         {{"_hostName", "alpha"}, {"_hostAliases", "beta|gamma"}}},
        {"SolarisProfAttr", "Admin", "Admin", {{"_profAttrDesc", ""}}},
        {"SolarisExecAttr",
         "a",
         "a:p:t:1:2:i:x:more",
         {{"_execAttrId", "i"}, {"_execAttrAttr", "x"}}},
        {"SolarisProject",
         "dev",
         "dev:42x::ann,bob",
         {{"_projectProjid", "42"}, {"_projectUsers", "ann|bob"}}},
        {"BootableDevice", "a", "root=x:/r # c", {{"_bootparamsDesc", "root=x:/r "}}},
        {"sunPrinter", "lp", ":::", {{"_printerAliases", ""}, {"_printerDesc", ":::"}}},
        {"nisMailAlias",
         "staff",
         "staff:ann,:include:/etc/list, ,bob",
         {{"_aliasMembers", "ann|bob"}}},
        {"nisMailAlias", "staff", ":include:/etc/list,bob", {{"_aliasMembers", "bob"}}},
        {"nisMailAlias", "staff", "staff: :include:/etc/list,bob", {{"_aliasMembers", "bob"}}},
        {"NisNetgroup",
         "n",
         "z (d, e ,f)(a,b,c) y(d,e,f)z",
         {{"_ngrTriples", "(a,b,c)|(d,e,f)"}, {"_ngrMemberGroups", "y|z"}}},
        {"NisNetgroup",
         "n",
         "(a,b,c lost (d,e,f) (bad) kept (a,b",
         {{"_ngrTriples", "(d,e,f)"}, {"_ngrMemberGroups", "kept"}}},
        {"NisNetgroup", "n", "", {{"_ngrTriples", ""}}},
    };
    for (const auto& c : cases) {
        const ADObject entry = parsedNisEntry(c.category, c.key, c.text);
        EXPECT_FALSE(isSkippedEntry(entry)) << c.text;
        for (const auto& [name, values] : c.fields)
            EXPECT_EQ(joinStrings(entry[name], "|"), values) << c.text;
    }
}

TEST(NisRecords, ThatAreMalformedAreMarkedWithAWarning) {
    const struct {
        const char *category, *key, *text, *warning;
    } cases[] = {
        {"IpProtocol", "tcp", "tcp 6x TCP", "Invalid adminDescription 6x, TCP"},
        {"IpProtocol", "tcp", "tcp 4294967302", "Invalid adminDescription"},
        {"IpProtocol", "tcp", "udp 17", "The name is not included"},
        {"IpProtocol", "t p", "t p 1", "Invalid protocol name"},
        {"oncRpc", "nfs", "nfs", "rpc port is not defined"},
        {"ipNetwork", "n", "n 255.255.255.255", "Invalid net number"},
        {"ipNetwork", "n", "n 0000010.1.2.0000", "Invalid net number"},
        {"ipService", "s", "s 22tcp", "Invalid service key"},
        {"ipService", "s", "s 22/", "Invalid service key"},
        {"ipService", "s", "s -1/tcp", "Invalid service key"},
        {"ipHost", "10.1.2.3", "10.1.2.3", "hostname is empty"},
        {"ipHost", "10.1.2", "10.1.2 a", "ip address 10.1.2 is invalid"},
        {"ipHost", "10.1.2.3", "#only a comment", "Missing adminDescription"},
        {"ieee802Device", "beta", "8:0:20:1:2:3 alpha",
         "Invalid key is defined in ether(beta != alpha)"},
        {"ieee802Device", "a", "8:0:20 a", "ether address is invalid"},
        {"SolarisProfAttr", "Admin", "Other:x", "The name is not included"},
        {"SolarisProject", "dev", "dev", "projid is not defined"},
        {"SolarisProject", "dev", "dev:abc", "Invalid adminDescription abc"},
        {"BootableDevice", "a b", "root=x", "Invalid bootparams name"},
        {"IpNetmask", "10.0.0.0", "", "Missing adminDescription"},
        {"nisMailAlias", "staff", ", ,", "All entries in staff are invalid"},
        {"nisMailAlias", "staff", "other:ann", "The name is not included"},
    };
    for (const auto& c : cases) {
        const CapturedLog log;
        EXPECT_TRUE(isSkippedEntry(parsedNisEntry(c.category, c.key, c.text))) << c.text;
        EXPECT_THAT(log.text(), testing::HasSubstr(std::string("\": ") + c.warning)) << c.text;
    }
}

TEST(NisRecords, NameDirectoryGroupsWithAnAtSign) {
    const auto parse = [] { return parsedNisEntry("NisNetgroup", "n", "a\\20b@corp plain"); };
    EXPECT_ANY_THROW(parse()) << "nobody could be asked for the group";
    createADNetgroupsSlot().fill([](const ADObject&, CacheOps) {});
    EXPECT_EQ(joinComma(parse()["_ngrADGroups"]), "a b@corp");
    Props().setProperty("quorad.parse.netgroup", "no");
    EXPECT_EQ(joinComma(parse()["_ngrMemberGroups"]), "a b@corp, plain");
}
