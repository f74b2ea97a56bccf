// Stands in for the class library of the agent daemon. It knows the objects of
// partners/standins/directory_file.h by _UnixName, _Uid, userPrincipalName and objectSid; the first
// one with the category "Controller" is the daemon's. Without that file the daemon can't be
// reached.

#include "partners/libskein.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "base/foundation/exception.h"
#include "base/object/object.h"
#include "partners/standins/directory_file.h"

// What was flushed last.
extern "C" __attribute__((visibility("default"))) int standinFlushed;
int standinFlushed = 0;

namespace zorv {

// Empty, because nothing is kept open between calls: connect reads the directory file each time.
struct LocalRpcSession::Connection {};

namespace {

class User final : public ZorvObj {
public:
    explicit User(ADObject object) : m_object(std::move(object)) {}
    ADObject getObject() const override { return m_object; }

private:
    ADObject m_object;
};

// Only tries whether the file can be read. The objects are dropped, and findObjects does its own
// search.
void connect() {
    std::vector<DirectoryObject> ignored;
    if (!readDirectory(ignored)) throw IOException("Can't reach the agent daemon");
}

// Connects first, so an unreachable daemon throws, while a missing object yields a null result
// that findUser checks for.
ADObject findObject(const std::string& attribute, const std::string& value) {
    connect();
    const auto found = findObjects({{attribute, value}});
    ADObject object;
    if (found.empty()) return object;
    for (const auto& [name, values] : found.front().attributes)
        object[name] = ADAttribute::Values(values);
    // As it comes from the daemon.
    return ADObject::fromSerialized(object.getSerialized());
}

// Two values play bad answers before the directory is consulted, so they work without it: "broken"
// throws, and "hollow" gives a user that exists but whose object is null. Numeric ids can't
// trigger them.
std::shared_ptr<ZorvObj> findUser(const std::string& attribute, const std::string& value) {
    if (value == "broken") throw IPCException("The answer is broken");
    if (value == "hollow") return std::make_shared<User>(nullptr);
    const ADObject object = findObject(attribute, value);
    return object.isNull() ? nullptr : std::make_shared<User>(object);
}

}  // namespace

LocalRpcSession::LocalRpcSession(const std::string&, bool connectNow, bool authenticate) {
    // With both flags false the session can be created while the daemon is down. The first call
    // that needs it throws then.
    if (connectNow || authenticate) connect();
}
LocalRpcSession::~LocalRpcSession() = default;

std::shared_ptr<ZorvObj> LocalRpcSession::getUser(uid_t uid, int) {
    return findUser("_Uid", std::to_string(uid));
}
std::shared_ptr<ZorvObj> LocalRpcSession::getUser(const std::string& name, int) {
    return findUser("_UnixName", name);
}
ADObject LocalRpcSession::getUserObj(const std::string& name, int) {
    return findObject("userPrincipalName", name);
}
std::string LocalRpcSession::getCurrentDC() {
    return findObject("category", "Controller").getString("_UnixName");
}
void LocalRpcSession::authenticateProcess() { connect(); }
ADObject LocalRpcSession::ldapFetch(const std::string&, const std::string& filter,
                                    const std::vector<std::string>*, bool) {
    if (getenv("STANDIN_DISCONNECTED")) throw IPCException("No connection to the domain");
    // The whole filter is compared with objectSid as it stands, without parsing.
    return findObject("objectSid", filter);
}
int LocalRpcSession::flushCache(int flags) {
    // Connecting first keeps standinFlushed unchanged when the daemon is out of reach.
    connect();
    standinFlushed = flags;
    return 0;
}

}  // namespace zorv

// Sets `holder` to 0 when the lock was taken, 1 when it wasn't, and -1 when the file can't be
// opened; the file is never created. Pass the result to VxqUnlock only when `holder` is 0, since
// the descriptor is already closed when it is 1.
int VxqLock(const std::string& path, int& holder) {
    holder = -1;
    const int descriptor = open(path.c_str(), O_RDWR | O_CLOEXEC);
    if (descriptor < 0) return -1;
    holder = flock(descriptor, LOCK_EX | LOCK_NB) == 0 ? 0 : 1;
    if (holder != 0) close(descriptor);
    return descriptor;
}
// Closing the descriptor releases the lock.
void VxqUnlock(int descriptor) { close(descriptor); }
