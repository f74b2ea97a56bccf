// The DNS query engine, which sends questions to one server.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/dns/records.h"
#include "base/system/netif.h"
#include "safe/deadline.h"

namespace zorv {

class DnsMessage;
enum class DnsType : uint16_t;

enum class DnsTransport : uint8_t { udp, tcp };

// Asks one DNS server over UDP or TCP. One thread at a time may use it.
class NSLooker final {
public:
    // The values of `status`. Negative values are our own, the others are DNS response codes.
    enum Status : int {
        NOT_ASKED = -1,
        TIMED_OUT = -2,
        TRUNCATED = -3,
        FAILED = -4,
        UNUSABLE_NAME = -5,

        NO_ERROR = 0,
        SERVER_FAILURE = 2,
        NO_SUCH_NAME = 3,
    };

    // `server` is a dotted IPv4 address. A question is tried once for each of the `timeouts`.
    NSLooker(std::string server, std::vector<std::chrono::seconds> timeouts,
             DnsTransport transport);
    NSLooker(std::string server, std::chrono::seconds timeout, DnsTransport transport);

    const std::string& server() const { return m_server; }
    DnsTransport transport() const { return m_transport; }
    // The response code of the last answer, or a negative Status that says why there was no answer.
    int status() const { return m_status; }

    // All look-ups throw TimeoutException when the server is silent, TryAgainException when the
    // answer is too long for UDP, and other exceptions of the Base_Exception family when the server
    // can't be reached. `recurse` asks the server for recursion.

    // The addresses of the host `name`. Null when the server answers with an error, which `status`
    // then tells.
    HostentPtr lookup(std::string_view name, bool recurse, Deadline deadline = Deadline::never());

    // The name of a dotted IPv4 address; null when it has none. Throws IOException when the server
    // refuses the question.
    HostentPtr lookupPtr(std::string_view address, bool recurse,
                         Deadline deadline = Deadline::never());

    // The SRV records of "_service._protocol.domain". When `quorad.lookup.sites` is set and `name`
    // has no site, the records of those sites are returned. Throws IOException when the server
    // refuses the question.
    SrvRecords lookupSrv(std::string_view name, bool recurse,
                         Deadline deadline = Deadline::never());

private:
    DnsMessage exchange(std::string_view name, DnsType type, bool recurse, Deadline deadline);
    void connect();
    void send(const NetBuf& question);
    DnsMessage receiveAnswer(const NetBuf& question, Deadline deadline);
    NetBuf receiveMessage();
    std::string receiveBytes(size_t count);

    std::string m_server;
    std::vector<std::chrono::seconds> m_timeouts;
    DnsTransport m_transport;
    int m_status = NOT_ASKED;
    BSDSockets m_socket;
};

}  // namespace zorv
