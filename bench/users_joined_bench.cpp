// The look-up of a cached user by name, up to the finished passwd line, beside the two plain
// fetches from Berkeley DB that it needs: the name's GUID, and the GUID's record. And the LDAP
// requests of look-ups that the cache can't answer.
#include <dlfcn.h>
#include <ldap.h>

#include <atomic>
#include <random>

#include "base/directory/caches.h"
#include "base/object/btree_file.h"
#include "bench/ratio.h"
#include "tests/agent_console/account_entries.h"
#include "tests/agent_console/stand_in_daemon.h"

namespace {

using namespace zorv;

constexpr int USERS = 20'000;
std::atomic<int> searches;

class PlainFile final {
public:
    explicit PlainFile(const std::string& path) : m_file(path, BTreeFile::Mode::truncate, 0600) {}

    void put(std::string_view key, std::string_view value) {
        DBT keyItem = lend(key), valueItem = lend(value);
        if (m_file->put(m_file.get(), nullptr, &keyItem, &valueItem, 0) != 0) abort();
    }
    std::string get(std::string_view key) {
        DBT keyItem = lend(key), valueItem{};
        if (m_file->get(m_file.get(), nullptr, &keyItem, &valueItem, 0) != 0) abort();
        return {static_cast<const char*>(valueItem.data), valueItem.size};
    }

private:
    static DBT lend(std::string_view bytes) {
        DBT item{};
        item.data = const_cast<char*>(bytes.data());
        item.size = bytes.size();
        return item;
    }

    BTreeFile m_file;
};

void printColdCost(const char* command, const std::function<std::string()>& lookUp) {
    const int before = searches;
    if (lookUp().empty()) abort();
    printf("cold look-up, %s: %d LDAP requests\n", command, searches - before);
}

ADObject likeThis(const ADObject& model, const std::string& name, int number) {
    const ADObject user = model.clone();
    SID sid = model.sid();
    sid.setRid(100'000 + number);
    user.setSID(sid.toMSString());
    user.setGuid(Guid::generate());
    user.setIndexed(false);
    user["_dn"] = "CN=" + name + ",OU=Staff,DC=corp,DC=test";
    user["_Uid"] = 100'000 + number;
    for (const char* attribute : {"_UnixName", "sAMAccountName", "cn"}) user[attribute] = name;
    return user;
}

}  // namespace

// Counts the searches on their way to the LDAP library.
extern "C" int ldap_search_ext(LDAP* handle, const char* base, int scope, const char* filter,
                               char** attributes, int typesOnly, LDAPControl** serverControls,
                               LDAPControl** clientControls, timeval* timeout, int limit, int* id) {
    static const auto real =
        reinterpret_cast<decltype(&ldap_search_ext)>(dlsym(RTLD_NEXT, "ldap_search_ext"));
    ++searches;
    return real(handle, base, scope, filter, attributes, typesOnly, serverControls, clientControls,
                timeout, limit, id);
}

int main() {
    const StandInDaemon daemon;
    daemon.awaitBackgroundWork();
    printColdCost("first user", [] { return passwdEntryByName("ann"); });
    printColdCost("user by name", [] { return passwdEntryByName("bob"); });
    printColdCost("user by uid", [] { return passwdEntry(findUserByUID(10003)); });
    printColdCost("group with members", [] { return groupEntryByName("admins"); });

    PlainFile index("/tmp/plain.idx"), records("/tmp/plain.cache");
    std::vector<std::string> names;
    const ADObject model = findUserByName("ann");
    for (int i = 0; i < USERS; ++i) {
        const ADObject user = likeThis(model, names.emplace_back(VS("many%05d", i)), i);
        dcCache().store(user);
        index.put(names.back(), user.guid().bytes());
        records.put(user.guid().bytes(), user.getSerialized());
    }
    std::shuffle(names.begin(), names.end(), std::mt19937());

    const int searchesBefore = searches;
    const auto ours = [&] {
        for (const std::string& name : names)
            if (passwdEntryByName(name).empty()) abort();
    };
    const auto plain = [&] {
        for (const std::string& name : names) records.get(index.get(name));
    };
    const double ratio = timeRatio(ours, plain, 7, CLOCK_THREAD_CPUTIME_ID);
    printf("cached look-up: %.1f microseconds\n",
           secondsOf(ours, CLOCK_THREAD_CPUTIME_ID) / USERS * 1e6);
    reportRatio("cached user by name / two Berkeley DB fetches", ratio, Limit::atMost, 5);
    reportRatio("LDAP requests of cached look-ups", searches - searchesBefore, Limit::atMost, 0);
}
