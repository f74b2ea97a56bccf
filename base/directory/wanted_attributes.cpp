/*
 * Decides whether a cached object can answer a request and converts it to the form the request
 * wants. mark() writes the list id, the DN form and the truncated names into a fresh object as
 * attributes, so they are stored with it. areIn() and areCoveredBy() later compare those with the
 * request, and adapt() turns them back into flags and plain DNs. These methods change objects
 * through const references, so callers see the changes.
 */
#include "base/directory/wanted_attributes.h"

#include <algorithm>

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"

namespace zorv {

namespace {

// Its value is the id of the list that was read with extended DNs.
constexpr char EXTENDED_DNS[] = "_ExtendedDNs";
// The names of the attributes of which the directory sent only the first range of values. An
// attribute's own flag is lost when its object is stored.
constexpr char TRUNCATED_ATTRS[] = "_TruncatedAttrs";

bool wantsAll(CacheOps ops) { return has(ops, CacheOps::allAttributes | CacheOps::store); }

}  // namespace

bool isExtendedDN(std::string_view value) {
    return value.starts_with("<GUID=") || value.starts_with("<SID=");
}

void stripExtendedDNs(ADAttribute& attribute) {
    if (std::ranges::none_of(attribute, isExtendedDN)) return;
    ADAttribute::Values values = attribute.getValues();
    for (std::string& value : values)
        if (isExtendedDN(value)) value = DN::dnFromExtendedDN(value);
    attribute = std::move(values);
    // Assigning the values marks the attribute as changed; this takes the mark back, since only
    // the notation differs.
    attribute.setClean();
}

std::vector<std::string> markAsWhole(const ADObject& object, const std::string& name) {
    object[name].truncated(false);
    if (!object.attributeExists(TRUNCATED_ATTRS)) return {name};
    ADAttribute::Values truncated = object[TRUNCATED_ATTRS].getValues();
    std::erase_if(truncated, [&](const std::string& each) { return equalNoCase(each, name); });
    object[TRUNCATED_ATTRS] = std::move(truncated);
    // The list is returned even when no name is left in it, so that the cached copy loses the old
    // entry too.
    return {name, TRUNCATED_ATTRS};
}

// m_names refers either to the caller's list or to m_merged, so m_merged must be declared before
// it, and m_listId after it.
WantedAttributes::WantedAttributes(const AttributeList& names, ExtendedDN extendedDNs, CacheOps ops)
    : m_merged(wantsAll(ops) ? mergeWithAllAttrs(names) : AttributeList()),
      m_names(wantsAll(ops) ? m_merged : names),
      m_listId(getAttrListId(m_names)),
      m_extendedDNs(extendedDNs) {}

// Plain DNs can be made from either form, but extended ones can't be made from plain, so `keep`
// demands the marker. The ids must also agree: a copy marked by list 7 doesn't serve a request
// with list 9. A negative entry has no DNs to convert.
bool WantedAttributes::hasWantedForm(const ADObject& cached) const {
    return m_extendedDNs == ExtendedDN::strip || cached.isNegative() ||
           cached.getString(EXTENDED_DNS) == std::to_string(m_listId);
}

bool WantedAttributes::areIn(const ADObject& cached) const {
    return cachedAttributesMatch(cached, m_listId) && hasWantedForm(cached);
}

bool WantedAttributes::areCoveredBy(const ADObject& cached) const {
    return areIn(cached) || (hasWantedForm(cached) && cachedAttributesCover(cached, m_names));
}

void WantedAttributes::mark(const ADObject& fresh) const {
    fresh[PN::ZORV_ATTRHASH] = m_listId;
    if (m_extendedDNs == ExtendedDN::keep) fresh[EXTENDED_DNS] = m_listId;
    ADAttribute::Values truncated;
    for (const auto& [name, attribute] : fresh)
        if (attribute.truncated()) truncated.push_back(attribute.name());
    // Stored after the loop, because adding an attribute would change the object while it is being
    // walked.
    if (!truncated.empty()) fresh[TRUNCATED_ATTRS] = std::move(truncated);
}

const ADObject& WantedAttributes::adapt(const ADObject& cached) const {
    if (cached.isNull()) return cached;
    if (cached.attributeExists(TRUNCATED_ATTRS))
        for (const std::string& name : ADAttribute::Values(cached[TRUNCATED_ATTRS].getValues()))
            cached[name].truncated(true);
    if (m_extendedDNs == ExtendedDN::keep || !cached.attributeExists(EXTENDED_DNS)) return cached;
    // The marker must go along with the extended DNs, or a later request for them would accept
    // this copy with its plain ones.
    cached.erase(EXTENDED_DNS);
    // The agent's own attributes keep whatever form it has given them.
    for (auto& [name, attribute] : cached)
        if (!name.starts_with('_')) stripExtendedDNs(attribute);
    return cached;
}

}  // namespace zorv
