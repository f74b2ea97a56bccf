#include "base/kerberos/kcm.h"

#include <sys/socket.h>

#include "base/foundation/exception.h"
#include "base/kerberos/handles.h"
#include "base/kerberos/profile.h"
#include "base/system/connectutil.h"
#include "base/system/netbuf.h"
#include "safe/descriptor.h"
#include "safe/host.h"
#include "safe/unix_socket.h"

namespace zorv {

namespace {

enum class Operation : uint16_t { chown = 13, listIds = 18, nameOfId = 19, getOwner = 30 };
constexpr size_t ID_SIZE = 16;
// Larger than the cache list of any real host.
constexpr uint32_t MAXIMUM_REPLY = 64 << 20;

struct Daemon {
    std::string socket;
    std::chrono::seconds timeout;
};

Daemon configuredDaemon(krb5_context context) {
    profile_t found = nullptr;
    checkKerberos(krb5_get_profile(context, &found), "get profile");
    const ProfilePtr profile(found);
    char* socket = nullptr;
    int timeout = 30;
    profile_get_string(found, "libdefaults", "kcm_socket", nullptr, "", &socket);
    profile_get_integer(found, "kcm", "socket_timeout", nullptr, timeout, &timeout);
    const Daemon daemon{socket ? socket : "", std::chrono::seconds(timeout)};
    profile_release_string(socket);
    return daemon;
}

Descriptor connectTo(const Daemon& daemon, Deadline deadline) {
    Descriptor socket(connectToSocket(daemon.socket, SOCK_STREAM, deadline));
    uid_t user;
    gid_t group;
    if (socket < 0 || get_peer_credential(socket, &user, &group) != 0)
        throwSystemError("Cannot connect to the KCM daemon at " + daemon.socket);
    // The daemon is about to get users' tickets, so it must run as root.
    if (user != 0) throwSystemError("The KCM daemon at " + daemon.socket + " isn't root's", EPERM);
    return socket;
}

void send(int socket, std::string_view bytes, Deadline deadline) {
    while (!bytes.empty()) {
        const ssize_t sent = writeWithTimeout(socket, bytes, deadline);
        if (sent < 0) throwSystemError("Cannot ask the KCM daemon");
        bytes.remove_prefix(sent);
    }
}

NetBuf receive(int socket, size_t size, Deadline deadline) {
    std::string bytes(size, '\0');
    for (size_t received = 0; received < size;) {
        const ssize_t part =
            readWithTimeout(socket, bytes.data() + received, size - received, deadline);
        if (part <= 0) throwSystemError("The KCM daemon doesn't answer", part ? errno : ECONNRESET);
        received += part;
    }
    return NetBuf(bytes, std::endian::big);
}

// Sends one request on a connection of its own. Returns the daemon's status code, and leaves the
// cursor of `reply` behind that code.
krb5_error_code ask(krb5_context context, Operation operation, std::string_view arguments,
                    NetBuf& reply) {
    const Daemon daemon = configuredDaemon(context);
    const Deadline deadline = Deadline::after(daemon.timeout);
    const Descriptor socket = connectTo(daemon, deadline);

    NetBuf request;
    request.setByteOrder(std::endian::big);
    request.putUint32(static_cast<uint32_t>(4 + arguments.size()));
    request.putUint16(0x0200);  // the protocol's version
    request.putUint16(static_cast<uint16_t>(operation));
    request.putBytes(arguments);
    send(socket, request.data(), deadline);

    NetBuf header = receive(socket, 8, deadline);
    const uint32_t size = header.getUint32();
    if (header.getUint32() != 0 || size > MAXIMUM_REPLY)
        throwSystemError("The KCM daemon's answer makes no sense", EPROTO);
    reply = receive(socket, size, deadline);
    return static_cast<krb5_error_code>(reply.getUint32());
}

NetBuf cacheNamed(const std::string& name) {
    NetBuf arguments;
    arguments.setByteOrder(std::endian::big);
    arguments.putString(name, true);
    return arguments;
}

bool isAbsent(const SystemException& e) { return e.rc() == ENOENT || e.rc() == ECONNREFUSED; }

}  // namespace

std::vector<std::string> listKcmCaches(krb5_context context) {
    NetBuf ids;
    try {
        const krb5_error_code code = ask(context, Operation::listIds, {}, ids);
        if (code == KRB5_FCC_NOFILE) return {};
        checkKerberos(code, "listing KCM ccaches");
    } catch (const SystemException& e) {
        if (isAbsent(e)) return {};
        throw;
    }
    std::vector<std::string> names;
    while (ids.cursor() < ids.length()) {
        NetBuf name;
        const krb5_error_code code = ask(context, Operation::nameOfId, ids.getBytes(ID_SIZE), name);
        // The cache was destroyed after it was listed.
        if (code == KRB5_CC_END) continue;
        checkKerberos(code, "listing KCM ccaches");
        names.push_back(name.getString());
    }
    return names;
}

uid_t kcmCacheOwner(krb5_context context, const std::string& name) {
    NetBuf reply;
    checkKerberos(ask(context, Operation::getOwner, cacheNamed(name).data(), reply),
                  "read ccache ownership");
    return reply.getUint32();
}

void changeKcmCacheOwner(krb5_context context, const std::string& name, uid_t user, gid_t group) {
    NetBuf arguments = cacheNamed(name);
    arguments.putUint32(user);
    arguments.putUint32(group);
    NetBuf reply;
    checkKerberos(ask(context, Operation::chown, arguments.data(), reply),
                  "change ccache ownership");
}

}  // namespace zorv
