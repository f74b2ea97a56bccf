// The zone whose accounts carry their Unix data themselves.
#include "base/agent/cli_agent.h"
#include "base/dns/test_clock.h"
#include "base/foundation/setting.h"
#include "base/schemas/sfu_schema.h"
#include "base/schemas/test_sample_zones.h"
#include "base/zones/schema_registry.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/unix_entries.h"
#include "tests/directory/zone_editing.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

const std::string ANN = "ann:x:14001:24001:Ann Archer:/nis/ann:/bin/sh";

// The controller's schema lacks most attributes of SFU 3.0.
void addSfu30Attributes() {
    inDirectory(R"py(
from samba.auth import system_session
from samba.param import LoadParm
from samba.samdb import SamDB
lp = LoadParm("/mnt/etc/smb.conf")
lp.set("dsdb:schema update allowed", "yes")
sam = SamDB("/mnt/private/sam.ldb", lp=lp, session_info=system_session())
schema = sam.get_schema_basedn()
NUMBER, TEXT = ("2.5.5.9", "2"), ("2.5.5.5", "22")
kinds = dict(UidNumber=NUMBER, GidNumber=NUMBER, Gecos=TEXT, HomeDirectory=TEXT, LoginShell=TEXT)
for number, (name, (syntax, om)) in enumerate(kinds.items()):
    sam.add({"dn": f"CN=msSFU30{name},{schema}", "objectClass": "attributeSchema",
             "lDAPDisplayName": "msSFU30" + name, "attributeID": f"1.3.6.1.4.1.32473.1.{number}",
             "attributeSyntax": syntax, "oMSyntax": om, "isSingleValued": "TRUE"})
sam.set_schema_update_now()
for kind in "User", "Group":
    sam.modify_ldif(f"dn: CN={kind},{schema}\nchangetype: modify\nadd: mayContain\n"
                    + "".join(f"mayContain: msSFU30{name}\n" for name in kinds))
sam.set_schema_update_now()
)py");
}

// Gives the zone these items, besides its schema and NIS domain.
void describeZone(const std::string& items) {
    editZones("change('" + sampleZoneDN("sfu") +
              "', description=['schema:SFU_3_0', 'nisdomain:corp', " + items + "])");
}

std::shared_ptr<ADBinding> administratorsBinding() {
    outputOf("echo $DOMAIN_PASSWORD | kinit -c /tmp/admin.ccache Administrator");
    const auto binding =
        std::make_shared<ADBinding>(ADTarget{.domain = "corp.test"}, "FILE:/tmp/admin.ccache");
    binding->connect();
    return binding;
}

ExtSchemaPtr schemaOfZone(const char* spec) {
    const ExtSchemaPtr schema = createSchema(spec, sampleZoneDN("sfu"), JOINED_ZONE_LEVEL);
    schema->setZoneName(ldbValue(sampleZoneDN("sfu"), "objectGUID"), false);
    return schema;
}

class SfuZone : public SampleAgentTest {
protected:
    ShiftedClock m_clock;
};

TEST_F(SfuZone, ListsWhatItLooksUpInItsNisDomain) {
    startAgent("sfu");
    EXPECT_EQ(loadSetting("sfudomain"), "corp");
    EXPECT_EQ(passwdEntry(findUserByUID(14001)), ANN);
    EXPECT_EQ(groupEntryByName("staff"), "staff:x:24001:ann,bob");
    for (const char* stranger : {"cy", "cy@corp.test", "eve", "*"})
        EXPECT_EQ(passwdEntryByName(stranger), "") << stranger;
    EXPECT_EQ(passwdEntry(findUserByUID(14003)), "");

    const auto expectListings = [](CacheOps ops) {
        EXPECT_THAT(checkedListing(DSObjectType_User, ops), UnorderedElementsAre("ann", "bob"));
        EXPECT_THAT(checkedListing(DSObjectType_Group, ops),
                    UnorderedElementsAre("staff", "developers"));
    };
    expectListings(CacheOps::store);
    expectListings(defaultOps);
    goOffline();
    restartAgent();
    expectListings(defaultOps);
    goOnline();
    m_clock.advance(2h);
    expectListings(defaultOps);

    EXPECT_TRUE(schemaOfZone(SFU_SCHEMA)
                    ->getExtensionObjects({"<GUID=00>;CN=contact"}, {}, defaultOps, ExtType::user)
                    .empty());
    ASSERT_EQ(schemaOfZone(SFU_SCHEMA)->getZoneList({}).size(), 1u);
}

