// Reading one attribute of a stored user beside reading all of them; and storing and fetching users
// beside the plain calls of Berkeley DB on a file that was opened in the same way. 2,000 users fit
// into the library's cache, 20,000 don't.
#include <benchmark/benchmark.h>

#include <map>
#include <random>

#include "base/object/btree_file.h"
#include "base/object/dbstore.h"
#include "base/object/dictionary.h"
#include "base/object/object.h"
#include "bench/comparison.h"

namespace {

using namespace zorv;

// As a user with 60 attributes is kept in the cache.
std::string makeUser() {
    const ADObject user(
        "<GUID=00112233445566778899aabbccddeeff>;CN=Ann,OU=People,DC=example,DC=com");
    user["objectClass"] = ADAttribute::Values{"top", "person", "organizationalPerson", "user"};
    for (int i = 0; i < 10; ++i)
        user["memberOf"] += "CN=Group " + std::to_string(i) + ",OU=Groups,DC=example,DC=com";
    for (int position = 530; std::distance(user.begin(), user.end()) < 60; --position) {
        const std::string_view name = getDictionaryNames()[position];
        if (!user.attributeExists(name)) user[name] = "value " + std::to_string(position);
    }
    return user.getSerialized();
}
const std::string USER = makeUser();

void ReadOneAttribute(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(ADObject::fromSerialized(USER).getString("sAMAccountName"));
}
BENCHMARK(ReadOneAttribute);

void ReadAllAttributes(benchmark::State& state) {
    for (auto _ : state) ADObject::fromSerialized(USER).deSerialize();
}
BENCHMARK(ReadAllAttributes);

DBT lend(const std::string& bytes) {
    DBT item{};
    item.data = const_cast<char*>(bytes.data());
    item.size = bytes.size();
    return item;
}

// The same users twice.
class Users final {
public:
    explicit Users(int count)
        : m_plain("/tmp/plain" + std::to_string(count), BTreeFile::Mode::truncate, 0600) {
        m_store.open("/tmp/store" + std::to_string(count), DBStore::OpenMode::truncate);
        std::mt19937_64 random;
        for (int i = 0; i < count; ++i) {
            const uint64_t guid[] = {random(), random()};
            m_keys.emplace_back(reinterpret_cast<const char*>(guid), sizeof(guid));
            putPlain(m_keys.back());
            m_store.store(m_keys.back(), USER);
        }
    }

    const std::string& nextKey() { return m_keys[m_position++ % m_keys.size()]; }

    void putPlain(const std::string& user) {
        DBT key = lend(user), value = lend(USER);
        if (m_plain->put(m_plain.get(), nullptr, &key, &value, 0) != 0) abort();
    }
    // As `fetch` does, this hands the bytes over. Borrowed ones would be gone with the next call.
    void getPlain(const std::string& user) {
        DBT key = lend(user), value{};
        value.flags = DB_DBT_MALLOC;
        if (m_plain->get(m_plain.get(), nullptr, &key, &value, 0) != 0) abort();
        free(value.data);
    }
    DBStore& store() { return m_store; }

private:
    BTreeFile m_plain;
    DBStore m_store;
    std::vector<std::string> m_keys;
    size_t m_position = 0;
};

Users& usersFor(int count) {
    static auto& all = *new std::map<int, Users>;
    return all.try_emplace(count, count).first->second;
}

template <class Work>
void forUsers(benchmark::State& state, Work work) {
    Users& users = usersFor(state.range(0));
    for (auto _ : state) work(users);
    state.SetItemsProcessed(state.iterations());
}

void StorePlain(benchmark::State& state) {
    forUsers(state, [](Users& users) { users.putPlain(users.nextKey()); });
}
BENCHMARK(StorePlain)->Arg(2'000)->Arg(20'000);

void StoreObject(benchmark::State& state) {
    const ADObject user = ADObject::fromSerialized(USER);
    forUsers(state,
             [&](Users& users) { users.store().store(users.nextKey(), user.getSerialized()); });
}
BENCHMARK(StoreObject)->Arg(2'000)->Arg(20'000);

void FetchPlain(benchmark::State& state) {
    forUsers(state, [](Users& users) { users.getPlain(users.nextKey()); });
}
BENCHMARK(FetchPlain)->Arg(2'000)->Arg(20'000);

void FetchBytes(benchmark::State& state) {
    forUsers(state,
             [](Users& users) { benchmark::DoNotOptimize(users.store().fetch(users.nextKey())); });
}
BENCHMARK(FetchBytes)->Arg(2'000)->Arg(20'000);

void FetchObject(benchmark::State& state) {
    forUsers(state, [](Users& users) {
        benchmark::DoNotOptimize(
            ADObject::fromSerialized(users.store().fetch(users.nextKey()).value()));
    });
}
BENCHMARK(FetchObject)->Arg(2'000)->Arg(20'000);

const Comparison FETCH{"stored bytes fetched beside plain Berkeley DB", "FetchBytes/20000",
                       "FetchPlain/20000", Limit::atMost, 1.3};

}  // namespace
