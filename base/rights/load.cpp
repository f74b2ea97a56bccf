#include "base/rights/load.h"

#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <set>

#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/directory/thread_work.h"
#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/dn.h"
#include "base/foundation/file_stamp.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/setting.h"
#include "base/membership/batches.h"
#include "base/membership/changed_groups.h"
#include "base/rights/computer_roles.h"
#include "base/rights/reader_pool.h"
#include "base/rights/sam_loader.h"
#include "base/users/attribute_lists.h"
#include "base/users/attributes.h"
#include "safe/replace_file.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");
LogCategory markerLogger("sam.loader.marker");

// Other programs ask for a build by creating this file or RIGHTS_MARKER_FILE.
constexpr char PRESTAGE_FILE[] = "/var/velmorix/.prestage.success";

// Where the stores' times are kept: in the cache file those that it was built from, in the marker
// object those of the objects in the object cache. They differ when another process has built.
constexpr char STORE_TIMES_KEY[] = "store_times";
constexpr char STORE_TIMES_ATTRIBUTE[] = "_storeTimes";

// The attribute of the marker object that says where the users with roles of their own were.
constexpr char ASSIGNED_USERS_ATTRIBUTE[] = "_assignedUsers";
// Set in each marker that has the attribute above, which may be empty. Markers of earlier versions
// lack it. Their builds may have used the former DNs of moved users, and wrote no GUIDs of users.
constexpr char KNOWS_ASSIGNED_USERS[] = "_knowsGuidsOfAssignedUsers";
// The attribute of the marker object that names the groups with roles.
constexpr char ASSIGNED_GROUPS_ATTRIBUTE[] = "_assignedGroups";

// The attribute of the marker object that names users and groups that were deleted while they had
// roles of their own. Whoever is restored has them again, which no store tells.
constexpr char DELETED_USERS_ATTRIBUTE[] = "_deletedUsers";
// How many of them are remembered, the latest ones first. They cost each load one search.
constexpr size_t MOST_DELETED_USERS = 100;

// Each search for missing members builds the whole file, and their domain may be down for months.
// So the next search waits for as long as they had been missing at the last one, but no longer than
// this.
constexpr int64_t LONGEST_MEMBER_PAUSE = 3600;

struct Installed {
    std::string storeTimes;
    int64_t buildTime;
    // Since when the members of a group have been missing, if they are.
    std::optional<int64_t> lacksMembersSince;
    // From XR_CACHE_CONTAINERS_KEY. Builds of earlier versions lack it.
    std::optional<std::string> containers;

    bool isDueForMembers() const {
        if (!lacksMembersSince) return false;
        const int64_t age = wallSeconds() - buildTime;
        return age < 0 || age >= std::min(buildTime - *lacksMembersSince, LONGEST_MEMBER_PAUSE);
    }
};

// Returns nothing when the installed file is missing or damaged. Unlike a query, this reads every
// page of the file.
std::optional<Installed> readInstalled() {
    try {
        const auto cache = XRCache::Open(XR_CACHE_PATH, XRCache::Mode::readOnly);
        Sqlite::Statement check = cache->prepare("pragma quick_check(1)");
        if (!cache->hasCurrentSchema() || !check.step() || check.columnText(0) != "ok")
            return std::nullopt;
        const auto since = cache->getData(XR_CACHE_LACKS_MEMBERS_KEY);
        return Installed{cache->getData(STORE_TIMES_KEY).value_or(""), cache->getDBTimeFromCache(),
                         since ? std::optional(stringToInt64(*since)) : std::nullopt,
                         cache->getData(XR_CACHE_CONTAINERS_KEY)};
    } catch (const Sqlite::DBException&) {
        return std::nullopt;
    }
}

ZoneStores openStores(ZoneStyle style) {
    try {
        return openStoresInTree(style);
    } catch (const std::exception& e) {
        LOG(logger, ERROR, "Unable to open AzMan interfaces: %s", e.what());
        throw;
    }
}

std::string withGuid(const std::string& extendedDN) {
    return "(objectGUID=" + DN::escapeLDAPFilter(Guid::fromExtendedDN(extendedDN).bytes()) + ")";
}