// Each computer may create accounts below itself, and give them any names and ids.
TEST_F(SfuZone, TakesNoAccountThatAComputerHasMade) {
    editZones(R"py(
def add(name, parent, uid, **more):
    sam.add(dict(more, dn="CN=%s,%s" % (name, parent), uid=name, uidNumber=str(uid),
                 gidNumber="24001", msSFU30NisDomain="corp", unixHomeDirectory="/h",
                 loginShell="/bin/sh"))
EVIL = "CN=evil,CN=Computers,DC=corp,DC=test"
sam.add({"dn": EVIL, "objectClass": "computer", "sAMAccountName": "evil$"})
for category in "Person", "Computer":
    for name, uid in ("mallory", 1000), ("twin", 14001):
        add(name + category, EVIL, uid, objectClass="msDS-GroupManagedServiceAccount",
            sAMAccountName=name + category + "$", objectCategory="CN=%s,%s" % (
                category, sam.get_schema_basedn()), **{"msDS-ManagedPasswordInterval": "30"})
# Nor does an account that such an account contains.
add("inner", "CN=malloryPerson," + EVIL, 1001, objectClass="msDS-GroupManagedServiceAccount",
    sAMAccountName="inner$", objectCategory="CN=Person," + str(sam.get_schema_basedn()),
    **{"msDS-ManagedPasswordInterval": "30"})
# Whoever owns a computer object can call it a person, or hide it like a hardened container.
PERSON = "CN=Person," + str(sam.get_schema_basedn())
COMPUTERS = "CN=Computers,DC=corp,DC=test"
add("posing", COMPUTERS, 1002, objectClass="computer", sAMAccountName="posing$",
    objectCategory=PERSON)
UNREADABLE = ndr_pack(security.descriptor.from_sddl(
    "D:P(A;CI;GA;;;SY)(A;;LC;;;AU)(A;CIIO;GR;;;AU)", security.dom_sid(sam.get_domain_sid())))
sam.add({"dn": "CN=hidden," + COMPUTERS, "objectClass": "computer", "sAMAccountName": "hidden$",
         "nTSecurityDescriptor": UNREADABLE})
add("shade", "CN=hidden," + COMPUTERS, 1003, objectClass="msDS-GroupManagedServiceAccount",
    sAMAccountName="shade$", objectCategory=PERSON, **{"msDS-ManagedPasswordInterval": "30"})
sam.add({"dn": "CN=vault," + COMPUTERS, "objectClass": "container",
         "nTSecurityDescriptor": UNREADABLE})
add("carl", "CN=vault," + COMPUTERS, 14009, objectClass="user", sAMAccountName="carl")
# Some directories hide the class of all accounts.
CLASSLESS = ndr_pack(security.descriptor.from_sddl(
    "D:P(OD;;RP;bf9679e5-0de6-11d0-a285-00aa003049e2;;AU)(A;;GA;;;SY)(A;;GR;;;AU)",
    security.dom_sid(sam.get_domain_sid())))
add("veiled", COMPUTERS, 1004, objectClass="computer", sAMAccountName="veiled$",
    objectCategory=PERSON, nTSecurityDescriptor=CLASSLESS)
add("dora", COMPUTERS, 14010, objectClass="user", sAMAccountName="dora",
    nTSecurityDescriptor=CLASSLESS)
)py");
    startAgent("sfu");
    for (const char* name :
         {"malloryPerson", "malloryComputer", "inner", "posing", "shade", "veiled"})
        EXPECT_EQ(passwdEntryByName(name), "") << name;
    EXPECT_EQ(passwdEntry(findUserByUID(1000)), "");
    EXPECT_EQ(passwdEntry(findUserByUID(14001)), ANN);
    EXPECT_EQ(passwdEntryByName("carl"), "carl:x:14009:24001:carl:/h:/bin/sh");
    EXPECT_THAT(checkedListing(DSObjectType_User, CacheOps::store),
                UnorderedElementsAre("ann", "bob", "carl", "dora"));
    editZones(
        "for name in 'evil', 'posing', 'hidden', 'vault', 'veiled', 'dora':\n"
        "    sam.delete('CN=%s,CN=Computers,DC=corp,DC=test' % name, ['tree_delete:0'])");
}

