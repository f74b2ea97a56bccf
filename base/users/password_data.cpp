#include "base/users/password_data.h"

#include "base/cache/zorv_cache.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/file_time.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/users/account_state.h"
#include "base/users/attributes.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user");

// Marks the value of "altSecurityIdentities" that holds the hash.
constexpr std::string_view HASH_PREFIX = "vxqPasswordHash:";
constexpr char NO_PASSWORD[] = "NP";

// In the order of preference.
constexpr std::string_view HASH_ATTRIBUTES[] = {PN::ZORV_ALTPASSWORDHASH, PN::AD_UNIXUSERPASSWORD,
                                                PN::AD_MSSFU30PASSWORD};
// With these a password can be guessed without asking a controller.
constexpr std::string_view OFFLINE_LOGON_DATA[] = {PN::ZORV_PASSWORDHASH, PN::ZORV_PASSWORDSALT,
                                                   PN::ZORV_USERSERVICETICKET, PN::ZORV_USERSALT};
constexpr std::string_view PASSWORD_TIMES[] = {PN::ZORV_MAXPWDAGE, PN::ZORV_MAXPWDAGEDISPLAY,
                                               PN::ZORV_MINPWDAGE, PN::ZORV_PWDCHANGEWARN,
                                               PN::AD_PWDLASTSET};

constexpr int64_t SECONDS_PER_DAY = 86'400;
// A field of the shadow entry that is left empty.
constexpr int64_t UNSET = -1;

// The views point into the object, so that no copy of a hash is left behind.
std::string_view viewOf(const ADObject& user, std::string_view attribute) {
    if (!user.hasValue(attribute)) return {};
    return user[attribute].getValues().front();
}

std::optional<std::string_view> hashAmongIdentities(const ADObject& user) {
    if (!user.attributeExists(PN::AD_ALTSECURITYIDENTITIES)) return std::nullopt;
    for (const std::string_view identity : user[PN::AD_ALTSECURITYIDENTITIES])
        if (identity.starts_with(HASH_PREFIX)) return identity.substr(HASH_PREFIX.size());
    return std::nullopt;
}

int64_t dayOf(int64_t fileTime) { return fileTimeToUnixTime(fileTime) / SECONDS_PER_DAY; }

int64_t inDays(int64_t seconds) { return seconds < 0 ? UNSET : seconds / SECONDS_PER_DAY; }

bool passwordNeverExpires(const ADObject& user) {
    const int64_t expiry = getInt64(user, PN::ZORV_MAXPWDAGE).value_or(0);
    return hasAccountFlag(user, UAC_PASSWORD_NEVER_EXPIRES | UAC_SMARTCARD_REQUIRED) ||
           expiry == -1 || expiry == FILE_TIME_NEVER;
}

void writeShadowAges(const ADObject& user) {
    const bool ages = !passwordNeverExpires(user);
    user[PN::ZORV_SHADOWMIN] = ages ? inDays(minPwage(user)) : UNSET;
    user[PN::ZORV_SHADOWMAX] = ages ? inDays(maxPwage(user)) : UNSET;
    user[PN::ZORV_SHADOWWARNING] =
        ages ? inDays(Props().getTime(PN::PAM_PASSWORD_EXPIRY_WARN, 'd', 14)) : UNSET;
}

void removeUnixHash(const ADObject& user) {
    user.erase(PN::ZORV_PWSYNC);
    eraseAttrs(user, HASH_ATTRIBUTES);
    if (user.attributeExists(PN::ZORV_USERPASSWORD)) user[PN::ZORV_USERPASSWORD] = NO_PASSWORD;
    if (!hashAmongIdentities(user)) return;
    ADAttribute& identities = user[PN::AD_ALTSECURITYIDENTITIES];
    for (auto identity = identities.begin(); identity != identities.end();)
        identity = identity->starts_with(HASH_PREFIX) ? identities.erase(identity) : identity + 1;
}

}  // namespace

void choosePasswordSync(const ADObject& user, const ADObject& zone) {
    if (isUsable(zone) && zone.hasValue(PN::ZORV_ZONEPWSYNC)) {
        user[PN::ZORV_PWSYNC] = zone[PN::ZORV_ZONEPWSYNC];
        return;
    }
    if (hashAmongIdentities(user)) user[PN::ZORV_PWSYNC] = PN::AD_ALTSECURITYIDENTITIES;
    for (const std::string_view attribute : HASH_ATTRIBUTES)
        if (!user.hasValue(PN::ZORV_PWSYNC) && user.hasValue(attribute))
            user[PN::ZORV_PWSYNC] = attribute;
}

Shredder getPasswordHash(const ADObject& user) {
    if (user.hasValue(PN::ZORV_ALTPASSWORDHASH))
        return Shredder(viewOf(user, PN::ZORV_ALTPASSWORDHASH));
    const std::string source = user.getString(PN::ZORV_PWSYNC);
    if (source == PN::AD_ALTSECURITYIDENTITIES)
        return Shredder(hashAmongIdentities(user).value_or(""));
    if (source == PN::AD_MSSFU30PASSWORD || source == PN::AD_UNIXUSERPASSWORD)
        return Shredder(viewOf(user, source));
    return {};
}

void buildShadowAttrs(const ADObject& user, CacheOps ops) {
    if (user.hasValue(PN::ZORV_SHADOWLASTCHANGE)) return;
    const Shredder hash = getPasswordHash(user);
    const bool fitsLine = hash.view().find_first_of(FIELD_BREAKS) == std::string_view::npos;
    user[PN::ZORV_USERPASSWORD] = hash.empty() || !fitsLine ? NO_PASSWORD : hash.view();

    const int64_t lastChange = getInt64(user, PN::AD_PWDLASTSET).value_or(0);
    user[PN::ZORV_SHADOWLASTCHANGE] = lastChange > 0   ? dayOf(lastChange)
                                      : lastChange < 0 ? UNSET
                                                       : 0;
    writeShadowAges(user);
    user[PN::ZORV_SHADOWINACTIVE] = UNSET;
    const int64_t expiry = getInt64(user, PN::AD_ACCOUNTEXPIRES).value_or(0);
    user[PN::ZORV_SHADOWEXPIRE] = expiry <= 0 || expiry == FILE_TIME_NEVER ? UNSET : dayOf(expiry);
    user[PN::ZORV_SHADOWFLAG] = 1;

    if (user.getCache() && has(ops, CacheOps::store)) user.getCache()->update(user);
}

void censorUser(const ADObject& user) {
    LOG(logger, DEBUG, "censoring password data");
    eraseAttrs(user, OFFLINE_LOGON_DATA);
    if (Props().getBool(PN::NSS_PASSWD_INFO_HIDE, true))
        eraseAttrs(user, PASSWORD_TIMES);
    else
        LOG(logger, TRACE,
            "nss.passwd.info is set to false, thus not censoring PWCHG_ (MAX, MAX_DISPLAY, MIN, "
            "WARN, LAST)");
    user.erase(PN::AD_USERACCOUNTCONTROL);
    user.erase(PN::AD_MSDS_USER_ACCOUNT_CONTROL_COMPUTED);
    if (!Props().getBool(PN::NSS_PASSWD_HASH, false)) removeUnixHash(user);
    if (!Props().getBool(PN::SMARTCARD_NAME_MAPPING, false))
        user.erase(PN::AD_ALTSECURITYIDENTITIES);
}

}  // namespace zorv
