#include "base/foundation/shredder.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <cstdlib>
#include <new>

namespace {

// Without the first character, which an emptied string overwrites by itself.
constexpr std::string_view MARK = "ecret";
int leaks = 0;

[[gnu::noinline]] void countLeak(const void* memory, size_t size) {
    if (memmem(memory, size, MARK.data(), MARK.size())) ++leaks;
}

// A plain string holds the short text inside itself, the long one on the heap.
const std::string SHORT = "s" + std::string(MARK), LONG = "a long text with a " + SHORT + " in it";

// What a holder leaves behind where it lived, after `use` had it.
template <class Use>
void expectNoTrace(Use use) {
    leaks = 0;
    for (const std::string* text : {&SHORT, &LONG}) {
        alignas(Shredder) static char place[sizeof(Shredder)];
        auto* holder = new (place) Shredder(*text);
        use(*holder, *text);
        holder->~Shredder();
        countLeak(place, sizeof place);
    }
    EXPECT_EQ(leaks, 0);
}

}  // namespace

// All memory that is given back is searched for the secret.
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    if (memory) countLeak(memory, malloc_usable_size(memory));
    free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { operator delete(memory); }
[[gnu::noinline]] void* operator new(size_t size) {
    if (void* memory = malloc(size)) return memory;
    throw std::bad_alloc();
}

TEST(Shredder, HoldsItsSecret) {
    Shredder secret(LONG);
    const Shredder copy = secret;
    secret.append("more");
    EXPECT_EQ(secret.view(), LONG + "more");
    EXPECT_EQ(copy.view(), LONG);
    secret = copy;
    EXPECT_EQ(secret, copy);
    secret.shred();
    EXPECT_TRUE(secret.empty());
}

TEST(Shredder, LeavesNoTrace) {
    expectNoTrace([](Shredder&, const std::string&) {});
    expectNoTrace(
        [](Shredder& secret, const std::string&) { secret.append(std::string(99, 'x')); });
    expectNoTrace([](Shredder& secret, const std::string&) { secret = Shredder("other"); });
    expectNoTrace([](Shredder& secret, const std::string& text) {
        const Shredder taken = std::move(secret);
        EXPECT_EQ(taken.view(), text);
        // Nothing may be left in the holder while it lives on.
        countLeak(&secret, sizeof secret);
    });
    expectNoTrace([](Shredder& secret, const std::string&) {
        secret.shred();
        countLeak(&secret, sizeof secret);
    });

    // The search does find what a plain text leaves.
    leaks = 0;
    { const std::string plain = LONG; }
    EXPECT_EQ(leaks, 1);
}

TEST(Shredder, LeavesNoTraceWhenItGrowsByCharacters) {
    Shredder typed;
    leaks = 0;
    for (const char c : std::string_view("12345678secret and more")) {
        typed.append({&c, 1});
        countLeak(&typed, sizeof typed);
    }
    EXPECT_EQ(leaks, 0);
}
