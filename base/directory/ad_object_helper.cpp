#include "base/directory/ad_object_helper.h"

#include <cstdio>
#include <mutex>
#include <span>

#include "base/cache/marker_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/foreign_objects.h"
#include "base/directory/slots.h"
#include "base/directory/thread_work.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/guid.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/text.h"
#include "base/host/config_scripts.h"
#include "base/tickets/saved_ticket.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.ad");

constexpr int64_t DEFAULT_GC_EXPIRE_AGE = 3600;

// Returns the helper of the object's category, or the plain ObjectHelper when the category has
// none.
ObjectHelper& rulesFor(const ADObject& object) {
    ObjectHelper* helper = helperOf(object);
    return helper ? *helper : ObjectHelper::instance();
}

bool isMarker(const ADObject& object) { return object.category() == ZORV_MARKER_CATEGORY; }

// The binding through which the object would be read again; null when it can't be read now.
BindingPtr availableBindingFor(const ADObject& object, const std::string& domain) {
    try {
        BindingPtr binding = domain.empty() ? dcBinding() : getBinding(domain);
        if (binding->isAvailable()) return binding;
        LOG(logger, DEBUG, "Domain bind (%s) is not healthy, not expiring %sobject (%s)!",
            binding->getDomain().c_str(), domain.empty() ? "fake " : "", object.dn().c_str());
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "get domain binding failed: %s", error.what());
    }
    return nullptr;
}

// Returns the domain in the object's DN; empty when the DN names none.
std::string domainOf(const ADObject& object) {
    try {
        return DN::domainFromDN(object.getString(PN::ZORV_DN));
    } catch (const BadDataException&) {
        return {};
    }
}

// A binding that has not chosen a controller yet may well choose the same one.
bool isFromOtherServer(const ADObject& object, const VEDezurBinding& binding) {
    const std::string current = binding.getServer();
    return !current.empty() && current != object.getString(PN::ZORV_SERVER);
}

// Removes the membership attributes. They are read separately, because an ordinary answer may hold
// only some of their values.
void dropMembershipAttributes(const ADObject& fresh) {
    const std::string category = fresh.category();
    if (category == AD_GROUP_CATEGORY) fresh.erase(PN::AD_MEMBER);
    if (category != AD_USER_CATEGORY) return;
    fresh.erase(PN::AD_TOKENGROUPS);
    fresh.erase(PN::AD_TOKENGROUPSGLOBALANDUNIVERSAL);
}

// Update sequence numbers are each controller's own.
bool isUnchanged(const ADObject& fresh, const ADObject& previous) {
    return !previous.isNull() && !previous.adUsnChanged(fresh) &&
           previous.compareAttribute(fresh, PN::ZORV_SERVER, /*otherwise=*/true);
}

// Gives an unchanged object the attributes that only its cached copy has.
void mergeCachedCopy(const ADObject& fresh, const ADObject& previous) {
    LOG(logger, DEBUG, "%s merged with cached version", fresh.dn().c_str());
    // The directory derives these from other objects, so they can go while uSNChanged stays. A link
    // such as managedBy goes with the object that it names.
    AttributeList gone = {PN::AD_MSDS_RESULTANTPSO,
                          PN::AD_MSDS_OPERATIONSFORAZTASKBL,
                          PN::AD_MANAGEDBY,
                          PN::AD_MSDS_MEMBERSFORAZROLE,
                          PN::AD_MSDS_TASKSFORAZROLE,
                          PN::AD_MSDS_TASKSFORAZTASK,
                          PN::AD_MSDS_OPERATIONSFORAZTASK};
    std::erase_if(gone, [&](const std::string& name) {
        return !previous.attributeExists(name) || fresh.hasValue(name) ||
               !cachedAttributesCover(fresh, {name});
    });
    fresh.merge(previous);
    for (const std::string& name : gone) fresh.erase(name);
    // This was the end of the earlier read.
    fresh.erase(PN::ZORV_OBJECTEXPIRETIME);
    // The merged values are no changes that an update would have to send.
    for (auto& [name, attribute] : fresh) attribute.setClean();
}

}  // namespace

