// One connection to a directory server: requests and their answers, each within its time. Results
// are those of LDAP and of its library. One thread at a time uses it.
#pragma once

#include <ldap.h>

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/ldap/binding.h"
#include "base/ldap/entry.h"
#include "base/ldap/handles.h"
#include "base/ldap/ldap_socket.h"

namespace zorv {

class LdapConnection final {
public:
    // See LdapSocket. Over UDP there is one request, and the deadline is for its answer too.
    LdapConnection(const std::string& server, Transport transport, Deadline deadline);
    ~LdapConnection();

    // For requests, a logon, and the layers that it adds.
    LDAP* handle() const { return m_handle.get(); }
    // For such a layer: why it gives the connection up.
    void setProblem(std::string text) { m_problem = std::move(text); }
    Transport transport() const { return m_socket.transport(); }
    uint16_t port() const { return m_socket.port(); }
    bool isClosedByServer() const { return m_socket.isClosedByServer(); }
    // No other connection of this process has it.
    uint64_t id() const { return m_id; }

    // Before sending a request by the handle: when that must be done.
    void setDeadline(Deadline deadline) { m_socket.setDeadline(deadline); }
    // The answer to a request, or the next part of it. Null when there was none, which `code`
    // explains; the request is given up then.
    LdapMessage receive(int id, int all, Deadline deadline, int& code);

    struct SearchEnd {
        int code;
        // What went wrong with `code`.
        const char* step;
        // Those that came with the answer.
        LdapControls controls;
    };
    // Hands over the entries one by one as they arrive, each of them within `timeout`.
    SearchEnd search(const SearchRequest& request, std::chrono::nanoseconds timeout,
                     LDAPControl** controls, const std::function<void(LdapEntry&)>& read);

    // All there is to say about a failure. `code` becomes LDAP_TIMEOUT when the connection was lost
    // for that reason.
    std::string describe(std::string_view task, int& code) const;

private:
    std::string textOption(int option) const;

    const uint64_t m_id;
    LdapSocket m_socket;
    const Deadline m_end;
    std::string m_problem;
    std::unique_ptr<LDAP, void (*)(LDAP*)> m_handle;
};

}  // namespace zorv