// Returns the extended DNs that these users have now, in order. A deleted user is left out; one
// whose domain can't be asked keeps the former DN.
std::vector<std::string> whereAre(const std::vector<std::string>& users) {
    std::map<std::string, std::vector<std::string>> byDomain;
    for (const std::string& user : users) byDomain[DN::domainFromDN(user)].push_back(user);
    std::set<std::string> found;
    for (const auto& [domain, members] : byDomain) {
        try {
            const BindingPtr binding = getBinding(domain);
            for (const auto batch : inBatches(members)) {
                for (const ADObject& object : binding->ADHealingBinding::search(
                         {.filter = anyOf(batch, withGuid), .attributes = {"1.1"}}))
                    found.insert(DN::extendedDN(object.guid(), {}, object.dn()));
            }
        } catch (const ZORVException& e) {
            if (isOwnDomain(domain)) throw;
            for (const std::string& user : members)
                found.insert(
                    DN::extendedDN(Guid::fromExtendedDN(user), {}, DN::dnFromExtendedDN(user)));
        }
    }
    return {found.begin(), found.end()};
}

// Whoever was deleted and created anew has the roles only as the new account, so the copy of the
// former one must not be served any longer.
void expireFormerAccount(const std::string& dn, const Guid& current) {
    const Guid key = ADObjectHelper::instance().indexOf(dn);
    if (key.isNull() || key == current) return;
    const ADObject former = dcCache().fetch(key);
    if (!isUsable(former)) return;
    expireNoLaterThan(former, wallSeconds());
    dcCache().storeUpdateAttrs(former, {PN::ZORV_OBJECTEXPIRETIME}, ZorvCache::Indexes::keep);
}

// Corrects the DNs of cached users, so that they are found by these while no controller answers.
// Takes the extended DNs.
void renewMovedUsers(const std::vector<std::string>& users) {
    for (const std::string& user : users) {
        const std::string dn = DN::dnFromExtendedDN(user);
        const Guid guid = Guid::fromExtendedDN(user);
        expireFormerAccount(dn, guid);
        const ADObject cached = dcCache().fetch(guid);
        if (!isUsable(cached) || equalNoCase(cached.dn(), dn)) continue;
        // The GUID of an account in another forest is whatever that forest says.
        if (isOutsideOurForest(DN::domainFromDN(cached.dn()))) continue;
        cached[PN::ZORV_DN] = dn;
        dcCache().storeUpdateAttrs(cached, {PN::ZORV_DN}, ZorvCache::Indexes::update);
    }
}

ADObject findOwnComputer(CacheOps ops) {
    // An ordinary look-up would ask for the computer's rights, which may be what is missing.
    const ScopedThreadFlag bulk(threadWork().bulkFillInProgress);
    const std::string sid = loadSettingWithDefault("hostsid", "");
    const ADObject computer =
        sid.empty() ? nullptr : find(SID::fromMSString(sid), *getUserAttributes(), ops);
    if (isUsable(computer)) return computer;
    const std::string problem = "Failed to find the the computer object with SID '" + sid + "'";
    LOG(logger, ERROR, "%s", problem.c_str());
    throw NotFoundException(problem);
}

class Load final {
public:
    Load(ZoneStyle style, LoadOptions options)
        : m_style(style),
          m_fromAD(options.reloadFromAD || m_refreshRequest),
          m_stores(openStores(style)),
          m_computer(findOwnComputer(m_fromAD ? refreshOps : defaultOps)),
          m_rebuild(options.force) {}

    bool run() {
        const auto installed = readInstalled();
        // Offline, a sound cache file is kept: the object cache is never newer, and may lack
        // objects.
        if (installed)
            for (const ZoneStore& zone : m_stores)
                getStoreBinding(zone.zoneDN)->unexpectedDisconnectCheck();
        if (lacksParentZone()) refuseToLoseParentZone(installed ? installed->storeTimes : "");
        m_storesChanged = !installed || installed->storeTimes != timesToText(timesOf(m_stores));
        if (installed) {
            m_lacksMembersSince = installed->lacksMembersSince;
            m_lastContainers = tokenize(installed->containers.value_or(""), "\n");
        }
        m_rebuild = m_rebuild || m_storesChanged || !installed->containers ||
                    installed->isDueForMembers() || isRequestedByFile();
        if (m_style == ZoneStyle::hierarchical && !(m_rebuild && m_fromAD)) checkComputerRoles();
        if (!m_fromAD) checkAssignedUsers();
        if (!m_rebuild) return false;

        const ADObject marker = initMarkerObject();
        buildAndInstall(marker);
        LOG(logger, DEBUG, "Caching computer role search marker!");
        marker[STORE_TIMES_ATTRIBUTE] = timesToText(timesOf(m_stores));
        dcCache().store(marker);
        removeRequestFiles();
        renewMovedUsers(getValues(marker, ASSIGNED_USERS_ATTRIBUTE));
        return true;
    }

private:
    bool lacksParentZone() const { return m_stores.front().parentIsMissing; }

