#include "base/directory/caching_binding.h"

#include <random>
#include <set>

#include "base/binding/test_live_controller.h"
#include "base/binding/test_relay.h"
#include "base/cache/no_cache_mode.h"
#include "base/cache/object_helper.h"
#include "base/directory/find.h"
#include "base/directory/paged_search_data.h"
#include "base/directory/slots.h"
#include "base/directory/test_directory_agent.h"
#include "base/directory/thread_work.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/runqueue.h"
#include "base/kerberos/test_domain.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
// "DN name" for each object.
using Answer = std::multiset<std::string>;

constexpr char DC1_ADDRESS[] = "10.77.0.1";
const std::string PEOPLE = "OU=People,DC=corp,DC=test";

Answer answerOf(const ADObjectList& objects) {
    Answer answer;
    for (const ADObject& object : objects)
        answer.insert(object.dn() + " " + object.getString("sAMAccountName"));
    return answer;
}

Answer ldapsearch(const SearchRequest& request) {
    const std::string output =
        outputOf("KRB5CCNAME=" + getMachineCCacheName() +
                 " ldapsearch -LLL -Q -N -Y GSSAPI -o ldif-wrap=no -E pr=500/noprompt "
                 "-H ldap://dc1.corp.test -b " +
                 request.base + " '" + request.filter + "' sAMAccountName");
    Answer answer;
    std::string dn;
    for (const std::string& line : tokenize(output, "\n")) {
        if (line.starts_with("dn: ")) dn = line.substr(4);
        if (line.starts_with("sAMAccountName: ")) answer.insert(dn + line.substr(15));
    }
    return answer;
}

// Stands in for the helper of users.
class Preparer final : public ObjectHelper {
public:
    Preparer() { registerObjectHelper(AD_USER_CATEGORY, this); }
    ~Preparer() override { registerObjectHelper(AD_USER_CATEGORY, nullptr); }

    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override {
        if (fails) throw LDAPException("the zone is out of reach", -1);
        if (refusal) throw BaseException("no preparation", refusal);
        preserveLocalAttrs(fresh, previous, ops);
        fresh["_UnixName"] = fresh.getString("sAMAccountName");
    }
    void preserveLocalAttrs(const ADObject& fresh, const ADObject& previous, CacheOps) override {
        if (!previous.isNull()) previous.copyAttribute(fresh, "_passwordHash");
    }

    bool fails = false;
    // The code of another failure, which lasts however well the controllers answer.
    int refusal = 0;
};

class CachingBinding : public DirectoryTest {
protected:
    static SearchRequest people(const std::string& filter = "(objectClass=user)") {
        return {.filter = filter, .base = PEOPLE, .attributes = userAttributes(), .paged = true};
    }

    static ADObjectList walk(const SearchRequest& request, CacheOps ops = defaultOps) {
        LdapPagedSearchData2 users(500, dcBinding(), request, ops);
        ADObjectList objects;
        for (ADObject user = users.nextObject(); !user.isNull(); user = users.nextObject())
            objects.push_back(user);
        return objects;
    }

    static std::string byName(const std::string& name) {
        return dnOf(dcBinding()->fetchByName(AD_USER_CATEGORY, "sAMAccountName", name, UnixOnly::no,
                                             defaultOps));
    }

    // Returns its DN.
    static std::string addUser(const std::string& name,
                               const std::string& parent = "CN=Users,DC=corp,DC=test") {
        const std::string dn = "CN=" + name + "," + parent;
        inDirectory("sam.add({'dn': '" + dn + "', 'objectClass': 'user', 'sAMAccountName': '" +
                    name + "'})");
        return dn;
    }

    static std::string change(const std::string& dn, const std::string& name,
                              const std::string& value) {
        return "sam.modify_ldif('dn: " + dn + "\\nchangetype: modify\\nreplace: " + name + "\\n" +
               name + ": " + value + "\\n')\n";
    }