TEST_F(SfuZone, FollowsTheZonesOwnMappingAndSearchBase) {
    const std::string names =
        "'MapUserName:sAMAccountName', 'MapUserId:employeeID', 'MapUserGid:gidNumber', "
        "'MapLoginShell:loginShell', 'MapGecos:userPrincipalName', "
        "'MapHomeDirectory:unixHomeDirectory', 'MapGroupName:cn', ";
    editZones("change(account('ann').dn, employeeID='777')");
    describeZone(names + "'MapGroupId:gidNumber'");
    startAgent("sfu");
    EXPECT_EQ(passwdEntry(findUserByUID(777)), "ann:x:777:24001:ann@corp.test:/nis/ann:/bin/sh");
    EXPECT_EQ(passwdEntry(findUserByUID(14002)), "");

    describeZone(names);
    EXPECT_THROW(schemaOfZone(SFU_SCHEMA)->loadSchemaMappings(administratorsBinding()),
                 ZoneBadMapException);

    describeZone(
        "'searchBase:OU=People,DC=child,DC=corp,DC=test', 'searchBase:ou=staff,dc=corp,dc=test'");
    m_clock.advance(2h);
    restartAgent();
    EXPECT_EQ(passwdEntryByName("ann"), ANN);

    describeZone("'searchBase:OU=People,DC=corp,DC=test'");
    m_clock.advance(2h);
    restartAgent();
    EXPECT_EQ(passwdEntryByName("ann"), "");
    describeZone("");
}

TEST_F(SfuZone, WritesTheFamilyThatTheDirectoryHas) {
    startAgent("sfu");
    const ADBindPtr admin = administratorsBinding();
    const ExtSchemaPtr schema = schemaOfZone(SFU_V1_SCHEMA);
    const std::string dn = "CN=admins,OU=Staff,DC=corp,DC=test",
                      renamed = "CN=wheels,OU=Staff,DC=corp,DC=test";
    const ADObject group = admin->fetch({.dn = dn, .attributes = {"cn", "objectCategory"}});
    group["_UnixName"] = "wheels";
    group["_Gid"] = 3000000000u;
    const ADObject written = schema->addExtendedObject(group, admin, IfExists::fail);
    EXPECT_THAT(ldbSearch(renamed, "gidNumber msSFU30Name msSFU30NisDomain"),
                ElementsAre("dn: " + renamed, "gidNumber: -1294967296", "msSFU30NisDomain: corp"));
    EXPECT_EQ(groupEntry(findGroupByGID(3000000000u, PrivateGroups::include)),
              "wheels:x:3000000000:ann");

    for (int again = 0; again < 2; ++again) schema->removeExtendedObject(written, admin);
    EXPECT_THAT(ldbSearch(renamed, "gidNumber msSFU30NisDomain"),
                ElementsAre("dn: " + renamed, "gidNumber: -1294967296"));
}

