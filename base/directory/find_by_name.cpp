// Finding objects by the names that people type.

#include <ldap.h>

#include "base/cache/categories.h"
#include "base/cache/no_cache_mode.h"
#include "base/directory/deferred_failure.h"
#include "base/directory/find.h"
#include "base/domains/ad_names.h"
#include "base/domains/alt_upn.h"
#include "base/domains/name_parsing.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

bool onlyPreferredDomains() {
    return Props().getBool(PN::QUORAD_LOOKUP_PREFERRED_LOGIN_DOMAINS_ONLY, false);
}

// One call of `findObject`.
class NameSearch final {
public:
    NameSearch(const ADNames& names, std::string_view category, UnixOnly unixOnly, CacheOps ops)
        : m_names(names), m_category(category), m_unixOnly(unixOnly), m_ops(ops) {}

    ADObject run() {
        std::string refusal = m_names.isBlocked().value_or("");
        LOG(logger, DEBUG, "findObject %s blocked = %s", m_names.toString().c_str(),
            refusal.empty() ? "no" : "yes");
        ADObject found = nullptr;
        for (const ADNameForm& form : m_names.forms()) {
            if (form.blockedReason.empty())
                found = m_failure.attempt([&] { return lookUp(form); });
            else
                refusal = form.blockedReason;
            if (isUsable(found)) break;
        }
        if (!isUsable(found) && refusal.empty() && !onlyPreferredDomains())
            found = m_failure.attempt([&] { return byDescriptiveName(); });

        const char* outcome = isUsable(found) ? "Found" : refusal.empty() ? "NotFound" : "Blocked";
        LOG(logger, DEBUG, "findObject: %s:%s Category:%s", outcome, m_names.name().c_str(),
            std::string(m_category).c_str());
        if (isUsable(found)) return found;
        if (!refusal.empty()) throw BaseException(refusal, result::NAME_BLOCKED);
        m_failure.rethrow();
        return nullptr;
    }

private:
    // Returns the domain's binding; null for an unknown domain and for a domain whose directory
    // this host may not read.
    BindingPtr bindingFor(std::string_view domain) {
        if (domain.empty() || isOutBoundTrust(domain, false) || hasPlaceholderSid(domain))
            return nullptr;
        try {
            return getBinding(domain);
        } catch (const ZORVException& error) {
            LOG(logger, DEBUG, "findObject cannot get DC binding for %s. Searching the GC",
                std::string(domain).c_str());
            if (!isUnknownDomain(error)) m_failure.keepCurrent();
            return nullptr;
        }
    }

    ADObject by(const char* attribute, std::string_view value, const BindingPtr& dc,
                const BindingPtr& gc, RefuseBlocked refuseBlocked = RefuseBlocked::no) {
        const AttributeQuery query{.category = m_category,
                                   .attribute = attribute,
                                   .value = value,
                                   .unixOnly = m_unixOnly,
                                   .refuseBlocked = refuseBlocked};
        if (value.empty()) return nullptr;
        return m_failure.attempt([&] { return findbyAttr(dc, gc, query, m_ops); });
    }

    ADObject lookUp(const ADNameForm& form) {
        const auto dc = [&] { return bindingFor(form.domain); };
        // Our global catalog knows nothing of other forests.
        const BindingPtr gc =
            isForeignDomain(form.domain) == Foreign::yes ? nullptr : openCatalog();
        switch (form.type) {
            case NameType::ntlm:
            case NameType::samDom:
                return by(PN::AD_SAMACCOUNTNAME, form.name, dc(), nullptr);
            case NameType::upn:
            case NameType::altUpn:
                return by(PN::AD_USERPRINCIPALNAME, form.name, dc(), gc);
            case NameType::mit:
                return byAlternateIdentity(dc(), gc);
            case NameType::spn:
                return by(PN::AD_SERVICEPRINCIPALNAME, form.name, dc(), gc);
            case NameType::shortSpn:
                return by(PN::AD_SERVICEPRINCIPALNAME, form.name, dc(), gc, RefuseBlocked::yes);
            case NameType::fqdn:
            case NameType::guid:
            case NameType::sid:
                return byDirectoryName(form.name);
            case NameType::sam:
                return byBareName(form.name, dc(), gc);
            case NameType::canonical:
            case NameType::unknown:
                break;
        }
        return nullptr;
    }

    ADObject byAlternateIdentity(const BindingPtr& dc, const BindingPtr& gc) {
        if (Props().getBool(PN::KRB5_SUPPORT_ALT_IDENTITIES, defaults::KRB5_SUPPORT_ALT_IDENTITIES))
            return by(PN::AD_ALTSECURITYIDENTITIES, "kerberos:" + m_names.name(), dc, gc);
        LOG(logger, DEBUG, "findObject: Alt Kerberos identity support is disabled %s.",
            m_names.name().c_str());
        return nullptr;
    }

