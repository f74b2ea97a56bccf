#include "nss/lookup.h"

#include <sys/stat.h>

#include <cerrno>
#include <cstring>

#include "nss/audit_decision.h"
#include "nss/file_exists.h"
#include "nss/local_passwd.h"
#include "nss/login_shell.h"
#include "nss/quern_library.h"
#include "nss/sxd_query.h"
#include "safe/text.h"

namespace {

constexpr const char* UNIT = "nsslam_common";

const char* NSSStatusToString(nss_status status) {
    switch (status) {
        case NSS_STATUS_SUCCESS:
            return "NSS_SUCCESS";
        case NSS_STATUS_NOTFOUND:
            return "NSS_NOTFOUND";
        case NSS_STATUS_UNAVAIL:
            return "NSS_UNAVAIL";
        case NSS_STATUS_TRYAGAIN:
            return "NSS_TRYAGAIN";
        default:
            return "";
    }
}

bool isSxdThere(const AuditContext& context) {
    if (fileExists(context.socketPath)) return true;
    SX_TRACE("sx nss: WARN: access error on sxd's socket <%s>: %m", context.socketPath.c_str());
    return false;
}

// The result of the search for an entry: the user, if found, and whether the audit daemon was
// available.
struct Found {
    std::optional<UserProfile> user;
    Sxd sxd;
};

void traceProfile(const AuditContext& context, const UserProfile& user) {
    SX_TRACE(
        "sx nss: pw_name: %s pw_passwd: (hidden), pw_uid: %u, pw_gid: %u, pw_gecos: %s, pw_dir: "
        "%s, pw_shell: %s",
        user.name.c_str(), user.uid, user.gid, user.gecos.c_str(), user.homeDirectory.c_str(),
        user.shell.c_str());
}

std::optional<UserProfile> getUserProfileFromLocal(QueryType type, NssLookupRequest& request) {
    const AuditContext& context = *request.context;
    auto user = type == QueryType::byName ? CallFrmFileGetpwnam_r(request.name, request.error)
                                          : CallFrmFileGetpwuid_r(request.uid, request.error);
    const char* outcome = user ? "found in /etc/passwd" : "not found in /etc/passwd!";
    if (type == QueryType::byName)
        SX_DEBUG("sx nss: local user %s %s", request.name, outcome);
    else
        SX_DEBUG("sx nss: local UID %ld %s", static_cast<long>(request.uid), outcome);
    if (user) traceProfile(context, *user);
    return user;
}

// Appends "@localhost" to `name` unless it is there. Returns false when the name is then too long
// for the daemon.
bool AppendAtLocalhostIfNotAtLocalHost(std::string& name) {
    constexpr size_t MAX_LENGTH = 511;
    if (!name.ends_with("@localhost")) name += "@localhost";
    return name.size() <= MAX_LENGTH;
}

// Returns whether `user` answers the query. By name the daemon also finds users by their principal
// name and by their display name, so the name of the entry can be any other one.
bool isWanted(QueryType type, const NssLookupRequest& request, const UserProfile& user) {
    return !user.name.empty() && (type == QueryType::byName || user.uid == request.uid);
}

// Returns 0, a SessionStatus, or -1.
int querySxd(QueryType type, const NssLookupRequest& request, std::string_view name,
             std::optional<UserProfile>& user) {
    const AuditContext& context = *request.context;
    MsgHandle reply;
    const int status = type == QueryType::byName
                           ? nSSQuerySxdByName(context, name, request.isLocalOnly, reply)
                           : nSSQuerySxdByUid(context, request.uid, request.isLocalOnly, reply);
    if (status != 0) return status;
    if (!readReply(reply, user) || (user && !isWanted(type, request, *user))) {
        user.reset();
        return SESSION_INVALID_MSG;
    }
    return 0;
}

// Falls back to /etc/passwd. After any failed query the daemon counts as absent: "no such user"
// would hand the user to the next passwd source, which doesn't audit.
Found afterFailedQuery(QueryType type, NssLookupRequest& request, int failure) {
    const AuditContext& context = *request.context;
    const bool isTimeout = failure == SESSION_TIMEOUT || failure == SESSION_CONNECT_TIMEOUT;
    SX_DEBUG("sx nss: Query sxd fail: %d", failure);
    if (isTimeout)
        SX_DEBUG("sx nss: timeout getting user profile from sxd, will try local");
    else
        SX_DEBUG("sx nss: can't establish session to sxd to get user profile, will try local");
    auto user = getUserProfileFromLocal(type, request);
    // The daemon may know a user who is not in /etc/passwd, so this must not be ENOENT.
    if (!user) request.error = isTimeout ? ETIME : EIO;
    return {std::move(user), Sxd::absent};
}

Found getUserProfileFromSxd(QueryType type, NssLookupRequest& request) {
    AuditContext& context = *request.context;
    std::string name = type == QueryType::byName ? request.name : "";
    if (type == QueryType::byName)
        SX_DEBUG("sx nss: Query name: %s", request.name);
    else
        SX_DEBUG("sx nss: Query UID: %d", static_cast<int>(request.uid));
    if (type == QueryType::byName && IsOverrideEnabled(context)) {
        if (!AppendAtLocalhostIfNotAtLocalHost(name)) {
            SX_DEBUG("sx nss: Buffer size not enough to add %s to %s.", "@localhost", request.name);
            SX_DEBUG("sx nss: sxd fail to return user profile: %s", strerror(ENOBUFS));
            request.error = ENOBUFS;
            return {std::nullopt, Sxd::present};
        }
        SX_TRACE("Original username: %s; modified username: %s", request.name, name.c_str());
    }

    OpenSKEIN2Session(context);
    std::optional<UserProfile> user;
    const int failure = querySxd(type, request, name, user);
    // The caller may have left us one descriptor, and the rest of the look-up opens files.
    context.session.reset();
    if (failure != 0) return afterFailedQuery(type, request, failure);
    SX_TRACE("sx nss: Query sxd success: %s", user ? "Found" : "Not Found");
    if (user)
        traceProfile(context, *user);
    else
        SX_DEBUG("sx nss: sxd fail to return user profile: %s", "not found");
    request.error = ENOENT;
    return {std::move(user), Sxd::present};
}

Found getUserProfile(QueryType type, NssLookupRequest& request) {
    const AuditContext& context = *request.context;
    if (type == QueryType::byName)
        SX_DEBUG("sx nss: getting user profile for user %s localonly=%d", request.name,
                 request.isLocalOnly);
    else
        SX_DEBUG("sx nss: getting user profile for UID %ld localonly=%d",
                 static_cast<long>(request.uid), request.isLocalOnly);
    const bool isNonBlocking = type == QueryType::byName
                                   ? VSXIsNonBlockingUser(context, request.name)
                                   : VSXIsNonBlockingUID(context, request.uid);
    const bool isCompatible = context.configuration->isCompatible;
    if (isCompatible) SX_DEBUG("sx nss: working in Pre Tolvane function level");
    const Sxd sxd = isSxdThere(context) ? Sxd::present : Sxd::absent;
    if (sxd == Sxd::absent || (isNonBlocking && !isCompatible))
        return {getUserProfileFromLocal(type, request), sxd};
    if (context.isDockerContainer)
        if (auto user = getUserProfileFromLocal(type, request)) return {std::move(user), sxd};
    return getUserProfileFromSxd(type, request);
}

bool hasContent(const char* path) {
    struct stat status;
    return stat(path, &status) == 0 && status.st_size > 0;
}

// Whether this host belongs to a domain, and isn't just joining one.
bool isJoined() {
    return hasContent("/var/velmorix/kset.host") && hasContent("/var/velmorix/kset.domain") &&
           !fileExists("/var/velmorix/VXQ_TRELK_IN_PROGRESS");
}

int effectiveAuditLevel(const AuditContext& context, const std::string& user, Sxd sxd) {
    const AuditLevel configured = VSXGetOverrideAuditLevelForUser(context, user);
    if (configured != use_sysrights) return configured;
    const int decided = VSXGetAuditLevelFromQuorad(context, user);
    if (decided != use_sysrights || sxd == Sxd::present) return decided;
    return isJoined() ? audit_required : audit_if_possible;
}

void logResult(const NssLookupRequest& request, const UserProfile& user) {
    const AuditContext& context = *request.context;
    const passwd* result = request.result;
    // A line in the caller's buffer is logged where it is made, with the password masked.
    if (!result || request.parse) return;
    SX_DEBUG(
        "sx nss: %s Result -- pw_name: %s, pw_passwd: (hidden), pw_uid: %u, pw_gid: %u, "
        "pw_gecos: %s, pw_dir: %s, pw_shell: %s",
        user.isLocal ? "local" : "sxd", result->pw_name, result->pw_uid, result->pw_gid,
        result->pw_gecos, result->pw_dir, result->pw_shell);
}

nss_status answer(QueryType type, NssLookupRequest& request) {
    const AuditContext& context = *request.context;
    request.error = ENOENT;
    if (type == QueryType::byName && (!request.name || !*request.name)) {
        SX_DEBUG("sx nss: no user specified for query!");
        return NSS_STATUS_NOTFOUND;
    }
    const auto [user, sxd] = getUserProfile(type, request);
    if (!user) {
        const nss_status status =
            request.error == ENOENT ? NSS_STATUS_NOTFOUND : NSS_STATUS_UNAVAIL;
        SX_DEBUG("sx nss: can't get user profile from local/sxd: %d(%d)", status, request.error);
        return status;
    }

    const int level = effectiveAuditLevel(context, user->name, sxd);
    const LoginShell shell = replaceUserShell(context, *user, level, sxd);
    if (shell.isAudited && sxd == Sxd::absent && level != audit_required) {
        SX_DEBUG("sx nss: shell is replaced but sxd is not there, return UNAVAIL");
        request.error = EIO;
        return NSS_STATUS_UNAVAIL;
    }
    const nss_status status = CopyUserDataToResult(request, *user, shell.path);
    if (status == NSS_STATUS_SUCCESS) logResult(request, *user);
    return status;
}

}  // namespace

