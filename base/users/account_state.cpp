/*
 * Works out from a user object's attributes and the configuration whether a logon would be refused
 * and why, and how long passwords and lockouts last. mapKrbRevokedError runs the account checks in
 * a fixed order and reports the first that holds, so a change to a check also changes how revoked
 * credentials are explained. Moments are read as file times, while ages and durations are returned
 * in seconds.
 */
#include "base/users/account_state.h"

#include <algorithm>
#include <ctime>
#include <limits>

#include "base/foundation/config_keys.h"
#include "base/foundation/file_time.h"
#include "base/foundation/hex.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/system/host_names.h"
#include "base/users/attributes.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.aduser");

constexpr size_t HOURS_PER_WEEK = 7 * 24;

std::string nameOf(const ADObject& user) { return user.getString(PN::ZORV_DN); }

bool hasPassed(const ADObject& user, std::string_view attribute) {
    // A missing attribute counts as never. The never test must come first, because 0 also stands
    // for no expiry and would otherwise convert to a moment long past.
    const int64_t moment = getInt64(user, attribute).value_or(FILE_TIME_NEVER);
    return !isNeverFileTime(moment) && wallSeconds() >= fileTimeToUnixTime(moment);
}

// Password settings objects write durations as negative numbers of file time units.
int64_t intervalToSeconds(int64_t interval) {
    // The smallest int64_t has no positive counterpart, so negating it would overflow. Of the
    // others, -86400 * FILE_TIME_UNITS_PER_SECOND gives 86400, one day.
    if (interval == std::numeric_limits<int64_t>::min()) return FOREVER;
    return -interval / FILE_TIME_UNITS_PER_SECOND;
}

// Returns the seconds from the last password change to `moment`. Returns nothing when the last
// change is unknown or later than `moment`.
std::optional<int64_t> sinceLastChange(const ADObject& user, int64_t moment) {
    const std::optional<int64_t> lastChange = getInt64(user, PN::AD_PWDLASTSET);
    // A last change of 0 passes this test, and the age is then counted from the start of file
    // time.
    if (!lastChange || *lastChange < 0 || moment < *lastChange) return std::nullopt;
    return (moment - *lastChange) / FILE_TIME_UNITS_PER_SECOND;
}

// Returns the hour of the week, counted from Sunday 00:00 UTC. Administrators enter logon hours as
// local standard time, and mean the same hours on the clock in summer.
size_t hourOfWeek(time_t now) {
    tm universal{};
    tm local{};
    gmtime_r(&now, &universal);
    localtime_r(&now, &local);
    // Saturday 23:30 UTC gives 6 * 24 + 23 = 167. If the local zone is on summer time this becomes
    // 168, which the remainder below wraps to 0, the first hour of Sunday.
    const int hour = universal.tm_wday * 24 + universal.tm_hour + (local.tm_isdst > 0 ? 1 : 0);
    return static_cast<size_t>(hour) % HOURS_PER_WEEK;
}

bool lockoutLasts(const ADObject& user) {
    const int64_t since = getInt64(user, PN::AD_LOCKOUTTIME).value_or(0);
    // Must come before the duration test: with a duration of 0, an account whose lockout time is 0
    // would otherwise count as locked.
    if (isNeverFileTime(since)) return false;
    const int64_t duration = getLockoutDuration(user);
    // A lock set 600 seconds ago with a duration of 1800 still holds. At exactly 1800 seconds it
    // is over.
    return duration == FOREVER || duration == 0 ||
           fileTimeToUnixTime(since) + duration > wallSeconds();
}

// Indexed by the numeric value of PacValidation, so the order must follow the enum.
constexpr std::string_view PAC_VALIDATION_NAMES[] = {"disabled", "enabled", "enforced"};

}  // namespace

bool hasAccountFlag(const ADObject& user, unsigned flags) {
    return (static_cast<unsigned>(user.getInt(PN::AD_USERACCOUNTCONTROL, 0)) & flags) != 0;
}

bool accountDisabled(const ADObject& user) {
    if (user.getUInt(PN::ZORV_SYSRIGHTS, 0) & SYSRIGHT_IGNORE_DISABLED) return false;
    return hasAccountFlag(user, UAC_ACCOUNT_DISABLED);
}

