#include "base/schemas/sfu_schema.h"

#include <ldap.h>

#include "base/directory/bindings.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/ldap/errors.h"
#include "base/schemas/rfc2307_schema.h"
#include "base/zones/schema_registry.h"

namespace zorv {

static LogCategory logger("base.schema.sfu");

namespace {

constexpr char NIS_DOMAIN_SETTING[] = "sfudomain";

ExtType typeOfCategory(std::string_view category) {
    return category == AD_GROUP_CATEGORY ? ExtType::group : ExtType::user;
}

const char* isR2(SfuFamily family) { return family == SfuFamily::rfc2307 ? "TRUE" : "FALSE"; }

bool isAtOrBelow(const std::string& dn, const std::string& base) {
    if (equalNoCase(dn, base)) return true;
    return endsWith(dn, "," + base, Case::ignored) &&
           !DN::isEscaped(dn, dn.size() - base.size() - 1);
}

bool hasNisDomainOf(const SfuSettings& zone, const ADObject& account) {
    const std::string own = account.getString(zone.nisDomainAttribute);
    if (own == zone.nisDomain) return true;
    LOG_DIAG(logger, "NIS Domain name missing/mismatch in %s. \"%s\"(in %s attribute) != \"%s\"",
             account.dn().c_str(), own.empty() ? "<Empty Domain Name>" : own.c_str(),
             zone.nisDomainAttribute.c_str(), zone.nisDomain.c_str());
    return false;
}

ADBindPtr bindingFor(const ADObject& account, const ADBindPtr& given) {
    return given ? given : getBinding(DN::domainFromDN(account.dn()));
}

}  // namespace

SFUSchema::SFUSchema(int version, std::string_view schemaName, std::string zoneDN, int zoneLevel)
    : VXQSchema(version, RFC_2307_SCHEMA, std::move(zoneDN), zoneLevel),
      m_family(schemaName == SFU_SCHEMA ? SfuFamily::rfc2307 : SfuFamily::sfu30) {
    m_zoneMarkers.push_back("$ZorvZoneVersion*");
    m_zoneAttributes.merge(sfuZoneAttributeMap());
    const SfuMapping& mapping = SfuMapping::of(m_family);
    for (const auto& [attribute, row] : mapping.users) m_userAttributes[attribute] = row;
    for (const auto& [attribute, row] : mapping.groups) m_groupAttributes[attribute] = row;
}

void SFUSchema::loadSchemaMappings(const ADBindPtr& binding) {
    ADObject zone(nullptr);
    try {
        zone = binding ? getZoneObject(binding, defaultOps) : fetchOwnZoneObject();
    } catch (const ZORVException& error) {
        // With the default names in place of the zone's own, accounts would get other ids.
        if (!m_settings.get() && isConnectionFailure(error)) throw;
        LOG(logger, DEBUG, "Cannot read the zone's attribute mapping: %s", error.what());
    }
    if (zone.isNull()) return;

    const SfuSettings settings = SfuSettings::of(zone);
    m_settings.set(settings);
    if (joinedDomain() && getZoneLevel() == JOINED_ZONE_LEVEL)
        saveSetting(NIS_DOMAIN_SETTING, settings.nisDomain, SettingAccess::open,
                    /*retryOnFailure=*/true);
}

std::shared_ptr<const SfuSettings> SFUSchema::ensureMappedAttributes(const ADBindPtr& binding) {
    if (!m_settings.get() && binding) loadSchemaMappings(binding);
    if (auto settings = m_settings.get()) return settings;
    return std::make_shared<const SfuSettings>(
        SfuSettings{.nisDomain = loadSetting(NIS_DOMAIN_SETTING)});
}

ExtType SFUSchema::getExtType(const ADObject& object) const {
    const ExtType type = VXQSchema::getExtType(object);
    if (object.category() != ZORV_ZONE_CATEGORY || type == ExtType::hierarchicalSfuZone)
        return type;
    return type == ExtType::classic2Zone ? ExtType::classicSfuZone : ExtType::none;
}

ADObjectList SFUSchema::getZoneList(const ADBindPtr& binding, std::string_view name) {
    ADObjectList zones = ExtSchema::getZoneList(binding, name);
    std::erase_if(zones,
                  [](const ADObject& zone) { return !zone.hasValue(PN::ZORV_ZONE_NISDOMAIN); });
    return zones;
}

void SFUSchema::addMapAttributes(std::string_view category, AttributeList& names) const {
    if (!isAccount(category)) return VXQSchema::addMapAttributes(category, names);
    const auto loaded = m_settings.get();
    const SfuSettings settings = loaded ? *loaded : SfuSettings();
    for (const SfuFamily family : {SfuFamily::sfu30, SfuFamily::rfc2307})
        for (const auto& [attribute, row] : settings.mapping(family).rows(typeOfCategory(category)))
            if (!listContains(names, row.name, Case::ignored)) names.push_back(row.name);
    names.push_back(settings.nisDomainAttribute);
    if (!settings.alternate) names.push_back(PN::AD_MODIFYTIMESTAMP);
}

std::vector<std::string> SFUSchema::zoneValues(const char* attribute) {
    return fetchOwnZoneObject()[attribute].getValues();
}

bool SFUSchema::isInZoneDomains(const ADObject& account) {
    const std::string dn = account.dn(), domain = DN::domainFromDN(dn);
    if (domain != joinedDomainName()) {
        const std::vector<std::string> alternates = zoneValues(PN::ZORV_ALTERNATEDOMAINS);
        if (!listContains(alternates, domain, Case::ignored)) {
            LOG(logger, DEBUG, "Not extending %s because object is not from our joined domain %s",
                dn.c_str(),
                alternates.empty() ? "and there are no alternates" : "or any of the alternates");
            return false;
        }
    }
    const std::string base = searchBaseIn(domain);
    if (base.empty() || isAtOrBelow(dn, base)) return true;
    LOG(logger, DEBUG, "Not extending %s because object is not from our search base: %s",
        dn.c_str(), upper(base).c_str());
    return false;
}

// An account that was extended before is tested like any other: its data may have come from another
// level, and the zone's settings may have changed since.
bool SFUSchema::preExtendObject(const ADObject& object, const ADBindPtr&) {
    return !isAccount(object.category()) ||
           (isInZoneDomains(object) && hasNisDomainOf(*ensureMappedAttributes(), object));
}

ADObject SFUSchema::fetchExtension(const ADObject& target, const ADBindPtr& binding, CacheOps ops) {
    const std::string category = target.category();
    if (!isAccount(category)) return VXQSchema::fetchExtension(target, binding, ops);
    return skipsCategory(category) ? nullptr : target;
}

void SFUSchema::loadAttributes(const ADObject& extension, const ADObject& target) {
    const std::string category = extension.category();
    if (!isAccount(category)) return VXQSchema::loadAttributes(extension, target);

    const SfuFamily family = detectR2(extension, m_family);
    LOG(logger, DEBUG, "preExtendObject setting R2 to %s for user %s", isR2(family),
        extension.getString(PN::AD_SAMACCOUNTNAME).c_str());
    const auto settings = ensureMappedAttributes();
    for (const auto& [attribute, row] : settings->mapping(family).rows(typeOfCategory(category)))
        if (extension.hasValue(row.name)) (target[attribute] = extension[row.name]).setClean();
    if (category == AD_USER_CATEGORY) (target[PN::ZORV_SHELLENABLED] = true).setClean();
}

std::string SFUSchema::getTargetDN(const ADObject& extension) {
    return isAccount(extension.category()) ? extension.dn() : VXQSchema::getTargetDN(extension);
}

ADObject SFUSchema::fetchTarget(const ADObject& extension, std::string_view category,
                                CacheOps ops) {
    return isAccount(extension.category()) ? extension
                                           : VXQSchema::fetchTarget(extension, category, ops);
}

ADObject SFUSchema::withUnixData(const ADObject& account, const ADBindPtr& binding,
                                 SfuFamily family) {
    const ADObject copy = account.clone();
    const auto settings = ensureMappedAttributes(binding);
    for (const auto& [attribute, row] :
         settings->mapping(family).rows(typeOfCategory(account.category()))) {
        if (!account.hasValue(attribute)) {
            LOG(logger, DEBUG, "Missing attribute %s in %s", attribute.c_str(),
                account.dn().c_str());
        } else if (ADAttribute& stored = copy[row.name]; stored != account[attribute]) {
            stored = account[attribute];
            if (!account[attribute].isDirty()) stored.setClean();
            if (attribute == PN::ZORV_UID || attribute == PN::ZORV_GID)
                storeSigned(copy, row.name.c_str());
        }
    }
    return copy;
}

ADObject SFUSchema::makeExtendedObject(const ADObject& target, const ADBindPtr& binding) {
    if (!isAccount(target.category())) return VXQSchema::makeExtendedObject(target, binding);
    return withUnixData(target, binding, detectR2(target, m_family));
}

// The name changes last, so that a refused write leaves the account as it was.
ADObject SFUSchema::write(const ADObject& account, const ADBindPtr& binding,
                          Modification modification, SfuFamily family) {
    const ADObject changed = withUnixData(account, binding, family);
    ADAttribute& name = changed[PN::AD_CN];
    const bool isRenamed = name.isDirty() && !name.empty() && name != account[PN::AD_CN];
    name.setClean();
    binding->update(changed, modification);
    if (isRenamed) {
        const std::string escaped = DN::escapeDNString(changed.getString(PN::AD_CN));
        binding->rename(account, escaped);
        (changed[PN::ZORV_DN] = DN::renameDN(account.dn(), escaped)).setClean();
    }
    m_family = family;
    return changed;
}

ADObject SFUSchema::addExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                      IfExists ifExists) {
    if (!isAccount(target.category()))
        return VXQSchema::addExtendedObject(target, binding, ifExists);
    const auto settings = ensureMappedAttributes(binding);
    target[settings->nisDomainAttribute] = settings->nisDomain;
    return updateExtendedObject(target, binding, Modification::replaceOrRemove);
}

