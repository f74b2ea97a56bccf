#include "base/users/password_times.h"

#include "base/directory/find.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/file_time.h"
#include "base/foundation/logger.h"
#include "base/users/account_state.h"
#include "base/users/attributes.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user");

// What a password settings object says, and where the user keeps it.
constexpr std::pair<const char*, const char*> PASSWORD_SETTINGS[] = {
    {PN::AD_MSDS_MAXIMUMPASSWORDAGE, PN::ZORV_PWAGEMAX},
    {PN::AD_MSDS_MINIMUMPASSWORDAGE, PN::ZORV_PWAGEMIN},
    {PN::AD_MSDS_LOCKOUTTHRESHOLD, PN::ZORV_LOCKOUTCOUNT},
    {PN::AD_MSDS_LOCKOUTDURATION, PN::ZORV_LOCKOUTDURATION},
};

void readPasswordSettings(const ADObject& user) {
    const std::string dn = user.getString(PN::AD_MSDS_RESULTANTPSO);
    if (dn.empty()) return;
    LOG(logger, DEBUG, "Found PSO for %s: %s", user.dn().c_str(), dn.c_str());
    AttributeList wanted = *getGenericAttrs();
    for (const auto& [setting, kept] : PASSWORD_SETTINGS) wanted.emplace_back(setting);
    try {
        const ADObject settings = find(dn, wanted, defaultOps);
        if (!isUsable(settings)) return;
        for (const auto& [setting, kept] : PASSWORD_SETTINGS)
            if (const auto value = getInt64(settings, setting)) user[kept] = *value;
        LOG(logger, DEBUG, "PSO: max=%ld, min=%ld, badcount=%d, duration=%ld", maxPwage(user),
            minPwage(user), getLockoutBadCount(user), getLockoutDuration(user));
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Could not get PSO: %s", error.what());
    }
}

// The file time `age` seconds after the password's last change. A last change of 0 means that the
// password must be changed now.
int64_t afterLastChange(const ADObject& user, int64_t age) {
    const int64_t lastChange = getInt64(user, PN::AD_PWDLASTSET).value_or(PASSWORD_TIME_NONE);
    if (lastChange == 0) return 0;
    if (lastChange < 0 || age == FOREVER) return PASSWORD_TIME_NONE;
    if (age > (FILE_TIME_NEVER - lastChange) / FILE_TIME_UNITS_PER_SECOND) return FILE_TIME_NEVER;
    return lastChange + age * FILE_TIME_UNITS_PER_SECOND;
}

void setExpiry(const ADObject& user, int64_t expiry, int64_t shown) {
    user[PN::ZORV_MAXPWDAGE] = expiry;
    user[PN::ZORV_MAXPWDAGEDISPLAY] = shown;
}

void calculateExpiry(const ADObject& user) {
    if (hasAccountFlag(user, UAC_PASSWORD_NEVER_EXPIRES))
        return setExpiry(user, PASSWORD_TIME_NONE, PASSWORD_TIME_EXEMPT);
    const int64_t maxAge = maxPwage(user);
    const int64_t expiry = afterLastChange(user, maxAge < 1 ? FOREVER : maxAge);
    setExpiry(user, hasAccountFlag(user, UAC_SMARTCARD_REQUIRED) ? PASSWORD_TIME_NONE : expiry,
              expiry);
}

std::string shownTime(const ADObject& user, const char* attribute) {
    const int64_t time = getInt64(user, attribute).value_or(0);
    return timeToString(time == 0 ? 0 : fileTimeToUnixTime(time));
}

}  // namespace

void preparePasswordTimes(const ADObject& user) {
    readPasswordSettings(user);
    if (const auto computed = getInt64(user, PN::AD_MSDS_USERPASSWORDEXPIRYTIMECOMPUTED)) {
        // An unchanged user still has what was shown under the former password policy.
        if (getInt64(user, PN::ZORV_MAXPWDAGE).value_or(*computed) != *computed)
            user.erase(PN::ZORV_MAXPWDAGEDISPLAY);
        user[PN::ZORV_MAXPWDAGE] = *computed;
        LOG(logger, DEBUG, "Get AD_PWCHG_MAX from AD directly: %ld", *computed);
    }
    if (user.hasValue(PN::ZORV_MAXPWDAGE))
        ensureMaxPwdAgeDisplay(user);
    else
        calculateExpiry(user);
    if (!user.hasValue(PN::ZORV_MINPWDAGE))
        user[PN::ZORV_MINPWDAGE] = afterLastChange(user, minPwage(user));
    LOG(logger, TRACE, "lastChange %s, minChange %s, nextChange %s",
        shownTime(user, PN::AD_PWDLASTSET).c_str(), shownTime(user, PN::ZORV_MINPWDAGE).c_str(),
        shownTime(user, PN::ZORV_MAXPWDAGE).c_str());
}

void updatePasswordTimes(const ADObject& user, ZorvCache* cache, int64_t secondsToExpiry) {
    if (hasAccountFlag(user, UAC_PASSWORD_NEVER_EXPIRES)) {
        LOG(logger, DEBUG,
            "updatePasswordTimes: set to -1 because user's password set to never expires");
        setExpiry(user, PASSWORD_TIME_NONE, PASSWORD_TIME_EXEMPT);
    } else if (secondsToExpiry >= 0) {
        const int64_t expiry = unixTimeToFileTime(wallSeconds() + secondsToExpiry);
        setExpiry(user, expiry, expiry);
    } else if (secondsToExpiry == FOREVER) {
        setExpiry(user, PASSWORD_TIME_NONE, PASSWORD_TIME_NONE);
    } else {
        ensureMaxPwdAgeDisplay(user);
        user[PN::ZORV_MAXPWDAGE] = PASSWORD_TIME_NONE;
        user[PN::AD_PWDLASTSET] = PASSWORD_TIME_NONE;
    }
    if (cache) cache->store(user);
    LOG(logger, DEBUG, "Resetting %suser %s: password expiration to %s", cache ? "cached " : "",
        user.getString(PN::ZORV_UNIXNAME).c_str(), shownTime(user, PN::ZORV_MAXPWDAGE).c_str());
}

void ensureMaxPwdAgeDisplay(const ADObject& user) {
    if (!user.hasValue(PN::ZORV_MAXPWDAGEDISPLAY))
        user[PN::ZORV_MAXPWDAGEDISPLAY] =
            getInt64(user, PN::ZORV_MAXPWDAGE).value_or(PASSWORD_TIME_NONE);
}

}  // namespace zorv
