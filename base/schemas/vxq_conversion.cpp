// Reading extension objects into zone attributes, and making them from zone attributes.

#include <algorithm>
#include <set>

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/schemas/items.h"
#include "base/schemas/nis_maps.h"
#include "base/schemas/vxq_schema.h"
#include "base/schemas/zone_format.h"
#include "base/zones/zone_data_helper.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

// Which object keeps an item.
enum class Holder { extension, target };

bool isItemOf(Holder holder, const SchemaAttrMapping& mapping) {
    return mapping.keywordItem && mapping.targetHeld == (holder == Holder::target);
}

// Returns the row for the item `name`, or null when there is none.
const SchemaAttrMap::value_type* findItemRow(const SchemaAttrMap& rows, Holder holder,
                                             std::string_view name) {
    const auto row = std::ranges::find_if(rows, [&](const auto& row) {
        return row.second.name == name && isItemOf(holder, row.second);
    });
    return row == rows.end() ? nullptr : &*row;
}

std::string dnOf(const ADObject& object) { return object.getString(PN::ZORV_DN); }

// Sets an attribute so that an update of the object does not send it.
void setClean(const ADObject& object, std::string_view name, ADAttribute values) {
    (object[name] = std::move(values)).setClean();
}

void loadPlainAttributes(const SchemaAttrMap& rows, const ADObject& extension,
                         const ADObject& target) {
    for (const auto& [attribute, mapping] : rows)
        if (!mapping.keywordItem && extension.hasValue(mapping.name))
            setClean(target, attribute, extension[mapping.name]);
}

void addItemValue(ADAttribute& values, const SchemaAttrMapping& mapping, std::string_view value) {
    if (!mapping.multiValued)
        values = value;
    else if (mapping.separators.empty())
        values += value;
    else
        values += splitEscaped(value, mapping.separators, /*keepEmpty=*/false);
}

void loadItems(const SchemaAttrMap& rows, const ADAttribute& items, const ADObject& target) {
    // Collected first, so that the values of a list replace those that the target had.
    std::map<std::string_view, ADAttribute> loaded;
    for (const std::string& text : items) {
        const auto [name, value] = splitItem(text);
        const auto* row = findItemRow(rows, Holder::extension, name);
        if (!row) {
            LOG(logger, TRACE, "Ignoring attribute %s name %s from %s", PN::AD_KEYWORDS,
                std::string(name).c_str(), dnOf(target).c_str());
            continue;
        }
        LOG(logger, TRACE, " Cram map attr:  %s - %s , %s", row->first.c_str(),
            name == item::ALT_PASSWORD_HASH ? "********" : std::string(value).c_str(),
            row->second.name.c_str());
        if (name.size() == text.size())
            LOG(logger, WARN, "Bad attribute %s value %s from %s", PN::AD_KEYWORDS, text.c_str(),
                dnOf(target).c_str());
        addItemValue(loaded[row->first], row->second, value);
    }
    for (auto& [attribute, values] : loaded) setClean(target, attribute, std::move(values));
}

// Parses an entry of a NIS map. Returns false for an RFC 2307 netgroup, which needs no further
// loading.
bool loadNisEntry(const NisMap& map, const ADObject& entry) {
    if (entry.getString(PN::AD_DISPLAYNAME) == marker::RFC_2307_NETGROUP &&
        map.type == ExtType::netgroup) {
        LOG(logger, DEBUG, "Nothing need to do for the RFC2307 nisNetgroup object: %s",
            dnOf(entry).c_str());
        return false;
    }
    if (map.parse) map.parse(entry);
    if (map.type == ExtType::automountMap && !entry.hasValue(PN::AD_OU))
        entry[PN::AD_OU] = entry.getString(PN::ZORV_AUTOMOUNTMAPNAME);
    if (!entry.hasValue(PN::AD_DISPLAYNAME)) entry[PN::AD_DISPLAYNAME] = map.marker;
    return true;
}

// The placeholder of a user behind a one-way trust has only the names that the zone gives it.
void namePlaceholder(const ADObject& placeholder) {
    const std::string upn = placeholder.getString(PN::ZORV_UPN);
    if (upn.empty()) {
        if (placeholder.category() == AD_USER_CATEGORY)
            LOG(logger, DEBUG, "Foreign user %s does not have a UPN", dnOf(placeholder).c_str());
        return;
    }
    const size_t at = upn.find('@');
    if (at != upn.npos)
        placeholder[PN::ZORV_DN] = "CN=" + placeholder.guid().toString() +
                                   ",CN=Foreign User,CN=One Way Trust," +
                                   DN::dnFromDomain(upn.substr(at + 1));
    placeholder[PN::AD_SAMACCOUNTNAME] = upn.substr(0, at);
    placeholder[PN::AD_USERPRINCIPALNAME] = upn;
    LOG(logger, DEBUG, "extended fake object %s", dnOf(placeholder).c_str());
}

