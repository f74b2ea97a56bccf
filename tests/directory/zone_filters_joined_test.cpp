// Every kind of filter that a schema makes, sent to a real server.

#include "base/directory/bindings.h"
#include "base/foundation/dn.h"
#include "base/schemas/test_sample_zones.h"
#include "base/schemas/vxq_schema.h"
#include "base/zones/hierarchy.h"
#include "base/zones/schema_registry.h"
#include "tests/directory/sample_agent.h"

using namespace zorv;
using testing::ElementsAre;
using testing::UnorderedElementsAreArray;

namespace {

using ZoneFilters = SampleAgentTest;
using Names = std::vector<std::string>;

// A filter that is not escaped finds the plain name for the odd ones, or is refused.
const Names ODD_NAMES = {"a*b", "a(b", "a)(b", "a\\b", "a\\2ab", "axb"};

std::string entry(const std::string& name, const std::string& parent, const std::string& rest) {
    return "dn: CN=" + DN::escapeDNString(name) + "," + parent + "\nobjectClass: " + rest + "\n\n";
}

Names namesOf(const ADObjectList& objects) {
    Names names;
    for (const ADObject& object : objects) names.push_back(object.getString("cn"));
    return names;
}

Names found(const std::string& base, const std::string& filter) {
    return namesOf(dcBinding()->search({.filter = filter, .base = base, .attributes = {"cn"}},
                                       CacheOps::unprepared));
}

}  // namespace

TEST_F(ZoneFilters, FindExactlyTheOddName) {
    const std::string zone = sampleZoneDN("odd");
    std::string ldif = "dn: " + zone + "\nobjectClass: container\n\n";
    for (const std::string& name : ODD_NAMES) {
        const std::string account = "CN=" + DN::escapeDNString("of " + name) + "," + zone;
        ldif += entry("of " + name, zone, "user");
        ldif += entry(name, zone,
                      "serviceConnectionPoint\nobjectClass: posixAccount\nuid: " + name +
                          "\ndisplayName: $ZorvUserVersion4\nkeywords: login:in " + name +
                          "\nkeywords: upn:" + name + "\nmanagedBy: " + account);
        ldif += entry("map " + name, zone,
                      "classStore\ndescription: " + name + "\nadminDescription: " + name + " 1/" +
                          name + " #");
    }
    applyLdif(ldif +
              entry("\1conflict", zone, "classStore\ndescription: axb\nadminDescription: axb"));
    startAgent();

    VXQSchema standard(2, STANDARD_SCHEMA, zone, 1);
    const ExtSchemaPtr rfc2307 = createSchema(RFC_2307_SCHEMA, zone, 1);
    for (const std::string& name : ODD_NAMES) {
        const ADObject account =
            dcBinding()->fetch("CN=" + DN::escapeDNString("of " + name) + "," + zone,
                               {"objectCategory"}, CacheOps::unprepared);
        const std::string search =
            "(&(objectClass=user)(_UnixName=" + DN::escapeLDAPString(name) + "))";
        for (const std::string& filter :
             {standard.makeExtensionNameFilter(name, "Person"),
              standard.makeExtensionNameFilter("in " + name, "Person"),
              standard.makeExtensionKeywordFilter(name, "Person"),
              standard.makeExtensionSearchFilter(account),
              standard.transformSchemaSearchFilter("_UnixName", search).filter,
              rfc2307->makeExtensionNameFilter(name, "Person")})
            EXPECT_THAT(found(zone, filter), ElementsAre(name)) << filter;

        for (const std::string& filter :
             {standard.makeExtensionNameFilter(name, "ipHost"),
              standard.makeNisMapKeyFilter(name, "ipHost"),
              standard.makeNisMapKeyFilter(name, "NisNetgroup"),
              standard.findByNssKeyValueFilter(name, {}, "automount", Case::ignored),
              standard.findByNssKeyValueFilter("", {{"_rpcName", name}}, "oncRpc", Case::exact),
              standard.findByNssKeyValueFilter("", {{"_serviceProto", name}}, "ipService",
                                               Case::exact)})
            EXPECT_THAT(found(zone, filter), ElementsAre("map " + name)) << filter;
    }

    const auto hosts = [&](const char* value) {
        return found(zone, standard.findByNssKeyValueFilter("", {{"_hostName", value}}, "ipHost",
                                                            Case::exact));
    };
    EXPECT_THAT(hosts("a\\*b"), ElementsAre("map a*b"));
    EXPECT_THAT(hosts("*a*(b*"), testing::UnorderedElementsAre("map a(b", "map a)(b"));
    EXPECT_EQ(hosts("*").size(), ODD_NAMES.size());
    EXPECT_EQ(found(zone, standard.getEnumerationFilter(DSObjectType_Host)).size(),
              ODD_NAMES.size());
}