    static BindingPtr administrator() {
        outputOf("echo $DOMAIN_PASSWORD | kinit -c /tmp/admin.ccache Administrator@CORP.TEST");
        return std::make_shared<VEDezurBinding>(ADTarget{"CORP.TEST"}, "FILE:/tmp/admin.ccache",
                                                nullptr);
    }
};

TEST_F(CachingBinding, AnswersAsLdapsearchDoesWhateverTheCacheHolds) {
    Relay relay(DC1_ADDRESS);
    dcBinding()->connect();
    const Answer expected = ldapsearch(people());
    ASSERT_EQ(expected.size(), 2500u);
    const auto fetchSome = [&] {
        ADObjectList objects;
        for (int number = 1; number <= 2500; number += 25)
            objects.push_back(fetch(VS("cn=USER%04d,%s", number, PEOPLE.c_str())));
        return objects;
    };
    const struct {
        const char* name;
        std::function<ADObjectList()> read;
        size_t size;
    } ways[] = {{"fetch", fetchSome, 100},
                {"search", [] { return dcBinding()->search(people()); }, 2500},
                {"paged search", [] { return walk(people()); }, 2500}};

    for (const auto& way : ways) {
        const auto check = [&](const char* state) {
            const ADObjectList objects = way.read();
            EXPECT_EQ(objects.size(), way.size) << way.name << ", " << state;
            EXPECT_TRUE(std::ranges::includes(expected, answerOf(objects)))
                << way.name << ", " << state;
            return objects;
        };
        emptyCaches();
        const ADObjectList objects = check("cold");
        EXPECT_NE(relay.takeTraffic().size(), 0u);
        check("warm");
        EXPECT_EQ(relay.takeTraffic().size(), 0u) << way.name;

        std::mt19937 random(1);
        for (int i = 0; i < 40; ++i) dcCache().flush(objects[random() % objects.size()]);
        check("members flushed");
        relay.takeTraffic();
        check("warm again");
        EXPECT_EQ(relay.takeTraffic().size(), 0u) << way.name;

        NoCacheMode::set();
        check("cache off");
        NoCacheMode::reset();
    }
}

TEST_F(CachingBinding, EndsASearchThatIsCutBetweenTwoPagesWithAnError) {
    for (const CacheOps ops : {defaultOps, CacheOps::none}) {
        std::optional<Relay> relay(std::in_place, DC1_ADDRESS);
        dcBinding()->connect();
        // With the cache, all pages are read at once: the cut comes when the first is prepared.
        struct Cutter final : ObjectHelper {
            std::optional<Relay>* relay = nullptr;
            void prepare(ADObject&, const ADObject&, CacheOps) override { relay->reset(); }
        } cutter;
        cutter.relay = &relay;
        registerObjectHelper(AD_USER_CATEGORY, &cutter);
        EXPECT_TRUE(couldNotAsk([&] { walk(people(), ops); }));
        registerObjectHelper(AD_USER_CATEGORY, nullptr);
        EXPECT_EQ(walk(people(), ops).size(), 2500u);
        EXPECT_EQ(getActiveSearchCount(), 0);
    }
}

