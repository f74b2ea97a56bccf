// The NIS maps of tests/domain/40-nis-maps.ldif, beside the C library reading the same lines.

#include <ldap.h>

#include <fstream>

#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/nameservice/find_by_filter.h"
#include "base/nameservice/map_finders.h"
#include "base/nameservice/netgroups.h"
#include "base/schemas/test_sample_zones.h"
#include "tests/agent_console/map_entries.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/search_hook.h"

using namespace zorv;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAreArray;

namespace {

// The suffix that LocalFile looks for in the LDIF lines and under which addEntry puts new entries,
// so both work on the same zone.
const std::string MAPS = "CN=NisMaps," + sampleZoneDN("classic");

// Makes the map's entries the file /etc/MAP, until the end of the scope.
class LocalFile final {
public:
    // Only one object may exist at a time, since the saved copy has a fixed name and a second
    // constructor would overwrite it. The touch lets the copy succeed when the file doesn't exist;
    // such a file stays behind empty.
    explicit LocalFile(const std::string& map) : m_map(map) {
        outputOf("touch /etc/" + map + " && cp /etc/" + map + " /tmp/saved-map");
        std::ifstream ldif(getenv("SOURCE") + std::string("/tests/domain/40-nis-maps.ldif"));
        std::ofstream file("/etc/" + map);
        std::string dn, key;
        for (std::string line; std::getline(ldif, line);) {
            // Takes what follows ": ", so "description: ann" gives "ann" from position 11 + 2.
            // Without a separator npos + 2 wraps to 1, and the minimum keeps that within the line:
            // for an empty line it gives 0, where substr(1) would throw.
            const std::string value = line.substr(std::min(line.find(": ") + 2, line.size()));
            if (line.starts_with("dn: ")) dn = value;
            if (line.starts_with("description: ")) key = value;
            // A line is written when adminDescription is reached, so the dn and description of an
            // entry have to come before it in the LDIF.
            if (!line.starts_with("adminDescription: ") || !dn.ends_with("CN=" + map + "," + MAPS))
                continue;
            // The text of a netgroup doesn't repeat its name, which the file needs in front. An
            // alias gets its key only if the text doesn't start with it already.
            if (map == "netgroup") file << key << ' ';
            if (map == "aliases" && !value.starts_with(key)) file << key << ": ";
            file << value << '\n';
        }
    }
    ~LocalFile() { outputOf("cp /tmp/saved-map /etc/" + m_map); }

    // "-s files" keeps getent to the local files, so that it never asks the agent. The quotes keep
    // the shell from interpreting keys such as "*", and "|| true" turns the failure for an unknown
    // key into an empty list.
    Texts getent(const std::string& key = {}) const {
        const std::string argument = key.empty() ? "" : " '" + key + "'";
        return tokenize(outputOf("getent -s files " + m_map + argument + " || true"), "\n");
    }

private:
    const std::string m_map;
};

// Makes answers comparable whose words differ only in order, spacing or line breaks.
Texts sortedWords(const Texts& lines) {
    Texts words = tokenize(joinStrings(lines, " "), " ");
    std::ranges::sort(words);
    return words;
}

// Gives "none" for a netgroup that isn't there, so that it differs from the empty list of one
// without triples. Exceptions pass through to the caller.
Texts triplesOf(const std::string& name) {
    const ADObject netgroup = findNetgroupByName(name);
    if (!isUsable(netgroup)) return {"none"};
    expandTriples(netgroup);
    return netgroup["_ngrAllTriples"].getValues();
}

// The name of the entry is a new GUID, so keys that differ only in case, such as "udp" and "UDP",
// don't collide, and a key with colons needs no escaping in the DN.
void addEntry(const std::string& map, const std::string& key, const std::string& text) {
    applyLdif("dn: CN=" + Guid::generate().toString() + ",CN=" + map + "," + MAPS +
              "\nobjectClass: classStore\ndescription: " + key + "\nadminDescription: " + text);
}

// Gives the parent zone of "web" a map that "web" itself doesn't have.
void addParentMap() {
    const std::string maps = "CN=NisMaps," + sampleZoneDN("global");
    const std::string home = "CN=auto.home," + maps;
    // Containers come before what they contain, because the records are applied in order and an
    // entry can't be added without its parent.
    applyLdif("dn: " + maps + "\nobjectClass: container\n\ndn: " + home +
              "\nobjectClass: container\ndisplayName: $ZorvAutomountMapVersion1\n\ndn: CN=1," +
              home + "\nobjectClass: classStore\ndescription: ann\n" +
              "adminDescription: gamma:/export/ann\ndisplayName: $ZorvAutomountVersion1");
}

class NisMaps : public SampleAgentTest {
protected:
    ~NisMaps() override { stopAgent(); }

