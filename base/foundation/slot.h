// A function through which a lower layer calls a higher layer. The lower layer declares the slot
// with a safe default (which reports "could not ask", never "there is none"), and the higher layer
// fills it when the program starts. Slots are function-local statics that are never destroyed.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>

namespace zorv {

template <class Signature>
class Slot;

template <class Result, class... Arguments>
class Slot<Result(Arguments...)> final {
public:
    using Function = std::function<Result(Arguments...)>;

    explicit Slot(Function fallback)
        : m_fallback(std::make_shared<const Function>(std::move(fallback))), m_answer(m_fallback) {}

    // Installs the function that calls go to. An empty function restores the default.
    void fill(Function answer) {
        auto next = answer ? std::make_shared<const Function>(std::move(answer)) : m_fallback;
        const std::lock_guard hold(m_mutex);
        m_answer.swap(next);
    }

    Result operator()(Arguments... arguments) const {
        return (*current())(std::forward<Arguments>(arguments)...);
    }

private:
    std::shared_ptr<const Function> current() const {
        const std::lock_guard hold(m_mutex);
        return m_answer;
    }

    const std::shared_ptr<const Function> m_fallback;
    mutable std::mutex m_mutex;
    std::shared_ptr<const Function> m_answer;
};

}  // namespace zorv
