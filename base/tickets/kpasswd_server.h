// A new password is known at first to the controller that changed it alone. So the change and the
// logons that try the password go to one controller.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace zorv {

// Sends the calling thread's Kerberos requests for the domain to its best password server. When
// none is found nothing changes; when that controller goes down, another one answers.
void setKPasswdServer(std::string_view domain);
// Undoes all such choices of the calling thread.
void clearKPasswdServer();

// Calls `setKPasswdServer`, and at its own end puts back the choices that the thread had before.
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
