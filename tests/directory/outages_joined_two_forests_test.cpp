// What becomes of each question when another forest is down, excluded by the configuration, or no
// longer trusted. docs/one-lookup.md has the same table.
#include "base/access/overrides.h"
#include "base/agent/ageing.h"
#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/foundation/properties.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/netgroups.h"
#include "base/nameservice/session_data.h"
#include "base/nameservice/unix_groups.h"
#include "base/rights/reload.h"
#include "base/rights/rights.h"
#include "base/schemas/test_sample_zones.h"
#include "base/trusts/refresh.h"
#include "tests/agent_console/account_entries.h"
#include "tests/agent_console/periodic_calls.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/sample_logon.h"
#include "tests/directory/search_hook.h"
#include "tests/directory/store_editor.h"

namespace zorv {
namespace {

const std::string ANN = "ann:x:10001:20001:Ann in the zone:/home/ann:/bin/bash";

enum class State { down, excluded, trustDeleted };

// What is asked, and the answers in each state of the other forest. An answer that isn't given is
// that of the forest being up.
struct Question {
    const char* text;
    std::function<std::string()> ask;
    std::string up;
    // While the forest is down, and nothing is cached.
    std::optional<std::string> down{};
    // When the forest is excluded or its trust is deleted.
    std::optional<std::string> closed{};
};

// Errors are answers too.
std::string answerTo(const Question& question) {
    try {
        return question.ask();
    } catch (const ZORVException&) {
        return "(error)";
    }
}

std::string listed(DSObjectType type) {
    SessionData session;
    Texts names;
    const char* end = nullptr;
    try {
        for (ADObject item(nullptr); !(item = session.nextItem(type)).isNull();)
            names.push_back(item.getString("_UnixName"));
    } catch (const ZORVException&) {
        end = "(error)";
    }
    std::ranges::sort(names);
    if (end) names.emplace_back(end);
    return joinStrings(names, " ");
}

// Those of ann and dee, who are ours, whom the PAM lists in `configuration` let in.
std::string whoMayLogIn(const std::string& configuration) {
    Props().loadText(configuration);
    Texts names;
    for (const char* name : {"ann", "dee"})
        if (IsUserAllowed(findUserByADName(name))) names.push_back(name);
    Props().deleteProperty(substringBefore(configuration, ":"));
    return joinStrings(names, " ");
}

std::string yesOrNo(bool fact) { return fact ? "yes" : "no"; }

std::string triplesOf(const std::string& name) {
    const ADObject netgroup = findNetgroupByName(name);
    expandTriples(netgroup);
    Texts triples = valuesIn(netgroup, "_ngrAllTriples");
    std::erase(triples, "(alpha,,)");
    return joinStrings(triples, " ");
}

ADObject userWithGroups(const std::string& name) {
    const ADObject user = findUserByADName(name);
    fetchGroups(user, defaultOps);
    return user;
}

bool mayUse(const std::string& user, const std::string& application) {
    return sam::PamAppOk(userWithGroups(user), application);
}

std::string unixGroupsOf(const std::string& name) {
    const ADObject user = userWithGroups(name);
    if (!refreshUnixGroups(user)) return "(error)";
    return joinStrings(valuesIn(user, "_unixGroups"), " ");
}

// The other forest has olga, who is in its group "rowers". Both have a profile in the classic zone.
// She is also in our group "callers", together with ann.
class Outages : public SampleAgentTest {
protected:
    static void SetUpTestSuite() {
        const std::string olga = addForeignUser("olga"), rowers = addForeignGroup("rowers", "olga");
        withAccounts(VS(R"py(
group("callers", LOCAL, "ann", "<SID=%1$s>", "<SID=%2$s>", gid=20100)
unix_user("olga", 12001, "foreign:True", "upn:olga@other.test", account_sid="%1$s")
profile("rowers", "Group", "gid:24001", account_sid="%2$s")
)py",
                        olga.c_str(), rowers.c_str()));
        applyLdif("dn: CN=mixed,CN=netgroup,CN=NisMaps," + sampleZoneDN("classic") +
                  "\nobjectClass: classStore\ndescription: mixed\nadminDescription: (alpha,,) "
                  "staff@corp.test rowers@other.test");
        editZones("olga, rowers = '" + olga + "', '" + rowers + R"('
new_store("web")
right("web", "pam-ssh", "app=sshd")
task("web", "role-ssh", "sysrights=11", ["pam-ssh"])
right("web", "pam-ftp", "app=ftp")
task("web", "role-ftp", "sysrights=11", ["pam-ftp"])
assign("web", "ours", "role-ssh", "ptype=u", ["ann"])
assign("web", "passing", "role-ssh", "ptype=u", ["user0100"])
assign("web", "mixed", "role-ftp", "ptype=g", ["callers"])
assign("web", "their user", "role-ssh", "ptype=u", [olga])
assign("web", "their group", "role-ssh", "ptype=g", [rowers]))");
    }
    ~Outages() override {
        stopAgent();
        visibilityHook.fill({});
    }

