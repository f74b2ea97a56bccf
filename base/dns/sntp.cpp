#include "base/dns/sntp.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <mutex>

#include "base/dns/lookup.h"
#include "base/dns/slots.h"
#include "base/foundation/bytes.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/system/netif.h"

namespace zorv {

namespace {

LogCategory logger("base.adsettime");

using namespace std::chrono_literals;
using std::chrono::microseconds;
using std::chrono::nanoseconds;
using std::chrono::seconds;

constexpr uint16_t NTP_PORT = 123;
constexpr int ATTEMPTS = 5;
constexpr seconds ANSWER_TIMEOUT = 5s;

// Seconds from 1900, where NTP starts to count, to 1970.
constexpr uint32_t UNIX_EPOCH = 2208988800;

// An NTP timestamp: seconds since 1900 in the high 32 bits, their fraction in the low 32 bits.
using Timestamp = uint64_t;

Timestamp toTimestamp(Clock::Wall time) {
    const auto since1970 = std::chrono::floor<nanoseconds>(time.time_since_epoch());
    const auto whole = std::chrono::floor<seconds>(since1970);
    const auto fraction = static_cast<uint64_t>((since1970 - whole).count());
    const auto since1900 = static_cast<uint32_t>(whole.count() + UNIX_EPOCH);
    return Timestamp{since1900} << 32 | (fraction << 32) / 1'000'000'000;
}

Clock::Wall toWall(Timestamp timestamp) {
    int64_t whole = static_cast<int64_t>(timestamp >> 32) - UNIX_EPOCH;
    // The seconds wrap around in 2036, so a time before 1970 belongs to the next era.
    if (whole < 0) whole += int64_t{1} << 32;
    const uint64_t fraction = (timestamp & 0xFFFFFFFF) * 1'000'000'000 >> 32;
    return Clock::Wall(seconds(whole) + nanoseconds(fraction));
}

struct NtpMessage {
    static constexpr size_t SIZE = 48;
    enum Mode : int { CLIENT = 3, SERVER = 4 };
    enum Leap : int { ADD_SECOND = 1, DROP_SECOND = 2, NOT_SYNCHRONIZED = 3 };

    std::array<char, SIZE> bytes{};

    int leap() const { return static_cast<uint8_t>(bytes[0]) >> 6; }
    int version() const { return bytes[0] >> 3 & 7; }
    int mode() const { return bytes[0] & 7; }
    int stratum() const { return static_cast<uint8_t>(bytes[1]); }
    Timestamp originate() const { return timestampAt(24); }
    Timestamp receive() const { return timestampAt(32); }
    Timestamp transmit() const { return timestampAt(40); }

private:
    Timestamp timestampAt(size_t offset) const {
        return Timestamp{readUint32BE(&bytes[offset])} << 32 | readUint32BE(&bytes[offset + 4]);
    }
};

struct NtpAnswer {
    NtpMessage message;
    Clock::Wall sent;
    Clock::Wall received;

