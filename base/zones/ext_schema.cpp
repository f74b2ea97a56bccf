// What a schema knows of itself, and the look-ups that only combine a filter with a search.

#include "base/zones/ext_schema.h"

#include <algorithm>

#include "base/directory/paged_search_data.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/object/unix_id.h"
#include "base/zones/conflicts.h"

namespace zorv {

ExtSchema::ExtSchema(std::string schemaName, std::string zoneDN, int zoneLevel)
    : m_schemaName(std::move(schemaName)),
      m_zoneLevel(zoneLevel),
      m_pagedSearchMax(configuredPageSize()),
      m_zoneDN(std::move(zoneDN)) {}

std::string ExtSchema::getZoneName() const {
    const std::lock_guard hold(m_zoneMutex);
    return m_zoneName;
}

// Name and DN change under one lock, so no reader gets in between the two steps. After clearing,
// knownZoneDN and knownZoneDomain return empty strings until rememberZoneDN supplies a new DN.
void ExtSchema::setZoneName(std::string_view zoneGuid, bool clearContainer) {
    const std::lock_guard hold(m_zoneMutex);
    m_zoneName = zoneGuid;
    if (clearContainer) m_zoneDN.clear();
}

std::string ExtSchema::knownZoneDomain() const {
    // Works on a copy, since knownZoneDN takes the lock itself; holding m_zoneMutex here as well
    // would lock it twice.
    const std::string dn = knownZoneDN();
    return dn.empty() ? "" : DN::domainFromDN(dn);
}

std::string ExtSchema::knownZoneDN() const {
    const std::lock_guard hold(m_zoneMutex);
    return m_zoneDN;
}

void ExtSchema::rememberZoneDN(std::string dn) {
    const std::lock_guard hold(m_zoneMutex);
    m_zoneDN = std::move(dn);
}

bool ExtSchema::hasSchemaFlag(DSObjectType type) const {
    return type == DSObjectType_Group && (m_schemaFlags & SKIP_GROUPS_FLAG);
}

ADObject ExtSchema::findByUnixID(uint32_t id, std::string_view category, CacheOps ops) {
    // The filter picks the candidates, while the lambda compares the id that the target itself
    // carries with the wanted one.
    return findByFilter(
        makeExtensionIdFilter(id, category), category, ops,
        [&](const ADObject& target) { return getUnixId(target, idAttributeOf(category)) == id; });
}

ADObject ExtSchema::findByUnixName(std::string_view name, std::string_view category, CacheOps ops) {
    return findByFilter(makeExtensionNameFilter(name, category), category, ops,
                        [&](const ADObject& target) {
                            // Either name will do: a target with the Unix name "ann2" and the
                            // overridden name "ann" is accepted for both.
                            return target.getString(PN::ZORV_UNIXNAME) == name ||
                                   target.getString(PN::ZORV_OVERRIDDENNAME) == name;
                        });
}

ADObject ExtSchema::findByUPN(std::string_view upn, std::string_view category, CacheOps ops) {
    return findByFilter(makeExtensionKeywordFilter(upn, category), category, ops,
                        [](const ADObject&) { return true; });
}

ADObject ExtSchema::findExtById(uint32_t id, std::string_view category, CacheOps ops,
                                const GuidList& except) {
    return findExtByFilter(makeExtensionIdFilter(id, category), category, ops, except);
}

ADObject ExtSchema::findExtByName(std::string_view name, std::string_view category, CacheOps ops,
                                  const GuidList& except) {
    return findExtByFilter(makeExtensionNameFilter(name, category), category, ops, except);
}

ADObject ExtSchema::findExtByIdOrName(uint32_t id, std::string_view name, std::string_view category,
                                      CacheOps ops, const GuidList& except) {
    // One search covers both conditions, so a hit may match by the id alone or by the name alone.
    const std::string filter =
        "(|" + makeExtensionIdFilter(id, category) + makeExtensionNameFilter(name, category) + ")";
    return findExtByFilter(filter, category, ops, except);
}

bool ExtSchema::isSimpleCategoryFilter(std::string_view filter) {
    // The closing parentheses are counted from the first '=' on: "(a=b)" has one and can pass,
    // "(&(a=b)(c=d))" has three and fails. The test against npos must stay ahead of the substr
    // call, which would throw without an '='.
    const size_t equals = filter.find('=');
    return filter.starts_with('(') && equals != filter.npos &&
           (containsNoCase(filter, PN::AD_OBJECTCLASS) ||
            containsNoCase(filter, PN::AD_OBJECTCATEGORY)) &&
           !findCategory(filter).empty() && std::ranges::count(filter.substr(equals), ')') == 1;
}

bool isConflictEntry(const ADObject& entry) {
    return entry.getString(PN::AD_CN).starts_with('\x01');
}

bool isSkippedEntry(const ADObject& entry) {
    // The order matters: the properties are read only once the entry is known to be neither null
    // nor negative. An entry without the invalid flag counts as valid.
    return entry.isNull() || entry.isNegative() || entry.getBool(PN::ZORV_NSSENTRYINVALID, false) ||
           isConflictEntry(entry);
}

}  // namespace zorv
