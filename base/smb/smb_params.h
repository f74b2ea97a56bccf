// The share that an SMB client connects to, and the credentials that it uses.
#pragma once

#include <string>
#include <string_view>

#include "base/gss/gss_kerberos.h"

namespace zorv {

// The getters fill in a default for a field that was left empty.
struct SmbParams {
    // The server's Kerberos realm.
    std::string domain{};
    // The server's host name.
    std::string server{};
    std::string share{};
    // The kind of share that SMB1 asks for: "IPC", "A:", "LPT1:", or "?????" for any kind.
    std::string service = "?????";
    GSSCredential credential{};

    // Takes server and share from "\\server\share" or "//server/share". Any other text leaves both
    // empty.
    void setTreePath(std::string_view path);
    // Returns "\\server\share". Throws SMBClientException when `share` is empty.
    std::string getTreePath();

    // Returns `domain` in upper case. The default is the joined domain.
    const std::string& getDomain();
    // Returns `server`. The default is the domain's best controller; throws NotFoundException when
    // no controller is found.
    const std::string& getServerName();
    // Returns `credential`. The default is the cache of the user who runs this process; throws
    // SMBClientException when that user has no cache.
    const GSSCredential& getCredCache();
};

}  // namespace zorv