ADObject SFUSchema::updateExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                         Modification modification) {
    if (!isAccount(target.category()))
        return VXQSchema::updateExtendedObject(target, binding, modification);
    const SfuFamily family = detectR2(target, m_family);
    LOG(logger, DEBUG, "updateExtendedObject assuming R2 is %s for user %s", isR2(family),
        target.getString(PN::AD_SAMACCOUNTNAME).c_str());
    try {
        return write(target, bindingFor(target, binding), modification, family);
    } catch (const LDAPException& error) {
        if (error.rc() != LDAP_NO_SUCH_ATTRIBUTE) throw;
    }
    LOG(logger, DEBUG, "Caught LDAP no such attribute, switching SFU schemas..");
    return write(target, bindingFor(target, binding), modification, otherThan(family));
}

void SFUSchema::removeExtendedObject(const ADObject& target, const ADBindPtr& binding) {
    if (!isAccount(target.category())) return VXQSchema::removeExtendedObject(target, binding);
    // Only this attribute is sent, so that "no such attribute" cannot be about another one.
    const std::string attribute = ensureMappedAttributes(binding)->nisDomainAttribute;
    const ADObject change = target.copy({});
    change[attribute] = target[attribute] = ADAttribute();
    try {
        bindingFor(target, binding)->update(change, Modification::replaceOrRemove);
    } catch (const LDAPException& error) {
        if (error.rc() != LDAP_NO_SUCH_ATTRIBUTE) throw;
    }
}

void SFUSchema::updateSecDesc4Extension(const ADBindPtr& binding, const ADObject& target,
                                        const ADObject& extension) {
    if (target.category() == AD_COMPUTER_CATEGORY)
        VXQSchema::updateSecDesc4Extension(binding, target, extension);
}

}  // namespace zorv
