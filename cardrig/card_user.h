// The user that a card logs on, as the agent knows them.
#pragma once

#include <sys/types.h>

#include <string>

#include "cardrig/agent_session.h"

namespace smartcard {

// Every function throws VXQ::Exception when the agent doesn't tell.
class CardUser final {
public:
    // Looks `name` up. Messages call the user `shownAs`. Also throws when the user's Unix name
    // could not be a file's name.
    CardUser(AgentSession& session, const std::string& name, const std::string& shownAs);

    const std::string& unixName() const { return m_unixName; }
    const std::string& samName() const { return m_samName; }
    uid_t uid() const { return m_object.number("_Uid", "Could not get UID for user" + m_shownAs); }
    gid_t gid() const { return m_object.number("_Gid", "Could not get GID for user" + m_shownAs); }

private:
    const AgentObject m_object;
    const std::string m_shownAs;
    const std::string m_samName;
    const std::string m_unixName;
};

}  // namespace smartcard
