#include "base/ldap/ldap_socket.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <lber.h>
#include <netinet/tcp.h>
#include <openldap.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <vector>

#include "base/dns/lookup.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/system/connectutil.h"

namespace zorv {

namespace {

struct Target {
    std::string host;
    uint16_t port;
};

Target parseTarget(const std::string& server) {
    const size_t colon = server.rfind(':');
    if (colon == std::string::npos) return {server, LDAP_PORT};
    const auto port = parseNumber<uint16_t>(std::string_view(server).substr(colon + 1));
    if (!port || *port == 0) throw LDAPException("bad port in " + server, LDAP_PARAM_ERROR);
    return {server.substr(0, colon), *port};
}

std::vector<std::string> addressesOf(const std::string& host, Deadline deadline) {
    if (isIPv4Address(host)) return {host};
    const HostentPtr found = IntegratedLookup(host, LookupBy::name, RouteCheck::no, deadline);
    if (!hasAddresses(found))
        throw LDAPException("cannot connect to " + host + ": the host has no address",
                            LDAP_SERVER_DOWN);
    return found->addresses;
}

// While it initializes, the library resolves this host's name with no time limit. It has no option
// against that, but takes the name from a variable that it exports, and an address there needs no
// look-up. Only the library's SASL and TLS code, which we don't use, needs the real name.
void setUpLibrary() {
    auto* const hostName = static_cast<char**>(dlsym(RTLD_DEFAULT, "ldap_int_hostname"));
    if (hostName && !*hostName) *hostName = ber_strdup("127.0.0.1");
    int version;
    ldap_get_option(nullptr, LDAP_OPT_PROTOCOL_VERSION, &version);
}

}  // namespace

void initLdapLibrary() {
    static std::once_flag called;
    std::call_once(called, setUpLibrary);
}

// The Sockbuf_IO callbacks that the library calls. None of them throws.
struct LdapSocket::Layer {
    static LdapSocket& self(Sockbuf_IO_Desc* layer) {
        return *static_cast<LdapSocket*>(layer->sbiod_pvt);
    }

    static int setup(Sockbuf_IO_Desc* layer, void* socket) {
        layer->sbiod_pvt = socket;
        return 0;
    }
    static int remove(Sockbuf_IO_Desc*) { return 0; }
    static int close(Sockbuf_IO_Desc*) { return 0; }
    static int control(Sockbuf_IO_Desc* layer, int option, void*) {
        return option == LBER_SB_OPT_DATA_READY && self(layer).m_begin != self(layer).m_end;
    }
    static ber_slen_t read(Sockbuf_IO_Desc* layer, void* to, ber_len_t size) {
        return self(layer).receive(to, size);
    }
    static ber_slen_t write(Sockbuf_IO_Desc* layer, void* from, ber_len_t size) {
        return self(layer).transmit(from, size);
    }

    static inline Sockbuf_IO functions{setup, remove, control, read, write, close};
};

LdapSocket::LdapSocket(const std::string& server, Transport transport, Deadline deadline)
    : m_transport(transport), m_deadline(deadline) {
    const Target target = parseTarget(server);
    m_port = target.port;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(m_port);
    const int type = transport == Transport::tcp ? SOCK_STREAM : SOCK_DGRAM;
    const std::vector<std::string> addresses = addressesOf(target.host, deadline);
    for (size_t left = addresses.size(); left > 0; --left) {
        m_socket = Descriptor(socket(AF_INET, type | SOCK_CLOEXEC, 0));
        if (m_socket < 0) throwSystemError("socket");
        address.sin_addr.s_addr = inet_addr(addresses[addresses.size() - left].c_str());
        // A dead address must leave time for the others. Connecting a UDP socket also keeps
        // datagrams of other senders away.
        m_error =
            connectWithTimeout(m_socket, address, deadline.within(deadline.remaining() / left));
        if (m_error == 0) break;
    }
    if (m_error != 0)
        throw LDAPException("cannot connect to " + server + ": " + problem(),
                            timedOut() ? LDAP_TIMEOUT : LDAP_SERVER_DOWN);
    const int on = 1;
    if (transport == Transport::tcp) setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

LDAP* LdapSocket::createHandle() {
    initLdapLibrary();
    LDAP* handle = nullptr;
    const int result = ldap_init_fd(m_socket, LDAP_PROTO_EXT, nullptr, &handle);
    if (result != LDAP_SUCCESS) throw LDAPException("ldap init", result);
    Sockbuf* buffer = nullptr;
    ldap_get_option(handle, LDAP_OPT_SOCKBUF, &buffer);
    ber_sockbuf_add_io(buffer, &Layer::functions, LBER_SBIOD_LEVEL_PROVIDER, this);
    // The library takes the room for a message as it comes. No entry is that long.
    ber_len_t longest = 64 << 20;
    ber_sockbuf_ctrl(buffer, LBER_SB_OPT_SET_MAX_INCOMING, &longest);
    return handle;
}

bool LdapSocket::isClosedByServer() const {
    pollfd state{m_socket, POLLRDHUP, 0};
    return poll(&state, 1, 0) > 0;
}

std::string LdapSocket::problem() const {
    if (m_error == HUNG_UP) return "the server closed the connection";
    if (timedOut()) return "no answer in time";
    return m_error == 0 ? "" : safeStrerror(m_error);
}

ber_slen_t LdapSocket::receive(void* to, ber_len_t size) {
    if (m_begin == m_end) {
        const ssize_t received = recv(m_socket, m_buffer.data(), m_buffer.size(), MSG_DONTWAIT);
        if (received < 0) {
            if (errno != EAGAIN) m_error = errno;
            return -1;
        }
        if (received == 0 && m_transport == Transport::tcp) {
            m_error = HUNG_UP;
            return 0;
        }
        if (received == 0) {
            // An empty datagram is ignored.
            errno = EAGAIN;
            return -1;
        }
        m_begin = 0;
        m_end = static_cast<size_t>(received);
    }
    const size_t taken = std::min<size_t>(size, m_end - m_begin);
    memcpy(to, m_buffer.data() + m_begin, taken);
    m_begin += taken;
    return static_cast<ber_slen_t>(taken);
}

ber_slen_t LdapSocket::transmit(const void* from, ber_len_t size) {
    const ssize_t sent =
        writeWithTimeout(m_socket, {static_cast<const char*>(from), size}, m_deadline);
    if (sent >= 0) return sent;
    m_error = errno;
    return -1;
}

}  // namespace zorv
