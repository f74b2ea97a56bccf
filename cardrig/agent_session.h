// What cardrig asks the agent daemon.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "partners/libquern.h"

namespace smartcard {

struct SamAccount {
    // Empty when there is no such user or the daemon could not be asked.
    std::string name;
    // Whether the user has a Unix name in this host's zone.
    bool zoned = false;
};
SamAccount GetSamAccountName(const std::string& name);

// The distinguished names of the accounts that have `mapping` in their `altSecurityIdentities`.
// Failures are logged, and what was read before them is returned.
std::vector<std::string> getMappedUsers(const std::string& mapping);

// The functions of both classes throw VXQ::Exception, with `failure` as its text where they take
// one.

// A user of the directory. It must not outlive its session.
class AgentObject final {
public:
    AgentObject(VxqSession* session, VxqObject* object)
        : m_session(session), m_object(object, vxqFreeObject) {}

    std::string text(const char* attribute, const std::string& failure) const;
    std::vector<std::string> texts(const char* attribute, const std::string& failure) const;
    uint32_t number(const char* attribute, const std::string& failure) const;

private:
    VxqSession* m_session;
    std::unique_ptr<VxqObject, decltype(&vxqFreeObject)> m_object;
};

class AgentSession final {
public:
    AgentSession();

    // Waits while the agent is still finding out, and tells whether the domain answers now. From
    // then on, look-ups ask the directory before the agent's cache.
    bool reachesDomain();
    AgentObject findUser(const std::string& name, const std::string& failure);
    std::string kerberosName(const std::string& samName);

    void setOption(int option, int32_t value);
    operator VxqSession*() const { return m_session.get(); }

private:
    std::unique_ptr<VxqSession, decltype(&vxqSessionClose)> m_session{nullptr, vxqSessionClose};
};

// Whether a VXQ_CODE says that the agent or the domain is out of reach.
constexpr bool isUnreachable(int code) {
    return code == VXQ_CODE_SERVER_UNREACHABLE || code == VXQ_CODE_NETWORK_ERROR;
}

}  // namespace smartcard
