#include "base/smb/smb_params.h"

#include <unistd.h>

#include <algorithm>

#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/locate/discovery.h"
#include "base/smb/smb_errors.h"

namespace zorv {

namespace {

LogCategory logger("com.velmora.smb.smbobject");

constexpr std::string_view UNC_PREFIX = "\\\\";

}  // namespace

void SmbParams::setTreePath(std::string_view path) {
    std::string text(path);
    std::ranges::replace(text, '/', '\\');
    const size_t serverEnd = text.find('\\', UNC_PREFIX.size());
    const bool isValid = text.starts_with(UNC_PREFIX) && serverEnd != text.npos;
    server = isValid ? text.substr(UNC_PREFIX.size(), serverEnd - UNC_PREFIX.size()) : "";
    share = isValid ? text.substr(serverEnd + 1) : "";
}

std::string SmbParams::getTreePath() {
    if (share.empty()) throw SMBClientException("Tree is empty", SMB_MISSING_PARAMETER);
    return std::string(UNC_PREFIX) + getServerName() + '\\' + share;
}

const std::string& SmbParams::getDomain() {
    return domain = upper(domain.empty() ? loadSettingWithDefault("domain", "") : domain);
}

const std::string& SmbParams::getServerName() {
    if (!server.empty()) return server;
    const ServerList controllers = getDCsForDomain(getDomain(), ServiceType::smb);
    if (controllers.empty()) throw NotFoundException("No SMB server found.", 0);
    return server = controllers.front().name;
}

const GSSCredential& SmbParams::getCredCache() {
    std::string& name = credential.ccacheName;
    if (!name.empty()) return credential;
    name = findOwnCCache();
    LOG(logger, DEBUG, "SMB map uid=%u to credCache=%s", getuid(), name.c_str());
    if (name.empty())
        throw SMBClientException(VS("No credential cache for %u", getuid()), SMB_MISSING_PARAMETER);
    return credential;
}

}  // namespace zorv
