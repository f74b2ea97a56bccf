#include "base/zones/zone_access.h"

#include "base/directory/bindings.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/names.h"

namespace zorv {

static LogCategory logger("base.schema");

BindingPtr asCachingBinding(const ADBindPtr& binding) {
    return std::dynamic_pointer_cast<VEDezurBinding>(binding);
}

bool isBindingTo(const ADBindPtr& binding, std::string_view domain) {
    return binding && !binding->getFlags() && equalNoCase(binding->getDomain(), domain);
}

ADBindPtr newBindingTo(std::string_view domain, const ADBindPtr& other) {
    const ADTarget target{.domain = std::string(domain), .site = other->getSite()};
    // Tickets that are only in memory must be shared, or they go with the other binding.
    if (auto* plain = dynamic_cast<ADBinding*>(other.get()))
        return std::make_shared<ADBinding>(target, *plain);
    return std::make_shared<ADBinding>(target, other->getCCacheName(), other->getKerberosContext());
}

ADBindPtr catalogFor(const ADBindPtr& binding) {
    if (binding && binding->getFlags()) return binding;
    if (joinedDomain()) return gcBinding();
    auto* plain = dynamic_cast<ADBinding*>(binding.get());
    return plain ? std::make_shared<ADBinding>(*plain, /*globalCatalog=*/true) : nullptr;
}

ADObject fetchThrough(const ADBindPtr& binding, std::string_view dn,
                      const AttributeList& attributes, CacheOps ops) {
    if (const BindingPtr caching = asCachingBinding(binding))
        return caching->fetch(dn, attributes, ops);
    try {
        return binding->fetch({.dn = std::string(dn), .attributes = attributes});
    } catch (const LDAPNoSuchObjectException&) {
        return nullptr;
    }
}

std::optional<ADObjectList> searchIfBaseExists(const ADBindPtr& binding,
                                               const SearchRequest& request, CacheOps ops) {
    try {
        const BindingPtr caching = asCachingBinding(binding);
        return caching ? caching->search(request, ops) : binding->search(request);
    } catch (const LDAPNoSuchObjectException&) {
        return std::nullopt;
    }
}

ADObjectList searchThrough(const ADBindPtr& binding, const SearchRequest& request, CacheOps ops) {
    return searchIfBaseExists(binding, request, ops).value_or(ADObjectList());
}

namespace {

// Renames an object so that its DN is free, and returns it under its new DN.
ADObject setAside(Binding& binding, const ADObject& object) {
    const std::string name = "replaced-" + object.guid().toString();
    binding.rename(object, name);
    ADObject aside(makeChildDN(parentDN(object.dn()), name, "CN"));
    aside.setGuid(object.guid());
    return aside;
}

void undoReplacement(Binding& binding, const ADObject& added, const ADObject& aside,
                     const std::string& dn) {
    try {
        if (!added.isNull()) binding.remove(added, TreeDelete::yes);
        if (!aside.isNull()) binding.rename(aside, firstRDN(dn));
    } catch (const ZORVException& error) {
        LOG(logger, ERROR, "Could not undo the unfinished change of %s: %s", dn.c_str(),
            error.what());
        if (!aside.isNull()) LOG(logger, ERROR, "Its old data is now in %s", aside.dn().c_str());
    }
}

}  // namespace

void addInPlaceOf(Binding& binding, const ADObject& existing, const ADObjectList& objects) {
    const ADObject aside = existing.isNull() ? nullptr : setAside(binding, existing);
    ADObject added(nullptr);
    try {
        for (const ADObject& object : objects) {
            binding.add(object);
            added = objects.front();
        }
    } catch (const ZORVException&) {
        undoReplacement(binding, added, aside, (aside.isNull() ? objects.front() : existing).dn());
        throw;
    }
    // Not undone when it fails: a part of the old tree may be gone by then.
    if (!aside.isNull()) binding.remove(aside, TreeDelete::yes);
}

}  // namespace zorv