nss_status _nss_velmorta_core_r(QueryType type, NssLookupRequest& request) {
    const AuditContext& context = *request.context;
    if (!request.buffer || request.bufferLength == 0) {
        SX_DEBUG("sx nss: invalid input parameter(s): buffer=%p  buflen=%zu",
                 static_cast<void*>(request.buffer), request.bufferLength);
        return NSS_STATUS_NOTFOUND;
    }
    if (context.configuration->isIgnoredProgram) {
        SX_TRACE("sx nss: current process '%s' is in '%s' list", context.programName.c_str(),
                 "nss.program.ignore");
        return NSS_STATUS_NOTFOUND;
    }
    if (!fileExists("/opt/velmora/sbin/quorad")) {
        SX_TRACE("sx nss: Halvard is not installed, skip it");
        return NSS_STATUS_NOTFOUND;
    }
    SX_DEBUG("-> %s", __func__);
    logNotes(context);
    const nss_status status = answer(type, request);
    if (status != NSS_STATUS_SUCCESS)
        SX_DEBUG("sx nss: Result failed for user <%s> or uid <%lu>: %d: %d",
                 request.name ? request.name : "", static_cast<unsigned long>(request.uid), status,
                 request.error);
    SX_DEBUG("<- %s, result=%s(%d)", __func__, NSSStatusToString(status), status);
    return status;
}
