// A KCM daemon for tests, which keeps what it is given.
#pragma once

#include <krb5.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/foundation/exception.h"
#include "base/system/netbuf.h"

namespace zorv {

class TestKcm final {
public:
    struct Cache {
        std::string principal;
        std::vector<std::string> creds;
        uint32_t uid = 0, gid = 0;
    };

    // Clients see `owner` as the uid that the daemon runs under.
    explicit TestKcm(uid_t owner = 0) : m_sockets{{socket(AF_UNIX, SOCK_STREAM, 0), POLLIN, 0}} {
        const sockaddr_un address{AF_UNIX, "/var/run/.velmora-kcm-socket"};
        unlink(address.sun_path);
        const int listener = m_sockets[0].fd;
        if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
            seteuid(owner) != 0 || listen(listener, 5) != 0 || seteuid(0) != 0)
            throwSystemError("TestKcm");
        m_thread = std::thread([this] { serve(); });
    }
    TestKcm(const TestKcm&) = delete;
    TestKcm& operator=(const TestKcm&) = delete;
    ~TestKcm() {
        shutdown(m_sockets[0].fd, SHUT_RDWR);
        m_thread.join();
        for (const pollfd& socket : m_sockets) close(socket.fd);
    }

    std::map<std::string, Cache> caches() {
        const std::lock_guard hold(m_mutex);
        return m_caches;
    }
    // Makes `reply` the answer to every further request. With an empty `reply` the daemon stays
    // silent.
    void script(std::string reply) {
        const std::lock_guard hold(m_mutex);
        m_reply = std::move(reply);
    }

    void waitForRequest() {
        while (!m_wasAsked) std::this_thread::yield();
    }

private:
    enum Operation : uint16_t {
        GEN_NEW = 3,
        INITIALIZE = 4,
        DESTROY = 5,
        STORE = 6,
        GET_PRINCIPAL = 8,
        GET_CRED_IDS = 9,
        GET_CRED = 10,
        CHOWN = 13,
        GET_CACHE_IDS = 18,
        GET_CACHE = 19,
        GET_DEFAULT = 20,
        GET_OWNER = 30,
        // From here on, the stock library does without an operation that the daemon doesn't know.
        FIRST_EXTENSION = 13000,
    };

    static std::string idOf(size_t number) {
        std::string id = std::to_string(number);
        return std::string(16 - id.size(), '0') + id;
    }

    // Connections stay open between requests.
    void serve() {
        while (poll(m_sockets.data(), m_sockets.size(), -1) > 0) {
            for (size_t i = m_sockets.size() - 1; i > 0; --i) {
                if (!m_sockets[i].revents || answerTo(m_sockets[i].fd)) continue;
                close(m_sockets[i].fd);
                m_sockets.erase(m_sockets.begin() + i);
            }
            if (!m_sockets[0].revents) continue;
            const int client = accept(m_sockets[0].fd, nullptr, nullptr);
            if (client < 0) return;
            m_sockets.push_back({client, POLLIN, 0});
        }
    }

    bool answerTo(int client) {
        char size[4];
        if (recv(client, size, sizeof size, MSG_WAITALL) != sizeof size) return false;
        std::string request(NetBuf({size, sizeof size}, std::endian::big).getUint32(), '\0');
        recv(client, request.data(), request.size(), MSG_WAITALL);

        m_wasAsked = true;
        const std::lock_guard hold(m_mutex);
        if (m_reply && m_reply->empty()) return true;
        NetBuf message, reply = m_reply ? NetBuf(*m_reply) : process(request);
        message.setByteOrder(std::endian::big);
        message.putUint32(static_cast<uint32_t>(reply.length()));
        message.putUint32(0);
        message.putBytes(reply.data());
        const std::string_view bytes = message.data();
        return send(client, bytes.data(), bytes.size(), MSG_NOSIGNAL) == ssize_t(bytes.size());
    }

    NetBuf process(const std::string& bytes) {
        NetBuf request(bytes, std::endian::big), reply;
        reply.setByteOrder(std::endian::big);
        reply.putUint32(0);
        if (request.getUint16() != 0x0200) return failure(KRB5_CC_FORMAT);
        const uint16_t operation = request.getUint16();
        switch (operation) {
            case GEN_NEW: {
                const std::string name = "0:new" + std::to_string(++m_lastNumber);
                m_caches[name];
                reply.putString(name, true);
                return reply;
            }
            case GET_DEFAULT:
                reply.putString("0", true);
                return reply;
            case GET_CACHE_IDS:
                for (size_t i = 0; i < m_caches.size(); ++i) reply.putBytes(idOf(i));
                return reply;
            case GET_CACHE: {
                const size_t number = std::stoul(request.getByteString(16));
                if (number >= m_caches.size()) return failure(KRB5_CC_END);
                reply.putString(std::next(m_caches.begin(), number)->first, true);
                return reply;
            }
        }

        if (operation >= FIRST_EXTENSION) return failure(KRB5_FCC_INTERNAL);
        const std::string name = request.getString();
        if (operation == INITIALIZE) {
            const Cache before = m_caches[name];
            m_caches[name] = {request.getRemainingBuf(), {}, before.uid, before.gid};
            return reply;
        }
        const auto found = m_caches.find(name);
        if (found == m_caches.end()) return failure(KRB5_FCC_NOFILE);
        Cache& cache = found->second;
        switch (operation) {
            case DESTROY:
                m_caches.erase(found);
                return reply;
            case STORE:
                cache.creds.push_back(request.getRemainingBuf());
                return reply;
            case GET_PRINCIPAL:
                reply.putBytes(cache.principal);
                return reply;
            case GET_CRED_IDS:
                for (size_t i = 0; i < cache.creds.size(); ++i) reply.putBytes(idOf(i));
                return reply;
            case GET_CRED:
                reply.putBytes(cache.creds.at(std::stoul(request.getByteString(16))));
                return reply;
            case CHOWN:
                cache.uid = request.getUint32();
                cache.gid = request.getUint32();
                return reply;
            case GET_OWNER:
                reply.putUint32(cache.uid);
                reply.putUint32(cache.gid);
                reply.putUint32(0600);
                return reply;
            default:
                return failure(KRB5_FCC_INTERNAL);
        }
    }

    static NetBuf failure(krb5_error_code code) {
        NetBuf reply;
        reply.setByteOrder(std::endian::big);
        reply.putUint32(static_cast<uint32_t>(code));
        return reply;
    }

    // The listening socket, followed by the connections. Only the serving thread uses them.
    std::vector<pollfd> m_sockets;
    std::atomic<bool> m_wasAsked = false;
    std::mutex m_mutex;
    std::map<std::string, Cache> m_caches;
    std::optional<std::string> m_reply;
    unsigned m_lastNumber = 0;
    std::thread m_thread;
};

}  // namespace zorv