// Builds the items for the zone attributes of `target`. The result is dirty when one of these
// attributes is.
ADAttribute itemsFrom(const SchemaAttrMap& rows, Holder holder, const ADObject& target) {
    ADAttribute items;
    bool dirty = false;
    for (const auto& [attribute, mapping] : rows) {
        if (!isItemOf(holder, mapping) || !target.attributeExists(attribute)) continue;
        const ADAttribute& values = target[attribute];
        dirty |= values.isDirty();
        if (values.empty()) items += makeItem(mapping.name, "");
        for (const std::string& value : values) items += makeItem(mapping.name, value);
    }
    if (!dirty) items.setClean();
    return items;
}

// Like an assignment, but `to` is dirty only when `from` is.
void copyWithDirtyMark(const ADAttribute& from, ADAttribute& to) {
    to = from;
    if (!from.isDirty()) to.setClean();
}

// Replaces the items in `stored` that have the names of `items`. The others stay.
void replaceItems(ADAttribute& stored, const ADAttribute& items) {
    std::set<std::string_view> names;
    for (const std::string& text : items) names.insert(splitItem(text).name);
    ADAttribute::Values all;
    for (const std::string& text : stored)
        if (!names.contains(splitItem(text).name)) all.push_back(text);
    all.insert(all.end(), items.begin(), items.end());

    const bool dirty = items.isDirty() || stored.isDirty();
    stored = all;
    if (!dirty) stored.setClean();
}

}  // namespace

std::string VXQSchema::fetchCramValue(const ADObject& object, std::string_view name) const {
    const ADAttribute* items = fetchCramAttribute(object);
    if (!items) return {};
    for (const std::string& text : *items) {
        const Item item = splitItem(text);
        if (item.name.size() == text.size())
            LOG(logger, DEBUG, "Invalid cram key-value-pair '%s', ignore it.", text.c_str());
        else if (item.name == name)
            return std::string(item.value);
    }
    return {};
}

void VXQSchema::loadAttributes(const ADObject& extension, const ADObject& target) {
    if (!objectChanged(target, extension, true) && wasLastExtendedBy(target, extension)) return;

    const std::string category = target.category();
    // A computer's profile as a user may be in any zone, and says nothing of the zone that it
    // joined.
    if (category == AD_COMPUTER_CATEGORY && typeToExtend(target) == ExtType::computer)
        setClean(target, PN::ZORV_ZONEGUID, getZoneGuid(extension));

    const SchemaAttrMap& rows = getExtensionAttrMap(target, getExtType(extension));
    loadPlainAttributes(rows, extension, target);
    if (const NisMap* map = findNisMap(category); map && !loadNisEntry(*map, target)) return;
    if (const ADAttribute* items = fetchCramAttribute(extension)) loadItems(rows, *items, target);
    loadTargetAttributes(target);
    if (target.hasValue(PN::ZORV_FAKEOBJECT)) namePlaceholder(target);
}

void VXQSchema::loadTargetAttributes(const ADObject& target) const {
    const ADAttribute* items = fetchTargetCramAttribute(target);
    if (!items) return;
    for (const std::string& text : *items) {
        const auto [name, value] = splitItem(text);
        const auto* row = findItemRow(m_computerAttributes, Holder::target, name);
        if (!row) {
            LOG(logger, DEBUG, "Ignoring attribute %s name %s from %s", PN::AD_POSTALADDRESS,
                std::string(name).c_str(), dnOf(target).c_str());
            continue;
        }
        const std::string& attribute = row->first;
        LOG(logger, DEBUG, " Target Cram map attr:  %s - %s , %s", attribute.c_str(),
            std::string(value).c_str(), row->second.name.c_str());
        if (target[attribute].isDirty())
            LOG(logger, DEBUG, "  Target Cram map attr %s is dirty and skipped", attribute.c_str());
        else
            setClean(target, attribute, value);
    }
}

