// A fixture for tests on a joined host. It sets up the parts of an agent that this folder needs.
#pragma once

#include <gmock/gmock.h>

#include "base/binding/startup.h"
#include "base/cache/categories.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/machine_ticket.h"
#include "base/directory/startup.h"
#include "base/dns/test_clock.h"
#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/domains/startup.h"
#include "base/foundation/properties.h"
#include "base/kerberos/machine_credentials.h"
#include "base/ldap/errors.h"
#include "base/locate/startup.h"

namespace zorv {

inline const std::string ANN = "CN=ann,OU=Staff,DC=corp,DC=test";
inline const std::string BOB = "CN=bob,OU=Staff,DC=corp,DC=test";

// Each test gets a host joined to CORP.TEST with open, empty caches. The constructor registers
// helpers and attribute lists before it opens the caches, and the destructor undoes the state that
// would leak into the next test, since nearly all of it is global.
class DirectoryTest : public testing::Test {
protected:
    DirectoryTest() {
        startLocating();
        startBinding();
        startDomains();
        startDirectory();
        // Users and computers share one list, so a test can read either kind with the same
        // attributes.
        for (const AttrListId id : {AttrListId::user, AttrListId::computer})
            registerAttributeList(id, [] {
                return AttributeList{"objectCategory",       "uSNChanged",        "sAMAccountName",
                                     "userPrincipalName",    "displayName",       "sIDHistory",
                                     "servicePrincipalName", "userAccountControl"};
            });
        setJoinedDomain(JoinedDomain{.domain = "CORP.TEST",
                                     .forest = "CORP.TEST",
                                     .principal = "host1$@CORP.TEST",
                                     .ccacheName = getMachineCCacheName(),
                                     .isDaemon = true});
        // Lets names such as CORP\ann be mapped to CORP.TEST without asking a server.
        ntlmDomainMap().addMap("CORP.TEST", "CORP", NtlmNameSource::ownForest);
        setStarted(true);
        openCaches();
        // The cache files outlive a fixture, so objects of an earlier test could otherwise answer
        // here.
        emptyCaches();
    }

    ~DirectoryTest() override {
        // The bindings go first, because they read and write the caches that are closed next.
        clearBindings();
        closeCaches();
        forgetInitCreds();
        setDomainList({});
        setShuttingDown(false);
        for (const std::string& key : m_configured) Props().deleteProperty(key);
    }

    static void emptyCaches() {
        dcCache().flush(ZorvCache::Force::yes);
        gcCache().flush(ZorvCache::Force::yes);
    }

    // Drops all state in memory and reopens the cache files, as a new process would.
    static void restart() {
        // The caches are not flushed, so objects stored before the restart can still be found
        // afterwards.
        clearBindings();
        closeCaches();
        forgetInitCreds();
        openCaches();
    }

    // Sets a configuration key until the end of the test.
    void configure(const std::string& key, const std::string& text) {
        Props().loadText(key + ": " + text + "\n");
        // The destructor deletes the key and does not bring back a value it had before the test.
        m_configured.push_back(key);
    }

    // Lets all cached copies expire, without disturbing Kerberos, which has a clock of its own.
    void age() { m_clock.advance(std::chrono::minutes(61)); }

    static AttributeList userAttributes() { return *getAttributesForCategory(AD_USER_CATEGORY); }

    static ADObject fetch(const std::string& dn, CacheOps ops = defaultOps) {
        return dcBinding()->fetch(dn, userAttributes(), ops);
    }

    // Gives an empty string for an object that isn't usable, so a test can compare the result
    // directly with ANN, BOB or "".
    static std::string dnOf(const ADObject& object) { return isUsable(object) ? object.dn() : ""; }

    template <class Ask>
    static testing::AssertionResult couldNotAsk(const Ask& ask) {
        try {
            ask();
            return testing::AssertionFailure() << "there was an answer";
        } catch (const std::exception& error) {
            return testing::AssertionResult(isConnectionFailure(error)) << error.what();
        }
    }

    // As a member it is set up before the constructor's body runs and outlasts the destructor's,
    // so opening and closing the caches happen under the shifted clock.
    ShiftedClock m_clock;

private:
    std::vector<std::string> m_configured;
};

}  // namespace zorv
