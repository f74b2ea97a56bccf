// The stored format, without a directory.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/test_log.h"
#include "base/ldap/errors.h"
#include "base/schemas/netgroup_triple.h"
#include "base/schemas/nis_maps.h"
#include "base/schemas/startup.h"
#include "base/schemas/test_zone_data.h"
#include "base/zones/hierarchy.h"

using namespace zorv;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::ThrowsMessage;
using testing::UnorderedElementsAre;
using Values = ADAttribute::Values;

namespace {

constexpr char ANN_SID[] = "S-1-5-21-1-2-3-1104";

ADObject userAsRead() {
    const ADObject user = objectOf("Person");
    user.setSID(ANN_SID);
    const Values items{"login:a,b", "uid:4294967294",
                       "shell:", std::string("parentLink:") + ANN_SID};
    standardSchema(6).loadAttributes(extensionWith("$ZorvUserVersion4", items), user);
    return user;
}

}  // namespace

TEST(Items, AreReadIntoZoneAttributes) {
    const struct {
        int version;
        const char* category;
        Values items;
        const char* attribute;
        std::optional<Values> expected;
    } cases[] = {
        {6, "Person", {"home:/opt/a:b"}, "_HomeDirectory", Values{"/opt/a:b"}},
        {6, "Person", {"uid:1000", "uid:1001"}, "_Uid", Values{"1001"}},
        {6, "Person", {"UID:1000"}, "_Uid", {}},
        {6, "Person", {"shell:"}, "_LoginShell", Values{}},
        {6, "Person", {"foreign"}, "_Foreign", Values{"foreign"}},
        {6, "Person", {"login:ann"}, "_UnixName", Values{"ann"}},
        {4, "Person", {"login:ann"}, "_UnixName", Values{"someone"}},
        {4, "LocalUser", {"login:ann"}, "_UnixName", Values{"ann"}},
        {6, "Person", {"aix.ttys:a", "aix.ttys:b,c"}, "_Tty", Values{"a", "b,c"}},
        {6, "Person", {"aix.account_locked:true"}, "_Account_locked", {}},
        {6, "LocalUser", {"aix.account_locked:true"}, "_Account_locked", Values{"true"}},
        {6, "Group", {"aix.registry:files"}, "_Registry", Values{"files"}},
        {6, "LocalGroup", {"member:a,b,,c", "member:d"}, "_Members", Values{"a", "b", "c", "d"}},
        {6, "Computer", {"JoinTime:100"}, "_JoinTime", {}},
    };
    for (const auto& c : cases) {
        VXQSchema schema = standardSchema(c.version);
        const ADObject target = objectOf(c.category);
        const ADObject extension = extensionWith("", c.items);
        // Twice, as for a cached object that is prepared again.
        schema.applyExtension(extension, target);
        schema.applyExtension(extension, target);
        ASSERT_EQ(target.attributeExists(c.attribute), c.expected.has_value()) << c.items[0];
        EXPECT_EQ(target[c.attribute].getValues(), c.expected.value_or(Values{})) << c.items[0];
        EXPECT_FALSE(target[c.attribute].isDirty()) << c.items[0];
        EXPECT_THAT(target["_ObjectExtended"], ElementsAre(extension.guid().toString()));
    }
}

TEST(Items, AreLoggedWhenMalformedButNeverWithAHash) {
    const CapturedLog log("TRACE");
    VXQSchema schema = standardSchema(6);
    const ADObject extension =
        extensionWith("$ZorvUserVersion4", {"altPasswordHash:SECRET", "uid", "parentLink:S-x"});
    schema.loadAttributes(extension, objectOf("Person"));
    EXPECT_EQ(schema.getTargetDN(extension), "");
    EXPECT_THAT(log.text(), HasSubstr("WARN  base.schema.vxq Bad attribute keywords value uid "));
    EXPECT_THAT(log.text(), HasSubstr("Bad attribute keywords value parentLink:S-x "));
    EXPECT_THAT(log.text(), HasSubstr("_AltPasswordHash"));
    EXPECT_THAT(log.text(), Not(HasSubstr("SECRET")));
}

TEST(Items, NameAPlaceholder) {
    const ADObject user = objectOf("Person");
    user["_FakeObject"] = true;
    standardSchema(6).loadAttributes(extensionWith("$ZorvUserVersion4", {"upn:al@far.test"}), user);
    EXPECT_EQ(user.dn(),
              "CN=" + user.guid().toString() + ",CN=Foreign User,CN=One Way Trust,DC=far,DC=test");
    EXPECT_EQ(user.getString("sAMAccountName"), "al");
}

