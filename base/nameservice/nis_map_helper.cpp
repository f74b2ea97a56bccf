#include "base/nameservice/nis_map_helper.h"

#include <algorithm>
#include <map>

#include "base/directory/find.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/nameservice/netgroup_helper.h"
#include "base/zones/extend.h"
#include "base/zones/hierarchy.h"

namespace zorv {

static LogCategory logger("base.objecthelper.nismap");

static std::map<DSObjectType, NisMapObjectHelper*> makeHelpers() {
    std::map<DSObjectType, NisMapObjectHelper*> helpers;
    for (const NisMap& map : allNisMaps())
        helpers[getTypeForCategory(map.category)] = map.type == ExtType::netgroup
                                                        ? &NetgroupObjectHelper::instance()
                                                        : new NisMapObjectHelper(map);
    return helpers;
}

NisMapObjectHelper::NisMapObjectHelper(const NisMap& map)
    : ObjectHelper(map.category, map.name), m_map(map) {}

NisMapObjectHelper& NisMapObjectHelper::instance(DSObjectType type) {
    static const auto& helpers = *new auto(makeHelpers());
    const auto found = helpers.find(type);
    if (found == helpers.end()) throw BadDataException(getObjectTypeName(type) + " is no NIS map");
    return *found->second;
}

AttributeList NisMapObjectHelper::buildAttrs() const {
    AttributeList names = *getGenericAttrs();
    getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL)->addMapAttributes(category(), names);
    addCustomAttributes(names, m_map.customName);
    return names;
}

void NisMapObjectHelper::prepare(ADObject& fresh, const ADObject&, CacheOps ops) {
    if (fresh.isNegative() || fresh.hasValue(PN::ZORV_FAKEOBJECT)) return;
    const ScopedExtensionsFilter filter(fresh, m_map.type);
    extendWithObjectBinding(fresh, ops);
}

ADObject NisMapObjectHelper::findNSSObjectByKey(std::string_view key, CacheOps ops) const {
    return findNSSObjectByKeyValue(key, {}, ops);
}

ADObjectList NisMapObjectHelper::findNSSObjectsByKeyValue(std::string_view key,
                                                          const NssAttributes& values,
                                                          CacheOps ops) const {
    const bool isTooLong =
        key.size() > LONGEST_NAME || std::ranges::any_of(values, [](const auto& attribute) {
            return attribute.second.size() > LONGEST_NAME;
        });
    if (isTooLong) return {};
    return nisMapSchema()->findByNssKeyValue(key, values, category(), ops, m_map.match);
}

ADObject NisMapObjectHelper::findNSSObjectByKeyValue(std::string_view key,
                                                     const NssAttributes& values,
                                                     CacheOps ops) const {
    const ADObjectList found = findNSSObjectsByKeyValue(key, values, ops);
    if (found.empty()) return nullptr;
    if (found.size() > 1)
        for (const ADObject& each : found)
            LOG(logger, DEBUG, "Duplicated nis items %s", each.dn().c_str());
    LOG(logger, DEBUG, "Returned the first item %s", found.front().dn().c_str());
    return found.front();
}

ADObject NisMapObjectHelper::findNSSObjectByAttrValue(std::string_view key,
                                                      const std::string& attribute,
                                                      std::string_view value, CacheOps ops) const {
    if (value.empty()) return nullptr;
    const std::string literal =
        allowsWildcards(category()) ? withoutWildcards(value) : std::string(value);
    return findNSSObjectByKeyValue(key, {{attribute, literal}}, ops);
}

ADObject NisMapObjectHelper::findNSSObjectByNameOrAlias(const std::string& name,
                                                        const std::string& nameAttribute,
                                                        const std::string& aliasAttribute,
                                                        CacheOps ops) const {
    const ADObject named = findNSSObjectByAttrValue({}, nameAttribute, name, ops);
    if (isUsable(named)) return named;
    LOG(logger, DEBUG, "name '%s' not found in attr '%s'. Try in attr '%s' ...", name.c_str(),
        nameAttribute.c_str(), aliasAttribute.c_str());
    return findNSSObjectByAttrValue({}, aliasAttribute, name, ops);
}

ADObject NisMapObjectHelper::findNSSObjectByValue(std::string_view attribute,
                                                  std::string_view value, CacheOps ops) const {
    return nisMapSchema()->findByNssKey(attribute, value, category(), ops, m_map.match);
}

ExtSchemaPtr nisMapSchema() { return loadedZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL); }

std::string withoutWildcards(std::string_view text) {
    return joinStrings(splitChar(text, '*'), "\\*");
}

}  // namespace zorv
