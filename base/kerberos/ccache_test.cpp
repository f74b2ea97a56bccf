#include "base/kerberos/ccache.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "base/kerberos/context.h"
#include "base/kerberos/test_ticket.h"

namespace zorv {
namespace {

class Caches : public testing::Test {
protected:
    void store(MemoryCCache& cache, const Ticket& ticket) {
        cache.store(*makeCreds(context, ann, ticket));
    }
    static size_t count(krb5_context context, krb5_ccache cache) {
        size_t number = 0;
        for (KerberosCCacheCursor cursor(context, cache); cursor.next();) ++number;
        return number;
    }

    const KerberosContext context;
    const KerberosPrincipal ann = parsePrincipal(context, "ann@CORP.TEST");
};

TEST_F(Caches, FindTheTicketGrantingTicket) {
    constexpr time_t AFTER_2038 = 365 * 86400 * 20;
    const struct {
        std::vector<Ticket> tickets;
        bool isKrb5, valid;
    } cases[] = {
        {{}, false, false},
        {{{"host/a@CORP.TEST"}, {"krbtgt/CORP.TEST@CORP.TEST"}}, true, true},
        {{{"krbtgt/CORP.TEST@CORP.TEST", AFTER_2038}}, true, true},
        {{{"krbtgt/CORP.TEST@CORP.TEST", 0}}, true, false},
        {{{"krbtgt/CORP.TEST@CORP.TEST", -60}, {"krbtgt/CORP.TEST@CORP.TEST"}}, true, true},
        // Of other realms.
        {{{"krbtgt/OTHER.TEST@CORP.TEST"}}, false, false},
        {{{"krbtgt/OTHER.TEST@OTHER.TEST"}}, true, false},
        {{{"krb/CORP.TEST@CORP.TEST"}, {"krbtgt/CORP.TEST/x@CORP.TEST"}}, false, false},
    };
    for (const auto& c : cases) {
        MemoryCCache cache(context, ann);
        for (const Ticket& ticket : c.tickets) store(cache, ticket);
        const std::string first = c.tickets.empty() ? "none" : c.tickets[0].server;
        const auto tgt = isKrb5CC(context, cache);
        ASSERT_EQ(tgt.has_value(), c.isKrb5) << first;
        if (tgt) {
            EXPECT_EQ(tgt->authtime, 1000);
        }
        EXPECT_EQ(hasValidTgt(context, cache.name()).has_value(), c.valid) << first;
        EXPECT_EQ(ccacheHasCredentials(context, cache.name()), !c.tickets.empty());
    }
}

TEST_F(Caches, TellTheKindOfTheSessionKey) {
    MemoryCCache cache(context, ann);
    store(cache, {"host/a@CORP.TEST"});
    EXPECT_THROW(getTgtEncType(context, cache), KerberosException);
    store(cache, {"krbtgt/OTHER.TEST@CORP.TEST", 60, ENCTYPE_ARCFOUR_HMAC});
    EXPECT_EQ(getTgtEncType(context, cache), ENCTYPE_ARCFOUR_HMAC);
    EXPECT_THROW(getEncTypeFromCreds(krb5_creds{}), KerberosException);
}

TEST_F(Caches, HaveOwners) {
    const MemoryCCache cache(context, ann);
    EXPECT_EQ(GetUPN(context, cache.name()), "ann@CORP.TEST");
    EXPECT_EQ(GetUPN(context, "FILE:/tmp/none"), "");
    EXPECT_THROW(GetUPN(context, "NONSENSE:x"), KerberosException);
    EXPECT_FALSE(hasValidTgt(context, "FILE:/tmp/none"));
    EXPECT_FALSE(ccacheHasCredentials(context, ""));
}

TEST_F(Caches, FormACollection) {
    setenv("KRB5CCNAME", "DIR:/tmp/caches", 1);
    std::filesystem::create_directory("/tmp/caches");
    const KerberosContext own;
    for (const char* name : {"DIR::/tmp/caches/tkt1", "DIR::/tmp/caches/tkt2"})
        ASSERT_EQ(krb5_cc_initialize(own, resolveCCache(own, name), ann), 0);

    std::vector<std::string> names;
    KerberosCCColCursor cursor(own);
    while (const KerberosCCacheHolder cache = cursor.next())
        names.emplace_back(krb5_cc_get_name(own, cache));
    EXPECT_THAT(names, testing::UnorderedElementsAre(":/tmp/caches/tkt1", ":/tmp/caches/tkt2"));
}

TEST_F(Caches, LiveInMemoryAsLongAsTheirObject) {
    std::string name;
    {
        MemoryCCache cache(context, ann);
        name = cache.name();
        store(cache, {"host/a@CORP.TEST"});
        store(cache, {"host/b@CORP.TEST"});
        const MemoryCCache copy = cache.copy();
        EXPECT_EQ(count(context, copy), 2u);

        cache.replace(*KerberosCCacheCursor(context, copy).next());
        EXPECT_EQ(count(context, cache), 1u);
        EXPECT_EQ(count(context, copy), 2u);
        EXPECT_TRUE(ccacheHasCredentials(context, name));
    }
    EXPECT_FALSE(ccacheHasCredentials(context, name));
}

}  // namespace
}  // namespace zorv
