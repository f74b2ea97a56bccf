// Failover: tries one controller after the other until a connection succeeds.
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
    // Connects to a controller and binds there, or throws.
    using Connect = std::function<void(const ServerEntry&)>;

    ControllerWalk(std::string domain, const Service& service, Connect connect, Failover failover);

    // Tries `server`, unless it was tried before, and returns whether the connection succeeded. The
    // server is reported as failed only when it could not be reached, could not decrypt its ticket,
    // or found our clocks to differ while another one accepts ours.
    //
    // Throws when another controller can do no better, or when there is no failover: BaseException
    // with INVALID_PASSWORD for a wrong password and INVALID_USER for an unknown user,
    // LDAPException with LDAP_CONNECT_ERROR when no KDC answers, else what `connect` threw.
    bool attempt(const ServerEntry& server);
    // Tries the controllers that `getDCsForDomain` returns for `flags`.
    bool attemptLocated(GetDCFlags flags);
    // Tries all controllers of the domain, but only when one has failed without being reported: a
    // plain search would return that one again. After one whose clock differs from ours, it tries
    // only one other.
    bool attemptOthers();

    // Throws the exception that best explains why no controller could be used.
    [[noreturn]] void fail() const;

    // The first controller whose clock differs from ours; empty when there was none.
    const std::string& skewedController() const { return m_skewed; }
    // Whether two controllers have found our clock to differ from theirs.
    bool isOurClockOff() const { return m_isOurClockOff; }

private:
    bool attemptFound(const std::function<ServerList()>& search);

    const std::string m_domain;
    const Service& m_service;
    const Connect m_connect;
    const Failover m_failover;

    std::set<std::string> m_tried;
    bool m_hasSparedOne = false;
    std::string m_skewed;
    bool m_isOurClockOff = false;
    // The last Kerberos error, which tells more than the failure to reach a controller.
    std::exception_ptr m_refusal;
    std::string m_reason;
    // The failure of the search for controllers, if it failed.
    std::exception_ptr m_searchFailure;
};

}  // namespace zorv
