// What a program without an agent writes into zones, as other tools see it.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/locate/startup.h"
#include "base/schemas/startup.h"
#include "base/schemas/test_sample_zones.h"
#include "base/schemas/vxq_schema.h"
#include "base/zones/schema_registry.h"
#include "base/zones/zone_objects.h"

using namespace zorv;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;
using testing::UnorderedElementsAre;

namespace {

constexpr char EVE[] = "CN=eve,OU=Staff,DC=corp,DC=test";

// An administrator's binding whose adds can be made to fail.
class FailingBinding final : public ADBinding {
public:
    using ADBinding::ADBinding;

    void add(const ADObject& object) override {
        if (addsUntilFailure-- == 0) throw LDAPException("refused by the test", 53);
        ADBinding::add(object);
    }

    int addsUntilFailure = -1;
};

class ZoneWriting : public testing::Test {
protected:
    static void SetUpTestSuite() {
        startLocating();
        startSchemas();
    }

    // The schema is told the zone's GUID alone, and has to find the zone.
    ExtSchemaPtr schemaOf(const std::string& zone, const std::string& spec) {
        const ExtSchemaPtr schema = createSchema(spec, "", JOINED_ZONE_LEVEL);
        schema->setZoneName(ldbValue(sampleZoneDN(zone), "objectGUID"), true);
        return schema;
    }

    ADObject account(const std::string& dn) {
        return m_admin->fetch({.dn = dn, .attributes = {"objectCategory", "dNSHostName"}});
    }

    ADObject eveAs(const std::string& name, uint32_t uid) {
        const ADObject eve = account(EVE);
        eve["_UnixName"] = name;
        eve["_Uid"] = uid;
        eve["_LoginShell"] = "/bin/sh";
        return eve;
    }

    std::vector<std::string> evesDataIn(const std::string& zone, const std::string& attributes) {
        return ldbSearch(sampleZoneDN(zone), attributes, "(keywords=" + m_evesLink + ")");
    }

    const std::shared_ptr<FailingBinding> m_admin = std::make_shared<FailingBinding>(
        ADTarget{.domain = "corp.test"}, "Administrator", Shredder(getenv("DOMAIN_PASSWORD")));
    const std::string m_evesLink = "parentLink:" + ldbValue(EVE, "objectSid");
};

}  // namespace

TEST_F(ZoneWriting, AddsUpdatesRenamesAndRemovesAnExtensionObject) {
    const ExtSchemaPtr schema = schemaOf("classic", "Dynamic_Schema_2_0:4");
    const std::string users = "CN=Users," + sampleZoneDN("classic");
    schema->addExtendedObject(eveAs("eve", 10005), m_admin, IfExists::fail);
    EXPECT_THAT(
        evesDataIn("classic", "objectClass displayName keywords"),
        IsSupersetOf<std::string>({"dn: CN=eve," + users, "objectClass: serviceConnectionPoint",
                                   "displayName: $ZorvUserVersion2", "keywords: uid:10005",
                                   "keywords: shell:/bin/sh", "keywords: " + m_evesLink}));
    const std::string guid = ldbValue("CN=eve," + users, "objectGUID");

    const ADObject eve = account(EVE);
    schema->loadAttributes(schema->fetchExtension(eve, m_admin, defaultOps), eve);
    eve["_Uid"] = 10006;
    eve["_UnixName"] = "eve,(*)";
    schema->updateExtendedObject(eve, m_admin, Modification::replaceOrRemove);
    EXPECT_THAT(evesDataIn("classic", "keywords objectGUID"),
                UnorderedElementsAre("dn: CN=eve\\,(*)," + users, "objectGUID: " + guid,
                                     "keywords: uid:10006", "keywords: shell:/bin/sh",
                                     "keywords: " + m_evesLink));

    schema->removeExtendedObject(eve, m_admin);
    EXPECT_THAT(evesDataIn("classic", "cn"), IsEmpty());
    EXPECT_NO_THROW(schema->removeExtendedObject(eve, m_admin));
}

TEST_F(ZoneWriting, UpdatesAnExtensionObjectOfAnotherTool) {
    const std::string extension = "CN=dee@corp.test,CN=Users," + sampleZoneDN("web");
    applyLdif("dn: " + extension +
              "\nchangetype: modify\nadd: keywords\nkeywords: app_enabled:True");
    const ExtSchemaPtr schema = schemaOf("web", "Dynamic_Schema_2_0:6");
    const ADObject dee = account("CN=dee,OU=Staff,DC=corp,DC=test");
    schema->loadAttributes(schema->fetchExtension(dee, m_admin, defaultOps), dee);
    dee["_LoginShell"] = "/bin/dash";
    schema->updateExtendedObject(dee, m_admin, Modification::replaceOrRemove);
    const auto keywords = ldbSearch(extension, "keywords");
    EXPECT_THAT(keywords, IsSupersetOf({"keywords: shell:/bin/dash", "keywords: login:dee",
                                        "keywords: app_enabled:True"}));
    EXPECT_THAT(keywords, Not(Contains("keywords: shell:/bin/bash")));
}