bool accountExpired(const ADObject& user) {
    const bool expired = hasPassed(user, PN::AD_ACCOUNTEXPIRES);
    LOG_DIAG(logger, "%s: AccountExpired: %s", nameOf(user).c_str(), expired ? "true" : " false");
    return expired;
}

bool accountLockedOut(const ADObject& user) {
    const unsigned computed = user.getUInt(PN::AD_MSDS_USER_ACCOUNT_CONTROL_COMPUTED, 0);
    const bool locked = (computed & UAC_LOCKED_OUT) || lockoutLasts(user);
    LOG_DIAG(logger, "%s: AccountLocked: %s", nameOf(user).c_str(), locked ? "TRUE" : "FALSE");
    return locked;
}

bool passwordExpired(const ADObject& user) {
    // hasPassed takes an expiry of 0 as never, so a forced change, where both attributes are 0,
    // needs its own test. A missing attribute does not equal 0.
    const bool mustChange =
        getInt64(user, PN::ZORV_MAXPWDAGE) == 0 && getInt64(user, PN::AD_PWDLASTSET) == 0;
    const bool expired = mustChange || hasPassed(user, PN::ZORV_MAXPWDAGE);
    LOG_DIAG(logger, "%s: PasswordExpired: %s", nameOf(user).c_str(), expired ? "TRUE" : "FALSE");
    return expired;
}

bool logonHoursRestricted(const ADObject& user) {
    if (!Props().getBool(PN::QUORAD_LOGONHOURS_LOCAL_ENFORCEMENT, true)) {
        LOG_DIAG(logger, "skip local logonHours check since local enforcement is false.");
        return false;
    }
    const std::string hours = user.getString(PN::AD_LOGONHOURS);
    // One bit per hour makes 168 / 8 = 21 bytes. A value of another length restricts nothing.
    if (hours.size() != HOURS_PER_WEEK / 8) return false;
    LOG_DIAG(logger, "%s logonHours = '%s'", nameOf(user).c_str(), printableOrHex(hours).c_str());

    const size_t hour = hourOfWeek(wallSeconds());
    // Hour 167 is bit 7 of byte 20, counted from the lowest bit. A set bit permits the logon.
    const bool restricted = (static_cast<uint8_t>(hours[hour / 8]) >> (hour % 8) & 1) == 0;
    LOG_DIAG(logger, "%s logonHours restricted: %s", nameOf(user).c_str(),
             restricted ? "Yes" : "No");
    return restricted;
}

bool workstationRestricted(const ADObject& user) {
    LOG_DIAG(logger, "Validating %s's Active Directory workstation access list",
             nameOf(user).c_str());
    // No list means no restriction. A list without a single name, such as ",,", matches no host
    // and denies the logon.
    if (!user.hasValue(PN::AD_USERWORKSTATIONS)) return false;
    const std::string workstations = user.getString(PN::AD_USERWORKSTATIONS);
    LOG_DIAG(logger, "userWorkstations = %s", workstations.c_str());

    const std::string host = upper(preWin2kHostName());
    const bool listed = std::ranges::any_of(tokenize(workstations, ","), [&](const auto& name) {
        return equalNoCase(trim(name), host);
    });
    if (listed) LOG_DIAG(logger, "Found our host '%s' in user's workstation list", host.c_str());
    LOG_DIAG(logger, "%s %s allowed workstation access", nameOf(user).c_str(),
             listed ? "is" : "is not");
    return !listed;
}

int64_t maxPwage(const ADObject& user) {
    if (hasAccountFlag(user, UAC_PASSWORD_NEVER_EXPIRES)) {
        LOG(logger, DEBUG, "max password set to -1 because user's password set to never expires");
        return FOREVER;
    }
    if (const auto interval = getInt64(user, PN::ZORV_PWAGEMAX)) {
        LOG(logger, TRACE, "Get max password from PSO value");
        return intervalToSeconds(*interval);
    }
    // The attribute holds the moment of expiry, not an age. A password changed at T that expires
    // at T + 42 days gives 3628800 seconds. Without a usable last change, the configured age is
    // returned.
    if (const auto expiry = getInt64(user, PN::ZORV_MAXPWDAGE)) {
        LOG(logger, TRACE, "Calculate max password age as %s - %s", std::to_string(*expiry).c_str(),
            user.getString(PN::AD_PWDLASTSET).c_str());
        // Caught before the subtraction, which would turn FILE_TIME_NEVER into a huge but finite
        // age.
        if (*expiry == -1 || *expiry == FILE_TIME_NEVER) return FOREVER;
        if (const auto age = sinceLastChange(user, *expiry)) return *age;
    }
    LOG(logger, TRACE, "Get max password age from GP");
    return Props().getTime(PN::SECEDIT_SYSTEM_ACCESS_MAXIMUMPASSWORDAGE, 'd', 90);
}

