// Against a real directory server.

#include "base/ldap/ldap_binding.h"

#include <gmock/gmock.h>
#include <ldap.h>
#include <signal.h>

#include <set>

#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/ldap/errors.h"
#include "base/ldap/paged_search.h"
#include "base/ldap/test_slapd.h"

namespace zorv {

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr int USERS = 2500;

class LDAPBindingTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        // What is meant for the command-line tools must not reach us.
        std::ofstream("/etc/ldap/ldap.conf") << "SIZELIMIT 1\nTIMELIMIT 1\nTIMEOUT 1\n"
                                                "DEREF always\nURI ldap://127.0.0.9\n";
        slapd = new TestSlapd(USERS);
    }
    static void TearDownTestSuite() { delete slapd; }

    LDAPBindingTest() { binding->openConnection("127.0.0.1"); }

    static ADObject person(const std::string& dn) {
        const ADObject person(dn);
        person["objectClass"] = "inetOrgPerson";
        person["sn"] = "Smith";
        return person;
    }

    static TestSlapd* slapd;
    const std::shared_ptr<LDAPBinding> binding = std::make_shared<LDAPBinding>();
};

TestSlapd* LDAPBindingTest::slapd;

const std::string ROOT = "dc=example,dc=test";
const std::string MANY = "ou=many," + ROOT;

int codeOf(const std::function<void()>& operation) {
    try {
        operation();
    } catch (const LDAPException& e) {
        return e.rc();
    }
    return 0;
}

size_t countNames(const ADObjectList& objects, std::set<std::string>& names) {
    for (const ADObject& object : objects) names.insert(object.dn());
    return names.size();
}

}  // namespace

TEST_F(LDAPBindingTest, ReadsTheServersOwnEntry) {
    const ADObject root = binding->fetch({.dn = "", .attributes = {"namingContexts"}});
    EXPECT_EQ(root["namingContexts"].toInt(), 0);
    EXPECT_EQ(root.getString("namingContexts"), ROOT);
    EXPECT_EQ(root.getString("_server"), "127.0.0.1");
}

TEST_F(LDAPBindingTest, WritesWhatTheProgramChanges) {
    const std::string photo("\0\xff<GUID=\0", 8);
    const ADObject ann = person("cn=Ann," + ROOT);
    ann["mail"] = ADAttribute::Values{"ann@example.test", "a@example.test"};
    ann["userPassword"] = photo;
    ann["telephoneNumber"] = "1";
    binding->add(ann);
    EXPECT_FALSE(ann["mail"].isDirty());

    ADObject read = binding->fetch({.dn = ann.dn()});
    EXPECT_THAT(read["mail"].getValues(), ElementsAre("ann@example.test", "a@example.test"));
    EXPECT_EQ(read.getString("userPassword"), photo);

    // Nothing has changed, so nothing is sent: the server would refuse this one.
    const ADObject gone("cn=nobody," + ROOT);
    gone["_local"] = "x";
    gone["_dn"].setClean();
    binding->update(gone, Modification::replaceOrRemove);

    read["sn"] = "Jones";
    read["telephoneNumber"].clear();
    binding->update(read, Modification::replaceOrRemove);
    read["mail"] = "b@example.test";
    binding->update(read, Modification::add);
    read = binding->fetch({.dn = ann.dn()});
    EXPECT_EQ(read.getString("sn"), "Jones");
    EXPECT_FALSE(read.attributeExists("telephoneNumber"));
    EXPECT_EQ(read["mail"].size(), 3);

    EXPECT_EQ(codeOf([&] { binding->add(person(ann.dn())); }), LDAP_ALREADY_EXISTS);
    binding->remove(ann, TreeDelete::no);
    EXPECT_EQ(codeOf([&] { binding->fetch({.dn = ann.dn()}); }), LDAP_NO_SUCH_OBJECT);
}