TEST_F(ZoneWriting, ChangesNoProfileButTheOneOfTheIdentity) {
    const ExtSchemaPtr schema = schemaOf("web", "Dynamic_Schema_2_0:6");
    const auto withKey = [&](const char* name, uint32_t uid, const std::string& key) {
        const ADObject eve = eveAs(name, uid);
        eve["_AltKey"] = key;
        return eve;
    };
    const std::string key = Guid::generate().toRealMSString();
    schema->addExtendedObject(eveAs("eve", 5001), m_admin, IfExists::fail);
    schema->addExtendedObject(withKey("eve2", 5002, key), m_admin, IfExists::fail);
    const std::string users = "CN=Users," + sampleZoneDN("web");
    const auto others = [&] { return ldbSearch(users, "keywords", "(!(cn=eve2))"); };
    const auto before = others();

    schema->updateExtendedObject(withKey("eve2", 5003, key), m_admin,
                                 Modification::replaceOrRemove);
    EXPECT_EQ(others(), before);
    EXPECT_THAT(ldbSearch("CN=eve2," + users, "keywords"),
                IsSupersetOf<std::string>({"keywords: uid:5003", "keywords: altGuid:" + key}));

    // Neither has a profile here, although another account's profile has the name.
    const ADObject cy = account("CN=cy,OU=Staff,DC=corp,DC=test");
    cy["_UnixName"] = "eve";
    cy["_Uid"] = 5004;
    for (const ADObject& absent : {withKey("eve", 5004, Guid::generate().toRealMSString()), cy})
        EXPECT_THROW(schema->updateExtendedObject(absent, m_admin, Modification::replaceOrRemove),
                     NotFoundException);
    EXPECT_EQ(others(), before);

    schema->removeExtendedObject(withKey("eve2", 5003, key), m_admin);
    EXPECT_THAT(ldbSearch(users, "cn", "(cn=eve2)"), IsEmpty());
    EXPECT_EQ(others(), before);
    schema->removeExtendedObject(eveAs("eve", 5001), m_admin);
}