TEST_F(ZoneFilters, FindExactlyTheSampleEntries) {
    startAgent("web");
    const auto zones = getZoneHierarchy();
    ExtSchema &europe = *zones->getSchema(2), &global = *zones->getSchema(3);
    const auto range = [](ExtSchema& schema) {
        return schema
            .transformSchemaSearchFilter("_Uid",
                                         "(&(objectClass=user)(_Uid>=31000)(_LoginShell=*sh*))")
            .filter;
    };
    const struct {
        std::string zone, filter;
        Names accounts;
    } cases[] = {
        {"global", global.makeExtensionIdFilter(30001, "Person"), {"ann"}},
        {"global", global.makeExtensionIdFilter(3000, "Person"), {}},
        {"global", global.makeExtensionIdFilter(40001, "Group"), {"staff"}},
        {"global", global.makeExtensionIdFilter(-2, "Group"), {}},
        {"global",
         global.getEnumerationFilter(DSObjectType_Shadow),
         {"ann", "bob", "user0001", "user0002"}},
        {"global",
         global.getEnumerationFilter(DSObjectType_Group),
         {"staff", "developers", "company", "admins"}},
        {"global", global.getEnumerationFilter(DSObjectType_Computer), {}},
        // Items cannot be compared as numbers, so the caller narrows these down.
        {"global", range(global), {"ann", "bob", "user0001", "user0002"}},
        {"europe", range(europe), {"cy"}},
        {"europe", europe.makeExtensionIdFilter(31003, "Person"), {"cy"}},
        {"europe", europe.makeExtensionNameFilter("sysadmins", "Group"), {"admins"}},
    };
    for (const auto& c : cases) {
        Names expected;
        for (const std::string& account : c.accounts) expected.push_back(account + "@corp.test");
        EXPECT_THAT(found(sampleZoneDN(c.zone), c.filter), UnorderedElementsAreArray(expected))
            << c.filter;
    }
}

TEST_F(ZoneFilters, FollowOldSidsAndNameForeignDomains) {
    const std::string users = "CN=Users," + sampleZoneDN("rfc2307");
    applyLdif(
        "dn: CN=eve,OU=Staff,DC=corp,DC=test\nchangetype: modify\nadd: sIDHistory\n"
        "sIDHistory: S-1-5-21-1-2-3-1104\n\n" +
        entry("former", users,
              "serviceConnectionPoint\ndisplayName: $ZorvUserVersion3\nkeywords: foreign:True\n"
              "keywords: upn:eve@far.test\nkeywords: parentLink:S-1-5-21-1-2-3-1104"));
    startAgent("rfc2307");
    const ExtSchemaPtr schema = getZoneHierarchy()->getSchema(1);
    const ADObject eve =
        dcBinding()->fetch("CN=eve,OU=Staff,DC=corp,DC=test", *getAttributesForCategory("Person"),
                           CacheOps::unprepared);
    EXPECT_EQ(schema->fetchExtension(eve, nullptr, defaultOps).dn(), "CN=former," + users);
    std::set<std::string> domains;
    schema->getDomainsOfForeignUsers(domains);
    EXPECT_THAT(domains, ElementsAre("far.test"));
}

TEST_F(ZoneFilters, TakeANisMapFromTheNearestZoneThatHasIt) {
    const std::string maps = "CN=NisMaps," + sampleZoneDN("europe");
    const std::string map = "CN=project," + maps;
    applyLdif(entry("NisMaps", sampleZoneDN("europe"), "container") +
              entry("project", maps, "container") +
              entry("one", map, "classStore\ndescription: Web\nadminDescription: Web:1::::"));
    startAgent("web");
    const ExtSchemaPtr schema = getZoneHierarchy()->getSchema(1);
    EXPECT_EQ(schema->containerName("SolarisProject"), map);
    const auto projects = [&](const char* key, Case match) {
        return namesOf(schema->findByNssKeyValue(key, {}, "SolarisProject", defaultOps, match));
    };
    EXPECT_THAT(projects("web", Case::ignored), ElementsAre("one"));
    EXPECT_THAT(projects("Web", Case::exact), ElementsAre("one"));
    EXPECT_THAT(projects("web", Case::exact), ElementsAre());
    EXPECT_THAT(projects("*", Case::ignored), ElementsAre());

    const auto byText = [&](const char* value, Case match) {
        return schema->findByNssKey("description", value, "SolarisProject", defaultOps, match);
    };
    EXPECT_EQ(byText("WEB", Case::ignored).getString("cn"), "one");
    EXPECT_TRUE(byText("WEB", Case::exact).isNull());
    EXPECT_TRUE(byText("We", Case::exact).isNull());
}
