// Trying one controller after the other until one will do.
#pragma once

#include <exception>
#include <functional>
#include <set>
#include <string>

#include "base/foundation/exception.h"
#include "base/locate/discovery.h"
#include "base/locate/server_entry.h"
#include "base/locate/services.h"

namespace zorv {

enum class Failover : bool { no, yes };

class ControllerWalk final {
public:
    // Connects to a controller and logs on there, or throws.
    using Connect = std::function<void(const ServerEntry&)>;

    ControllerWalk(std::string domain, const Service& service, Connect connect, Failover failover);

    // True when it worked; false also for one that was tried before. Throws when the others can do
    // no better, or when there shall be no others: BaseException INVALID_PASSWORD for a wrong
    // password and INVALID_USER for an unknown user, LDAPException
    // LDAP_CONNECT_ERROR when there is no KDC, else what `connect` threw. A controller is reported
    // only when it could not be reached or could not read its own ticket.
    bool attempt(const ServerEntry& server);
    // Tries those that a search for the domain's controllers gives.
    bool attemptLocated(GetDCFlags flags);
    // Tries all the others if a controller has failed without being reported, since a search would
    // name that one again.
    bool attemptOthers();

    // After the last one: throws what explains best that none will do.
    [[noreturn]] void fail() const;

private:
    const std::string m_domain;
    const Service& m_service;
    const Connect m_connect;
    const Failover m_failover;

    std::set<std::string> m_tried;
    bool m_hasSparedOne = false;
    // What Kerberos said, which tells more than a controller that can't be reached.
    std::exception_ptr m_refusal;
    std::string m_reason;
    // Why there was nobody to try.
    std::exception_ptr m_searchFailure;
};

}  // namespace zorv