TEST_F(LDAPBindingTest, RenamesAndMoves) {
    const std::string name = DN::escapeDNString("R&D (EU), \"1+1=2\" #\n");
    binding->add(person("cn=Bob," + ROOT));
    binding->rename(ADObject("cn=Bob," + ROOT), name);
    const ADObjectList found = binding->search({.filter = "(sn=Smith)", .base = ROOT});
    ASSERT_EQ(found.size(), 1);
    EXPECT_EQ(found[0].getString("cn"), "R&D (EU), \"1+1=2\" #\n");

    binding->move(found[0], MANY);
    const ADObject moved = binding->fetch({.dn = "cn=" + name + "," + MANY});
    EXPECT_EQ(moved.getString("sn"), "Smith");
    binding->remove(moved, TreeDelete::no);

    const ADObject unit("ou=a," + ROOT);
    unit["objectClass"] = "organizationalUnit";
    binding->add(unit);
    binding->rename(unit, "OU=b");
    binding->remove(ADObject("ou=b," + ROOT), TreeDelete::no);
}

TEST_F(LDAPBindingTest, RemovesSubtreesWhenTold) {
    binding->add(person("cn=top," + ROOT));
    // This server doesn't know how, and must not take the request for a plain one that failed.
    EXPECT_EQ(codeOf([&] { binding->remove(ADObject(MANY), TreeDelete::no); }),
              LDAP_NOT_ALLOWED_ON_NONLEAF);
    binding->remove(ADObject("cn=top," + ROOT), TreeDelete::yes);
}

TEST_F(LDAPBindingTest, GivesWholeAnswersOnly) {
    std::set<std::string> names;
    EXPECT_EQ(countNames(binding->search({.filter = "(sn=*)", .base = MANY, .paged = true}), names),
              USERS);
    EXPECT_EQ(codeOf([&] { binding->search({.base = MANY}); }), LDAP_SIZELIMIT_EXCEEDED);
    EXPECT_EQ(codeOf([&] { binding->children(ADObject(MANY), {"1.1"}); }), LDAP_SIZELIMIT_EXCEEDED);

    for (const int limit : {1, 500, 501, 1500})
        for (const bool paged : {true, false}) {
            ADObjectList found;
            const int code = codeOf([&] {
                found = binding->search(
                    {.filter = "(sn=*)", .base = MANY, .sizeLimit = limit, .paged = paged});
            });
            const bool possible = paged || limit <= 500;
            EXPECT_EQ(code, possible ? 0 : LDAP_SIZELIMIT_EXCEEDED) << limit << paged;
            EXPECT_EQ(found.size(), possible ? limit : 0) << paged;
        }
}

TEST_F(LDAPBindingTest, TellsWhatIsNotThere) {
    EXPECT_THROW(binding->search({.base = "cn=no," + ROOT}), LDAPNoSuchObjectException);
    EXPECT_TRUE(binding->fetch({.dn = ROOT, .filter = "(cn=x)"}).isNull());
    EXPECT_TRUE(binding->search({.filter = "(cn=x)", .base = ROOT}).empty());
    try {
        binding->fetch({.dn = "cn=no," + MANY});
        FAIL();
    } catch (const LDAPException& e) {
        EXPECT_EQ(e.what(), "fetch cn=no," + MANY + " : No such object matched " + MANY);
        EXPECT_FALSE(isConnectionFailure(e));
    }
}

TEST_F(LDAPBindingTest, LeavesOutLosersOfReplicationConflicts) {
    const ADObject loser = person("cn=Eve\\0ACNF:1," + ROOT);
    binding->add(loser);
    EXPECT_TRUE(binding->fetch({.dn = loser.dn()}).isNull());
    Props().setProperty("ldap.use.conflict.filter", "No");
    EXPECT_FALSE(binding->fetch({.dn = loser.dn()}).isNull());
    Props().deleteProperty("ldap.use.conflict.filter");
    binding->remove(loser, TreeDelete::no);
}

