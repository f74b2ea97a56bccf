#include "base/agent/computer_status.h"

#include "base/directory/bindings.h"
#include "base/directory/own_computer.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/file_time.h"
#include "base/foundation/logger.h"
#include "base/system/program_output.h"
#include "base/users/computers.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

std::string GetComputerUpTime() {
    constexpr char UPTIME[] = "/usr/bin/uptime";
    try {
        const Deadline deadline = Deadline::after(std::chrono::seconds(5));
        return extractUpTime(runProgram(UPTIME, {UPTIME}, {}, {.deadline = deadline}).output);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Failed to open pipe for %s: errno = %d (%s)", UPTIME, e.rc(), e.what());
        return {};
    }
}

void setController(const ADObject& computer, const std::string& controller) {
    const time_t now = wallSeconds(), elapsed = now - requireJoinedDomain()->startTime;
    const std::string upTime = GetComputerUpTime();
    computer[PN::ZORV_CURRENTDC] = controller;
    computer[PN::ZORV_QUORADPROCESSELAPSETIME] = elapsed;
    if (!upTime.empty()) computer[PN::ZORV_COMPUTERUPTIME] = upTime;
    computer[PN::ZORV_DCUPDATETIME] = unixTimeToFileTime(now);
    LOG(logger, DEBUG,
        "Update current DC infomation(CurrentDC:%s, QuoradProcessElapseTime:%ld, "
        "ComputerUpTime:%s, DCUpdateTime: %ld) to computer object(dn=%s)",
        controller.c_str(), elapsed, upTime.c_str(), unixTimeToFileTime(now),
        computer.dn().c_str());
}

void setConnector(const ADObject& computer, const std::string& connector) {
    const int64_t now = unixTimeToFileTime(wallSeconds());
    computer[PN::ZORV_CURRENTCONNECTOR] = connector;
    computer[PN::ZORV_CONNECTORUPDATETIME] = now;
    LOG(logger, DEBUG,
        "Update current connector infomation(CurrentConnector:%s, ConnectorUpdateTime: %ld) to "
        "computer object(dn=%s)",
        connector.c_str(), now, computer.dn().c_str());
}

bool hasSites(const ComputerStatus& status) {
    return !status.preferredSite.empty() && !status.subnetSite.empty();
}

// Sets both sites on the object. Returns whether that has changed either of them.
bool setSites(const ADObject& computer, const ComputerStatus& status) {
    if (equalNoCase(computer.getString(PN::ZORV_PREFERREDSITE), status.preferredSite) &&
        equalNoCase(computer.getString(PN::ZORV_SUBNETSITE), status.subnetSite))
        return false;
    computer[PN::ZORV_PREFERREDSITE] = status.preferredSite;
    computer[PN::ZORV_SUBNETSITE] = status.subnetSite;
    LOG(logger, DEBUG,
        "Update site infomation(PreferredSite:%s, SubnetSite:%s) to computer object(dn=%s)",
        status.preferredSite.c_str(), status.subnetSite.c_str(), computer.dn().c_str());
    return true;
}

void writeStatus(const ComputerStatus& status) {
    const bool hasServers = !status.currentDC.empty() || !status.connector.empty();
    if (!hasServers && !hasSites(status)) return;
    const ADObject computer = findComputer(nullptr, UseCache::no);
    if (!status.currentDC.empty()) setController(computer, status.currentDC);
    if (!status.connector.empty()) setConnector(computer, status.connector);
    const bool sitesChanged = hasSites(status) && setSites(computer, status);
    if (!hasServers && !sitesChanged) return;
    dcBinding()->update(packComputerZoneData(computer), Modification::replaceOrRemove);
}

}  // namespace

bool updateInfo2ComputerObject(const ComputerStatus& status) {
    if (!requireJoinedDomain()->isDaemon) return true;
    if (!isConnected()) {
        LOG(logger, DEBUG, "quorad disconnected, will not update info to computer object.");
        return false;
    }
    try {
        writeStatus(status);
        return true;
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "Failed to update information to computer object:%s", e.what());
        return false;
    }
}

std::string extractUpTime(std::string_view output) {
    const size_t up = output.find("up");
    const size_t comma = output.rfind(',', output.find("user", up));
    if (up == output.npos || comma == output.npos) {
        LOG(logger, DEBUG, "failed to get computer up time");
        return std::string(output);
    }
    const size_t start = up + 2;
    const std::string upTime =
        trim(output.substr(start, comma < start ? output.npos : comma - start));
    LOG(logger, DEBUG, "get computer up time: %s", upTime.c_str());
    return upTime;
}

}  // namespace zorv