TEST_F(CachingBinding, SeesChangesAfterTheCopiesAge) {
    const std::string unit = "OU=old,DC=corp,DC=test";
    inDirectory("sam.create_ou('" + unit + "')");
    const std::string changed = addUser("changed"), renamed = addUser("renamed"),
                      deleted = addUser("deleted"), replaced = addUser("replaced"),
                      moved = addUser("moved", unit), added = "CN=added,CN=Users,DC=corp,DC=test";
    std::map<std::string, ADObject> before;
    for (const std::string& dn : {changed, renamed, deleted, replaced, moved, added})
        before.emplace(dn, fetch(dn));
    for (const char* name : {"renamed", "deleted", "replaced", "added"}) byName(name);
    const auto byGuid = [&](const std::string& dn) {
        return dnOf(find(before.at(dn).guid(), userAttributes(), defaultOps));
    };

    inDirectory(change(changed, "displayName", "new") + change(renamed, "sAMAccountName", "other") +
                "sam.rename('" + renamed + "', 'CN=other,CN=Users,DC=corp,DC=test')\n" +
                "sam.rename('" + unit + "', 'OU=new,DC=corp,DC=test')\n" + "sam.delete('" +
                deleted + "')\nsam.delete('" + replaced + "')");
    addUser("replaced");
    addUser("added");
    EXPECT_EQ(fetch(changed).getString("displayName"), "");
    EXPECT_EQ(dnOf(fetch(deleted)), deleted);
    EXPECT_EQ(dnOf(fetch(added)), "");

    age();
    EXPECT_EQ(fetch(changed).getString("displayName"), "new");
    EXPECT_EQ(byGuid(renamed), "CN=other,CN=Users,DC=corp,DC=test");
    EXPECT_EQ(byGuid(moved), "CN=moved,OU=new,DC=corp,DC=test");
    for (const std::string& dn : {renamed, moved, deleted}) EXPECT_EQ(dnOf(fetch(dn)), "") << dn;
    EXPECT_EQ(dnOf(fetch(before.at(deleted).sid().toDN())), "");
    EXPECT_NE(fetch(replaced).guid(), before.at(replaced).guid());
    EXPECT_EQ(byGuid(replaced), "");
    EXPECT_EQ(byGuid(deleted), "");
    EXPECT_EQ(dnOf(fetch(added)), added);
    EXPECT_EQ(byName("renamed"), "");
    EXPECT_EQ(byName("deleted"), "");
    EXPECT_EQ(byName("replaced"), replaced);
    EXPECT_EQ(byName("added"), added);
}

TEST_F(CachingBinding, RenewsAnUnchangedCopyAndRemembersWhatIsMissing) {
    Relay relay(DC1_ADDRESS);
    const std::string missing[] = {"CN=nobody," + PEOPLE, Guid::generate().toDN(),
                                   SID("S-1-5-21-1-2-3-4").toDN()};
    EXPECT_TRUE(fetch(ANN).attributeExists("_ObjRefreshedFromAD"));
    for (int round = 0; round < 2; ++round) {
        age();
        dcBinding()->storeNegative(AD_USER_CATEGORY, "_UnixName", "nobody");
        EXPECT_FALSE(fetch(ANN).attributeExists("_ObjRefreshedFromAD"));
        for (const std::string& dn : missing) EXPECT_TRUE(fetch(dn).isNull()) << dn;
        relay.takeTraffic();
        EXPECT_EQ(dnOf(fetch(ANN)), ANN);
        for (const std::string& dn : missing) EXPECT_TRUE(fetch(dn).isNull()) << dn;
        EXPECT_THAT(relay.takeTraffic(), IsEmpty());
    }
    age();
    EXPECT_EQ(dcCache().flushOld(0, ZorvCache::Sweep::negativeOnly), 4);
}

TEST_F(CachingBinding, AnswersFromTheCacheWhileNoControllerDoes) {
    const SearchRequest some = people("(sAMAccountName=user00*)");
    const SID annSid = fetch(ANN).sid();
    const auto checkOffline = [&] {
        EXPECT_EQ(dnOf(fetch(ANN)), ANN);
        EXPECT_FALSE(dcBinding()->isAvailable());
        EXPECT_EQ(dnOf(find(annSid, userAttributes(), defaultOps)), ANN);
        EXPECT_EQ(dnOf(findPrincipal("cy.cooper@corp.test", UnixOnly::no, refreshOps)),
                  "CN=cy,OU=Staff,DC=corp,DC=test");
        EXPECT_EQ(walk(some).size(), 99u);
        EXPECT_EQ(dcBinding()->search(some).size(), 99u);
        EXPECT_EQ(byName("nobody"), "");

        EXPECT_TRUE(couldNotAsk([] { fetch(BOB); }));
        EXPECT_TRUE(couldNotAsk([] { findPrincipal("bob", UnixOnly::no, defaultOps); }));
        EXPECT_TRUE(couldNotAsk([] { find(Guid::generate(), userAttributes(), defaultOps); }));
        EXPECT_TRUE(
            couldNotAsk([] { find(SID("S-1-5-21-1-2-3-4"), userAttributes(), defaultOps); }));
        EXPECT_TRUE(couldNotAsk([] { walk(people()); }));
        EXPECT_TRUE(couldNotAsk([] { dcBinding()->fetch(ANN, {"title"}, defaultOps); }));
        EXPECT_TRUE(dcBinding()->storeNegative(AD_USER_CATEGORY, "_UnixName", "bob").isNull());
    };
    findPrincipal("cy.cooper@corp.test", UnixOnly::no, defaultOps);
    const ADObjectList users = walk(some);
    dcBinding()->search(some);
    byName("nobody");

    const LiveController dc1("DC1");
    dc1.stop();
    age();
    checkOffline();
    restart();
    checkOffline();
    dcCache().flush(users.back());
    EXPECT_TRUE(couldNotAsk([&] { walk(some); }));
    EXPECT_TRUE(couldNotAsk([&] { dcBinding()->search(some); }));

    dc1.start();
    age();
    dcBinding()->tryReconnect();
    EXPECT_EQ(dnOf(fetch(BOB)), BOB);
    EXPECT_EQ(walk(some).size(), 99u);
}