    // A malformed DN, GUID or SID is not found rather than an error.
    ADObject byDirectoryName(const std::string& name) {
        const std::string text = trim(name);
        if (startsWith(text, "<SID=", Case::ignored) && SID(upper(text)).empty()) return nullptr;
        try {
            return findByName(m_category, text, m_unixOnly, m_ops);
        } catch (const BadDataException&) {
            return nullptr;
        } catch (const LDAPException& error) {
            if (error.rc() != LDAP_INVALID_DN_SYNTAX) throw;
            return nullptr;
        }
    }

    ADObject byBareName(const std::string& name, const BindingPtr& dc, const BindingPtr& gc) {
        const ValueListPtr preferred = Props().getValueList(PN::QUORAD_PREFERRED_LOGIN_DOMAINS);
        std::vector<BindingPtr> preferredBindings;
        for (const std::string& domain : *preferred) {
            const int suffixOf = isAltUpnSuffix(domain);
            const BindingPtr own = (suffixOf & ALTUPN_LOCAL_FOREST) ? nullptr
                                   : suffixOf                       ? bindingForSuffix(domain)
                                                                    : bindingFor(domain);
            const std::string upn = name + "@" + domain;
            LOG(logger, DEBUG, "findObject: Looking up preferred domain generated UPN: %s.",
                upn.c_str());
            const ADObject found = by(PN::AD_USERPRINCIPALNAME, upn, own, gc);
            if (isUsable(found)) return found;
            if (own && !suffixOf) preferredBindings.push_back(own);
        }
        if (onlyPreferredDomains()) return nullptr;
        if (const ADObject found = byCachedAccount(name, preferredBindings); isUsable(found))
            return found;
        LOG(logger, DEBUG, "findObject: Looking up the object by samAccountName: %s.",
            name.c_str());
        return by(PN::AD_SAMACCOUNTNAME, name, dc, gc, RefuseBlocked::yes);
    }

    // With "quorad.cache.use.preferred.login.domains", a cached user of one of these domains comes
    // before the joined domain's user of that account name.
    ADObject byCachedAccount(const std::string& name, const std::vector<BindingPtr>& domains) {
        if (!Props().getBool(PN::QUORAD_CACHE_USE_PREFERRED_LOGIN_DOMAINS,
                             defaults::QUORAD_CACHE_USE_PREFERRED_LOGIN_DOMAINS) ||
            !has(m_ops, CacheOps::read) || NoCacheMode::isSet())
            return nullptr;
        for (const BindingPtr& dc : domains)
            if (isUsable(dc->fetchByName(m_category, PN::AD_SAMACCOUNTNAME, name, UnixOnly::no,
                                         cacheOnlyOps)))
                return by(PN::AD_SAMACCOUNTNAME, name, dc, nullptr);
        return nullptr;
    }

    // The root domain of the trusted forest that has the alternate UPN suffix.
    BindingPtr bindingForSuffix(const std::string& suffix) {
        const std::vector<std::string> forests = findAltUpnDomains(suffix).forests;
        return forests.empty() ? nullptr : bindingFor(forests.front());
    }

    ADObject byDescriptiveName() {
        const bool byDisplayName = Props().getBool(PN::QUORAD_USER_LOOKUP_DISPLAY, true);
        const bool byCn = Props().getBool(PN::QUORAD_USER_LOOKUP_CN, true);
        if (!byDisplayName && !byCn) return nullptr;
        CrackedName cracked;
        try {
            cracked = crackName(m_names.name());
        } catch (const BadDataException&) {
            return nullptr;
        }
        const BindingPtr dc = bindingFor(cracked.domain);
        const BindingPtr gc = cracked.specified ? nullptr : openCatalog();
        ADObject found = nullptr;
        if (byDisplayName) found = by(PN::AD_DISPLAYNAME, cracked.name, dc, gc, RefuseBlocked::yes);
        if (byCn && !isUsable(found))
            found = by(PN::AD_CN, cracked.name, dc, gc, RefuseBlocked::yes);
        return found;
    }

    const ADNames& m_names;
    const std::string_view m_category;
    const UnixOnly m_unixOnly;
    const CacheOps m_ops;
    DeferredFailure m_failure;
};

}  // namespace

ADObject findObject(std::string_view name, std::string_view category, UnixOnly unixOnly,
                    CacheOps ops) {
    LOG(logger, TRACE, "ADAgent::findObject: name=%s category=%s unixOnly=%d, cacheOps=0x%x",
        std::string(name).c_str(), std::string(category).c_str(), unixOnly == UnixOnly::yes,
        bitsOf(ops));
    if (name.size() > LONGEST_NAME) return nullptr;
    return findObject(ADNames(name), category, unixOnly, ops);
}

ADObject findObject(const ADNames& names, std::string_view category, UnixOnly unixOnly,
                    CacheOps ops) {
    return NameSearch(names, category, unixOnly, ops).run();
}

ADObject findPrincipal(std::string_view name, UnixOnly unixOnly, CacheOps ops) {
    const bool withComputers = Props().getBool(PN::QUORAD_USER_COMPUTERS, true);
    return findObject(name, withComputers ? AD_PRINCIPAL_CATEGORY : AD_USER_CATEGORY, unixOnly,
                      ops);
}

}  // namespace zorv