TEST_F(LDAPBindingTest, ReadsPageByPage) {
    std::set<std::string> names;
    const auto users =
        binding->pagedSearch(400, {.filter = "(sn=*)", .base = MANY, .attributes = {"sn"}});
    EXPECT_EQ(getActiveSearchCount(), 1);
    EXPECT_EQ(users->objects.size(), 400);
    countNames(users->objects, names);
    while (!users->done) {
        users->nextPage();
        countNames(users->objects, names);
    }
    EXPECT_EQ(names.size(), USERS);
    EXPECT_EQ(users->pageCount, 6);
    EXPECT_EQ(makeSearchKey(*users), MANY + ":(sn=*):S:0:page:6");

    // The server must take the end of a search in its middle.
    binding->pagedSearch(10, {.base = MANY});
    EXPECT_EQ(getActiveSearchCount(), 1);
    EXPECT_EQ(codeOf([&] { binding->pagedSearch(10, {.base = "cn=no," + ROOT}); }),
              LDAP_NO_SUCH_OBJECT);
    EXPECT_EQ(getActiveSearchCount(), 1);
    EXPECT_EQ(binding->fetch({.dn = ROOT}).getString("dc"), "example");

    // A new connection doesn't know the search.
    const auto lost = binding->pagedSearch(10, {.base = MANY});
    binding->openConnection("127.0.0.1");
    EXPECT_EQ(codeOf([&] { lost->nextPage(); }), LDAP_SERVER_DOWN);
    EXPECT_EQ(lost->objects.size(), 10);
    EXPECT_TRUE(binding->isConnected());
}

TEST_F(LDAPBindingTest, EndsWhenTheServerIsStopped) {
    binding->setTimeout(std::chrono::milliseconds(300));
    binding->setSearchTimeout(std::chrono::milliseconds(300));
    slapd->signal(SIGSTOP);
    const auto start = monotonicNow();
    for (const std::function<void()>& operation : std::initializer_list<std::function<void()>>{
             [&] { binding->fetch({.dn = ROOT}); },
             [&] { binding->search({.base = ROOT, .paged = true}); },
             [&] { binding->remove(ADObject(MANY), TreeDelete::no); }})
        EXPECT_EQ(codeOf(operation), LDAP_TIMEOUT);
    EXPECT_LT(monotonicNow() - start, std::chrono::seconds(2));
    slapd->signal(SIGCONT);
    binding->setTimeout(std::chrono::seconds(5));
    // The late answers are nobody's.
    EXPECT_EQ(binding->fetch({.dn = ROOT}).getString("dc"), "example");
}

TEST(LDAPBinding, TakesItsTimeoutsFromTheConfiguration) {
    const struct {
        const char *timeout, *searchTimeout;
        LDAPBinding::Timeout expected, expectedForSearch;
    } cases[] = {
        {"", "", std::chrono::seconds(7), std::chrono::seconds(14)},
        {"10", "", std::chrono::seconds(10), std::chrono::seconds(20)},
        {"10", "3", std::chrono::seconds(10), std::chrono::seconds(3)},
        {"-1", "", LDAPBinding::NO_TIMEOUT, LDAPBinding::NO_TIMEOUT},
    };
    for (const auto& c : cases) {
        Props().setProperty("quorad.ldap.timeout", c.timeout);
        Props().setProperty("quorad.ldap.timeout.search", c.searchTimeout);
        LDAPBinding binding;
        EXPECT_EQ(binding.getTimeout(), c.expected) << c.timeout;
        EXPECT_EQ(binding.getSearchTimeout(), c.expectedForSearch) << c.timeout;
        {
            const ExtendedTimeoutLock longer(binding);
            EXPECT_GE(binding.getTimeout(), c.expected);
            EXPECT_NE(binding.getTimeout(), std::chrono::seconds(7));
        }
        EXPECT_EQ(binding.getTimeout(), c.expected);
        EXPECT_EQ(binding.getSearchTimeout(), c.expectedForSearch);
    }
    Props().deleteProperty("quorad.ldap.timeout");
    Props().deleteProperty("quorad.ldap.timeout.search");
}

TEST_F(LDAPBindingTest, HasNothingBehindTheLastPage) {
    const auto search =
        binding->pagedSearch(10, {.filter = "(cn=user1)", .base = "ou=many,dc=example,dc=test"});
    ASSERT_TRUE(search->done && search->objects.size() == 1);
    search->nextPage();
    EXPECT_TRUE(search->done && search->objects.empty());
}

TEST_F(LDAPBindingTest, LogsOnWithASimpleBind) {
    const std::string admin = "cn=admin,dc=example,dc=test";
    for (const char* password : {"wrong", ""})
        EXPECT_THROW(binding->simpleBind(admin, password), LDAPException) << password;
    binding->simpleBind(admin, "secret");
    // The server's size limit doesn't hold for its administrator.
    EXPECT_GT(binding->search({.base = "ou=many,dc=example,dc=test"}).size(), 500u);
}

}  // namespace zorv