TEST_F(CachingBinding, KeepsTheOldCopyAndItsLocalAttributes) {
    Preparer preparer;
    const std::string dn = addUser("local");
    const ADObject user = fetch(dn);
    user["_passwordHash"] = "secret";
    dcCache().update(user);

    inDirectory(change(dn, "displayName", "new"));
    age();
    preparer.fails = true;
    EXPECT_EQ(fetch(dn).getString("_UnixName"), "local");
    EXPECT_EQ(fetch(dn, cacheOnlyOps).getString("displayName"), "");
    EXPECT_TRUE(couldNotAsk([] { fetch(BOB); }));
    EXPECT_TRUE(fetch(BOB, cacheOnlyOps).isNull());

    preparer.fails = false;
    EXPECT_EQ(fetch(dn, CacheOps::store).getString("displayName"), "new");
    EXPECT_EQ(fetch(dn, cacheOnlyOps).getString("_passwordHash"), "secret");
    EXPECT_FALSE(fetch(BOB, defaultOps | CacheOps::unprepared).attributeExists("_UnixName"));
}

TEST_F(CachingBinding, MergesNoCopyOfAnotherControllerWhoseUsnIsEqualByChance) {
    const ADObject copy = fetch(ANN);
    copy["_server"] = "dc2.corp.test";
    copy["sIDHistory"] = "S-1-5-21-1-2-3-4";
    dcCache().update(copy);
    EXPECT_EQ(fetch(ANN).getString("sIDHistory"), "");
}

TEST_F(CachingBinding, ForgetsALinkThatWentWithoutAChangeOfTheUsn) {
    const std::string policy = "CN=strict,CN=Password Settings Container,CN=System,DC=corp,DC=test";
    registerAttributeList(AttrListId::user, [] {
        return AttributeList{"objectCategory", "uSNChanged", "msDS-ResultantPSO"};
    });
    const ADObject copy = fetch(ANN);
    copy["msDS-ResultantPSO"] = policy;
    dcCache().update(copy);
    // A read that doesn't ask for the link says nothing about it.
    dcBinding()->fetch(ANN, *getGenericAttrs(), CacheOps::store);
    EXPECT_EQ(fetch(ANN, cacheOnlyOps).getString("msDS-ResultantPSO"), policy);
    EXPECT_EQ(fetch(ANN, CacheOps::store).getString("msDS-ResultantPSO"), "");
}