ADObjectHelper::ADObjectHelper() : CachedObjectHelper("dcdn") {}

ADObjectHelper& ADObjectHelper::instance() {
    static auto& helper = *new ADObjectHelper;
    return helper;
}

bool ADObjectHelper::expired(const ADObject& cached, CacheOps ops) {
    completeUser(cached, ops);
    const bool isFake = isPlaceholder(cached);
    const std::string domain = isFake ? "" : domainOf(cached);
    if (!isFake && domain.empty()) {
        LOG(logger, INFO, "empty domain in ADObjectHelper::expired: %s",
            cached.getString(PN::ZORV_DN).c_str());
        return true;
    }
    const BindingPtr binding = availableBindingFor(cached, domain);
    if (!binding) {
        renewShell(cached, ops);
        return false;
    }
    if (!isFake && isFromOtherServer(cached, *binding)) {
        LOG(logger, DEBUG, "domain binding server is not the same with obj server");
        return true;
    }
    if (!rulesFor(cached).expired(cached, ops)) return false;
    LOG(logger, DEBUG, "Cache expired %s, %s", cached.guid().toString().c_str(),
        cached.dn().c_str());
    return true;
}

void ADObjectHelper::prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) {
    const bool hasChanged = !isUnchanged(fresh, previous);
    LOG(logger, TRACE, "ADOH::prepare: objCategory=%s cacheObj=%s usnChanged=%d",
        fresh.category().c_str(), previous.isNull() ? "no" : "yes", hasChanged);
    if (!hasChanged)
        mergeCachedCopy(fresh, previous);
    else if (has(ops, CacheOps::store))
        dropMembershipAttributes(fresh);
    ObjectHelper::prepare(fresh, previous, ops);
    if (ObjectHelper* helper = helperOf(fresh)) helper->prepare(fresh, previous, ops);
}

void ADObjectHelper::censor(const ADObject& object) { rulesFor(object).censor(object); }

bool ADObjectHelper::mergeInheritableAttrs(const ADObject& target, const ADObject& source) {
    return rulesFor(target).mergeInheritableAttrs(target, source);
}

void ADObjectHelper::removeRequiredAttrs(const ADObject& object) {
    rulesFor(object).removeRequiredAttrs(object);
}

bool ADObjectHelper::hasRequiredAttrs(const ADObject& object) {
    return rulesFor(object).hasRequiredAttrs(object);
}

std::string ADObjectHelper::missingRequiredAttrs(const ADObject& object) {
    return rulesFor(object).missingRequiredAttrs(object);
}

ADObject ADObjectHelper::addExtendedObject(const ADObject& object, ADBind& binding) {
    return rulesFor(object).addExtendedObject(object, binding);
}

ADObject ADObjectHelper::updateExtendedObject(const ADObject& object, ADBind& binding) {
    return rulesFor(object).updateExtendedObject(object, binding);
}

void ADObjectHelper::removeExtendedObject(const ADObject& object, ADBind& binding) {
    rulesFor(object).removeExtendedObject(object, binding);
}

ADObject ADObjectHelper::getZORVData(const ADObject& object, ADBind& binding) {
    return rulesFor(object).getZORVData(object, binding);
}

void ADObjectHelper::index(const ADObject& object) {
    CachedObjectHelper::index(object);
    rulesFor(object).index(object);
}

void ADObjectHelper::clearIndexes(const ADObject& object) {
    CachedObjectHelper::clearIndexes(object);
    rulesFor(object).clearIndexes(object);
    object.setIndexed(false);
}

void ADObjectHelper::clearAllIndexes() {
    CachedObjectHelper::clearAllIndexes();
    for (ObjectHelper* helper : registeredObjectHelpers()) helper->clearAllIndexes();
}