TEST_F(ZoneWriting, UsesTheAttributesOfRfc2307) {
    const ExtSchemaPtr schema = schemaOf("europe", "VXQ_RFC_2307:7");
    schema->addExtendedObject(eveAs("eve", 4'000'000'000), m_admin, IfExists::fail);
    EXPECT_THAT(evesDataIn("europe", "objectClass displayName uid uidNumber loginShell"),
                IsSupersetOf({"objectClass: posixAccount", "displayName: $ZorvUserVersion5",
                              "uid: eve", "uidNumber: -294967296", "loginShell: /bin/sh"}));
    EXPECT_THAT(evesDataIn("europe", "keywords"),
                ElementsAre(testing::_, "keywords: " + m_evesLink));
    EXPECT_EQ(
        m_admin->search({.filter = schema->makeExtensionIdFilter(4'000'000'000, "Person")}).size(),
        1);
}

TEST_F(ZoneWriting, KeepsTheOldExtensionObjectWhenItsReplacementFails) {
    const ExtSchemaPtr schema = schemaOf("global", "Dynamic_Schema_2_0:6");
    schema->addExtendedObject(eveAs("eve", 30010), m_admin, IfExists::replace);
    const auto before = evesDataIn("global", "keywords objectGUID");
    try {
        schema->addExtendedObject(eveAs("eve", 30011), m_admin, IfExists::fail);
        ADD_FAILURE() << "added twice";
    } catch (const LDAPException& error) {
        EXPECT_EQ(error.rc(), 68);
    }

    const ADObject tooLong = eveAs("eve", 30012);
    tooLong["_GECOS"] = std::string(300, 'x');
    try {
        schema->addExtendedObject(tooLong, m_admin, IfExists::replace);
        ADD_FAILURE() << "the directory took an item of 300 characters";
    } catch (const LDAPException& error) {
        EXPECT_NE(error.rc(), 68);
    }
    EXPECT_EQ(evesDataIn("global", "keywords objectGUID"), before);

    schema->addExtendedObject(eveAs("eve", 30013), m_admin, IfExists::replace);
    EXPECT_THAT(evesDataIn("global", "keywords"),
                UnorderedElementsAre("dn: CN=eve,CN=Users," + sampleZoneDN("global"),
                                     "keywords: login:eve", "keywords: uid:30013",
                                     "keywords: shell:/bin/sh", "keywords: " + m_evesLink));
}

TEST_F(ZoneWriting, MakesAndReplacesAComputerZone) {
    const ExtSchemaPtr schema = schemaOf("web", "Dynamic_Schema_2_0:6");
    const ADObject host = account("CN=host1,CN=Computers,DC=corp,DC=test");
    const ADObject web = schema->getZoneObject(m_admin, defaultOps);
    const std::string computers = "CN=Computers," + web.dn();
    const std::string dn = "CN=host1.corp.test:zone," + computers;
    const auto before = ldbSearch(computers, "objectGUID");

    EXPECT_THROW(schema->makeComputerZone(host, web, m_admin, IfExists::fail), AlreadyException);
    for (const int adds : {0, 3}) {
        m_admin->addsUntilFailure = adds;
        EXPECT_THROW(schema->makeComputerZone(host, web, m_admin, IfExists::replace),
                     LDAPException);
        EXPECT_EQ(ldbSearch(computers, "objectGUID"), before) << adds;
    }

    schema->makeComputerZone(host, web, m_admin, IfExists::replace);
    EXPECT_THAT(
        ldbSearch(computers, "displayName description"),
        UnorderedElementsAre("dn: " + computers, "dn: " + dn, "dn: CN=Groups," + dn,
                             "dn: CN=Users," + dn, "dn: CN=LocalGroups," + dn,
                             "dn: CN=LocalUsers," + dn, "displayName: $ZorvComputerZoneVersion1",
                             "description: schema:Dynamic_Schema_2_0",
                             "description: parentLink:" + host.sid().toMSString()));

    const ADObject zone = fetchComputerZoneObject(m_admin, web);
    schema->loadZoneSettings(zone);
    zone["_DefaultShell"] = "/bin/sh";
    schema->updateExtendedObject(zone, m_admin, Modification::replaceOrRemove);
    EXPECT_THAT(ldbSearch(dn, "-s base description"),
                testing::AllOf(testing::SizeIs(4), Contains("description: defaultshell:/bin/sh")));
}

TEST_F(ZoneWriting, LetsAComputerWriteItsOwnExtensionObject) {
    applyLdif(
        "dn: CN=host2,CN=Computers,DC=corp,DC=test\nobjectClass: computer\n"
        "sAMAccountName: host2$\ndNSHostName: host2.corp.test");
    const ExtSchemaPtr schema = schemaOf("europe", "VXQ_RFC_2307:7");
    const ADObject host = account("CN=host2,CN=Computers,DC=corp,DC=test");
    const ADObject extension = schema->addExtendedObject(host, m_admin, IfExists::fail);
    EXPECT_EQ(extension.dn(), "CN=host2.corp.test,CN=Computers," + sampleZoneDN("europe"));
    EXPECT_EQ(ldbValue(extension.dn(), "displayName"), "$ZorvComputerVersion3");
    const auto rules = [&] {
        return tokenize(outputOf("$ON_DC1 samba-tool dsacl get -H /mnt/private/sam.ldb -s "
                                 "/mnt/etc/smb.conf --objectdn='" +
                                 extension.dn() + "'"),
                        "()\n");
    };
    auto expected = rules();
    for (const std::string attribute : {"bf967993", "bf967953"})
        expected.push_back("OA;;RPWP;" + attribute + "-0de6-11d0-a285-00aa003049e2;;" +
                           host.sid().toMSString());

    schema->updateSecDesc4Extension(m_admin, host, extension);
    schema->updateSecDesc4Extension(m_admin, host, extension);
    EXPECT_THAT(rules(), testing::UnorderedElementsAreArray(expected));

    EXPECT_THROW(schema->updateSecDesc4Extension(nullptr, host, extension), ExtSchemaException);
    extension["keywords"] = "parentLink:nobody";
    EXPECT_THROW(schema->updateSecDesc4Extension(m_admin, host, extension), ExtSchemaException);
}

TEST_F(ZoneWriting, FindsZonesWithoutAnAgent) {
    applyLdif("dn: " + sampleZoneDN("s*u") + "\nobjectClass: container\n" +
              "displayName: $ZorvZoneVersion4\ndescription: nisdomain:corp");
    const auto catalog = std::make_shared<ADBinding>(*m_admin, /*globalCatalog=*/true);
    const auto namesOf = [](const char* spec, const ADBindPtr& binding, const char* name) {
        std::vector<std::string> names;
        for (const ADObject& zone : createSchema(spec, "", 1)->getZoneList(binding, name))
            names.push_back(zone.getString("_ZoneName"));
        return names;
    };
    EXPECT_THAT(namesOf(STANDARD_SCHEMA, m_admin, ""),
                UnorderedElementsAre("classic", "version2", "web", "global"));
    EXPECT_THAT(namesOf(RFC_2307_SCHEMA, catalog, ""), UnorderedElementsAre("rfc2307", "europe"));
    EXPECT_THAT(namesOf(GENERIC_SCHEMA, m_admin, "s*u"), ElementsAre("s*u"));
    EXPECT_THAT(namesOf(GENERIC_SCHEMA, m_admin, "*"), IsEmpty());

    const ExtSchemaPtr web = schemaOf("web", "Dynamic_Schema_2_0:6");
    const ADObject zone = web->getZoneObject(web->getExtensionBinding(catalog), defaultOps);
    EXPECT_EQ(web->getParentZoneObject(catalog, zone, defaultOps).getString("_Schema"),
              RFC_2307_SCHEMA);

    const ExtSchemaPtr lost = createSchema(STANDARD_SCHEMA, "", 2);
    lost->setZoneName(Guid::generate().toString(), true);
    EXPECT_THROW(lost->getZoneContainer(m_admin), NotFoundException);
}