    ShiftedClock m_clock;
};

TEST_F(NisMaps, AnswerAsGetentDoesFromFiles) {
    const struct {
        std::string map;
        Texts present, absent;
    } cases[] = {
        {"protocols", {"tcp", "TCP", "6", "rdp", "Chaos-Net", "16"}, {"Tcp", "1", "7", "control"}},
        {"rpc", {"nfs", "sunrpc", "100000", "100008"}, {"port", "10000"}},
        {"networks", {"lab", "testnet", "10.1.0.0", "192.168.7.0"}, {"10.2.0.0", "test"}},
        {"services",
         {"ssh", "22", "22/tcp", "domain", "domain/udp", "53/udp", "514/tcp", "514/udp", "rsh",
          "cmd/tcp", "rtmp"},
         {"ssh/udp", "2", "222", "cmd/udp", "SSH"}},
        {"hosts",
         {"alpha", "ALPHA.lab", "first", "alphabet", "10.1.2.3", "10.1.2.30", "six", "2001:db8::1",
          "2001:db8:0::0011"},
         {"alp", "al*", "10.1.2.4", "2001:db8::111", "old"}},
        {"ethers",
         {"alpha", "beta", "08:00:20:01:02:03", "0:1a:2b:3:4:5", "10:1A:2b:13:4:5"},
         {"0:1b:2b:3:4:5", "bet"}},
        {"aliases", {"staff", "STAFF", "postmaster"}, {"ann"}},
    };
    startAgent();
    // The row is copied, since the table is const and the list of absent keys grows below.
    for (auto [map, present, absent] : cases) {
        // These characters have a meaning in LDAP filters. As keys they must be taken literally
        // and find nothing in any of the maps.
        absent.insert(absent.end(), {"*", "a)(cn=*", "\\"});
        // All answers of the agent are collected before LocalFile replaces the file in /etc, so
        // that file can't have any part in them.
        std::map<std::string, Texts> ours;
        for (const Texts& keys : {present, absent})
            for (const std::string& key : keys) ours[key] = lookUpInMap(map, key);
        const Texts listing = listMap(map);

        const LocalFile file(map);
        for (const auto& [key, lines] : ours) {
            EXPECT_EQ(lines, file.getent(key)) << map << ' ' << key;
            // Agreement with getent alone would also hold if both found nothing. So an answer has
            // to be empty exactly for the absent keys, compared with case because "TCP" is present
            // and "Tcp" is not.
            EXPECT_EQ(lines.empty(), listContains(absent, key, Case::exact)) << map << ' ' << key;
        }
        // The C library lists no ethers and no IPv6 hosts.
        if (map == "hosts" || map == "ethers")
            EXPECT_EQ(listing.size(), map == "hosts" ? 4u : 3u);
        else
            EXPECT_THAT(listing, UnorderedElementsAreArray(file.getent())) << map;
    }
}

TEST_F(NisMaps, ThatGetentDoesNotKnowGiveTheirLines) {
    const std::string project = "dev:100:Developers:ann,bob:staff:task.max-lwps=100";
    const std::string ls = "Admin:suser:cmd:::/usr/bin/ls:euid=0";
    const std::string sbin = "Admin:suser:cmd:::/usr/sbin/*:uid=0", all = "All:suser:cmd:::*:";
    // Each key must give all the lines of its row, and the listing the same lines. The row of
    // exec_attr has no keys because they have a form of their own, tested below; "auto.none" shows
    // that an unknown map is empty and no error.
    const struct {
        std::string map;
        Texts keys, lines;
    } cases[] = {
        {"audit_user", {"ann"}, {"ann:lo,ad:no"}},
        {"prof_attr", {"Admin"}, {"Admin:::Administrator:auths=site.*"}},
        {"auth_attr", {"site.print"}, {"site.print:::Print:Use the printers:help=print.html"}},
        {"user_attr", {"ann"}, {"ann::::profiles=Admin"}},
        {"project", {"dev", "100"}, {project}},
        {"bootparams", {"alpha", "Alpha"}, {"alpha root=beta:/export/alpha"}},
        {"netmasks", {"10.1.0.0"}, {"10.1.0.0 255.255.0.0"}},
        {"printers", {"lp", "laser"}, {"lp|laser|office:bsdaddr=beta,lp:"}},
        {"exec_attr", {}, {ls, sbin, all}},
        {"auto.home", {}, {"ann beta:/export/ann", "* alpha:/export/&"}},
        {"auto.none", {}, {}},
    };
    startAgent();
    for (const auto& [map, keys, lines] : cases) {
        for (const std::string& key : keys) EXPECT_EQ(lookUpInMap(map, key), lines) << key;
        EXPECT_THAT(listMap(map), UnorderedElementsAreArray(lines)) << map;
        // Only auto.home has an entry whose key is "*". Elsewhere the character must not act as a
        // wildcard.
        if (map != "auto.home") {
            EXPECT_THAT(lookUpInMap(map, "*"), IsEmpty()) << map;
        }
    }
    EXPECT_THAT(lookUpInMap("prof_attr", "admin"), IsEmpty());
    EXPECT_THAT(lookUpInMap("auto.home", "*"), ElementsAre("* alpha:/export/&"));
    // The "*" line is given only to those who ask for it by that key, not in place of a key that
    // is missing.
    EXPECT_THAT(lookUpInMap("auto.home", "bob"), IsEmpty());

    const std::pair<const char*, Texts> commands[] = {{"Admin:suser:cmd", {ls, sbin}},
                                                      {":suser:cmd:/usr/bin/ls", {ls}},
                                                      {":suser:cmd:/usr/sbin/ip", {sbin}},
                                                      {":suser:cmd:/bin/sh", {all}},
                                                      {"Admin:suser:cmd:/bin/sh", {}},
                                                      {":other:cmd:/usr/bin/ls", {}},
                                                      {":suser:act:x", {}}};
    for (const auto& [key, lines] : commands)
        EXPECT_THAT(lookUpInMap("exec_attr", key), UnorderedElementsAreArray(lines)) << key;
}

TEST_F(NisMaps, AnswerTheFiltersOfClients) {
    // Escapes are decoded before comparing: \61nn is "ann", and \2a the literal key "*". Filters
    // for presence or for a prefix, such as (_hostName=alpha*), find nothing but are no error. The
    // keys are the descriptions of the entries found, so the two exec_attr lines of "Admin" give
    // that name twice, while two spellings of one network give "lab" once.
    const struct {
        DSObjectType type;
        std::string filter;
        Texts keys;
    } cases[] = {
        {DSObjectType_Protocol, "(&(objectClass=ipProtocol)(_protoNumber=17))", {"udp"}},
        {DSObjectType_Protocol, "(_protoName=*)", {}},
        {DSObjectType_Host, "(_hostIpaddr=2001:db8:0:0::11)", {"2001:db8::11"}},
        {DSObjectType_Host, "(_hostName=alpha*)", {}},
        {DSObjectType_Net, "(|(_netNet=10.1.0.0)(_netNet=10.1))", {"lab"}},
        {DSObjectType_Service, "(&(_servicePort=514)(_serviceProto=udp))", {"syslog"}},
        {DSObjectType_Printer, "(|(_printerName=lp)(_printerAliases=lp))", {"lp"}},
        {DSObjectType_UserAttr, "(_userAttrName=\\61nn)", {"ann"}},
        {DSObjectType_ExecAttr,
         "(&(_execAttrName=Admin)(_execAttrPolicy=suser)(_execAttrType=cmd))",
         {"Admin", "Admin"}},
        {DSObjectType_ExecAttr,
         "(&(_execAttrPolicy=suser)(_execAttrType=cmd)(_execAttrId=/usr/sbin/ip))",
         {"Admin"}},
        {DSObjectType_ExecAttr,
         "(&(_execAttrName=Admin)(_execAttrPolicy=suser)(_execAttrType=cmd)(_execAttrId=/bin/sh))",
         {}},
        {DSObjectType_Automount, "(_automountKey=\\2a)", {"*"}},
        {DSObjectType_Netgroup, "(_ngrTriples=(ALPHA,,))", {"servers"}},
        {DSObjectType_Netgroup, "(&(_ngrName=people)(_ngrTriples=\\28*,guest,*\\29))", {"people"}},
        {DSObjectType_Netgroup, "(_ngrTriples=(\\2a,,))", {}},
        {DSObjectType_Netgroup, "(_ngrTriples=(beta,-,lab))", {"servers"}},
        {DSObjectType_Netgroup, "(_ngrTriples=(beta,*,lab))", {"servers"}},
        {DSObjectType_Netgroup, "(_ngrTriples=(alpha,*,lab))", {}},
    };
    startAgent();
    // One base serves all types. Automount takes its map from it, despite the leading space, and
    // is refused below when the base is empty; the other types find their entries regardless of
    // it.
    for (const auto& [type, filter, keys] : cases) {
        Texts found;
        for (const ADObject& entry : findByFilter(type, " OU=auto.home,dc=x", filter))
            found.push_back(entry.getString("description"));
        EXPECT_EQ(found, keys) << filter;
    }
    EXPECT_EQ(findByFilter(DSObjectType_AutoMap, "", "(ou=auto.home)").at(0).getString("ou"),
              "auto.home");
    EXPECT_EQ(findByFilter(DSObjectType_Shadow, "", "(_UnixName=ann)").size(), 1u);

    // What can't be answered must fail with a code, so that clients don't take it for an empty
    // result. A printer may be asked by name and alias together only with the same value, as with
    // "lp" above; two different values are refused.
    const std::tuple<DSObjectType, const char*, int> refused[] = {
        {DSObjectType_Group, "(cn=a)", LDAP_NOT_SUPPORTED},
        {DSObjectType_Printer, "(&(_printerName=a)(_printerAliases=b))", LDAP_NOT_SUPPORTED},
        {DSObjectType_Rpc, "(cn=a)", LDAP_INVALID_SYNTAX},
        {DSObjectType_Rpc, "(_rpcName=a", LDAP_INVALID_SYNTAX},
        {DSObjectType_Automount, "(_automountKey=a)", LDAP_INVALID_SYNTAX},
        {DSObjectType_Ether, "(_etherAddr=0:1:2:3:4)", 5},
    };
    for (const auto& each : refused)
        EXPECT_EQ(errorCodeOf([&] { findByFilter(get<0>(each), "", get<1>(each)); }), get<2>(each))
            << get<1>(each);
}

TEST_F(NisMaps, HaveWholeNetgroupsFromAnyPointOfACircle) {
    startAgent();
    const LocalFile file("netgroup");
    for (const char* name : {"servers", "north", "west", "south", "east", "North", "*"})
        EXPECT_EQ(sortedWords(lookUpInMap("netgroup", name)), sortedWords(file.getent(name)))
            << name;
    // All four members of the circle give their triples, each once and in sorted order, though the
    // way leads back to "west".
    EXPECT_THAT(triplesOf("west"), ElementsAre("(e,,)", "(n,,)", "(s,,)", "(w,,)"));
    EXPECT_EQ(listMap("netgroup").size(), 6u);
}

TEST_F(NisMaps, TellWhatIsNotThereFromWhatCannotBeAsked) {
    // The member "servers" matters later: nothing in this test reads it before the outage. The
    // number of "broken" is not numeric, so its entry exists but is never given as an answer.
    addEntry("netgroup", "partly", "east servers");
    addEntry("protocols", "broken", "broken 6x");
    addEntry("protocols", "UDP", "UDP 117");
    startAgent();
    EXPECT_THAT(lookUpInMap("protocols", "broken"), IsEmpty());
    // Two protocols whose names differ only in case must each be found by their exact name.
    for (const auto& [name, number] : {std::pair{"udp", "17"}, {"UDP", "117"}})
        EXPECT_EQ(findByFilter(DSObjectType_Protocol, "", VS("(_protoName=%s)", name))
                      .at(0)
                      .getString("_protoNumber"),
                  number);
    // These calls also fill the cache, and only what they read can be answered once the agent is
    // offline.
    const Texts circle = triplesOf("north"), people = triplesOf("people"),
                services = listMap("services");
    ASSERT_TRUE(isUsable(findNetgroupByName("partly")));

    goOffline();
    // Two hours make the cached answers old, so they are given because no controller can be asked,
    // not because they are still fresh.
    m_clock.advance(2h);
    EXPECT_EQ(triplesOf("north"), circle);
    EXPECT_EQ(triplesOf("people"), people);
    EXPECT_EQ(listMap("services"), services);
    EXPECT_THAT(triplesOf("missing"), ElementsAre("none"));
    // The entry itself is cached and "east" was read with the circle, but "servers" was not. An
    // error has to come instead of a list with only the triples of "east".
    EXPECT_THROW(triplesOf("partly"), ZORVException);
    // Nothing was asked of the rpc map while online, so neither a lookup nor a listing may claim
    // that it is empty.
    EXPECT_THROW(findRpcByNumber(100003), ZORVException);
    EXPECT_THROW(listMap("rpc"), ZORVException);
}

TEST_F(NisMaps, AreKnownAfterAStartWithoutControllerThatFollowsALongRun) {
    addParentMap();
    // The zone "web" gets its auto.home from the parent "global", so the inherited map is put
    // through the same outage as an own one.
    for (const std::string zone : {"classic", "web"}) {
        startAgent(zone);
        const auto home = [] { return lookUpInMap("auto.home", "ann"); };
        const Texts line = home();
        EXPECT_THAT(line, SizeIs(1)) << zone;
        // The sweep of old negative entries is one of the calls.
        m_clock.advance(3h);
        makePeriodicCalls();

        goOffline();
        EXPECT_EQ(home(), line) << zone;
        // After the restart the answer can come only from what was stored, as there is still no
        // controller.
        restartAgent();
        EXPECT_EQ(home(), line) << zone;
        // The next zone of the loop has to start with a controller, because its first answer isn't
        // known yet.
        goOnline();
        stopAgent();
    }
}

// The sweep also removes what is known of missing members, such as that of "west".
TEST_F(NisMaps, KeepNetgroupsWithMissingMembersInAnOutageThatFollowsALongRun) {
    startAgent();
    const Texts circle = triplesOf("north");
    m_clock.advance(3h);
    makePeriodicCalls();
    // From here on no member can be looked up again. That the missing one is no longer on record
    // must not turn the whole circle into an error.
    goOffline();
    EXPECT_EQ(triplesOf("north"), circle);
    restartAgent();
    EXPECT_EQ(triplesOf("north"), circle);
}

TEST_F(NisMaps, FollowEntriesThatAreCorrectedOrMovedAway) {
    const std::string entry = "dn: CN=changing,CN=rpc," + MAPS;
    const std::string netgroup = "dn: CN=leaving,CN=netgroup," + MAPS;
    const std::string otherMaps = "CN=NisMaps," + sampleZoneDN("rfc2307");
    // The text "ypx x" has no valid number, so the entry gives no answer until it is corrected.
    // The containers of the other zone are made here because the move below needs a target.
    applyLdif(entry + "\nobjectClass: classStore\ndescription: ypx\nadminDescription: ypx x\n\n" +
              netgroup + "\nobjectClass: classStore\ndescription: leaving\n" +
              "adminDescription: (l,,)\n\ndn: " + otherMaps + "\nobjectClass: container\n\n" +
              "dn: CN=netgroup," + otherMaps + "\nobjectClass: container");
    startAgent();
    EXPECT_THAT(lookUpInMap("rpc", "ypx"), IsEmpty());
    EXPECT_THAT(triplesOf("leaving"), ElementsAre("(l,,)"));

    applyLdif(entry + "\nchangetype: modify\nreplace: adminDescription\nadminDescription: ypx 7");
    // A move keeps the identity of the entry, so the agent has to notice that an object it has
    // cached no longer lies in its own zone.
    applyLdif(netgroup + "\nchangetype: modrdn\nnewrdn: CN=leaving\ndeleteoldrdn: 1\n" +
              "newsuperior: CN=netgroup," + otherMaps);
    // Both earlier answers have to become old: the triples of "leaving" and also the empty answer
    // for "ypx".
    m_clock.advance(2h);
    EXPECT_THAT(sortedWords(lookUpInMap("rpc", "ypx")), ElementsAre("7", "ypx"));
    EXPECT_THAT(triplesOf("leaving"), ElementsAre("none"));
}

TEST_F(NisMaps, FindAnIPv6HostWhicheverZerosItLeavesOut) {
    // Both spellings stand for fd00:0:0:5:0:0:6:0. The stored one shortens the second pair of
    // zeros and the one asked for the first, so comparing texts would not find it.
    addEntry("hosts", "fd00:0:0:5::6:0", "fd00:0:0:5::6:0 zeros");
    startAgent();
    EXPECT_THAT(lookUpInMap("hosts", "fd00::5:0:0:6:0"), ElementsAre(testing::EndsWith(" zeros")));
}

TEST_F(NisMaps, MakeNetgroupsOfDirectoryGroups) {
    // The two group names differ only in a space and an underscore, so that netgroups made from
    // them can be confused.
    withAccounts("group('web hosts', GLOBAL, 'host1'); group('web_hosts', GLOBAL, 'dee')");
    // Spaces separate the members, so the one in the group's name is written as \20. The other two
    // members add nothing to the result and must not spoil it.
    addEntry("netgroup", "web", "web\\20hosts@corp.test nobody@corp.test a@nowhere.test");
    addEntry("netgroup", "clash", "web_hosts@corp.test");
    // Has to be set before the agent starts. The short lifetime is why two minutes are enough
    // below.
    configure("quorad.cache.expires: 60\n");
    startAgent();
    // The order matters: the netgroup of a directory group appears only after another netgroup
    // that names it, here "people", has been expanded.
    EXPECT_THAT(triplesOf("staff-at-corp.test"), ElementsAre("none")) << "nothing has named it yet";
    EXPECT_THAT(triplesOf("people"), ElementsAre("(-,ann,)", "(-,bob,)", "(-,cy,)", "(-,guest,)"));
    EXPECT_THAT(triplesOf("staff-at-corp.test"), ElementsAre("(-,ann,)", "(-,bob,)", "(-,cy,)"));
    EXPECT_THAT(triplesOf("web"), ElementsAre("(host1.corp.test,-,)"));
    EXPECT_THAT(triplesOf("clash"), IsEmpty()) << "not the members of the other group";

    // With the derived netgroup gone from the cache, expanding "people" must make it again and not
    // lose the three users that come from it.
    dcCache().flush(findNetgroupByName("staff-at-corp.test"));
    EXPECT_EQ(triplesOf("people").size(), 4u);

    // cy is in "staff" only by way of "developers", so the change has to pass through a nested
    // group into both netgroups.
    withAccounts("leave('developers', 'cy')");
    m_clock.advance(2min);
    EXPECT_THAT(triplesOf("staff-at-corp.test"), ElementsAre("(-,ann,)", "(-,bob,)"));
    EXPECT_THAT(triplesOf("people"), ElementsAre("(-,ann,)", "(-,bob,)", "(-,guest,)"));
}

// The controller ends a search without paging after 1,000 entries.
TEST_F(NisMaps, FindAShortKeyAmongManyEntriesThatContainIt) {
    // Each text contains "22" within "2222", for n = 5 as "s5 2222/p5". A search for entries that
    // merely contain the key would match all 1,100 and could be cut off before the wanted one.
    inDirectory(R"py(
sam.transaction_start()
for n in range(1100):
    sam.add({"dn": f"CN=many{n},CN=services,)py" +
                MAPS + R"py(", "objectClass": "classStore",
             "description": f"s{n}", "adminDescription": f"s{n} 2222/p{n}"})
sam.transaction_commit())py");
    startAgent();
    // The space in front keeps a port that merely ends in 22 from passing.
    EXPECT_THAT(lookUpInMap("services", "22"), ElementsAre(testing::HasSubstr(" 22/tcp")));
}

}  // namespace
