// Helps a look-up that asks several sources in turn. When a source fails, the look-up goes on with
// the others; but if none finds the object, it must throw that failure instead of answering "not
// found". Likewise a list goes on without a domain that is down, and throws after its last entry.
#pragma once

#include <exception>

#include "base/directory/outages.h"
#include "base/domains/domain_queries.h"
#include "base/foundation/exception.h"
#include "base/object/object.h"

namespace zorv {

class DeferredFailure final {
public:
    // Returns the result of `ask`. When `ask` throws, remembers the exception and returns a null
    // object. Only the exception for a blocked name is passed on at once.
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

    // Remembers the exception that is being handled, unless an earlier one is remembered. Call it
    // in a catch block.
    void keepCurrent() {
        if (!m_first) m_first = std::current_exception();
    }

    // Remembers `error`, which is being handled, if it is another domain's failure. Throws it
    // otherwise.
    void keepOtherDomains(const ZORVException& error) {
        if (!isOtherDomainsFailure(error)) throw;
        keepCurrent();
    }

    explicit operator bool() const { return m_first != nullptr; }

    // Throws the first failure, if there was one.
    void rethrow() const {
        if (m_first) std::rethrow_exception(m_first);
    }

private:
    std::exception_ptr m_first;
};

}  // namespace zorv
