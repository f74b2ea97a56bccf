// Asks one DNS server.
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

// Used by one thread at a time.
class NSLooker final {
public:
    // What `status` says beside the response codes of the server.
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

    // `server` is a dotted IPv4 address. Each time-out is one try.
    NSLooker(std::string server, std::vector<std::chrono::seconds> timeouts,
             DnsTransport transport);
    NSLooker(std::string server, std::chrono::seconds timeout, DnsTransport transport);

    const std::string& server() const { return m_server; }
    DnsTransport transport() const { return m_transport; }
    // The response code of the last answer, or why there was none.
    int status() const { return m_status; }

    // All look-ups throw TimeoutException when the server is silent, TryAgainException when the
    // answer is too long for UDP, and others of the Base_Exception family when the server can't be
    // reached. With `recurse` the server may ask others.

    // Null unless the answer is free of errors; `status` tells which one it was.
    HostentPtr lookup(std::string_view name, bool recurse, Deadline deadline = Deadline::never());

    // The name of a dotted IPv4 address; null when it has none. Throws IOException when the server
    // refuses to tell.
    HostentPtr lookupPtr(std::string_view address, bool recurse,
                         Deadline deadline = Deadline::never());

    // The servers of "_service._protocol.domain"; for the configured sites when there are some and
    // the name has none. Throws IOException when the server refuses to tell.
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
