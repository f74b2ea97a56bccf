// For a look-up that has several places to ask. When one of them can't be asked it goes on with the
// others, but it may no longer end with "not found".
#pragma once

#include <exception>

#include "base/domains/domain_queries.h"
#include "base/foundation/exception.h"
#include "base/object/object.h"

namespace zorv {

class DeferredFailure final {
public:
    // The answer of `ask`, or a null object when it fails. A blocked name is thrown at once.
    template <class Ask>
    ADObject attempt(const Ask& ask) {
        try {
            return ask();
        } catch (const ZORVException& error) {
            if (isBlockedName(error)) throw;
            keepCurrent();
            return nullptr;
        }
    }

    // For a handler: keeps the exception that it has caught.
    void keepCurrent() {
        if (!m_first) m_first = std::current_exception();
    }

    // Throws the first failure, if there was one.
    void rethrow() const {
        if (m_first) std::rethrow_exception(m_first);
    }

private:
    std::exception_ptr m_first;
};

}  // namespace zorv
