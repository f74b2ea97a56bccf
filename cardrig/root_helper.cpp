#include "cardrig/root_helper.h"

#include <grp.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <climits>

#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/context.h"
#include "base/system/spawn.h"
#include "cardrig/card_user.h"
#include "cardrig/exceptions.h"
#include "safe/host.h"
#include "safe/read_file.h"
#include "safe/replace_file.h"

namespace smartcard {
namespace {

using namespace zorv;

LogCategory logger("smartcard.pkinit");

// A request is the user's name, a zero byte, the cache's name, a zero byte and the credentials.
constexpr size_t LONGEST_REQUEST = 1 << 20;
constexpr size_t LONGEST_FLAG_PATH = 255;

// The PAM module takes this file for the sign of a logon by card.
void writeFlagFile(const std::string& unixName, const std::string& samName) {
    char folder[PATH_MAX];
    if (GetVelmoraTempDir(0, folder, sizeof folder) != 0) {
        LOG(logger, DEBUG, "Failed to obtain temp dir path, errno [%d]", errno);
        return;
    }
    const std::string path = std::string(folder) + "/vxq-" + unixName;
    if (path.size() > LONGEST_FLAG_PATH)
        LOG(logger, DEBUG, "Temp file name too long");
    else if (const int error = replaceFile(path, samName, {.mode = 0644}))
        LOG(logger, DEBUG, "Could not write to temp file, SecurityStatus [%d]", error);
    else
        LOG(logger, DEBUG, "Finish writting smartcard login flag file %s", path.c_str());
}

// Changes to `user` and `group` permanently, and drops the caller's groups.
void become(uid_t user, gid_t group) {
    // To the calls below, -1 would mean "keep the current id".
    const bool isId = user != static_cast<uid_t>(-1) && group != static_cast<gid_t>(-1);
    if (!isId || setgroups(0, nullptr) != 0 || setresgid(group, group, group) != 0 ||
        setresuid(user, user, user) != 0)
        throwSystemError(VS("Cannot become user %u", user), isId ? errno : EINVAL);
}

void saveToCache(const std::string& cacheName, std::string_view marshalled) {
    // The context is made only now, since the name of the default cache depends on the user id.
    const KerberosContext context;
    KerberosHandle<krb5_creds*, krb5_free_creds> creds(context);
    const krb5_data data = dataOf(marshalled);
    checkKerberos(krb5_unmarshal_credentials(context, &data, creds.out()), "read credentials");
    const std::string name = cacheName.empty() ? krb5_cc_default_name(context) : cacheName;
    const KerberosCCacheHolder cache = resolveCCache(context, name);
    // This fails where another user has left a file, which would else receive the ticket.
    checkKerberos(krb5_cc_initialize(context, cache, creds->client), "initialize " + name);
    checkKerberos(krb5_cc_store_cred(context, cache, creds), "store in " + name);
    LOG(logger, DEBUG, "pkinit saved credential to %s", name.c_str());
}

std::string takeField(std::string_view& request) {
    const size_t end = request.find('\0');
    if (end == std::string_view::npos) throw Exception("The request is malformed");
    const std::string field(request.substr(0, end));
    request.remove_prefix(end + 1);
    return field;
}

// The request comes from a process that runs the card vendor's code for the user `caller`.
void serve(std::string_view request, uid_t caller) {
    // Loads the configuration, and with it the log level.
    Props();
    const std::string name = takeField(request), cacheName = takeField(request);
    uid_t uid;
    gid_t gid;
    {
        AgentSession session;
        const CardUser user(session, name, name);
        uid = user.uid();
        gid = user.gid();
        if (!cacheName.empty() && caller != 0 && caller != uid)
            throw Exception("Only root may name the cache of another user");
        writeFlagFile(user.unixName(), user.samName());
    }
    LOG(logger, DEBUG, "euid is %d before change uid to %d.", geteuid(), uid);
    become(uid, gid);
    LOG(logger, DEBUG, "euid is %d before saving credntial.", geteuid());
    saveToCache(cacheName, request);
}

// Returns the helper's exit status.
int runHelper(int requests) {
    const uid_t caller = getuid();
    try {
        // Once the helper's real user id is root too, the caller can't send it signals.
        become(0, 0);
        std::string request;
        if (readAll(requests, &request, LONGEST_REQUEST) != 0)
            throwSystemError("Cannot read the request");
        if (!request.empty()) serve(request, caller);
        return 0;
    } catch (const std::exception& e) {
        LOG(logger, INFO, "The credentials were not stored: %s", e.what());
        const auto* known = dynamic_cast<const ZORVException*>(&e);
        return known && (known->rc() & 0xff) != 0 ? known->rc() & 0xff : 1;
    }
}

void sendAll(int socket, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t sent = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        // The helper's exit status tells why it stopped reading.
        if (sent < 0 && errno != EINTR) return;
        if (sent > 0) bytes.remove_prefix(sent);
    }
}

}  // namespace

RootHelper::RootHelper() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw PkinitException(errno, "socketpair() failed");
    m_requests = Descriptor(ends[0]);
    const Descriptor helpersEnd(ends[1]);
    m_process = fork();
    if (m_process < 0) throw PkinitException(errno, VS("fork() failed, errno [%d]", errno));
    if (m_process > 0) return;
    close(m_requests.release());
    _exit(runHelper(helpersEnd));
}

RootHelper::~RootHelper() {
    shutdown(m_requests, SHUT_WR);
    if (m_process > 0) waitForEnd(m_process);
}

void RootHelper::storeCredentials(krb5_context context, const std::string& name,
                                  const std::string& cacheName, const krb5_creds& creds) {
    if (m_process < 0) throw PkinitException(EALREADY, "krb5_cc_store_cred() failed");
    KerberosHandle<krb5_data*, krb5_free_data> marshalled(context);
    if (const auto code =
            krb5_marshal_credentials(context, const_cast<krb5_creds*>(&creds), marshalled.out()))
        throw PkinitException(code, "krb5_marshal_credentials() failed");
    sendAll(m_requests, name + '\0' + cacheName + '\0');
    sendAll(m_requests, {marshalled->data, marshalled->length});
    explicit_bzero(marshalled->data, marshalled->length);
    shutdown(m_requests, SHUT_WR);

    const int status = waitForEnd(std::exchange(m_process, -1));
    if (status < 0) throw PkinitException(errno, VS("waitpid() failed, errno [%d]", errno));
    if (WIFSIGNALED(status))
        throw PkinitException(-1, "krb5_cc_store_cred() terminated abnormally");
    if (status != 0)
        throw PkinitException(status, VS("krb5_cc_store_cred() failed [%d]", WEXITSTATUS(status)));
}

}  // namespace smartcard
