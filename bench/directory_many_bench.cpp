// The object cache with 20,000 users: a warm fetch beside plain Berkeley DB, and a cold paged
// search beside ldapsearch.

#include <db.h>

#include <random>

#include "base/agent/agent.h"
#include "base/cache/categories.h"
#include "base/directory/caches.h"
#include "base/directory/paged_search_data.h"
#include "base/dns/test_daemon.h"
#include "bench/ratio.h"
#include "bench/syncs.h"

namespace zorv {
namespace {

// Sets the object cache against two yardsticks, with one agent running in this process throughout.
// The cold comparison empties the cache and reads all users through a paged search, as a sealed
// `ldapsearch` does with the same request. The warm one runs that search again, copies each object
// into two plain trees, and then fetches the users by DN in shuffled order from both sides. A
// search that finds the wrong number of users, or a fetch that finds nothing, throws, so an
// incomplete run gives no ratio.
constexpr size_t USERS = 20000;
constexpr unsigned PAGE_SIZE = 1000;
constexpr CacheOps UNPREPARED = defaultOps | CacheOps::unprepared;

// A B-tree file with the library's defaults, large enough a memory pool, and no log.
class PlainTree final {
public:
    // The pool is 64 MiB in one piece and has to be sized before the file is opened. Without an
    // environment or a transaction, nothing is logged.
    explicit PlainTree(const char* path) {
        db_create(&m_tree, nullptr, 0);
        m_tree->set_cachesize(m_tree, 0, 64 << 20, 1);
        m_tree->open(m_tree, nullptr, path, nullptr, DB_BTREE, DB_CREATE, 0600);
    }
    ~PlainTree() { m_tree->close(m_tree, 0); }

    void put(std::string_view key, std::string_view value) {
        DBT keyItem = lend(key), valueItem = lend(value);
        m_tree->put(m_tree, nullptr, &keyItem, &valueItem, 0);
    }

    // The library owns the memory that `value` points to and may reuse it at the next call on this
    // handle, so the bytes are copied out. A missing key throws, lest misses be timed as fetches.
    std::string get(std::string_view key) {
        DBT keyItem = lend(key), value{};
        if (m_tree->get(m_tree, nullptr, &keyItem, &value, 0) != 0)
            throw NotFoundException("no such key");
        return {static_cast<const char*>(value.data), value.size};
    }

private:
    // The item points to the caller's bytes, which must outlive the call it is used in. It starts
    // zeroed because Berkeley DB expects unused fields to be null, and the cast is there because
    // its pointer is not const.
    static DBT lend(std::string_view bytes) {
        DBT item{};
        item.data = const_cast<char*>(bytes.data());
        item.size = static_cast<uint32_t>(bytes.size());
        return item;
    }

    DB* m_tree = nullptr;
};

SearchRequest manyUsers() {
    return {.filter = "(sAMAccountName=many*)",
            .base = "OU=People,DC=corp,DC=test",
            .attributes = *getAttributesForCategory(AD_USER_CATEGORY)};
}

// Hands the users to `visit` until a null object marks the end. The count must be exactly `USERS`,
// so that a search cut short does not pass for a quick one.
template <class Visit>
void searchThroughCache(const Visit& visit) {
    LdapPagedSearchData2 users(PAGE_SIZE, dcBinding(), manyUsers(), UNPREPARED);
    size_t count = 0;
    for (ADObject user = users.nextObject(); !user.isNull(); user = users.nextObject(), ++count)
        visit(user);
    if (count != USERS) throw NotFoundException("the search found " + std::to_string(count));
}

void compareColdSearch() {
    const SearchRequest request = manyUsers();
    // Takes the ticket cache, page size, base, filter and attributes from what our own search
    // uses. A minimum strength of 56 demands encryption, where 1 would ask for integrity alone.
    const std::string ldapsearch =
        VS("KRB5CCNAME=%s ldapsearch -LLL -Q -N -Y GSSAPI -O minssf=56 -E pr=%u/noprompt "
           "-H ldap://dc1.corp.test -b %s '%s' %s >/dev/null",
           dcBinding()->getCCacheName().c_str(), PAGE_SIZE, request.base.c_str(),
           request.filter.c_str(), joinStrings(request.attributes, " ").c_str());
    const auto cold = [] {
        dcCache().flush(ZorvCache::Force::yes);
        // Reset within the timed function, so that the count reported below is that of its latest
        // run alone: 200 syncs for 20,000 users would give 1, just at the limit.
        syncs = 0;
        searchThroughCache([](const ADObject&) {});
    };
    reportRatio("cold paged search of 20,000 users, to sealed ldapsearch",
                timeRatio(
                    cold, [&] { outputOf(ldapsearch); }, 2),
                Limit::atMost, 2);
    reportRatio("syncs for 100 objects of that search", syncs * 100.0 / USERS, Limit::atMost, 1);
}

void compareWarmFetch() {
    // The first tree leads from the DN in lower case to the GUID, the second from the GUID to the
    // serialized object, hence two plain fetches for each user.
    PlainTree index("/tmp/plain.idx"), objects("/tmp/plain.cache");
    std::vector<std::string> dns, keys;
    searchThroughCache([&](const ADObject& user) {
        index.put(lower(user.dn()), user.guid().bytes());
        objects.put(user.guid().bytes(), user.getSerialized());
        dns.push_back(user.dn());
    });
    // The fixed seed repeats the same order for the same list of DNs.
    std::ranges::shuffle(dns, std::mt19937(1));
    // Made after the shuffle, so both sides look up the same users in the same order, and before
    // the timing, so the plain side does not pay for the lower case.
    for (const std::string& dn : dns) keys.push_back(lower(dn));

    const BindingPtr binding = dcBinding();
    const AttrList attributes = getAttributesForCategory(AD_USER_CATEGORY);
    const auto ours = [&] {
        for (const std::string& dn : dns)
            if (binding->fetch(dn, *attributes, UNPREPARED).isNull()) throw NotFoundException(dn);
    };
    const auto plain = [&] {
        for (const std::string& key : keys) objects.get(index.get(key));
    };
    // Processor time of this thread alone, which leaves out what the agent's other threads do
    // meanwhile.
    reportRatio("warm fetch by DN, to two Berkeley DB fetches",
                timeRatio(ours, plain, 15, CLOCK_THREAD_CPUTIME_ID), Limit::atMost, 3);
}

}  // namespace
}  // namespace zorv

int main() {
    const auto agent = zorv::ADAgent::getAgent(/*create=*/true, /*daemon=*/true);
    agent->start();
    zorv::compareColdSearch();
    zorv::compareWarmFetch();
    agent->shutdown();
}
