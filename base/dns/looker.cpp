#include "base/dns/looker.h"

#include <cerrno>

#include "base/dns/message.h"
#include "base/foundation/bytes.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/system/sockaddr.h"

namespace zorv {

namespace {

LogCategory logger("dns.resolver");

constexpr uint16_t DNS_PORT = 53;

// The SRV names to ask for `name`, one for each configured site. Empty when `name` is no SRV name.
std::vector<std::string> srvNameVariants(const std::string& name) {
    if (containsNoCase(name, "._sites.")) return {name};
    const std::vector<std::string> labels = tokenize(name, ".");
    if (labels.size() < 3) return {};
    const std::string service = labels[0] + "." + labels[1] + ".";
    const std::string domain = joinStrings(std::vector(labels.begin() + 2, labels.end()), ".");

    ValueListPtr sites = Props().getValueList(PN::QUORAD_LOOKUP_SITES + ("." + lower(domain)));
    if (sites->empty()) sites = Props().getValueList(PN::QUORAD_LOOKUP_SITES);
    if (sites->empty()) return {name};
    std::vector<std::string> names;
    for (const std::string& site : *sites) names.push_back(service + site + "._sites." + domain);
    return names;
}

// "1.2.0.192.in-addr.arpa" for 192.0.2.1
std::string reverseName(std::string_view address) {
    NetAddr parsed;
    parsed.init(NetAddr::IPv4, address);
    return ipv4ToText(__builtin_bswap32(parsed.getAddr().sin_addr.s_addr)) + ".in-addr.arpa";
}

}  // namespace

NSLooker::NSLooker(std::string server, std::vector<std::chrono::seconds> timeouts,
                   DnsTransport transport)
    : m_server(std::move(server)), m_timeouts(std::move(timeouts)), m_transport(transport) {}

NSLooker::NSLooker(std::string server, std::chrono::seconds timeout, DnsTransport transport)
    : NSLooker(std::move(server), std::vector{timeout}, transport) {}

HostentPtr NSLooker::lookup(std::string_view name, bool recurse, Deadline deadline) {
    const DnsMessage reply = exchange(name, DnsType::A, recurse, deadline);
    HostentPtr host;
    if (reply.responseCode() == NO_ERROR) host = std::make_shared<const Hostent>(reply.hostent());
    if (!hasAddresses(host))
        LOG(logger, DEBUG, "No answers for DNS query looking up %s. Return Code: %d",
            std::string(name).c_str(), reply.responseCode());
    return host;
}

HostentPtr NSLooker::lookupPtr(std::string_view address, bool recurse, Deadline deadline) {
    const std::string name = reverseName(address);
    const DnsMessage reply = exchange(name, DnsType::PTR, recurse, deadline);
    switch (reply.responseCode()) {
        case NO_ERROR: {
            Hostent host = reply.hostent();
            if (host.name.empty()) return nullptr;
            host.addresses = {std::string(address)};
            return std::make_shared<const Hostent>(std::move(host));
        }
        case SERVER_FAILURE:
        case NO_SUCH_NAME:
            return nullptr;
        default:
            throw IOException("DNS error looking up " + name, reply.responseCode());
    }
}

SrvRecords NSLooker::lookupSrv(std::string_view name, bool recurse, Deadline deadline) {
    const std::vector<std::string> names = srvNameVariants(std::string(name));
    if (names.empty()) {
        m_status = UNUSABLE_NAME;
        throw BadDataException(
            VS("Invalid srv record name for dns search:'%s'", std::string(name).c_str()), 0);
    }
    SrvRecords services;
    // A server failure for one site outweighs "none" for the others: that site may have servers.
    int status = NO_SUCH_NAME;
    for (const std::string& variant : names) {
        const DnsMessage reply = exchange(variant, DnsType::SRV, recurse, deadline);
        switch (reply.responseCode()) {
            case NO_ERROR:
                for (SrvRecord& service : reply.srvRecords())
                    services.push_back(std::move(service));
                if (status == NO_SUCH_NAME) status = NO_ERROR;
                break;
            case SERVER_FAILURE:
                status = SERVER_FAILURE;
                break;
            case NO_SUCH_NAME:
                break;
            default:
                throw IOException("DNS error looking up " + std::string(name),
                                  reply.responseCode());
        }
    }
    m_status = services.empty() ? status : int{NO_ERROR};
    return services;
}

DnsMessage NSLooker::exchange(std::string_view name, DnsType type, bool recurse,
                              Deadline deadline) {
    for (const std::chrono::seconds timeout : m_timeouts) {
        m_status = UNUSABLE_NAME;
        const NetBuf question = encodeDnsQuestion(name, type, recurse);
        m_status = FAILED;
        const Deadline endOfTry = deadline.within(timeout);
        m_socket.setDeadline(endOfTry);
        // Each try needs a new connection: servers close idle ones, and a broken one is out of
        // step.
        if (m_transport == DnsTransport::tcp) m_socket.disconnect();
        try {
            if (m_socket.isClosed()) connect();
            send(question);
            DnsMessage reply = receiveAnswer(question, endOfTry);
            m_status = reply.responseCode();
            if (!reply.isTruncated()) return reply;
            m_status = TRUNCATED;
            throw TryAgainException("DNS trunc, retry with tcp", 0);
        } catch (const BSDSocketsException& e) {
            if (e.rc() != ETIME) throw;
            if (deadline.hasPassed()) break;
        }
    }
    m_status = TIMED_OUT;
    throw TimeoutException("timeout during DNS lookup", 0);
}

void NSLooker::connect() {
    NetAddr address;
    address.init(NetAddr::IPv4, m_server);
    address.setPort(DNS_PORT);
    m_socket.connect(address, m_transport == DnsTransport::tcp ? SOCK_STREAM : SOCK_DGRAM);
}

void NSLooker::send(const NetBuf& question) {
    LOG(logger, TRACE, "DNS packet to %s (%s) txid:%x", m_server.c_str(),
        m_transport == DnsTransport::tcp ? "tcp" : "udp", question.getUint16At(0));
    if (m_transport == DnsTransport::udp) {
        m_socket.send(question.data());
        return;
    }
    std::string message(sizeof(uint16_t), '\0');
    writeUint16BE(message.data(), static_cast<uint16_t>(question.length()));
    message += question.data();
    m_socket.send(message);
}

// Waits for the answer to `question`. Anybody who knows our port can send to it, so other messages
// are ignored.
DnsMessage NSLooker::receiveAnswer(const NetBuf& question, Deadline deadline) {
    do {
        try {
            DnsMessage reply(receiveMessage());
            if (reply.answers(question)) return reply;
            LOG(logger, DEBUG, "%s answered another question, txid out:%x in:%x", m_server.c_str(),
                question.getUint16At(0), reply.id());
        } catch (const BSDSocketsException& e) {
            const bool emptyDatagram = m_transport == DnsTransport::udp && e.rc() == ECONNABORTED;
            if (!emptyDatagram) throw;
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "%s sent what is no answer: %s", m_server.c_str(), e.what());
        }
    } while (!deadline.hasPassed());
    throw BSDSocketsException("no answer among what " + m_server + " keeps sending", ETIME);
}

NetBuf NSLooker::receiveMessage() {
    if (m_transport == DnsTransport::tcp) {
        const std::string size = receiveBytes(sizeof(uint16_t));
        return NetBuf(receiveBytes(readUint16BE(size.data())));
    }
    NetBuf message;
    m_socket.recv(message);
    return message;
}

std::string NSLooker::receiveBytes(size_t count) {
    std::string bytes(count, '\0');
    for (size_t have = 0; have < count;) have += m_socket.recv(bytes.data() + have, count - have);
    return bytes;
}

}  // namespace zorv
