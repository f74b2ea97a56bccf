// For tests of roles and of local accounts.
#pragma once

#include <functional>
#include <string>

#include "base/dns/test_clock.h"
#include "base/foundation/files.h"
#include "base/kerberos/test_domain.h"

namespace zorv {

// Runs Python that may call the functions of store_editor.py.
inline void editZones(const std::string& script) {
    inDirectory(readFile(getenv("SOURCE") + std::string("/tests/directory/store_editor.py")) +
                "\nsam.transaction_start()\n" + script + "\nsam.transaction_commit()");
}

// Lets something happen in the middle of an operation. The object cache reads the clock for each
// object, so the clock can count how far the calling thread has come.
class Tripwire final : public Clock {
public:
    Tripwire() : m_inner(&theClock()), m_before(replaceClock(this)) {}
    ~Tripwire() override { replaceClock(m_before); }

    // Runs `operation`, and `accident` at the n-th reading of the clock. Returns the readings'
    // count.
    int run(const std::function<void()>& operation, int n = 0,
            std::function<void()> accident = {}) {
        State state{n, std::move(accident)};
        t_state = &state;
        operation();
        t_state = nullptr;
        return state.readings;
    }

    Monotonic monotonic() const override { return m_inner->monotonic(); }
    Wall wall() const override {
        if (t_state && ++t_state->readings == t_state->tripAt) t_state->accident();
        return m_inner->wall();
    }

private:
    struct State {
        int tripAt;
        std::function<void()> accident;
        int readings = 0;
    };
    static inline thread_local State* t_state = nullptr;
    Clock* const m_inner;
    Clock* const m_before;
};

}  // namespace zorv