    std::vector<std::string> lastUsers(const char* attribute) const {
        if (m_lastMarker.isNull()) return {};
        return getValues(m_lastMarker, attribute);
    }

    // Takes the extended DNs of the users who have roles of their own now.
    std::vector<std::string> deletedUsers(const std::vector<std::string>& assigned) const {
        std::vector<std::string> missing;
        std::set<Guid> known, present;
        for (const std::string& user : assigned) known.insert(Guid::fromExtendedDN(user));
        // The assignments still name a deleted group until they change, so it may be in two lists.
        for (const char* attribute :
             {ASSIGNED_USERS_ATTRIBUTE, ASSIGNED_GROUPS_ATTRIBUTE, DELETED_USERS_ATTRIBUTE})
            for (const std::string& user : lastUsers(attribute))
                if (known.insert(Guid::fromExtendedDN(user)).second) missing.push_back(user);
        for (const std::string& user : whereAre(missing))
            present.insert(Guid::fromExtendedDN(user));
        std::erase_if(missing, [&](const std::string& user) {
            return present.contains(Guid::fromExtendedDN(user));
        });
        missing.resize(std::min(missing.size(), MOST_DELETED_USERS));
        return missing;
    }

    // A zone that can't be read is not a zone without roles. Only a cache that does not have the
    // missing zone's roles either may be replaced.
    void refuseToLoseParentZone(const std::string& installedTimes) const {
        const std::string problem = "Cannot fetch parent zone of " + m_stores.front().zoneDN;
        if (timesFromText(installedTimes).size() > m_stores.size())
            throw NotFoundException(problem);
        LOG(logger, WARN, "%s, its roles are missing", problem.c_str());
    }

    bool isRequestedByFile() const {
        const char* file = m_refreshRequest                   ? "xr.cache refresh marker"
                           : access(PRESTAGE_FILE, F_OK) == 0 ? "pre-stage join status"
                                                              : nullptr;
        if (file)
            LOG(markerLogger, DEBUG, "force a reload of xr data due to existence of %s file.",
                file);
        return file != nullptr;
    }

    void removeRequestFiles() const {
        unlink(PRESTAGE_FILE);
        // A request that was renewed during the build is left for the next one.
        if (!m_refreshRequest || modificationTimeOf(RIGHTS_MARKER_FILE) != m_refreshRequest) return;
        unlink(RIGHTS_MARKER_FILE);
        LOG(markerLogger, DEBUG, "Deleted xr.cache refresh marker file (mod time:%s).",
            timeToString(duration_cast<std::chrono::seconds>(*m_refreshRequest).count()).c_str());
    }

    void checkComputerRoles() {
        try {
            if (!computerRolesRequireUpdate(m_computer, m_lastMarker, lookupFlags())) return;
            LOG_DIAG(logger,
                     "There are changes in computer or computer role group objects in AD, force a "
                     "reload of xr data from AD.");
            m_rebuild = m_fromAD = true;
        } catch (const ZORVException& e) {
            LOG(logger, INFO,
                "Unable to determine if there's changes in computer or computer role groups "
                "objects in AD:%s. Use load=%d, reloadFromAD=%d options to reload of xr data.",
                e.what(), m_rebuild, m_fromAD);
        }
    }

    // Assignments name their users by DN, and cached ones by the DN of that time. When such a user
    // is moved, renamed, deleted or restored, the store doesn't tell.
    void checkAssignedUsers() {
        if (m_lastMarker.isNull()) return;
        try {
            const std::vector<std::string> before = lastUsers(ASSIGNED_USERS_ATTRIBUTE);
            if (m_lastMarker.getBool(KNOWS_ASSIGNED_USERS, false) && whereAre(before) == before &&
                whereAre(lastUsers(DELETED_USERS_ATTRIBUTE)).empty())
                return;
            LOG(logger, DEBUG,
                "A user with a role was moved, renamed, deleted or restored, or such a group was "
                "restored");
            m_rebuild = m_fromAD = true;
        } catch (const ZORVException& e) {
            LOG(logger, INFO, "Can't look for users with roles who were moved: %s", e.what());
        }
    }

