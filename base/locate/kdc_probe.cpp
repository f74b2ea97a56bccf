#include "base/locate/kdc_probe.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <string_view>

#include "base/locate/services.h"
#include "base/system/connectutil.h"
#include "safe/descriptor.h"

namespace zorv {

namespace {

using namespace std::string_view_literals;

// An AS-REQ (RFC 4120) for the service "nobody" of the realm PROBE.INVALID. It names no user and
// asks for an enctype that doesn't exist, so that it can't count as anybody's failed logon.
constexpr std::string_view REQUEST =
    "\x6a\x5e\x30\x5c"                      // [APPLICATION 10]
    "\xa1\x03\x02\x01\x05"                  // pvno 5
    "\xa2\x03\x02\x01\x0a"                  // msg-type 10
    "\xa4\x50\x30\x4e"                      // req-body
    "\xa0\x07\x03\x05\x00\x00\x00\x00\x00"  // kdc-options
    "\xa2\x0f\x1b\x0dPROBE.INVALID"         // realm
    "\xa3\x13\x30\x11\xa0\x03\x02\x01\x01"  // sname
    "\xa1\x0a\x30\x08\x1b\x06nobody"        //
    "\xa5\x11\x18\x0f"
    "19700101000000Z"                  // till
    "\xa7\x03\x02\x01\x00"             // nonce
    "\xa8\x05\x30\x03\x02\x01\x2a"sv;  // etype 42
static_assert(REQUEST.size() == 96);

}  // namespace

int probeKdcOverUdp(const std::string& address, Deadline deadline) {
    sockaddr_in kdc{};
    kdc.sin_family = AF_INET;
    kdc.sin_port = htons(serviceOf(ServiceType::kdc).port);
    kdc.sin_addr.s_addr = inet_addr(address.c_str());
    // A connected socket receives datagrams from this KDC only.
    const Descriptor descriptor(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (descriptor < 0) return errno;
    if (const int error = connectWithTimeout(descriptor, kdc, deadline)) return error;
    if (writeWithTimeout(descriptor, REQUEST, deadline) < 0) return errno;
    char answer[512];
    return readWithTimeout(descriptor, answer, sizeof answer, deadline) < 0 ? errno : 0;
}

}  // namespace zorv