// An object with a category helper is always indexed again: its keys also come from zone data,
// which can change while the object doesn't.
bool ADObjectHelper::checkIndexed(const ADObject& object) {
    return !helperOf(object) && CachedObjectHelper::checkIndexed(object);
}

void ADObjectHelper::printIndexStats() {
    CachedObjectHelper::printIndexStats();
    for (ObjectHelper* helper : registeredObjectHelpers()) helper->printIndexStats();
}

AttrList ADObjectHelper::getAttributeList(std::string_view category) const {
    return getAttributesForCategory(category);
}

GCObjectHelper::GCObjectHelper() : CachedObjectHelper("gcdn", "gc") {}

GCObjectHelper& GCObjectHelper::instance() {
    static auto& helper = *new GCObjectHelper;
    return helper;
}

int64_t GCObjectHelper::getExpireAge() const {
    static const std::string key = std::string(PN::QUORAD_CACHE_EXPIRES) + ".gc";
    return Props().getTime(key, 's', DEFAULT_GC_EXPIRE_AGE);
}

bool GCObjectHelper::expired(const ADObject& cached, CacheOps ops) {
    const BindingPtr catalog = findBinding(GLOBAL_CATALOG);
    return (!catalog || catalog->isAvailable()) && ObjectHelper::expired(cached, ops);
}

void GCObjectHelper::index(const ADObject& object) {
    CachedObjectHelper::index(object);
    if (isMarker(object)) MarkerObjectHelper::instance().index(object);
}

void GCObjectHelper::clearIndexes(const ADObject& object) {
    CachedObjectHelper::clearIndexes(object);
    if (isMarker(object)) MarkerObjectHelper::instance().clearIndexes(object);
}

void GCObjectHelper::printIndexStats() {
    printf("GC:");
    CachedObjectHelper::printIndexStats();
}

AttrList GCObjectHelper::getAttributeList(std::string_view) const { return getMinimalAttrs(); }

std::string pamListsDigest() {
    // Listings ask this for each refused user, and the lists change only with the configuration.
    struct Known {
        std::mutex mutex;
        std::vector<ValueListPtr> lists;
        std::string digest;
    };
    static auto& known = *new Known;
    std::vector<ValueListPtr> lists;
    for (const char* key :
         {PN::PAM_ALLOW_USERS, PN::PAM_ALLOW_GROUPS, PN::PAM_DENY_USERS, PN::PAM_DENY_GROUPS})
        lists.push_back(Props().getValueList(key));
    const std::lock_guard hold(known.mutex);
    if (lists != known.lists) {
        std::string text;
        for (const ValueListPtr& list : lists) text += joinStrings(*list, "\n") + "\n\n";
        known.digest = Guid::generateByName({}, text).toString();
        known.lists = std::move(lists);
    }
    return known.digest;
}

static bool wasRefusedByOtherLists(const ADObject& user) {
    return user.hasValue(REFUSING_LISTS_ATTRIBUTE) &&
           user.getString(REFUSING_LISTS_ATTRIBUTE) != pamListsDigest();
}

static void take(const ADObject& object, const ADObject& other,
                 std::span<const std::string_view> names) {
    for (const std::string_view name : names)
        if (!other.copyAttribute(object, name)) object.erase(name);
}

