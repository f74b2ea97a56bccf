/*
 * Turns an audit event into one line of the log category "client.audittrail"; complaints about the
 * event go to "audittrail.plugin" instead. The event is first matched with its definition in the
 * event table, which supplies the description and the format. The library is asked only for the
 * installation's name, so the line is written without it too.
 */
#include "base/audit/audit_log.h"

#include <string>
#include <string_view>

#include "base/audit/audit_library.h"
#include "base/audit/event_table.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

LogCategory logger("audittrail.plugin");
LogCategory trail("client.audittrail");

// The category's number times this, plus the event's id, is the "velmoraEventID".
constexpr uint32_t EVENTS_PER_CATEGORY = 3000;
constexpr int SEVERITY = 5;

std::string escapeOrNone(std::string_view text) {
    return text.empty() ? "N/A" : escapeForLog(text);
}

// Puts each parameter in place of the next "%s". It relies on there being a placeholder for each
// parameter, which the caller's count check and the event table's static assertions ensure.
// Inserted text is not searched again, so a value such as "100%s" stays as it is.
std::string fillIn(std::string_view format, const std::vector<AuditTrailParam>& parameters) {
    std::string text;
    for (const AuditTrailParam& parameter : parameters) {
        const size_t place = format.find("%s");
        text += format.substr(0, place);
        text += textOf(parameter);
        format.remove_prefix(place + 2);
    }
    text += format;
    return text;
}

std::string installationName() {
    ATSxLibDynamicLoader& library = ATSxLibDynamicLoader::getInstance();
    return library.isAvailable() ? library.getInstallationName() : std::string();
}

}  // namespace

int SetAuditTrailEvent_Syslog(const AuditTrailEvent& event) {
    // The order matters: an id has a meaning only within its category, and the parameters can be
    // counted only against a definition.
    const int category = auditTrailCategoryNumber(event.category);
    if (category == 0) {
        LOG(logger, DEBUG, "Invalid category %s", event.category.c_str());
        return AUDIT_TRAIL_UNKNOWN_CATEGORY;
    }
    const AuditTrailEventDef* known = findAuditTrailEventDef(category, event.id);
    if (!known) {
        LOG(logger, DEBUG, "Invalid event ID %u", event.id);
        return AUDIT_TRAIL_UNKNOWN_EVENT;
    }
    if (known->paramCount != event.parameters.size()) {
        LOG(logger, DEBUG,
            "Invalid number of parameters for the event ID %u: %zu parameter(s) is defined but the "
            "event is set with %zu parameter(s).",
            event.id, known->paramCount, event.parameters.size());
        return AUDIT_TRAIL_WRONG_PARAMETERS;
    }
    for (const AuditTrailParam& parameter : event.parameters) {
        if (isForTheLog(parameter)) continue;
        LOG(logger, DEBUG, "Parameter type %d not supported", static_cast<int>(typeOf(parameter)));
        return AUDIT_TRAIL_UNSUPPORTED_TYPE;
    }

    // Comes after the checks, so a malformed event is reported even when the trail is switched
    // off.
    if (!trail.isLevelEnabled(Logger::INFO)) return AUDIT_TRAIL_OK;
    // A time of 5 s and 123456 µs becomes utc=5123, in milliseconds. Event 2700 of category 7
    // becomes 7 * 3000 + 2700 = 23700.
    const std::string line = VS(
        "AUDIT_TRAIL|Velmora Suite|%s|1.0|%u|%s|%d|user=%s pid=%lu utc=%ld velmoraEventID=%u "
        "SXSessID=%s SXInst=%s %s",
        event.category.c_str(), event.id, known->description, SEVERITY,
        escapeForLog(event.user).c_str(), event.process,
        event.time.seconds * 1000 + event.time.microseconds / 1000,
        category * EVENTS_PER_CATEGORY + event.id, escapeOrNone(event.session).c_str(),
        escapeOrNone(installationName()).c_str(), fillIn(known->format, event.parameters).c_str());
    // Whoever reads these lines expects no thread's tag in front of them.
    const std::string tag = Logger::setThreadTag(nullptr);
    LOG(trail, INFO, "%s", line.c_str());
    if (!tag.empty()) Logger::setThreadTag(tag.c_str());
    return AUDIT_TRAIL_OK;
}

}  // namespace zorv