    void enter(State state) {
        switch (state) {
            case State::down:
                stopController("DC3");
                break;
            case State::excluded:
                configure("quorad.excluded.domains: other.test");
                restartAgent();
                break;
            case State::trustDeleted:
                visibilityHook.fill(
                    [](LDAP*, std::string_view base, int scope, std::string& filter) {
                        if (lower(base).starts_with("cn=other.test,cn=system"))
                            return LDAP_NO_SUCH_OBJECT;
                        if (scope != LDAP_SCOPE_BASE)
                            filter =
                                "(&" + filter + "(!(&(objectClass=trustedDomain)(cn=other.test))))";
                        return LDAP_SUCCESS;
                    });
                break;
        }
        m_clock.advance(std::chrono::hours(2));
        if (state == State::trustDeleted) {
            EXPECT_TRUE(updateDomainInfoMap());
        }
    }
    void leave(State state) {
        stopAgent();
        visibilityHook.fill({});
        if (state == State::excluded) configure("quorad.excluded.domains:");
        m_clock.advance(std::chrono::hours(2));
        goOnline();
    }

    void expectAnswers(const std::string& zone, const std::vector<Question>& questions) {
        const auto ask = [&](const std::string& state, const auto& expected) {
            for (const Question& question : questions)
                EXPECT_EQ(answerTo(question), expected(question)) << question.text << ", " << state;
        };
        // What has expired is served once more, while it is read again in the background.
        const auto refresh = [&] {
            for (const Question& question : questions) answerTo(question);
            awaitBackgroundWork();
        };
        const auto up = [](const Question& question) { return question.up; };
        const auto down = [](const Question& question) {
            return question.down.value_or(question.up);
        };
        const auto closed = [](const Question& question) {
            return question.closed.value_or(question.up);
        };
        for (const auto& [state, name] : {std::pair{State::down, "down"},
                                          {State::excluded, "excluded"},
                                          {State::trustDeleted, "trust deleted"}}) {
            startAgent(zone);
            refresh();
            ask(std::string("up, before ") + name, up);
            enter(state);
            refresh();
            const std::string text = name;
            state == State::down ? ask(text + ", cached", up) : ask(text + ", cached", closed);
            dcCache().flush(ZorvCache::Force::yes);
            state == State::down ? ask(text, down) : ask(text, closed);
            leave(state);
        }
    }