TEST_F(CachingBinding, KeepsAnAccountWholeThatIsReadWithFewerAttributes) {
    const std::string dn = addUser("whole");
    fetch(dn);
    inDirectory(change(dn, "displayName", "new"));
    for (const AttributeList& few : {AttributeList{"uSNChanged", "objectCategory"}, {"title"}}) {
        dcBinding()->fetch(dn, few, defaultOps);
        const ADObject cached = fetch(dn, cacheOnlyOps);
        EXPECT_TRUE(cached.hasValue("userAccountControl"));
        EXPECT_EQ(cached.getString("displayName"), "new");
    }

    inDirectory(change(dn, "displayName", "newer"));
    for (const AttributeList& few : {AttributeList{"1.1"}, {"uSNChanged", "objectCategory"}}) {
        EXPECT_EQ(dcBinding()->search({.filter = "(name=whole)", .attributes = few}).size(), 1u);
        EXPECT_EQ(walk({.filter = "(cn=whole)", .attributes = few}).size(), 1u);
        const ADObject cached = fetch(dn, cacheOnlyOps);
        EXPECT_TRUE(cached.hasValue("userAccountControl"));
        EXPECT_EQ(cached.getString("displayName"), "new");
        age();
    }
    EXPECT_EQ(fetch(dn).getString("displayName"), "newer");
}

TEST_F(CachingBinding, KnowsTheAccountStateOfAUserWhomItCannotPrepare) {
    Preparer preparer;
    const std::string dn = addUser("state");
    const SearchRequest request{.filter = "(name=state)", .attributes = userAttributes()};
    const auto expectStateOf = [&](const ADObject& user, const std::string& state) {
        EXPECT_EQ(user.getString("_UnixName"), "state");
        EXPECT_EQ(user.getString("userAccountControl"), state);
    };
    fetch(dn);
    preparer.refusal = result::UNKNOWN_ERROR;
    const std::function<ADObject()> ways[] = {[&] { return fetch(dn); },
                                              [&] { return dcBinding()->search(request).at(0); },
                                              [&] { return walk(request).at(0); }};
    int state = 512;
    for (const auto& read : ways) {
        state ^= 2;
        inDirectory(change(dn, "userAccountControl", std::to_string(state)));
        age();
        expectStateOf(read(), std::to_string(state));
        expectStateOf(fetch(dn, cacheOnlyOps), std::to_string(state));
    }
    EXPECT_THROW(fetch(BOB), BaseException);

    // A name on a list of the configuration may be blocked, or the user's own.
    preparer.refusal = result::NAME_BLOCKED;
    expectStateOf(fetch(dn), std::to_string(state));
    configure("quorad.excluded.upn.suffixes", "corp.test");
    EXPECT_THROW(fetch(dn), BaseException);
    EXPECT_TRUE(fetch(dn, cacheOnlyOps).isNull());
}

TEST_F(CachingBinding, KeepsTheLocalDataOfAUserWhoseFormerNamesAreLookedUp) {
    Preparer preparer;
    const std::string dn = addUser("former"), later = "CN=later,CN=Users,DC=corp,DC=test";
    inDirectory(change(dn, "displayName", "Former"));
    const auto byDisplayName = [] {
        return dcBinding()->search(
            {.filter = "(displayName=Former)", .attributes = userAttributes()});
    };
    const ADObject user = byDisplayName().at(0);
    user["_passwordHash"] = "secret";
    dcCache().update(user);

    inDirectory(change(dn, "displayName", "Later") + "sam.rename('" + dn + "', '" + later + "')");
    age();
    EXPECT_THAT(byDisplayName(), IsEmpty());
    EXPECT_EQ(dnOf(fetch(dn)), "");
    const ADObject cached = find(user.guid(), userAttributes(), cacheOnlyOps);
    EXPECT_EQ(dnOf(cached), later);
    EXPECT_EQ(cached.getString("_passwordHash"), "secret");
}

