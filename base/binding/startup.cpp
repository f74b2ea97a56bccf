#include "base/binding/startup.h"

#include "base/binding/ad_binding.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/machine_credentials.h"
#include "base/kerberos/profile.h"
#include "base/ldap/names.h"
#include "base/locate/slots.h"

namespace zorv {

static LogCategory logger("network.state");

// Reads the host names of the global catalogs, with the machine's credentials.
static std::vector<std::string> readCatalogs(const std::string& domain, const std::string& site) {
    ADBinding binding({.domain = domain, .site = site}, getMachineCCacheName());
    binding.setGicCallback(gic_with_keytab_callback);
    const ADObject rootDse = binding.fetch({.attributes = {"configurationNamingContext"}});
    std::vector<std::string> names;
    // A controller's settings, which mark it as a catalog, are a child of its server entry.
    for (const ADObject& settings :
         binding.search({.filter = "(&(objectcategory=ntdsdsa)(options=1))",
         .base = rootDse["configurationNamingContext"],
         .attributes = {"1.1"},
         .paged = true})) {
        const ADObject server =
            binding.fetch({.dn = parentDN(settings.dn()), .attributes = {"dNSHostName"}});
        // The binding hides a server entry that a replication conflict has renamed.
        if (server.isNull()) continue;
        if (const std::string name = server.getString("dNSHostName"); !name.empty())
            names.push_back(lower(name));
    }
    return names;
}

void startBinding() {
    avoidMalformedKrb5Conf();
    catalogsFromConfigurationSlot().fill([](const std::string& domain, const std::string& site) {
        try {
            return readCatalogs(domain, site);
        } catch (const ZORVException& e) {
            LOG(logger, WARN,
                "failed to find any DC with GC service for domain '%s' in site '%s': %s",
                domain.c_str(), site.c_str(), e.what());
            throw;
        }
    });
}

}  // namespace zorv