    ShiftedClock m_clock;
};

TEST_F(Outages, InAClassicZone) {
    const std::string triples = "(-,ann,) (-,bob,) (-,cy,)";
    expectAnswers(
        "classic",
        {{"user by name", [] { return passwdEntryByName("ann"); }, ANN},
         {"user by uid", [] { return passwdEntry(findUserByUID(10001)); }, ANN},
         {"their user", [] { return passwdEntryByName("olga"); },
          "olga:x:12001:20001:olga:/home/olga:/bin/sh", "(error)", ""},
         {"group", [] { return groupEntryByName("staff"); }, "staff:x:20001:ann,bob,cy"},
         {"group with their members", [] { return groupEntryByName("callers"); },
          "callers:x:20100:ann,olga", "callers:x:20100:ann", "callers:x:20100:ann"},
         {"Unix groups", [] { return unixGroupsOf("ann"); }, "callers company"},
         {"allowed groups", [] { return whoMayLogIn("pam.allow.groups: rowers@other.test staff"); },
          "ann"},
         {"denied groups", [] { return whoMayLogIn("pam.deny.groups: rowers@other.test"); },
          "ann dee", ""},
         {"denied users", [] { return whoMayLogIn("pam.deny.users: olga@other.test dee"); }, "ann"},
         {"list of users", [] { return listed(DSObjectType_User); }, "ann bob cy dee olga",
          "ann bob cy dee (error)", "ann bob cy dee"},
         {"list of groups", [] { return listed(DSObjectType_Group); },
          "admins callers company developers rowers staff",
          "admins callers company developers staff (error)",
          "admins callers company developers staff"},
         {"netgroup", [] { return triplesOf("mixed"); }, triples + " (-,olga,)", triples, triples},
         {"logon", [] { return std::to_string(logOn("ann")); }, "0"}});
}

TEST_F(Outages, ADeletedGroupOfTheirsOnTheDenyListRefusesNobody) {
    startAgent();
    configure("pam.deny.groups: deleted@other.test other.test/Users/deleted\n");
    const auto isAdmitted = [] { return IsUserAllowed(findUserByADName("ann")); };
    const auto sweep = [] {
        for (const PeriodicCall& call : periodicCalls())
            if (call.name == std::string_view("flushOld")) call.make();
    };
    EXPECT_TRUE(isAdmitted());
    // The entries that say so expire between this refresh and the next, and the sweep comes first.
    m_clock.advance(std::chrono::minutes(59));
    RefreshPamControlGroups();
    m_clock.advance(std::chrono::minutes(2));
    sweep();
    stopController("DC3");
    EXPECT_TRUE(isAdmitted());
    // Nobody can renew them now, so they stay.
    for (int i = 0; i < 4; ++i) {
        if (i == 3) restartAgent();
        m_clock.advance(std::chrono::hours(1));
        RefreshPamControlGroups();
        sweep();
        EXPECT_TRUE(isAdmitted()) << i;
    }
    const auto comeBack = [&] {
        startController("DC3");
        const BindingPtr theirs = getBinding("other.test");
        for (int i = 0; i < 100 && !theirs->isAvailable(); ++i) ageBindings();
        ASSERT_TRUE(theirs->isAvailable());
    };
    // The forest comes back for a moment, which is time enough for one refresh and one sweep.
    comeBack();
    RefreshPamControlGroups();
    sweep();
    stopController("DC3");
    for (int i = 0; i < 2; ++i) {
        m_clock.advance(std::chrono::hours(1));
        EXPECT_TRUE(isAdmitted()) << i;
    }
    // A short outage, and another one an hour later, before anybody has asked that forest again.
    comeBack();
    RefreshPamControlGroups();
    m_clock.advance(std::chrono::minutes(61));
    stopController("DC3");
    EXPECT_TRUE(isAdmitted());
    comeBack();
    m_clock.advance(std::chrono::minutes(59) + std::chrono::seconds(50));
    RefreshPamControlGroups();
    sweep();
    stopController("DC3");
    m_clock.advance(std::chrono::minutes(2));
    // The first question of an outage finds out about it.
    isAdmitted();
    EXPECT_TRUE(isAdmitted());

    // A name that can't be looked up doesn't keep the groups behind it from being refreshed.
    configure(
        "pam.deny.groups: deleted@other.test staff\n"
        "nss.passwd.override: +@deleted@other.test: +@admins: +:::::::");
    dcCache().flush(ZorvCache::Force::yes);
    EXPECT_THROW(RefreshPamControlGroups(), ZORVException);
    EXPECT_THROW(NssRefreshPasswdOverrideGroups(), ZORVException);
    for (const char* name : {"staff", "admins"})
        EXPECT_TRUE(isUsable(findGroupByADName(name, cacheOnlyOps))) << name;
}

TEST_F(Outages, InAHierarchicalZone) {
    // Each load of the roles finds that one has passed from one user to another.
    const auto pass = [this, holder = std::string("user0100")]() mutable {
        const std::string former =
            std::exchange(holder, holder == "user0100" ? "user0101" : "user0100");
        editZones("replace(defined('passing'), 'msDS-MembersForAzRole', find('" + holder +
                  "')); touch('web', 'asg')");
        m_clock.advance(std::chrono::seconds(10));
        if (sam::loadSamAndReload() != sam::LoadResult::installed) return std::string("(error)");
        return std::string(mayUse(holder, "sshd") ? "granted" : "") +
               (mayUse(former, "sshd") ? "" : " and revoked");
    };
    expectAnswers("web", {{"revocation", pass, "granted and revoked"},
                          {"own role", [] { return yesOrNo(mayUse("ann", "sshd")); }, "yes"},
                          {"role by group", [] { return yesOrNo(mayUse("ann", "ftp")); }, "yes"}});
}

TEST_F(Outages, InTheAutomaticZone) {
    configure("auto.schema.allow.groups: rowers@other.test, staff");
    const auto isAdmitted = [](const char* name) {
        return [=] {
            try {
                return yesOrNo(isUnixObject(findUserByName(name)));
            } catch (const ZORVException& error) {
                if (!isBlockedName(error)) throw;
                return yesOrNo(false);
            }
        };
    };
    expectAnswers("auto", {{"member of our group", isAdmitted("ann"), "yes"},
                           {"member of no group", isAdmitted("eve"), "no"},
                           {"their user", isAdmitted("olga@other.test"), "yes", "(error)", "no"},
                           {"list of users", [] { return listed(DSObjectType_User); },
                            "ann bob cy olga", "ann bob cy (error)", "ann bob cy"}});
}

}  // namespace
}  // namespace zorv
