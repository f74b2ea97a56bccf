#include "base/locate/kset.h"

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/locate/exclusions.h"

namespace zorv {

namespace {

LogCategory logger("network.state");

std::string settingOf(std::string_view domain) { return "dc." + lower(domain); }

}  // namespace

std::string getKsetDomain() { return lower(loadSettingWithDefault("domain", "")); }

void saveToKset(std::string_view name, std::string_view value) {
    try {
        saveSetting(name, value, SettingAccess::open, true);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "The setting %s is not kept: %s", std::string(name).c_str(), e.what());
    }
}

// The setting has one line for each service: "LDAP:dc1.example.com,dc1.example.com". A single name
// is the favorite for all services.
FavoriteDCs getDCListFromKset(std::string_view domain, bool preferSystemCopy) {
    const std::string text = loadSettingWithDefault(settingOf(domain), "", preferSystemCopy);
    LOG(logger, TRACE, "NST:getDCListFromKset: %s", text.c_str());
    FavoriteDCs favorites;
    if (text.find(',') == std::string::npos) {
        favorites.fill({text, text});
        return favorites;
    }
    for (const std::string& line : tokenize(text, "\n")) {
        const std::vector<std::string> parts = splitChar(line, ':');
        if (parts.size() != 2) continue;
        const std::vector<std::string> names = splitChar(parts[1], ',');
        const auto service = findService(parts[0]);
        if (names.size() != 2 || !service) continue;
        favorites[static_cast<size_t>(*service)] = {names[0], names[1]};
    }
    return favorites;
}

void saveDCListToKset(std::string_view domain, const FavoriteDCs& favorites) {
    std::string text;
    for (const Service& service : SERVICES) {
        const FavoriteDC& favorite = favorites[static_cast<size_t>(service.type)];
        text += std::string(service.name) + ":" + favorite.any + "," + favorite.writable + "\n";
    }
    LOG(logger, TRACE, "NST:updateKsetFromDCList: SaveSetting %s", text.c_str());
    saveToKset(settingOf(domain), text);
}

std::string getDCFromKset(std::string_view domain, ServiceType service, bool writable,
                          Deadline deadline, bool preferSystemCopy) {
    const std::string name = domain.empty() ? getKsetDomain() : lower(domain);
    const FavoriteDC favorite =
        getDCListFromKset(name, preferSystemCopy)[static_cast<size_t>(service)];
    std::string dc = writable || favorite.any.empty() ? favorite.writable : favorite.any;
    if (!dc.empty() && isDCBlocked(dc, name, service, deadline)) dc.clear();
    LOG(logger, DEBUG, "Got favorite dc:%s from kset for serviceType:%s", dc.c_str(),
        serviceOf(service).name);
    return dc;
}

}  // namespace zorv
