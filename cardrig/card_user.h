// The directory user whom a card logs on, as the agent knows that user.
#pragma once

#include <sys/types.h>

#include <string>

#include "cardrig/agent_session.h"

namespace smartcard {

// Every member throws VXQ::Exception when the agent doesn't return the value.
class CardUser final {
public:
    // Looks up the user `name`. Error messages call the user `shownAs`. Also throws when the user's
    // Unix name is not safe as a file name.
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
