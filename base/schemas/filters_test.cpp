// The texts of filters. tests/directory/zone_filters_joined_test.cpp sends them to a server.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/schemas/test_zone_data.h"

using namespace zorv;
using testing::HasSubstr;

TEST(ExtensionFilters, AreThoseThatOtherToolsUse) {
    VXQSchema standard = standardSchema(6);
    VXQSchemaR2 rfc2307(7, TEST_ZONE_DN, 1);
    const std::pair<std::string, const char*> cases[] = {
        {standard.makeExtensionIdFilter(10001, "Person"),
         "(&(keywords=uid:10001)(displayName=$ZorvUserVersion*))"},
        {standard.makeExtensionIdFilter(-2, "Group"),
         "(&(|(keywords=gid:4294967294)(keywords=gid:-2))(displayName=$ZorvGroupVersion*))"},
        {rfc2307.makeExtensionIdFilter(-2, "Person"),
         "(&(|(uidNumber=4294967294)(uidNumber=-2))(displayName=$ZorvUserVersion*))"},
        {standard.makeExtensionNameFilter("a*b", "Person"),
         R"((&(|(CN=a\*b)(keywords=login:a\*b))(displayName=$ZorvUserVersion*)))"},
        {standard.makeExtensionNameFilter("a*b", "ipHost"), R"((&(description=a\*b)(!(CN=\01*))))"},
        {rfc2307.makeExtensionNameFilter("a*b", "Person"),
         R"((&(uid=a\*b)(displayName=$ZorvUserVersion*)))"},
        {standard.makeNisMapKeyFilter("a(", "NisNetgroup"),
         R"((&(adminDescription=*a\(*)(!(CN=\01*))))"},
        {standard.makeNisMapKeyFilter("a", "Person"), ""},
    };
    for (const auto& [filter, expected] : cases) EXPECT_EQ(filter, expected);
    EXPECT_THROW(standard.makeExtensionIdFilter(1, "LocalUser"), BadDataException);
    EXPECT_THROW(rfc2307.makeExtensionIdFilter(1, "LocalUser"), BadDataException);
    EXPECT_THROW(standard.getEnumerationBase(DSObjectType_User, 1), DomainNotFoundException);
    EXPECT_EQ(standard.containerName("automount", nullptr, "auto,home"),
              "CN=auto\\,home,CN=NisMaps,CN=zone,DC=corp,DC=test");
}

TEST(NisFilters, SeekTheValuesInTheEntrysText) {
    const struct {
        const char* category;
        NssAttributes attributes;
        const char* pattern;
    } cases[] = {
        {"ipHost", {{"_hostName", "*a**bc"}}, "*a*bc*"},
        {"ipHost", {{"_hostName", "a\\*b"}}, "*a\\*b*"},
        {"oncRpc", {{"_rpcAliases", "a*b"}}, "*a\\*b*"},
        {"ipService", {{"_serviceProto", "TCP"}}, "*/tcp*"},
        {"ipService", {{"_servicePort", "22"}, {"_serviceAliases", "x"}}, "*22/*x*"},
        {"SolarisExecAttr", {{"_execAttrId", "0"}}, "*:*:*:*:*:0:*"},
        {"SolarisExecAttr", {{"_execAttrPolicy", "p"}, {"_execAttrType", "t"}}, "*p:t:*:*:*:*"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(
            standardSchema(6).findByNssKeyValueFilter("", c.attributes, c.category, Case::ignored),
            std::string("(&(admindescription=") + c.pattern + ")(!(cn=\\01*)))");
}

TEST(SearchFilters, AreRewrittenForExtensionObjects) {
    const struct {
        const char *attribute, *filter, *rewritten;
        DSObjectType type;
    } cases[] = {
        {"", "(&(objectClass=User)(uid=5))", "(&(displayName=$ZorvUserVersion*)(uid=5))",
         DSObjectType_User},
        {"_Uid", "(&(objectCategory=person)(|(_Uid=1)(_Uid~=2)))",
         "(&(displayName=$ZorvUserVersion*)(|(keywords=uid:1)(keywords~=uid:2)))",
         DSObjectType_User},
        {"_UnixName", R"((&(objectClass=group)(_UnixName>=a\)b)))",
         R"((&(displayName=$ZorvGroupVersion*)(keywords>=login:a\)b)))", DSObjectType_Group},
        {"_UnixName", "(&(objectCategory=person)(_UnixName = * ))",
         "(&(displayName=$ZorvUserVersion*)(keywords=login:*))", DSObjectType_User},
        {"_Uid", "(&(objectCategory=person)(_Uid>=1000))", "(displayName=$ZorvUserVersion*)",
         DSObjectType_User},
        {"", "(objectClass=ipService)", "(&(objectClass=classStore)(!(CN=\\01*)))",
         DSObjectType_Service},
        {"", "(&(objectClass=ipNetwork)(_NETName=a))", "(&(objectClass=ipNetwork)(_netmaskName=a))",
         DSObjectType_Netmask},
    };
    for (const auto& c : cases) {
        const SchemaSearch search =
            standardSchema(6).transformSchemaSearchFilter(c.attribute, c.filter, {"NetMask"});
        EXPECT_EQ(search.filter, c.rewritten);
        EXPECT_EQ(search.objectType, c.type) << c.filter;
        EXPECT_EQ(search.unixNameIteration, containsNoCase(c.filter, " * ")) << c.filter;
        EXPECT_EQ(search.transformed, c.type != DSObjectType_Netmask) << c.filter;
    }
}

TEST(SearchFilters, KeepBothBoundsAndTheOtherConditions) {
    const SchemaSearch search = standardSchema(4).transformSchemaSearchFilter(
        "_Uid", "(&(objectCategory=person)(&(_Uid>=1000)(_Uid<2000))(_UnixName=a*))");
    EXPECT_EQ(search.filter, "(&(displayName=$ZorvUserVersion*)(cn=a*))");
    for (const auto& [uid, passes] :
         {std::pair{"999", false}, {"1000", true}, {"2000", false}, {"", false}}) {
        const ADObject user;
        user["_Uid"] = uid;
        EXPECT_EQ(search.passesRanges(user), passes) << uid;
    }
}

TEST(SearchFilters, AreRefusedWithTheReason) {
    const struct {
        const char *attribute, *filter, *message;
        int code;
    } cases[] = {
        {"", "(cn=a)", "Can't determine category", -7},
        {"", "(objectClass=Person)", "filter too complex", -7},
        {"", "(objectClass=posixAccount)", "well-know NIS", -7},
        {"_Cpu", "(objectClass=user)", "Miss-match", -7},
        {"_Uid", "(objectClass=user)", "Missing expected attribute", 16},
        {"_Uid", "(&(objectClass=user)(_Uid))", "Missing start operator", 21},
        {"_Uid", "(&(objectClass=user)(_Uid>", "Missing end operator", 21},
        {"_Uid", "(&(objectClass=user)(_Uid>=1000", "Bad search filter", -7},
        {"_Uid", "(&(objectClass=user)(|(_Uid>=1000)(cn=a)))", "Bad search filter", -7},
        {"_Uid", "(&(objectClass=user)(!(_Uid>=1000)))", "Bad search filter", -7},
    };
    for (const auto& c : cases) {
        try {
            standardSchema(6).transformSchemaSearchFilter(c.attribute, c.filter);
            ADD_FAILURE() << c.filter;
        } catch (const LDAPException& error) {
            EXPECT_THAT(error.what(), HasSubstr(c.message));
            EXPECT_EQ(error.rc(), c.code) << c.filter;
        }
    }
}