// To be called with `ZorvCache::objectMutex` held. Returns false when `object` must not be stored.
//
// The account and its groups are read at different times, so each copy may have the later one of
// the two.
static bool takeLaterNews(ZorvCache& cache, const ADObject& object, const ADObject& former) {
    const ADObject current = cache.fetch(cacheKey(object));
    // Another look-up has removed the copy, because the directory no longer has the object.
    if (!isUsable(current)) return !isUsable(former) || cacheKey(former) != cacheKey(object);
    if (current.category() != AD_USER_CATEGORY || current.sid() != object.sid()) return true;
    const ADObject& base = isUsable(former) ? former : object;
    // A time in the future was taken before the clock was set back.
    const auto acquired = [](const ADObject& user) {
        return ObjectHelper::isFromFuture(user.getAcquired()) ? 0 : user.getAcquired();
    };
    if (acquired(current) > acquired(base) && acquired(current) >= acquired(object)) {
        if (groupsRead(current) >= groupsRead(object)) return false;
        take(object, current, ACCOUNT_STATE);
        // The next look-up reads the rest anew.
        object.setExpireTime(wallSeconds());
    }
    if (groupsRead(current) != groupsRead(base) && groupsRead(current) >= groupsRead(object)) {
        // Behind a one-way trust, only a logon tells the groups. The next look-up decides by them.
        if (isPlaceholder(current)) return false;
        take(object, current, DIRECTORY_GROUPS);
        take(object, current, SMARTCARD_GROUPS);
        take(object, current, TIME_LIMITED_GROUPS);
        object.erase(PN::ZORV_UNIXMEMBERSHIPACQUIRED);
        object.erase(PN::ZORV_SYSRIGHTSACQUIRED);
        object[PN::ZORV_PARTIALUSERINFO] = true;
        // Only a new preparation gives the Unix identity to a user who had no role before.
        if (!object.hasValue(PN::ZORV_UNIXNAME)) object.setExpireTime(wallSeconds());
    }
    constexpr std::string_view SALT[] = {PN::ZORV_USERSALT};
    const std::span<const std::string_view> lists[] = {PASSWORD_VERIFIER, SAVED_TICKET, SALT};
    for (const auto names : lists)
        if (!current.compareAttribute(base, names.front(), true) &&
            object.compareAttribute(base, names.front(), true))
            take(object, current, names);
    return true;
}

void storePrepared(ZorvCache& cache, const ADObject& object, const ADObject& former) {
    const Lock hold(ZorvCache::objectMutex());
    if (takeLaterNews(cache, object, former)) cache.store(object);
}

// Stores a cached user whose shell was decided again.
static void updateUser(const ADObject& user, const ADObject& former) {
    const Lock hold(ZorvCache::objectMutex());
    if (takeLaterNews(dcCache(), user, former)) dcCache().update(user);
}

void completeUser(const ADObject& user, CacheOps ops) {
    if (threadWork().defersShells() ||
        (!user.getBool(PN::ZORV_PARTIALUSERINFO, false) && !wasRefusedByOtherLists(user)))
        return;
    const ADObject former = user.clone();
    setShellSlot()(user, ops);
    LOG(logger, DEBUG, "ADObjectHelper::Fixing users sysrights, shell, timebox: %s",
        user.dn().c_str());
    updateUser(user, former);
}

void renewShell(const ADObject& user, CacheOps ops) {
    if (threadWork().defersShells() || !user.hasValue(PN::ZORV_SYSRIGHTS)) return;
    // Copies that an earlier version has stored have only the expiry time of the whole object.
    const bool hasOwnTime = user.hasValue(SHELL_EXPIRE_TIME_ATTRIBUTE);
    const time_t end =
        user.getUnixTime(hasOwnTime ? SHELL_EXPIRE_TIME_ATTRIBUTE : PN::ZORV_OBJECTEXPIRETIME, 0);
    if (end == 0 || wallSeconds() < end) return;

    LOG(logger, DEBUG, "Deciding the shell of %s again", user.dn().c_str());
    const ADObject former = user.clone();
    user[SHELL_EXPIRE_TIME_ATTRIBUTE] = 0;
    // Without this time, the last decision on the rights doesn't count as fresh.
    user.erase(PN::ZORV_SYSRIGHTSACQUIRED);
    setShellSlot()(user, ops);
    updateUser(user, former);
}

void postReconfigSystemServices() {
    const auto flush = [] { ReConfigSystemServices("flush", SpawnMode::start); };
    postEvent("TimeEventReConfigSystemServices", std::chrono::seconds(5), flush, /*deDup=*/true,
              /*periodic=*/false, "bg-MAIN");
}

}  // namespace zorv
