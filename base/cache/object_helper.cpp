#include "base/cache/object_helper.h"

#include "base/cache/zorv_cache.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper");

constexpr int64_t DEFAULT_EXPIRE_AGE = 3600;
constexpr int64_t DEFAULT_REFRESH_AGE = 5;
constexpr int64_t CLOCK_TOLERANCE = 60;

// Copies that were acquired before this time must be refreshed.
constinit std::atomic<time_t> allObjectsExpiredTime{0};

std::string keyWithSuffix(const char* key, std::string_view suffix) {
    return suffix.empty() ? "" : key + ("." + std::string(suffix));
}

int64_t configuredAge(const char* generalKey, const std::string& ownKey, int64_t otherwise) {
    const int64_t general = Props().getTime(generalKey, 's', otherwise);
    return ownKey.empty() ? general : Props().getTime(ownKey, 's', general);
}

}  // namespace

ObjectHelper::ObjectHelper(std::string_view category, std::string_view ageSuffix)
    : m_category(category),
      m_expireKey(keyWithSuffix(PN::QUORAD_CACHE_EXPIRES, ageSuffix)),
      m_refreshKey(keyWithSuffix(PN::QUORAD_CACHE_REFRESH, ageSuffix)) {}

ObjectHelper& ObjectHelper::instance() {
    static auto& helper = *new ObjectHelper;
    return helper;
}

int64_t ObjectHelper::getExpireAge() const {
    return configuredAge(PN::QUORAD_CACHE_EXPIRES, m_expireKey, DEFAULT_EXPIRE_AGE);
}

int64_t ObjectHelper::getRefreshAge() const {
    return configuredAge(PN::QUORAD_CACHE_REFRESH, m_refreshKey, DEFAULT_REFRESH_AGE);
}

bool ObjectHelper::expired(const ADObject& cached, CacheOps ops) {
    // The refresh age counts only with `refresh`.
    return expired(cached, getExpireAge(), has(ops, CacheOps::refresh) ? getRefreshAge() : 0, ops);
}

bool ObjectHelper::expired(const ADObject& cached, int64_t expireAge, int64_t refreshAge,
                           CacheOps ops) {
    if (cached.getString(PN::ZORV_SERVER).empty()) {
        LOG(logger, DEBUG, "object %s has no _server attribute",
            cached.getString(PN::ZORV_DN).c_str());
        return true;
    }
    if (expireAge < 0) return true;
    const time_t now = wallSeconds();
    const int64_t age = now - cached.getAcquired();
    const time_t expireTime = cached.getUnixTime(PN::ZORV_OBJECTEXPIRETIME, 0);
    LOG(logger, DEBUG, "checking expiration for %s", cached.getString(PN::ZORV_DN).c_str());
    LOG(logger, DEBUG,
        "age %ld, expire age %ld, cutoff time %ld, refresh %ld, negative=%s, cacheOps %x", age,
        expireAge, expireTime ? expireTime - now : 0, refreshAge,
        boolToString(cached.isNegative()).c_str(), bitsOf(ops));

    if (mustRefresh(cached)) return true;
    if (has(ops, CacheOps::neverExpire)) return false;
    if (age > expireAge || isFromFuture(cached.getAcquired())) return true;
    if (expireTime != 0 && now >= expireTime) return true;
    if (!has(ops, CacheOps::refresh)) return false;
    return age >= refreshAge || (cached.isNegative() && !has(ops, CacheOps::keepYoung));
}

bool ObjectHelper::expiredMembers(const ADObject&, CacheOps, MemberSide) { return false; }

void ObjectHelper::setAllObjectsExpired(time_t time) {
    LOG(logger, DEBUG, "Setting entire cache expired %s", timeToString(time).c_str());
    allObjectsExpiredTime = time;
    saveSetting("cache.expired", "expired", SettingAccess::open, true, true);
}

bool ObjectHelper::isFromFuture(time_t acquired) {
    return acquired - wallSeconds() > CLOCK_TOLERANCE;
}

bool ObjectHelper::mustRefresh(const ADObject& object) {
    if (object.isNull()) return true;
    if (object.getAcquired() >= allObjectsExpiredTime) return false;
    LOG(logger, TRACE, "Must refresh object: %s", object.getString(PN::ZORV_DN).c_str());
    return true;
}

bool ObjectHelper::mustRefreshBasedOnTime(time_t acquired) {
    const time_t limit = allObjectsExpiredTime;
    if (limit == 0 || acquired >= limit) return false;
    LOG(logger, TRACE, "Must refresh as supplied unix time is older: %ld.", acquired);
    return true;
}

bool ObjectHelper::attributeChanged(const ADObject& a, const ADObject& b, std::string_view name,
                                    bool otherwise) {
    return mustRefresh(a) || mustRefresh(b) || !a.compareAttribute(b, name, !otherwise);
}

bool ObjectHelper::usnChanged(const ADObject& a, const ADObject& b) {
    return mustRefresh(a) || mustRefresh(b) || a.adUsnChanged(b);
}

void ObjectHelper::prepare(ADObject& fresh, const ADObject& previous, CacheOps) {
    if (previous.isNull() || fresh.getCache()) return;
    fresh.setIndexed(!previous.adUsnChanged(fresh) &&
                     !Props().getBool(PN::QUORAD_CACHE_INDEX_UPDATE_FORCE, false));
}

void ObjectHelper::preserveLocalAttrs(const ADObject& fresh, const ADObject& previous,
                                      CacheOps ops) {
    const std::string category = fresh.category();
    if (category != AD_USER_CATEGORY && category != AD_GROUP_CATEGORY) return;
    ObjectHelper* helper = helperForCategory(category);
    if (helper && helper != this) helper->preserveLocalAttrs(fresh, previous, ops);
}

void ObjectHelper::censor(const ADObject&) {}

bool ObjectHelper::hasZoneProfile() const { return false; }
bool ObjectHelper::mergeInheritableAttrs(const ADObject&, const ADObject&) { return true; }
void ObjectHelper::removeRequiredAttrs(const ADObject&) {}
bool ObjectHelper::hasRequiredAttrs(const ADObject&) { return true; }
std::string ObjectHelper::missingRequiredAttrs(const ADObject&) { return {}; }

ADObject ObjectHelper::addExtendedObject(const ADObject&, ADBind&) { return nullptr; }
ADObject ObjectHelper::updateExtendedObject(const ADObject&, ADBind&) { return nullptr; }
void ObjectHelper::removeExtendedObject(const ADObject&, ADBind&) {}
ADObject ObjectHelper::getZORVData(const ADObject&, ADBind&) { return nullptr; }

void ObjectHelper::index(const ADObject&) {}
void ObjectHelper::clearIndexes(const ADObject&) {}
void ObjectHelper::clearIndexes(const ADObject&, const ADObject& previous) {
    clearIndexes(previous);
}
void ObjectHelper::clearAllIndexes() {}
bool ObjectHelper::checkIndexed(const ADObject&) { return false; }
void ObjectHelper::printIndexStats() {}
IDLookUp* ObjectHelper::getIDLookUp() { return nullptr; }

void ObjectHelper::beginIteration() { setIteration(Iteration::running); }
void ObjectHelper::endIteration() { setIteration(Iteration::complete); }
void ObjectHelper::invalidateIteration() { setIteration(Iteration::invalidated); }

void ObjectHelper::setIteration(Iteration state) {
    const Lock hold(ZorvCache::objectMutex());
    m_iteration = state;
}

}  // namespace zorv