TEST_F(SfuZone, PassesItsAccountsOnToAChildZone) {
    const auto linkTo = [](const std::string& zone) {
        return "parentLink:" + ldbValue(sampleZoneDN(zone), "objectGUID") + "@corp.test";
    };
    const std::string global = linkTo("global");
    editZones("zone, parent = '" + sampleZoneDN("middle") + "', '" + global + R"('
sam.add({"dn": zone, "objectClass": "container", "displayName": "$ZorvZoneVersion9",
         "description": ["schema:SFU_3_0", "nisdomain:corp", parent]})
sam.add({"dn": "CN=Authorization," + zone, "objectClass": "msDS-AzAdminManager"})
application = "CN=SystemAuthorization,CN=Authorization," + zone
sam.add({"dn": application, "objectClass": "msDS-AzApplication",
         "msDS-AzApplicationName": "SystemAuthorization"})
for kind in "Op", "Task", "Role":
    sam.add({"dn": f"CN=Az{kind}ObjectContainer-SystemAuthorization,{application}",
             "objectClass": "container"})
add_group("legacy")
change(account("legacy").dn, msSFU30NisDomain="corp", gidNumber="40003"))");
    applyLdif("dn: " + sampleZoneDN("europe") + "\nchangetype: modify\ndelete: description\n" +
              "description: " + global + "\n-\nadd: description\ndescription: " + linkTo("middle"));
    startAgent("web");
    EXPECT_EQ(groupEntryByName("legacy"), "legacy:x:40003:");
    EXPECT_EQ(groupEntryByName("company"), "") << "has the same gid, but in a farther zone";
    EXPECT_THAT(checkedListing(DSObjectType_Group), testing::IsSupersetOf({"legacy", "staff"}));
    EXPECT_EQ(passwdEntry(findUserByUID(14002)), "") << "a nearer zone gives bob another uid";
    EXPECT_FALSE(settingExists("sfudomain"));
    editZones("sam.delete(account('legacy').dn)");
}

// Runs in a process of its own. Exits with 0 when all went well.
[[noreturn]] void lookUpWithoutHavingJoined() {
    const std::string dn = sampleZoneDN("sfu");
    const CliZone zone{dn, Guid::fromString(ldbValue(dn, "objectGUID")).toString(), SFU_SCHEMA};
    CreateCLIAgent(administratorsBinding(), zone, "FILE:/tmp/admin.ccache");
    _exit(passwdEntryByName("ann") == ANN && loadSetting("sfudomain") == "corp" ? 0 : 1);
}

TEST_F(SfuZone, ServesTheAgentOfACommandLineProgram) {
    EXPECT_EXIT(lookUpWithoutHavingJoined(), testing::ExitedWithCode(0), "");
    EXPECT_FALSE(settingExists("sfudomain"));
}

// The last test, since the schema cannot be changed back.
TEST_F(SfuZone, ReadsBothFamiliesSideBySide) {
    stopController("DC1");
    addSfu30Attributes();
    editZones(R"(
change(account("eve").dn, msSFU30NisDomain="corp", msSFU30Name="evie", msSFU30UidNumber="14005",
       msSFU30GidNumber="24003", msSFU30Gecos="Old Eve", msSFU30HomeDirectory="/old/eve",
       msSFU30LoginShell="/bin/csh")
change(account("company").dn, msSFU30NisDomain="corp", msSFU30Name="firm", msSFU30GidNumber="24003"))");
    startController("DC1");
    startAgent("sfu");
    EXPECT_EQ(passwdEntryByName("evie"), "evie:x:14005:24003:Old Eve:/old/eve:/bin/csh");
    EXPECT_EQ(passwdEntryByName("ann"), ANN);
    EXPECT_EQ(groupEntry(findGroupByGID(24003, PrivateGroups::include)), "firm:x:24003:ann,bob");
    EXPECT_THAT(checkedListing(DSObjectType_User), UnorderedElementsAre("ann", "bob", "evie"));

    const SchemaSearch search =
        schemaOfZone(SFU_SCHEMA)
            ->transformSchemaSearchFilter("_Uid", "(&(objectCategory=person)(_Uid>=14002))");
    std::vector<std::string> found;
    for (const ADObject& user :
         administratorsBinding()->search({.filter = search.filter, .attributes = {"cn"}}))
        found.push_back(user.getString("cn"));
    EXPECT_THAT(found, UnorderedElementsAre("bob", "eve"));

    configure("quorad.sfu.schema.force.mssfu30: TRUE");
    m_clock.advance(2h);
    EXPECT_EQ(passwdEntryByName("ann"), "");
}

}  // namespace
}  // namespace zorv
