/*
 * Completes an audit event, works out its targets and passes it to the audit library, the log or
 * both. `SetAuditTrailEvent` changes its own copy of the event, in a fixed order: targets,
 * defaults, values taken from monitoring parameters, library, log. The library comes before the
 * log because the log's copy of a monitoring event loses part of the audited user. The default
 * targets are kept for the life of the process, while the configured ones are read again for each
 * event.
 */
#include "base/audit/audit_trail.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "base/audit/audit_library.h"
#include "base/audit/audit_log.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/guid.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/system/host_names.h"
#include "safe/clock.h"

namespace zorv {
namespace {

LogCategory logger("audittrail.internal");

constexpr std::string_view TRUSTED_PATH = "Trusted Path";
constexpr std::string_view MONITORING = "Sentrel Advanced Monitoring";

// Decided once: where events go must not change while a process runs.
int defaultTargets() {
    static const int targets = [] {
        if (!ATSxLibDynamicLoader::getInstance().isAvailable()) return int{AUDIT_TRAIL_LOG};
        const int both = AUDIT_TRAIL_LIBRARY | AUDIT_TRAIL_LOG;
        LOG(logger, DEBUG, "Set the default audit targets to syslog and sxd: [%d]", both);
        return both;
    }();
    return targets;
}

// Gives null both for a position past the end and for a value of another type, so callers simply
// leave the event as it is in those cases.
template <class Value>
const Value* parameterAt(const AuditTrailEvent& event, size_t position) {
    return position < event.parameters.size() ? std::get_if<Value>(&event.parameters[position])
                                              : nullptr;
}

// Monitoring events describe an earlier action of another process, whose id and time are
// parameters.
void takeOverFromMonitoring(AuditTrailEvent& event) {
    // The positions follow the formats of the monitoring events in event_table.cpp: 2 is the
    // timestamp, 3 the audited user and 5 the process id, which may come in either width. Whoever
    // reorders those placeholders must change the numbers here.
    if (const auto* process = parameterAt<uint32_t>(event, 5)) event.process = *process;
    if (const auto* process = parameterAt<uint64_t>(event, 5)) event.process = *process;
    if (const auto* time = parameterAt<AtapiTime>(event, 2)) event.time = *time;
}

// The audited user comes as "name@domain"; the line has room for the name only.
void dropDomainOfAuditedUser(AuditTrailEvent& event) {
    if (event.parameters.size() <= 3) return;
    if (auto* user = std::get_if<std::string>(&event.parameters[3]))
        user->resize(std::min(user->find('@'), user->size()));
}

AtapiTime now() {
    const auto time =
        std::chrono::duration_cast<std::chrono::microseconds>(wallNow().time_since_epoch());
    return {time.count() / 1'000'000, time.count() % 1'000'000};
}

std::string sessionOfEnvironment() {
    const char* session = getenv("SX_SESSION_ID");
    if (session && Guid::isValidGuidStringFormat(session)) return session;
    LOG(logger, DEBUG,
        "No session ID provided. Read a string suppose to be session ID from environment variable, "
        "but it is not a valid GUID. Using NULL as the ID.");
    return {};
}

// Returns the computer's account name, or an empty string when the host has not joined.
std::string computerAccount() {
    try {
        if (joined()) return machineAccountName();
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG,
            "No machine principal name is found(reason: %s), set it to empty string.",
            error.what());
    }
    return {};
}

// The computer logs on all the time, which is of no interest to those who audit people.
bool isComputersLogon(const AuditTrailEvent& event) {
    if (event.category != TRUSTED_PATH ||
        !Props().getBool(PN::AUDITTRAIL_VELMORA_SUITE_TRUSTED_PATH_MACHINECRED_SKIPSX, true))
        return false;
    // The user may carry a domain, as in "ANN$@EXA.TEST", so the account is searched for within
    // it. Without an account the event counts as a person's.
    const std::string account = computerAccount();
    return !account.empty() && containsNoCase(event.user, account);
}

void logEvent(const AuditTrailEvent& event) {
    LOG(logger, DEBUG, "AuditTrailEvent: %s %s %u %ld.%06ld %s %s <userSid> %s %lu",
        event.product.c_str(), event.category.c_str(), event.id, event.time.seconds,
        event.time.microseconds, event.machine.c_str(), escapeForLog(event.user).c_str(),
        escapeForLog(event.session).c_str(), event.process);
    for (const AuditTrailParam& parameter : event.parameters)
        LOG(logger, DEBUG, "%s: %s", AuditTrailParamTypeName(typeOf(parameter)),
            textOf(parameter).c_str());
}

}  // namespace

int GetComponentAuditTrailTargets(const std::string& product, const std::string& category) {
    constexpr int INHERIT = -1;
    int targets = Props().getInt(PN::AUDITTRAIL_TARGETS, INHERIT);
    // The library is looked for here only if no general setting exists.
    if (targets == INHERIT) targets = defaultTargets();

    std::string component = Properties::makeKey(PN::AUDITTRAIL, product, category);
    std::ranges::replace(component, ' ', '_');
    const int own = Props().getInt(component + ".targets", INHERIT);
    if (own != INHERIT) {
        const int overrides = Props().getInt(component + ".overrides", 0);
        // `overrides` is a mask of the bits to take from `own`. With general targets 2, own 1 and
        // overrides 1 the result is (1 & 1) | (2 & ~1) = 3; with overrides 3 it is 1. Without a
        // mask the component's own targets have no effect.
        targets = (own & overrides) | (targets & ~overrides);
    }
    LOG(logger, DEBUG, "The final targets setting of %s/%s is %d.", product.c_str(),
        category.c_str(), targets);
    return targets;
}

int SetAuditTrailEvent(AuditTrailEvent event) {
    if (event.product.empty() || event.category.empty()) {
        LOG(logger, DEBUG, "Invalid value for %s.",
            event.product.empty() ? "productName" : "categoryName");
        return AUDIT_TRAIL_INCOMPLETE;
    }
    const int targets = GetComponentAuditTrailTargets(event.product, event.category);
    // Comes before the check of the user, so an event without a user is no error when nothing is
    // to be recorded.
    if (targets == 0) {
        LOG(logger, DEBUG, "No targets are specified, do nothing and return.");
        return AUDIT_TRAIL_OK;
    }
    if (event.user.empty()) {
        LOG(logger, DEBUG, "Invalid value for userName.");
        return AUDIT_TRAIL_INCOMPLETE;
    }

    if (event.session.empty()) event.session = sessionOfEnvironment();
    if (event.process == 0) event.process = getpid();
    if (event.time.seconds == 0) event.time = now();
    const bool isMonitoring = event.category == MONITORING;
    // Must follow the defaults, since the monitored program's process and time replace whatever
    // stands there.
    if (isMonitoring) takeOverFromMonitoring(event);
    if (logger.isLevelEnabled(Logger::DEBUG)) logEvent(event);

    int result = AUDIT_TRAIL_OK;
    if ((targets & AUDIT_TRAIL_LIBRARY) && !isComputersLogon(event)) {
        // Only the library needs the machine; the log line has no field for it.
        if (event.machine.empty()) event.machine = fullLocalHostName();
        result = SetAuditTrailEvent_SX(event);
    }
    if (targets & AUDIT_TRAIL_LOG) {
        if (isMonitoring) dropDomainOfAuditedUser(event);
        const int logged = SetAuditTrailEvent_Syslog(event);
        // The library's error takes precedence, but the log has been written all the same.
        if (result == AUDIT_TRAIL_OK) result = logged;
    }
    return result;
}

}  // namespace zorv
