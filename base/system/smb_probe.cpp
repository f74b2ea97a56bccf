#include "base/system/smb_probe.h"

#include <cerrno>
#include <chrono>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/system/connectutil.h"
#include "safe/descriptor.h"

using namespace std::string_view_literals;

namespace zorv {

namespace {

struct Dialect {
    std::string_view name;
    bool isSmb2;
};

constexpr Dialect DIALECTS[] = {
    {"NT LM 0.12", false},
    {"SMB 2.002", true},
    {"SMB 2.???", true},
};

// The message's length stands in the last byte of the four of the NetBIOS session header.
constexpr size_t SESSION_HEADER = 4;

NetBuf negotiateRequest() {
    NetBuf request;
    request.putBytes("\0\0\0\0"sv);
    request.putBytes("\xffSMB"sv);
    request.putUint8(0x72);     // negotiate
    request.putUint32(0);       // status
    request.putUint8(0x08);     // paths without regard to case
    request.putUint16(0xc801);  // Unicode, NT status codes, extended security, long names
    request.putUint16(0);       // process, high part
    request.putUint64(0);       // signature
    request.putUint16(0);
    request.putUint16(0);       // tree
    request.putUint16(0xfeff);  // process
    request.putUint16(0);       // user
    request.putUint16(0);       // multiplex
    request.putUint8(0);        // parameter words
    putSmbDialects(request);
    request.putUint8At(static_cast<uint8_t>(request.length() - SESSION_HEADER), 3);
    return request;
}

std::string withCode(const char* text, int error) {
    return text + std::to_string(error) + " " + safeStrerror(error);
}

}  // namespace

int TrySmbNegotiate(const sockaddr_in& address, std::string& error, Deadline deadline) {
    const std::chrono::seconds timeout =
        Props().getTimeout(PN::QUORAD_TCP_CONNECT_TIMEOUT, defaults::QUORAD_TCP_CONNECT_TIMEOUT);
    const auto failed = [&](const char* text, ssize_t result) {
        error = withCode(text, errno);
        return result == IO_TIMED_OUT ? ETIME : 1;
    };

    const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (socket < 0) return failed("Get Socket failed: ", socket);
    if (const int rc = connectWithTimeout(socket, address, deadline.within(timeout)); rc != 0) {
        error = withCode("Connect failed: ", rc);
        return rc == ETIME ? ETIME : 1;
    }
    const ssize_t written =
        writeWithTimeout(socket, negotiateRequest().data(), deadline.within(timeout));
    if (written < 0) return failed("Write failed: ", written);
    char answer[512];
    const ssize_t received =
        readWithTimeout(socket, answer, sizeof answer, deadline.within(timeout));
    if (received < 0) return failed("Read failed: ", received);
    if (received == 0) {
        error = "Can't receive any samba negotiation response.";
        return 1;
    }
    return 0;
}

void putSmbDialects(NetBuf& request) {
    const bool withSmb2 = Props().getBool(PN::SMB_NEGOTIATE_SMB2, true);
    std::string dialects;
    for (const Dialect& dialect : DIALECTS)
        if (withSmb2 || !dialect.isSmb2) dialects.append("\x02").append(dialect.name) += '\0';
    request.putUint16(static_cast<uint16_t>(dialects.size()));
    request.putBytes(dialects);
}

}  // namespace zorv
