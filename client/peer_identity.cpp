#include "client/peer_identity.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <stdexcept>
#include <string>

#include "safe/host.h"

namespace {

constexpr size_t SECRET_SIZE = 1024;

class SecretFile final {
public:
    SecretFile(uid_t owner, gid_t group, mode_t mode)
        : m_owner(owner), m_group(group), m_mode(mode), m_secret(SECRET_SIZE, '\0') {}
    SecretFile(const SecretFile&) = delete;
    SecretFile& operator=(const SecretFile&) = delete;
    ~SecretFile() {
        if (!m_path.empty()) unlink(m_path.c_str());
    }

    const std::string& path() const { return m_path; }

    // Creates the file in `folder` with a new random secret. Returns 0 or an errno value.
    int create(const std::string& folder) {
        if (getrandom(m_secret.data(), SECRET_SIZE, 0) != static_cast<ssize_t>(SECRET_SIZE))
            return EIO;
        std::string path = folder + "/quorad.XXXXXX";
        const int file = mkostemp(path.data(), O_CLOEXEC);
        if (file < 0) return errno;
        m_path = path;
        const ssize_t written = write(file, m_secret.data(), SECRET_SIZE);
        int error = written < 0 ? errno : written < static_cast<ssize_t>(SECRET_SIZE) ? ENOSPC : 0;
        if (!error && (fchown(file, m_owner, m_group) != 0 || fchmod(file, m_mode) != 0))
            error = errno;
        close(file);
        return error;
    }

    // Returns whether `answer` is the secret and the file still has the owner, group and mode it
    // was given.
    bool isProvenBy(std::string_view answer) const {
        struct stat status;
        return lstat(m_path.c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
               status.st_nlink == 1 && status.st_size == static_cast<off_t>(SECRET_SIZE) &&
               status.st_uid == m_owner && status.st_gid == m_group &&
               (status.st_mode & 07777) == m_mode && answer == m_secret;
    }

private:
    uid_t m_owner;
    gid_t m_group;
    mode_t m_mode;
    ShreddedBytes m_secret;
    std::string m_path;
};

// Sends `challenge` and returns the peer's answer, or null when the exchange fails.
MsgHandle ask(const SessionServerHandle& session, const MsgHandle& challenge, Deadline deadline) {
    SessionStatus status;
    if (MsgComplete(challenge) != MSG_SUCCESS ||
        SessionServerSend(session, challenge, deadline) != SESSION_SUCCESS)
        return nullptr;
    return SessionRecv(session, deadline, status);
}

SessionStatus prove(const SessionServerHandle& session, MsgDefinitionHandle table,
                    Deadline deadline, uid_t& user, gid_t& group) {
    MsgStatus status;
    uint16_t type;
    const MsgHandle claim =
        ask(session, MsgNew(quorad::_ProcessAuthChallenge, table, status), deadline);
    if (MsgReadMsgType(claim, type) != MSG_SUCCESS || type != quorad::_ProcessAuthChallenge ||
        MsgReadUInt32(claim, user) != MSG_SUCCESS || MsgReadUInt32(claim, group) != MSG_SUCCESS)
        return SESSION_PROCESS_AUTH_FAILED;

    char folder[241];
    if (GetVelmoraTempDir(0, folder, sizeof folder) != 0) return SESSION_PROCESS_AUTH_FAILED;
    SecretFile forUser(user, 0, 0400);
    SecretFile forGroup(0, group, 0440);
    for (SecretFile* file : {&forUser, &forGroup})
        if (const int error = file->create(folder))
            return error == ENOSPC ? SESSION_NO_SPACE_ON_TMP : SESSION_PROCESS_AUTH_FAILED;

    const MsgHandle question = MsgNew(quorad::_ProcessAuthResponse, table, status);
    MsgWriteString(question, forUser.path());
    MsgWriteString(question, forGroup.path());
    const MsgHandle answer = ask(session, question, deadline);
    std::string_view userSecret, groupSecret;
    const bool isProven = MsgReadBlob(answer, userSecret) == MSG_SUCCESS &&
                          MsgReadBlob(answer, groupSecret) == MSG_SUCCESS &&
                          forUser.isProvenBy(userSecret) && forGroup.isProvenBy(groupSecret);
    return isProven ? SESSION_SUCCESS : SESSION_PROCESS_AUTH_FAILED;
}

}  // namespace

SessionStatus ServerProcessAuthWithSecFile(const SessionServerHandle& session,
                                           MsgDefinitionHandle table, Deadline deadline,
                                           uid_t& user, gid_t& group) {
    try {
        return prove(session, table, deadline, user, group);
    } catch (const std::exception&) {
        return SESSION_OUT_OF_MEMORY;
    }
}