TEST(NisEntries, GetTheirKeyAndMarker) {
    const ADObject entry = objectOf("automount");
    entry["description"] = "ann";
    entry["adminDescription"] = "fs:/home/ann";
    standardSchema(6).loadAttributes(entry, entry);
    EXPECT_EQ(entry.getString("_automountKey"), "ann");
    EXPECT_EQ(entry.getString("_automountInfo"), "fs:/home/ann");
    EXPECT_EQ(entry.getString("displayName"), "$ZorvAutomountVersion1");

    Values tokens{" web ", "www"};
    takeOutKeyFromValue(entry, "web", tokens, "host");
    EXPECT_THAT(tokens, ElementsAre("www"));
    EXPECT_FALSE(isSkippedEntry(entry));
    takeOutKeyFromValue(entry, "web", tokens, "host");
    EXPECT_THAT(tokens, ElementsAre("www"));
    EXPECT_TRUE(isSkippedEntry(entry));
}

TEST(NewExtension, IsDirtyOnlyWhereTheTargetIs) {
    VXQSchema schema = standardSchema(6);
    const ADObject user = userAsRead();
    ADObject extension = schema.makeExtendedObject(user, nullptr);
    EXPECT_EQ(extension.dn(), "CN=a\\,b,CN=Users,CN=zone,DC=corp,DC=test");
    EXPECT_THAT(extension["keywords"], UnorderedElementsAre("login:a,b", "uid:4294967294", "shell:",
                                                            "parentLink:S-1-5-21-1-2-3-1104"));
    for (const auto& [name, attribute] : extension) EXPECT_FALSE(attribute.isDirty()) << name;

    user["_Gid"] = 100;
    extension = schema.makeExtendedObject(user, nullptr);
    EXPECT_TRUE(extension["keywords"].isDirty());
    EXPECT_FALSE(extension["cn"].isDirty());

    user["_ExtensionsFilter"] = 8;
    EXPECT_THAT([&] { schema.makeExtendedObject(user, nullptr); },
                ThrowsMessage<BadDataException>("Cannot map extension type to common name: 0x8"));
}

TEST(NewExtension, HasTheMarkersOfItsFormatAndVersion) {
    startSchemas();
    const struct {
        const char *spec, *markers;
    } cases[] = {
        {"Dynamic_Schema_2_0", "222"},   {"Dynamic_Schema_2_0:x", "222"},
        {"Dynamic_Schema_2_0:5", "222"}, {"Dynamic_Schema_2_0:6", "443"},
        {"VXQ_RFC_2307:5", "332"},       {"VXQ_RFC_2307:6", "553"},
    };
    for (const auto& c : cases) {
        const auto schema = std::dynamic_pointer_cast<VXQSchema>(createSchema(c.spec, "", 1));
        std::string versions;
        for (const char* category : {"Person", "Group", "Computer"})
            versions += schema->checkExtensionFilter(objectOf(category)).back();
        EXPECT_EQ(versions, c.markers) << c.spec;
    }
}

TEST(NewExtension, OfAZoneReplacesItsItems) {
    VXQSchema schema = standardSchema(6);
    const ADObject zone = zoneWith({"uidnext:100", "schema:Dynamic_Schema_2_0", "%shell:/bin/sh"});
    schema.loadZoneSettings(zone);
    zone["_UidNext"] = 101;
    EXPECT_THAT(schema.makeExtendedObject(zone, nullptr)["description"],
                UnorderedElementsAre("uidnext:101", "schema:Dynamic_Schema_2_0", "%shell:/bin/sh"));
}

TEST(ComputerStatus, StaysOnTheComputer) {
    VXQSchema schema = standardSchema(6);
    const ADObject computer = objectOf("Computer");
    computer.setSID(ANN_SID);
    computer["dNSHostName"] = "host1.corp.test";
    computer["postalAddress"] = Values{"Location:lab", "JoinTime:100", "CurrentDC:dc1"};
    schema.loadTargetAttributes(computer);
    EXPECT_FALSE(schema.packZORVData4Target(computer)["postalAddress"].isDirty());

    computer["_JoinTime"] = 200;
    schema.loadTargetAttributes(computer);
    const ADAttribute packed = schema.packZORVData4Target(computer)["postalAddress"];
    EXPECT_THAT(packed, ElementsAre("CurrentDC:dc1", "JoinTime:200", "Location:lab"));
    EXPECT_TRUE(packed.isDirty());
    EXPECT_THAT(schema.makeExtendedObject(computer, nullptr)["keywords"],
                ElementsAre("parentLink:S-1-5-21-1-2-3-1104"));
}

