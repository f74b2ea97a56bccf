// Copies a passwd entry into the caller's buffer.

#include <cerrno>
#include <cstring>

#include "nss/lookup.h"

namespace {

constexpr const char* UNIT = "nsslam_common";

nss_status refuseSmallBuffer(NssLookupRequest& request, const UserProfile& user, size_t required) {
    const AuditContext& context = *request.context;
    SX_DEBUG("sx nss: Failed to copy data to buffer for account '%s'. %zu required, %zu provided.",
             user.name.c_str(), required, request.bufferLength);
    request.error = ERANGE;
    return NSS_STATUS_TRYAGAIN;
}

// Returns the copy, and moves the cursor behind it.
char* CopyToBuffer(std::string_view text, char*& cursor) {
    char* copy = cursor;
    *std::copy(text.begin(), text.end(), copy) = '\0';
    cursor += text.size() + 1;
    return copy;
}

nss_status copyEntry(NssLookupRequest& request, const UserProfile& user, const std::string& shell) {
    const AuditContext& context = *request.context;
    const size_t required = user.name.size() + user.password.size() + user.gecos.size() +
                            user.homeDirectory.size() + shell.size() + 5;
    if (required > request.bufferLength) return refuseSmallBuffer(request, user, required);
    char* cursor = request.buffer;
    passwd& result = *request.result;
    result.pw_uid = user.uid;
    result.pw_gid = user.gid;
    result.pw_name = CopyToBuffer(user.name, cursor);
    result.pw_passwd = CopyToBuffer(user.password, cursor);
    result.pw_gecos = CopyToBuffer(user.gecos, cursor);
    result.pw_dir = CopyToBuffer(user.homeDirectory, cursor);
    result.pw_shell = CopyToBuffer(shell, cursor);
    SX_DEBUG(
        "sx nss: copy data Result: account='%s' password=(hidden) UID='%u' GID='%u' gecos='%s' "
        "homedir='%s' shell='%s' (returnlen=%zu)",
        result.pw_name, result.pw_uid, result.pw_gid, result.pw_gecos, result.pw_dir,
        result.pw_shell, required);
    request.error = 0;
    return NSS_STATUS_SUCCESS;
}

ShreddedBytes passwdLine(const UserProfile& user, std::string_view password,
                         const std::string& shell) {
    const std::string ids = std::to_string(user.uid) + ":" + std::to_string(user.gid);
    ShreddedBytes line(user.name);
    for (const std::string_view fields : std::initializer_list<std::string_view>{
             password, ids, user.gecos, user.homeDirectory, shell})
        line.append(":").append(fields);
    return line;
}

nss_status copyLine(NssLookupRequest& request, const UserProfile& user, const std::string& shell) {
    const AuditContext& context = *request.context;
    const ShreddedBytes line = passwdLine(user, user.password, shell);
    const size_t length = line.size() + 1;
    if (length > request.bufferLength) return refuseSmallBuffer(request, user, length);
    // The line for the log, with the password masked.
    const ShreddedBytes shown = passwdLine(user, std::string(user.password.size(), '*'), shell);

    memset(request.buffer, 0, request.bufferLength);
    int parsed = 0;
    if (request.parse)
        parsed = request.parse(line.c_str(), length, request.result, request.buffer,
                               request.bufferLength);
    else
        memcpy(request.buffer, line.c_str(), length);
    if (parsed != 0) {
        SX_DEBUG("sx nss: str2ent failed to parse string data len=%zu, assuming not found: %s",
                 length, shown.c_str());
        request.error = ENOENT;
        return NSS_STATUS_TRYAGAIN;
    }
    SX_TRACE("sx nss: Result%s: %s returnlen=%zu", request.parse ? " (NSS2)" : "", shown.c_str(),
             length);
    if (!request.result)
        SX_DEBUG("sx nss: Result is NULL, buffer: %s", shown.c_str());
    else
        SX_DEBUG("sx nss: %s Result NSS2 -- buffer[%zu]: %s", user.isLocal ? "local" : "sxd",
                 length, shown.c_str());
    request.returnedLength = length;
    request.error = 0;
    return NSS_STATUS_SUCCESS;
}

}  // namespace

nss_status CopyUserDataToResult(NssLookupRequest& request, const UserProfile& user,
                                const std::string& shell) {
    return request.result && !request.parse ? copyEntry(request, user, shell)
                                            : copyLine(request, user, shell);
}
