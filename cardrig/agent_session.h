// The queries that cardrig sends to the agent daemon.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "partners/libquern.h"

namespace smartcard {

struct SamAccount {
    // The sAMAccountName; empty when there is no such user or the daemon could not be asked.
    std::string name;
    // Whether the user has a Unix name in this host's zone.
    bool zoned = false;
};
SamAccount GetSamAccountName(const std::string& name);

// Returns the distinguished names of the accounts that have `mapping` in their
// `altSecurityIdentities`. After a failure, which is logged, the names that were read so far are
// returned.
std::vector<std::string> getMappedUsers(const std::string& mapping);

// The members of the two classes below throw VXQ::Exception. A parameter `failure` is the text of
// that exception.

// A directory user as the agent has returned it. The object must not outlive its session.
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

    // Returns whether the agent is connected to the domain, and waits first if the agent is still
    // connecting. From then on, look-ups ask the directory before the agent's cache.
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
