// Which share an SMB client reaches, and as whom.
#pragma once

#include <string>
#include <string_view>

#include "base/gss/gss_kerberos.h"

namespace zorv {

// The getters fill in what was left empty.
struct SmbParams {
    // The server's Kerberos realm.
    std::string domain{};
    // A host name.
    std::string server{};
    std::string share{};
    // The kind of share that SMB1 asks for: "IPC", "A:", "LPT1:", or this for any.
    std::string service = "?????";
    GSSCredential credential{};

    // Takes server and share from "\\server\share" or "//server/share". Any other text leaves both
    // empty.
    void setTreePath(std::string_view path);
    // Throws SMBClientException when there is no share.
    std::string getTreePath();

    // In upper case; the joined domain by default.
    const std::string& getDomain();
    // The best controller of the domain by default. Throws NotFoundException when there is none.
    const std::string& getServerName();
    // The cache of the user who runs this process by default. Throws SMBClientException when that
    // user has none.
    const GSSCredential& getCredCache();
};

}  // namespace zorv
