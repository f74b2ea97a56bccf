#include "base/host/health.h"

#include <map>
#include <mutex>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("subsystem.health");

struct SSHealth {
    bool healthy = true;
    int64_t errorCount = 0;
    time_t lastSet = 0;
    // 0 when the subsystem never recovered.
    time_t lastReset = 0;
    SysStatusMap lastStatus;
};

struct HealthTable {
    std::mutex mutex;
    std::map<std::string, SSHealth, std::less<>> records;
};

HealthTable& table() {
    static auto& instance = *new HealthTable;
    return instance;
}

std::string describe(const std::string& name, const SSHealth& record) {
    const std::pair<const char*, std::string> lines[] = {
        {"HealthStatus", record.healthy ? "Healthy" : "Unhealthy"},
        {"SubSystem", name},
        {"ErrCount", std::to_string(record.errorCount)},
        {"LastSet", timeToString(record.lastSet)},
        {"LastReset", record.lastReset ? timeToString(record.lastReset) : "Never"},
        {"LastCode", std::to_string(record.lastStatus.code)},
        {"LastReason", record.lastStatus.reason},
        {"LastOperation", record.lastStatus.operation},
    };
    std::string text;
    for (const auto& [label, value] : lines) text += VS("\t%s:\t%s\n", label, value.c_str());
    return text + "\n";
}

}  // namespace

void SetSubSystemHealth(std::string_view name, const ZORVException& error,
                        std::string_view operation) {
    SysStatusMap status(error, operation);
    const std::lock_guard hold(table().mutex);
    SSHealth& record = table().records[std::string(name)];
    if (record.healthy)
        LOG(logger, WARN, "%s: Subsystem health problem Operation: %s Reason: %s",
            std::string(name).c_str(), status.operation.c_str(), error.what());
    record.healthy = false;
    ++record.errorCount;
    record.lastSet = wallSeconds();
    record.lastStatus = std::move(status);
}

void ResetSubSystemHealth(std::string_view name) {
    const std::lock_guard hold(table().mutex);
    const auto found = table().records.find(name);
    if (found == table().records.end() || found->second.healthy) return;
    found->second.healthy = true;
    found->second.lastReset = wallSeconds();
    LOG(logger, INFO, "%s: Subsystem health restored", found->first.c_str());
}

void ClearSystemHealth() {
    const std::lock_guard hold(table().mutex);
    LOG(logger, INFO, "System health history cleared");
    table().records.clear();
}

// The status of a failure is never empty, since its code is never 0.
bool IsSubSystemHealthy(std::string_view name) { return GetSubSystemHealth(name).isEmpty(); }

bool IsSystemHealthy() { return GetSystemHealth().isEmpty(); }

SysStatusMap GetSubSystemHealth(std::string_view name) {
    const std::lock_guard hold(table().mutex);
    const auto found = table().records.find(name);
    if (found == table().records.end() || found->second.healthy) return {};
    return found->second.lastStatus;
}

SysStatusMap GetSystemHealth() {
    const std::lock_guard hold(table().mutex);
    for (const auto& [name, record] : table().records)
        if (!record.healthy) return record.lastStatus;
    return {};
}

std::string GetSystemHealthReport() {
    std::string report = "===============System Health===================\n";
    const std::lock_guard hold(table().mutex);
    if (table().records.empty()) return report + "No health history\n\n";
    for (const auto& [name, record] : table().records) report += describe(name, record);
    return report;
}

}  // namespace zorv
