#include "cardrig/card_user.h"

#include "cardrig/exceptions.h"

namespace smartcard {

CardUser::CardUser(AgentSession& session, const std::string& name, const std::string& shownAs)
    : m_object(session.findUser(name, "Could not find user " + name)),
      m_shownAs(shownAs),
      m_samName(m_object.text("sAMAccountName", "Could not get SAM name for user " + shownAs)),
      m_unixName(m_object.text("_UnixName", "Could not get Unix name for user " + shownAs)) {
    // The name becomes part of a path that root writes, and a line of the result.
    if (m_unixName.empty() || m_unixName.find_first_of("/\n") != std::string::npos)
        throw VXQ::Exception(VXQ_CODE_FAILURE, "Could not get Unix name for user " + shownAs);
}

}  // namespace smartcard