    // How far this host's clock is behind the server's.
    nanoseconds offset() const {
        return (toWall(message.receive()) - sent + (toWall(message.transmit()) - received)) / 2;
    }
};

NtpMessage makeRequest(Timestamp now) {
    constexpr char VERSION_3 = 3 << 3;
    NtpMessage request;
    request.bytes[0] = VERSION_3 | NtpMessage::CLIENT;
    writeUint32BE(&request.bytes[40], static_cast<uint32_t>(now >> 32));
    writeUint32BE(&request.bytes[44], static_cast<uint32_t>(now));
    return request;
}

// Why `message` is no valid answer to the request sent at `sent`; null when it is valid.
const char* refusal(const NtpMessage& message, Timestamp sent) {
    if (message.version() < 3) return "incorrect NPT protocol version";
    if (message.mode() != NtpMessage::SERVER) return "incorrect NTP protocol mode";
    if (message.originate() != sent) return "incorrect NTP originate timestamp";
    if (message.leap() == NtpMessage::NOT_SYNCHRONIZED) return "NTP server not synchronized";
    // Stratum 0 is a server's way to refuse, and a timestamp of 0 is invalid (RFC 4330, section 5).
    if (message.stratum() == 0 || message.receive() == 0 || message.transmit() == 0)
        return "NTP server not synchronized";
    return nullptr;
}

NetAddr findServer(const std::string& server, Deadline deadline) {
    std::string reason = "Unknown host";
    try {
        const HostentPtr host = IntegratedLookup(server, LookupBy::name, RouteCheck::yes, deadline);
        if (hasAddresses(host)) {
            NetAddr address;
            address.init(NetAddr::IPv4, host->addresses.front());
            address.setPort(NTP_PORT);
            return address;
        }
    } catch (const ZORVException& e) {
        reason = e.what();
    }
    throw BadDataException(VS("Cannot find server %s: %s", server.c_str(), reason.c_str()), 0);
}

NtpAnswer getNtpMessage(const std::string& server, Deadline deadline) {
    BSDSockets socket;
    socket.setDeadline(deadline);
    // A connected socket receives datagrams from this server only.
    socket.connect(findServer(server, deadline), SOCK_DGRAM);

    NtpAnswer answer;
    answer.sent = wallNow();
    const Timestamp sent = toTimestamp(answer.sent);
    const NtpMessage request = makeRequest(sent);
    socket.send({request.bytes.data(), NtpMessage::SIZE});

    socket.setDeadline(deadline.within(ANSWER_TIMEOUT));
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        size_t size = 0;
        try {
            size = socket.recv(answer.message.bytes.data(), NtpMessage::SIZE);
        } catch (const BSDSocketsException& e) {
            if (e.rc() == ETIME) throw TimeoutException("RecvWait - timed out", 0);
            // ECONNABORTED stands for an empty datagram.
            if (e.rc() != ECONNABORTED) throw;
        }
        answer.received = wallNow();
        if (size != NtpMessage::SIZE) {
            LOG(logger, DEBUG, "Ignore bad data and retry: incorrect packet size %zu", size);
            continue;
        }
        const char* reason = refusal(answer.message, sent);
        if (!reason) return answer;
        LOG(logger, DEBUG, "Ignore bad data and retry: %s from %s", reason, server.c_str());
    }
    throw SystemException("tried several times, always got bad data", 0);
}

// The estimated error, in microseconds, that we give the kernel. The odd value also marks the clock
// as set by this code, in whichever process: the kernel calls it synchronized for hours afterwards.
constexpr long OWN_ESTIMATE = 12'347;

// Whether another program keeps the kernel clock. This also finds clients that hold no NTP port.
bool isKernelClockKept() {
    timex query{};
    const int state = theClock().adjust(query);
    return state != -1 && state != TIME_ERROR && query.esterror != OWN_ESTIMATE;
}

bool isNtpPortTaken() {
    const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (descriptor == -1) return false;
    sockaddr_in any{};
    any.sin_family = AF_INET;
    any.sin_port = htons(NTP_PORT);
    const bool taken = bind(descriptor, reinterpret_cast<const sockaddr*>(&any), sizeof any) != 0 &&
                       errno == EADDRINUSE;
    close(descriptor);
    return taken;
}

// Lets the kernel correct the offset gradually. Returns false when it refuses.
bool slew(nanoseconds offset, int leap) {
    timex adjustment{};
    // ADJ_MICRO: the offset is in microseconds, whatever unit another program has chosen.
    adjustment.modes = ADJ_OFFSET | ADJ_MAXERROR | ADJ_ESTERROR | ADJ_STATUS | ADJ_MICRO;
    adjustment.offset = std::chrono::duration_cast<microseconds>(offset).count();
    adjustment.esterror = OWN_ESTIMATE;
    adjustment.status = STA_PLL;
    if (leap == NtpMessage::ADD_SECOND) adjustment.status |= STA_INS;
    if (leap == NtpMessage::DROP_SECOND) adjustment.status |= STA_DEL;
    LOG(logger, DEBUG, "SNTP: Adjusting system time: %+ld us", adjustment.offset);
    const int state = theClock().adjust(adjustment);
    return state != -1 && state != TIME_ERROR;
}

bool step(nanoseconds offset) {
    const auto now = std::chrono::floor<microseconds>((wallNow() + offset).time_since_epoch());
    const auto whole = std::chrono::floor<seconds>(now);
    const timeval time{whole.count(), (now - whole).count()};
    LOG(logger, DEBUG, "SNTP: Setting time to %s (%ld)", timeToString(time.tv_sec).c_str(),
        time.tv_usec);
    return theClock().step(time) == 0;
}

void logDrift(nanoseconds offset) {
    constexpr const char* TEXT =
        "Detected NTP was running, clock has drifted %ld seconds from Active Directory KDC. "
        "Adjusting system clock.";
    const long whole = std::chrono::floor<seconds>(offset).count();
    if (std::chrono::abs(offset) < 5s)
        LOG(logger, INFO, TEXT, whole);
    else
        LOG(logger, WARN, TEXT, whole);
}

std::atomic<bool> isClockWrong = false;

// The interval of `quorad.sntp.poll`. Nothing when the value is too large; the clock is then left
// alone.
std::optional<seconds> pollInterval() {
    constexpr const char* KEY = PN::QUORAD_SNTP_POLL;
    constexpr unsigned MINIMUM = 4;
    constexpr unsigned MAXIMUM = 32;
    const std::string text = Props().getProperty(KEY);
    if (text.empty()) return seconds(1 << 15);
    // The value is an exponent: the interval is 2 to that power, in seconds.
    const auto exponent = static_cast<unsigned>(stringToInt64(text));
    if (exponent >= MAXIMUM) {
        LOG(logger, ERROR, "%s = %d is above maximum value (%d), not syncing clock", KEY, exponent,
            MAXIMUM);
        return std::nullopt;
    }
    if (exponent < MINIMUM) {
        LOG(logger, ERROR, "%s = %d is below minimum value, using %d", KEY, exponent, MINIMUM);
        return seconds(1 << MINIMUM);
    }
    return seconds(int64_t{1} << exponent);
}

}  // namespace