int64_t minPwage(const ADObject& user) {
    if (const auto interval = getInt64(user, PN::ZORV_PWAGEMIN)) {
        LOG(logger, TRACE, "Get min password from PSO value");
        return intervalToSeconds(*interval);
    }
    // This is the earliest moment for the next change. A value of -1 lies before any last change
    // that sinceLastChange accepts, so it leads to the configured age.
    if (const auto earliest = getInt64(user, PN::ZORV_MINPWDAGE)) {
        LOG(logger, TRACE, "Calculate min password age as %s - %s",
            std::to_string(*earliest).c_str(), user.getString(PN::AD_PWDLASTSET).c_str());
        if (const auto age = sinceLastChange(user, *earliest)) return *age;
    }
    const int64_t age = Props().getTime(PN::SECEDIT_SYSTEM_ACCESS_MINIMUMPASSWORDAGE, 'd', 3);
    LOG(logger, DEBUG, "min password age set to gp because we don't have other information %ld",
        age);
    return age;
}

int64_t getLockoutDuration(const ADObject& user) {
    if (const auto interval = getInt64(user, PN::ZORV_LOCKOUTDURATION))
        return intervalToSeconds(*interval);
    return Props().getTime(PN::SECEDIT_SYSTEM_ACCESS_LOCKOUTDURATION, 'm', 30);
}

int getLockoutBadCount(const ADObject& user) {
    return user.getInt(PN::ZORV_LOCKOUTCOUNT,
                       Props().getInt(PN::SECEDIT_SYSTEM_ACCESS_LOCKOUTBADCOUNT, 0));
}

Revocation mapKrbRevokedError(const ADObject& user) {
    // The order of the rows is their precedence: an account both locked and disabled is reported
    // as locked, and the later checks do not run. The reasons are literals, so the returned views
    // stay valid.
    static constexpr struct {
        bool (*holds)(const ADObject&);
        Revocation revocation;
    } CONDITIONS[] = {
        {accountLockedOut, {result::ACCOUNT_LOCKED, "account locked out"}},
        {accountDisabled, {result::ACCOUNT_DISABLED, "account disabled"}},
        {accountExpired, {result::ACCOUNT_EXPIRED, "account expired"}},
        {passwordExpired, {result::PASSWORD_EXPIRED, "password expired"}},
        {logonHoursRestricted, {result::LOGON_HOURS_RESTRICTED, "account logon hour restriction"}},
        {workstationRestricted, {result::WORKSTATION_DENIED, "account workstation restriction"}},
    };
    const auto* found =
        std::ranges::find_if(CONDITIONS, [&](const auto& row) { return row.holds(user); });
    const Revocation revocation =
        found != std::end(CONDITIONS)
            ? found->revocation
            : Revocation{result::UNKNOWN_ERROR, "Unknown Kerberos revoked credential condition"};
    LOG(logger, DEBUG, "Mapping Kerberos Revoked Error to %s",
        std::string(revocation.reason).c_str());
    return revocation;
}

PacValidation getPacValidationMode() {
    const std::string name = lower(Props().getProperty(PN::KRB5_PAC_VALIDATION));
    for (const PacValidation mode : {PacValidation::enabled, PacValidation::enforced})
        if (name == pacValidationModeName(mode)) return mode;
    return PacValidation::disabled;
}

std::string_view pacValidationModeName(PacValidation mode) {
    // A number outside the enum, even a negative one, becomes an index past the end and yields
    // "unknown".
    const auto number = static_cast<size_t>(mode);
    return number < std::size(PAC_VALIDATION_NAMES) ? PAC_VALIDATION_NAMES[number] : "unknown";
}

}  // namespace zorv