    // A group that has just got a role may have a cached list of members without the users that
    // the role makes visible.
    CacheOps lookupFlags() const {
        return m_fromAD || m_storesChanged ? refreshOps | CacheOps::forced : defaultOps;
    }

    void fill(XRCache& cache, const ADObject& marker) {
        const std::string cachedTimes =
            m_lastMarker.isNull() ? "" : m_lastMarker.getString(STORE_TIMES_ATTRIBUTE);
        const bool fromAD =
            m_fromAD || (m_style == ZoneStyle::hierarchical && !m_lastMarker.isNull() &&
                         hasOtherGroups(m_computer, m_lastMarker, lookupFlags()));
        const StoreSource source(m_stores, timesFromText(cachedTimes), fromAD);
        const bool allComputerRoles =
            m_style == ZoneStyle::classic ||
            loadComputerRolesScope(m_stores, marker, m_computer, source, lookupFlags());

        SamLoader loader(cache, m_style, source, lookupFlags(), m_lastContainers);
        for (const ZoneStore& zone : m_stores) loader.loadStore(zone);
        loader.loadLocalAccounts();
        if (loader.hasSkippedObjects() || !allComputerRoles || lacksParentZone())
            cache.setData(XR_CACHE_SKIPPED_KEY, "1");
        cache.setData(XR_CACHE_CONTAINERS_KEY, loader.containers());
        if (loader.lacksMembers())
            cache.setData(XR_CACHE_LACKS_MEMBERS_KEY,
                          std::to_string(m_lacksMembersSince.value_or(wallSeconds())));
        const std::vector<std::string> assigned = whereAre(loader.assignedUsers());
        marker[ASSIGNED_USERS_ATTRIBUTE] = assigned;
        marker[ASSIGNED_GROUPS_ATTRIBUTE] = loader.assignedGroups();
        marker[DELETED_USERS_ATTRIBUTE] = deletedUsers(assigned);
        marker[KNOWS_ASSIGNED_USERS] = true;
        cache.setData(STORE_TIMES_KEY, timesToText(timesOf(m_stores)));
    }

    void buildAndInstall(const ADObject& marker) {
        LOG(markerLogger, DEBUG, "start db load\n");
        FileReplacement file;
        if (const int error =
                file.open(XR_CACHE_PATH, {.mode = XR_CACHE_MODE}, XR_CACHE_BUILD_MARK))
            throwSystemError(std::string("Cannot create a new ") + XR_CACHE_PATH, error);
        const std::string buildPath = file.temporaryPath();
        const auto cache = XRCache::Open(buildPath, XRCache::Mode::readWrite);
        fill(*cache, marker);
        cache->close();
        LOG(markerLogger, DEBUG, "end db load\n");

        if (const int count = threadWork().disconnectCount; count != m_disconnectCount)
            throw BaseException(VS("Disconnection detected. DB: %s update fail [%i][%i]",
                                   buildPath.c_str(), m_disconnectCount, count),
                                result::NETWORK_ERROR);
        if (const int error = file.commit())
            throw IOException(VS("Cannot rename DB from %s to %s errno:%d.\n", buildPath.c_str(),
                                 XR_CACHE_PATH, error),
                              error);
        InternalReload();
        LOG(logger, INFO, "DB: %s update successfully", XR_CACHE_PATH);
    }

    const ZoneStyle m_style;
    const int m_disconnectCount = threadWork().disconnectCount;
    const std::optional<std::chrono::nanoseconds> m_refreshRequest =
        modificationTimeOf(RIGHTS_MARKER_FILE);
    const ADObject m_lastMarker = cachedMarkerObject();
    bool m_fromAD;
    ZoneStores m_stores;
    const ADObject m_computer;
    bool m_rebuild;
    bool m_storesChanged = false;
    std::optional<int64_t> m_lacksMembersSince;
    std::vector<std::string> m_lastContainers;
};

}  // namespace

bool loadSam(const BuildLock&, ZoneStyle style, LoadOptions options) {
    // A question that builds a missing cache may come from the middle of a bulk load.
    const ScopedThreadFlag notBulk(threadWork().bulkFillInProgress, false);
    return Load(style, options).run();
}

}  // namespace zorv::sam