TEST(TargetDN, FollowsManagedByOnlyInVersion2) {
    const ADObject extension =
        extensionWith("$ZorvUserVersion2", {"parentLink:S-1-5-21-1-2-3-1104:extra"});
    extension["managedBy"] = "CN=ann,DC=corp,DC=test";
    EXPECT_EQ(standardSchema(2).getTargetDN(extension), "CN=ann,DC=corp,DC=test");
    EXPECT_EQ(standardSchema(4).getTargetDN(extension), SID(ANN_SID).toDN());
    Props().setProperty("quorad.version2.compatible", "true");
    EXPECT_EQ(standardSchema(4).getTargetDN(extension), "CN=ann,DC=corp,DC=test");
    Props().deleteProperty("quorad.version2.compatible");
}

TEST(MatchExtension, TakesTheFirstOfTheWantedType) {
    const VXQSchema schema = standardSchema(6);
    const ADObjectList candidates{
        extensionWith("$ZorvUserVersion4", {"altGuid:01"}), extensionWith("$ZorvGroupVersion4", {}),
        extensionWith("$ZorvUserVersion4", {}), extensionWith("$ZorvUserVersion2", {})};
    const auto match = [&](ExtType type) {
        return schema.matchExtension("", type, "", candidates);
    };
    EXPECT_EQ(match(ExtType::none).guid(), candidates[0].guid());
    EXPECT_EQ(match(ExtType::group).guid(), candidates[1].guid());
    EXPECT_EQ(match(ExtType::user).guid(), candidates[2].guid());
    EXPECT_TRUE(match(ExtType::computer).isNull());
}

TEST(DomainIdMap, KeepsTheFirstValidEntryOfEachDomainAndId) {
    const struct {
        Values items;
        const char* map;
    } cases[] = {
        {{"sid2iddomainmap:Dom1=1", "sid2iddomainmap:dom2=2"}, "dom1=1,dom2=2"},
        {{"sid2iddomainmap:=3,x=,x,,a=512,b=-1,c=1a,d=511,e=0,f=007"}, "d=511,e=0,f=007"},
        {{"sid2iddomainmap:a=1,A=2,b=1,c=01"}, "a=1"},
        {{"sid2iddomainmapx:a=1"}, ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(standardSchema(6).getZoneDomainIdMap(zoneWith(c.items)), c.map);
}

TEST(NetgroupTriples, AreReadWithoutBlanks) {
    EXPECT_EQ(makeTriple(*parseTriple(" (host1, jdoe ,example) x")), "(host1,jdoe,example)");
    EXPECT_EQ(makeTriple(*parseTriple("(, ,)")), "(,,)");
    for (const char* malformed : {"host1,jdoe,example", "(host1", "(host1 jdoe)", "(a,b,c"})
        EXPECT_FALSE(parseTriple(malformed)) << malformed;
}

TEST(SchemaFactory, RefusesWhatItDoesNotKnow) {
    startSchemas();
    EXPECT_EQ(createSchema("Dynamic_Schema_1_0:5", "", 1), nullptr);
    for (const std::string spec : {"NULL:0", "dynamic_schema_2_0", ""})
        EXPECT_THAT([&] { createSchema(spec, "", 1); },
                    ThrowsMessage<BadDataException>(HasSubstr("Unknown schema \"" + spec + "\"")));
}

TEST(HierarchyBeforeItsLoad, IsNeverTakenForClassic) {
    startSchemas();
    const auto joinedSchema = [] {
        clearZoneHierarchy();
        return getZoneHierarchy()->getSchema(1);
    };
    EXPECT_EQ(joinedSchema()->getSchemaName(), "VXQ_GENERIC");

    createDataDir();
    saveSetting("zone", "0123", SettingAccess::open);
    saveSetting("schema", "Dynamic_Schema_1_0", SettingAccess::open);
    EXPECT_TRUE(joinedSchema()->findByUnixName("ann", "Person", defaultOps).isNull());
    EXPECT_FALSE(joinedSchema()->supportsUnixObjects());

    saveSetting("schema", "Dynamic_Schema_2_0:4", SettingAccess::open);
    EXPECT_EQ(joinedSchema()->getZoneName(), "0123");
    const auto zones = getZoneHierarchy();
    EXPECT_EQ(zones->kind(), ZoneKind::notLoaded);
    EXPECT_EQ(zones->getSchema(0), nullptr);
    EXPECT_THROW(zones->getSchema(2), SystemException);
    try {
        loadedZoneHierarchy();
        ADD_FAILURE() << "loaded without an agent";
    } catch (const ZORVException& error) {
        EXPECT_TRUE(isConnectionFailure(error));
    }

    EXPECT_TRUE(zones->isMfaEnabled());
    saveSetting("zonekind", "classic:0123", SettingAccess::open);
    EXPECT_FALSE(zones->isMfaEnabled());
    saveSetting("zone", "4567", SettingAccess::open);
    EXPECT_TRUE(zones->isMfaEnabled());
}
