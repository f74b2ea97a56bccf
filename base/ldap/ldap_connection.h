// One connection to a directory server. It sends requests and receives their answers within time
// limits. Result codes are those of LDAP and of its library. One thread at a time may use it.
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
    // Connects and throws as LdapSocket does. A UDP connection serves one request, and `deadline`
    // also limits the wait for its answer.
    LdapConnection(const std::string& server, Transport transport, Deadline deadline);
    ~LdapConnection();

    // The library's handle, for sending requests, binding and adding a security layer.
    LDAP* handle() const { return m_handle.get(); }
    // Lets a security layer say why it gave the connection up. `describe` includes the text.
    void setProblem(std::string text) { m_problem = std::move(text); }
    Transport transport() const { return m_socket.transport(); }
    uint16_t port() const { return m_socket.port(); }
    bool isClosedByServer() const { return m_socket.isClosedByServer(); }
    // A number that no other connection of this process has.
    uint64_t id() const { return m_id; }

    // Sets the deadline for sending. Call it before sending a request through `handle`.
    void setDeadline(Deadline deadline) { m_socket.setDeadline(deadline); }
    // Waits for the answer to the request `id`, or with LDAP_MSG_ONE for its next message. Returns
    // null when none came; `code` then says why, and the request is given up.
    LdapMessage receive(int id, int all, Deadline deadline, int& code);

    struct SearchEnd {
        int code;
        // The step that gave `code`, for messages.
        const char* step;
        // The controls that came with the result.
        LdapControls controls;
    };
    // Runs a search and calls `read` for each entry as it arrives. `timeout` limits the wait for
    // each entry, and for the whole answer when the search is for one object.
    SearchEnd search(const SearchRequest& request, std::chrono::nanoseconds timeout,
                     LDAPControl** controls, const std::function<void(LdapEntry&)>& read);

    // The full message for a failure of `task` with `code`. Changes `code` to LDAP_TIMEOUT when the
    // connection was lost through a time-out.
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