// Samba closes the connection on which it gets such a request.
TEST_F(CachingBinding, AsksNoControllerForAnImpossiblyLongName) {
    dcBinding()->connect();
    const std::string name(300'000, 'x');
    for (const std::string& form : {name, name + "@corp.test", "CN=" + name + ",DC=corp,DC=test"})
        EXPECT_EQ(dnOf(findPrincipal(form, UnixOnly::no, defaultOps)), "");
    EXPECT_TRUE(dcBinding()->isConnected());
}

// Any local user can have a name of this form looked up.
TEST_F(CachingBinding, SurvivesLookUpsOfItsOwnRecords) {
    fetch(ANN);
    gcBinding()->fetch(ANN, *getMinimalAttrs(), defaultOps);
    for (const char* name :
         {"<GUID=ffff0000ffff0000ffff4a70cacbe440>", "<GUID=ffff0000ffff0000ffff4a7ecacbe440>"})
        EXPECT_EQ(dnOf(findPrincipal(name, UnixOnly::no, defaultOps)), "") << name;
    restart();
    EXPECT_EQ(dnOf(fetch(ANN, cacheOnlyOps)), ANN);
    EXPECT_EQ(dnOf(gcBinding()->fetch(ANN, *getMinimalAttrs(), cacheOnlyOps)), ANN);
}

TEST_F(CachingBinding, CompletesAUserThatWasReadInBulk) {
    const ADObject user = fetch(ANN);
    user["_PartialUserInfo"] = true;
    dcCache().update(user);
    setShellSlot().fill(
        [](const ADObject& partial, CacheOps) { partial.erase("_PartialUserInfo"); });
    {
        const ScopedThreadFlag bulk(threadWork().bulkFillInProgress);
        EXPECT_TRUE(fetch(ANN).attributeExists("_PartialUserInfo"));
    }
    EXPECT_FALSE(fetch(ANN).attributeExists("_PartialUserInfo"));
    EXPECT_FALSE(dcCache().fetch(user.guid()).attributeExists("_PartialUserInfo"));
    setShellSlot().fill({});
}

TEST_F(CachingBinding, GivesEachCallerTheAttributesAndDnsThatHeAskedFor) {
    const std::string staff = "CN=staff,OU=Staff,DC=corp,DC=test";
    const auto groupOfAnn = [](ExtendedDN form) {
        return dcBinding()
            ->fetch(ANN, {"memberOf", "uSNChanged"}, defaultOps, form)
            .getString("memberOf");
    };
    fetch(ANN);
    for (int round = 0; round < 2; ++round) {
        EXPECT_TRUE(groupOfAnn(ExtendedDN::strip).starts_with("CN="));
        EXPECT_TRUE(groupOfAnn(ExtendedDN::keep).starts_with("<GUID="));
    }
    EXPECT_EQ(fetch(ANN, cacheOnlyOps).getString("displayName"), "Ann Archer");

    const auto members = [&](ExtendedDN form) {
        ADObject group = dcBinding()->fetch(staff, *getGenericAttrs(), defaultOps);
        dcBinding()->getAttributeValues(group, "member", form, defaultOps);
        return group["member"].getValues();
    };
    EXPECT_EQ(members(ExtendedDN::strip).size(), 2u);
    EXPECT_THAT(members(ExtendedDN::keep),
                ElementsAre(testing::StartsWith("<GUID="), testing::StartsWith("<GUID=")));
    inDirectory(change(staff, "member", ANN));
    EXPECT_EQ(members(ExtendedDN::strip).size(), 2u);
    age();
    EXPECT_THAT(members(ExtendedDN::strip), ElementsAre(ANN));
}

TEST_F(CachingBinding, RefreshesAnExpiredPagedSearchInTheBackground) {
    const SearchRequest request{.filter = "(sAMAccountName=bg*)", .attributes = userAttributes()};
    const std::string first = addUser("bg1");
    addUser("bg2");
    EXPECT_EQ(walk(request).size(), 2u);
    inDirectory("sam.delete('" + first + "')");
    addUser("bg3");
    addUser("bg4");
    const auto queue = getRunQueue("bg-SECOND", true);
    age();
    EXPECT_EQ(walk(request).size(), 2u);
    queue->runQueue(Deadline::after(0s));
    EXPECT_EQ(walk(request).size(), 3u);
    EXPECT_TRUE(queue->isEmpty());
}

TEST_F(CachingBinding, ForgetsAPagedSearchOnDemand) {
    const SearchRequest request{.filter = "(sAMAccountName=fg*)", .attributes = userAttributes()};
    addUser("fg1");
    EXPECT_EQ(walk(request).size(), 1u);
    addUser("fg2");
    const PagedObjectList cached = dcBinding()->pagedSearch(10, request, defaultOps);
    EXPECT_EQ(cached->objects.size(), 1u);
    dcBinding()->flushAllMarkers(*cached);
    EXPECT_EQ(walk(request).size(), 2u);
}

TEST_F(CachingBinding, PagesOnItsOwnConnectionWhenNoSlotIsFree) {
    configure("quorad.paged.search.max_conn", "0");
    const SearchRequest some = people("(sAMAccountName=user00*)");
    const PagedObjectList first = dcBinding()->pagedSearch(10, some, CacheOps::none);
    const PagedObjectList second = dcBinding()->pagedSearch(50, some, CacheOps::none);
    EXPECT_NE(first->binding, dcBinding());
    EXPECT_EQ(second->binding, dcBinding());
    dcBinding()->nextPage(*second, CacheOps::none);
    EXPECT_EQ(second->objects.size(), 49u);
    EXPECT_TRUE(second->done);

    setShuttingDown(true);
    EXPECT_THROW(walk(some), SystemException);
}

TEST_F(CachingBinding, PagesOnItsStandingConnectionWhenItGetsNoOther) {
    dcBinding()->connect();
    outputOf(
        "nft 'table ip full { chain out { type filter hook output priority 0; tcp dport 389 tcp "
        "flags & (syn | ack) == syn reject with tcp reset; }; }'");
    EXPECT_EQ(walk(people("(sAMAccountName=user00*)")).size(), 99u);
    outputOf("nft delete table ip full");
    EXPECT_TRUE(dcBinding()->isConnected());
}

TEST_F(CachingBinding, ShowsItsOwnChangesAtOnce) {
    const BindingPtr binding = administrator();
    const auto read = [&](const std::string& dn) {
        return binding->fetch(dn, userAttributes(), defaultOps);
    };
    const std::string first = "CN=one,CN=Users,DC=corp,DC=test",
                      second = "CN=two,CN=Users,DC=corp,DC=test",
                      third = "CN=two,OU=Staff,DC=corp,DC=test";
    for (const std::string& dn : {first, second, third}) EXPECT_EQ(dnOf(read(dn)), "");

    const ADObject user(first);
    user["objectClass"] = "user";
    binding->add(user);
    const ADObject changed = read(first);
    changed["displayName"] = "One";
    binding->update(changed, Modification::replace);
    EXPECT_EQ(read(first).getString("displayName"), "One");
    binding->rename(ADObject(first), "two");
    EXPECT_EQ(dnOf(read(first)), "");
    binding->move(read(second), "OU=Staff,DC=corp,DC=test");
    EXPECT_EQ(dnOf(read(second)), "");
    binding->remove(read(third), TreeDelete::no);
    EXPECT_EQ(dnOf(read(third)), "");
}

TEST_F(CachingBinding, TakesARepeatedChangeWhoseAnswerWasLostForDone) {
    Relay relay(DC1_ADDRESS);
    const BindingPtr binding = administrator();
    binding->connect();
    const ADObject user("CN=once,CN=Users,DC=corp,DC=test");
    user["objectClass"] = "user";
    const ADObject renamed("CN=twice,CN=Users,DC=corp,DC=test"),
        moved("CN=twice,OU=Staff,DC=corp,DC=test");
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"add", [&] { binding->add(user); }},
        {"rename", [&] { binding->rename(user, "twice"); }},
        {"move", [&] { binding->move(renamed, "OU=Staff,DC=corp,DC=test"); }},
        {"remove", [&] { binding->remove(moved, TreeDelete::no); }},
    };
    for (const auto& [name, change] : changes) {
        relay.takeTraffic();
        relay.cutAfter(0);
        const std::jthread cutter([&] {
            while (relay.takeTraffic().empty()) std::this_thread::sleep_for(1ms);
            std::this_thread::sleep_for(20ms);  // until the relay has dropped the answer
            relay.cutAfter(SIZE_MAX);
            relay.hangUp();
        });
        EXPECT_NO_THROW(change()) << name;
        EXPECT_THROW(change(), LDAPException) << name;
    }
}

}  // namespace
}  // namespace zorv
