// A Samba on this host that uses the same machine account as the agent must learn each new password
// of that account, or it loses its place in the domain.
#pragma once

#include <string>
#include <string_view>

#include "base/foundation/shredder.h"
#include "base/host/samba_info.h"

namespace zorv {

enum class SambaJoinStatus : int {
    disabled = 0,
    notInstalled = 1,
    notJoined = 2,
    otherDomain = 3,
    otherAccount = 4,
    sharedAccount = 5,
};

// One thread at a time may use an object.
class SambaInterop final {
public:
    // Finds out how Samba is set up, unless `quorad.samba.sync` is false. `host` is the computer's
    // pre-Windows 2000 name; an empty `basePath` is the configured one.
    SambaInterop(const std::string& adDomain, const std::string& host,
                 const std::string& basePath = {});

    SambaJoinStatus joinStatus() const { return m_joinStatus; }
    const char* statusText() const;

    // Calls `setPassword` if Samba shares our machine account.
    void syncPassword(std::string_view password) const;
    // Writes the password into Samba's secrets, through libtdb or, when `samba.interop.uselibtdb`
    // is false, through Samba's `net`. Throws IOException, or SystemException when `net` fails.
    void setPassword(std::string_view password) const;
    // The machine password that Samba holds. Throws IOException.
    Shredder getPassword() const;

    enum class SmbD : int { missing = 0, link = 1, found = 2 };
    // Looks for "sbin/smbd" below `baseDir`, or for smbd in Samba's SBINDIR when `baseDir` is
    // empty.
    static SmbD findSmbD(const std::string& baseDir);

private:
    SambaJoinStatus findJoinStatus(const std::string& adDomain, const std::string& host) const;
    void storeWithLibTdb(std::string_view password) const;
    void storeWithNet(std::string_view password) const;

    SambaInfo m_samba;
    SambaJoinStatus m_joinStatus = SambaJoinStatus::disabled;
};

}  // namespace zorv