std::string VXQSchema::extensionTypeToCN(const ADObject& target, const ADObject& extension) const {
    const ExtType type = typeToExtend(target);
    if (type != ExtType::user && type != ExtType::group && type != ExtType::computer)
        throw BadDataException(
            VS("Cannot map extension type to common name: 0x%x", static_cast<unsigned>(type)));
    const ADAttribute& source =
        target[type == ExtType::computer ? PN::AD_DNSHOSTNAME : PN::ZORV_UNIXNAME];
    copyWithDirtyMark(source, extension[PN::AD_CN]);
    return source;
}

ADObject VXQSchema::newExtensionObject(const ADObject& target, const ADBindPtr& binding) {
    ADObject extension;
    const std::string name = extensionTypeToCN(target, extension);
    extension[PN::ZORV_OBJECTCATEGORY] = AD_EXTENSION_CATEGORY;
    extension[PN::AD_DISPLAYNAME] = checkExtensionFilter(target);
    setClean(extension, PN::AD_OBJECTCLASS, "serviceConnectionPoint");
    if (!target.hasValue(PN::ZORV_PARENTLINK)) {
        if (target.sid().empty()) throw BadDataException(dnOf(target) + " has no SID to link to");
        target[PN::ZORV_PARENTLINK] = target.sid().toMSString();
    }
    extension[PN::ZORV_DN] =
        "CN=" + DN::escapeDNString(name) + "," + containerName(target.category(), binding);
    return extension;
}

ADObject VXQSchema::makeExtendedObject(const ADObject& target, const ADBindPtr& binding) {
    const bool isZone = target.category() == ZORV_ZONE_CATEGORY;
    ADObject extension = isZone ? target.clone() : newExtensionObject(target, binding);
    if (isZone) extension[PN::AD_CN].setClean();
    for (const char* name : {PN::ZORV_DN, PN::ZORV_OBJECTCATEGORY, PN::AD_DISPLAYNAME})
        extension[name].setClean();

    const SchemaAttrMap& rows = getExtensionAttrMap(target, getExtType(extension));
    for (const auto& [attribute, mapping] : rows) {
        if (mapping.targetHeld) continue;
        if (!target.attributeExists(attribute))
            LOG(logger, DEBUG, "Missing attribute %s in %s", attribute.c_str(),
                dnOf(target).c_str());
        else if (!mapping.keywordItem)
            copyWithDirtyMark(target[attribute], extension[mapping.name]);
    }
    replaceItems(extension[cramAttributeName(extension)],
                 itemsFrom(rows, Holder::extension, target));
    return extension;
}

// Other tools of the product write items of their own.
void VXQSchema::keepUnknownItems(const ADObject& stored, const ADObject& update) const {
    const ADAttribute* storedItems = fetchCramAttribute(stored);
    ADAttribute& items = update[cramAttributeName(update)];
    if (!storedItems || !items.isDirty()) return;
    const SchemaAttrMap& rows = getExtensionAttrMap(nullptr, getExtType(stored));
    for (const std::string& text : *storedItems)
        if (!findItemRow(rows, Holder::extension, splitItem(text).name) &&
            std::ranges::find(items, text) == items.end())
            items.addVal(text);
}

ADObject VXQSchema::packZORVData4Target(const ADObject& target) const {
    ADObject packed;
    for (const char* name : {PN::AD_OBJECTCLASS, PN::ZORV_DN, PN::AD_DISPLAYNAME})
        setClean(packed, name, target[name]);
    setClean(packed, PN::ZORV_OBJECTCATEGORY, target.category());
    packed.setGuid(target.guid());
    if (target.category() != AD_COMPUTER_CATEGORY) return packed;

    std::set<std::string> all;
    for (const std::string& text : target[PN::AD_POSTALADDRESS]) {
        if (findItemRow(m_computerAttributes, Holder::target, splitItem(text).name)) continue;
        LOG(logger, DEBUG, "add unknown kv pair to %s: %s", PN::AD_POSTALADDRESS, text.c_str());
        all.insert(text);
    }
    const ADAttribute status = itemsFrom(m_computerAttributes, Holder::target, target);
    for (const std::string& text : status) {
        LOG(logger, DEBUG, "add kv to %s: %s", PN::AD_POSTALADDRESS, text.c_str());
        all.insert(text);
    }
    ADAttribute& items = packed[PN::AD_POSTALADDRESS] = ADAttribute::Values(all.begin(), all.end());
    if (!status.isDirty()) items.setClean();
    return packed;
}

}  // namespace zorv
