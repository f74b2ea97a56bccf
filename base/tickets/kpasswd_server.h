// Pins a thread's Kerberos requests to one controller during a password change. Until replication
// has run, only the controller that changed a password knows it, so the logons that try the new
// password must go to that controller too.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace zorv {

// Sends the calling thread's Kerberos requests for `domain` to the domain's best kpasswd server.
// Changes nothing when no server is found. If the server goes down, the requests fail over to
// another controller.
void setKPasswdServer(std::string_view domain);
// Undoes every `setKPasswdServer` of the calling thread.
void clearKPasswdServer();

// Calls `setKPasswdServer` for the length of a scope. The destructor restores the forced KDCs that
// the thread had before.
class KPasswdServerPin final {
public:
    explicit KPasswdServerPin(std::string_view domain);
    KPasswdServerPin(const KPasswdServerPin&) = delete;
    KPasswdServerPin& operator=(const KPasswdServerPin&) = delete;
    ~KPasswdServerPin();

private:
    std::map<std::string, std::string> m_forcedKdcs;
    const bool m_locatorMode;
};

}  // namespace zorv
