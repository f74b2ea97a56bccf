// The calls that a daemon owes to the library while it runs. docs/agent.md says what each is for,
// and a test compares that table with this one.
#pragma once

#include <chrono>
#include <span>
#include <string_view>

namespace zorv {

struct PeriodicCall {
    // The function's name without its namespace.
    const char* name;
    std::chrono::seconds interval;
    // The time queue whose thread makes the call.
    std::string_view queue;
    void (*make)();
};

// In an order in which a call can use what the earlier ones have brought.
std::span<const PeriodicCall> periodicCalls();

}  // namespace zorv
