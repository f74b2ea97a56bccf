#include "preflint/clock_checks.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "base/dns/sntp.h"
#include "base/foundation/exception.h"
#include "preflint/diagnostics.h"
#include "preflint/probes.h"
#include "preflint/settings.h"
#include "preflint/test.h"
#include "safe/clock.h"

namespace preflint {
namespace {

// The time-out of one NTP query, including the look-up of the host name.
constexpr std::chrono::seconds TIMEOUT{10};
constexpr const char* NTP_SKIPPED = "NTP test is skipped.";

ClockReading readClock(const std::string& host) {
    const auto ask = [&]() -> ClockReading {
        const time_t there = getNtpTime(host, Deadline::after(TIMEOUT));
        return {.here = wallSeconds(), .there = there};
    };
    try {
        try {
            return ask();
        } catch (const TimeoutException&) {
            // One lost datagram doesn't make a time server silent.
            return ask();
        }
    } catch (const std::exception& e) {
        return {.failure = e.what()};
    }
}

}  // namespace

void checkClock() {
    const Indentation deeper;
    Test test("TIME", "Check clock synchronization");
    if (settings().skipNtp) {
        test.addComments({NTP_SKIPPED});
        return;
    }
    const std::string& host = settings().selectedDc->hostName;
    spinnerStep();
    const ClockReading clocks = readClock(host);
    if (!clocks.failure.empty()) {
        test.fail();
        test.comment("We re-queried %s for the time, and it did not answer.", host.c_str());
        return;
    }
    constexpr time_t TOLERANCE = 60;
    if (std::abs(clocks.there - clocks.here) <= TOLERANCE) return;
    if (isNtpdRunning())
        test.fail({"This system seems to be running NTP but its clock does not", "agree with AD."});
    else
        test.note({"This system's clock will be synchronized with AD when you join."});
    test.comment("This system thinks the time is %s,", formatTime(clocks.here).c_str());
    test.comment("AD thinks the time is %s.", formatTime(clocks.there).c_str());
}

DcClocks beginReadingClocks() {
    const PrecheckSettings& run = settings();
    const DcList& controllers = controllersOfDomain();
    DcClocks clocks;
    if (run.skipNtp || controllers.size() >= static_cast<size_t>(run.dcLimit)) return clocks;
    for (const auto& [host, dc] : controllers)
        clocks.push_back(
            {host, Background<ClockReading>([host = host] { return readClock(host); })});
    return clocks;
}

void checkDcClocks(const DcClocks& clocks) {
    if (clocks.empty() && !settings().skipNtp) return;
    Test test("ADSYNC", "Check domains all synchronized");
    if (settings().skipNtp) {
        test.addComments({NTP_SKIPPED});
        return;
    }
    diagLine("\n");
    diagLine("compare the clocks on all domains to see if they are all synchronized.\n");
    struct Offset {
        time_t seconds;
        std::string host;
    };
    std::vector<Offset> offsets;
    for (const DcClock& clock : clocks) {
        const ClockReading& reading = clock.reading.get();
        if (reading.failure.empty())
            offsets.push_back({reading.there - reading.here, clock.host});
        else
            diagLine("    couldnt get clock of domain %s: %s\n", clock.host.c_str(),
                     reading.failure.c_str());
    }

    if (!offsets.empty()) {
        // Of several controllers with the same offset, the first is named.
        const Offset& fastest = *std::ranges::max_element(offsets, {}, &Offset::seconds);
        const Offset& slowest = *std::ranges::min_element(offsets, {}, &Offset::seconds);
        const time_t spread = fastest.seconds - slowest.seconds;
        if (spread > 60)
            test.fail({"The DCs are NOT all synchronized.",
                       "The difference between DCs is more than one minute."});
        else if (spread > 5)
            test.warn({"The difference between DCs is more than 5 seconds."});
        if (spread > 5) {
            diagLine(
                "    The fastest domain is %s, the slowest domain is %s and the difference between "
                "them is %lld seconds\n",
                fastest.host.c_str(), slowest.host.c_str(), static_cast<long long>(spread));
            return;
        }
    }
    if (offsets.size() < clocks.size())
        test.warn({"One or more DCs failed to respond correctly. Either:", "  a) the DC is offline",
                   "  b) a firewall is preventing access to a DC"});
    if (offsets.size() < 2) return;
    diagLine("    Domain\n");
    for (const Offset& offset : offsets) diagLine("%10s%s\n", "", offset.host.c_str());
    diagLine("    are synchronized. (The difference between them is less than 5 seconds.)\n");
}

}  // namespace preflint