Slot<bool(const std::string&)>& domainTimeSlot() {
    static auto& slot =
        *new Slot<bool(const std::string&)>([](const std::string&) { return false; });
    return slot;
}

time_t getNtpTime(const std::string& server, Deadline deadline) {
    const NtpAnswer answer = getNtpMessage(server, deadline);
    return Clock::Wall::clock::to_time_t(toWall(answer.message.transmit()));
}

bool isNtpdRunning() {
    if (isKernelClockKept()) return true;
    if (geteuid() == 0) return isNtpPortTaken();
    try {
        getNtpTime("127.0.0.1");
        return true;
    } catch (const ZORVException&) {
        return false;
    }
}

void setTime(const std::string& server) {
    const bool ntpd = isNtpdRunning();
    if (ntpd)
        LOG(logger, DEBUG,
            "Detected local NTPD process. Please either disable local NTPD or set "
            "quorad.sntp.enabled to false in velmorix.conf and disable SNTP using Group Policy for "
            "this computer.");
    const NtpAnswer answer = getNtpMessage(server, Deadline::never());
    const nanoseconds offset = answer.offset();
    const nanoseconds distance = std::chrono::abs(offset);
    LOG(logger, DEBUG, "SNTP: received time from %s: offset %+lfs", server.c_str(),
        std::chrono::duration<double>(offset).count());
    if (ntpd && distance < 1s) {
        LOG(logger, DEBUG, "Detected NTP was running, clock has drifted 0.%06ld seconds. Ignoring.",
            std::chrono::duration_cast<microseconds>(distance).count());
        return;
    }
    if (ntpd) logDrift(offset);

    const seconds limit(Props().getTime(PN::ADJUST_OFFSET_TIME, 'm', 5));
    LOG(logger, DEBUG, "The adjust time offset is %lus", static_cast<unsigned long>(limit.count()));
    // The kernel slews half a second at most.
    constexpr nanoseconds MOST = 500ms;
    if (distance <= std::min<nanoseconds>(limit, MOST) && slew(offset, answer.message.leap()))
        return;
    // Without the right to set the clock a small difference is nothing to complain about.
    if (!step(offset) && distance > 5s) throwSystemError("Cannot update time");
}

void reportWrongClock(std::string_view domain) {
    if (equalNoCase(domain, loadSettingWithDefault("domain", ""))) isClockWrong = true;
}

void syncIfScheduled(std::optional<Clock::Monotonic>& last) {
    if (!Props().getBool(PN::QUORAD_SNTP_ENABLED, defaults::QUORAD_SNTP_ENABLED)) return;
    static std::mutex running;
    const std::unique_lock turn(running, std::try_to_lock);
    if (!turn) {
        LOG(logger, DEBUG, "TimeSyncScheduler: clock sync already in progress");
        return;
    }
    const std::optional<seconds> interval = pollInterval();
    if (!interval) return;
    // Where no time server can be reached, each try takes seconds and logs a warning.
    static bool hasFailed = false;
    if (isClockWrong && isNtpdRunning()) isClockWrong = false;
    const seconds wait =
        isClockWrong ? std::min<seconds>(*interval, hasFailed ? 10min : 0min) : *interval;
    if (last && monotonicNow() - *last < wait) return;
    isClockWrong = false;
    hasFailed = !domainTimeSlot()(loadSetting("domain"));
    last = monotonicNow();
}

}  // namespace zorv
