/*
 * Keeps a process-wide table of alternate UPN suffixes by forest and answers which forests a
 * suffix belongs to. The table is replaced whole or one forest at a time, and readers work on a
 * snapshot, so a change does not disturb a running search. A lookup combines the table with the
 * configured suffixes, which count for the local forest. Saving and loading turn the table into
 * lines of forest=suffix and back.
 */
#include "base/domains/alt_upn.h"

#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/snapshot.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.altupn");

constexpr char SETTING[] = "altupn";
constexpr char DEFAULT_CONFIGURED_SUFFIXES[] = "mil";

Snapshot<AltUpnMap>& current() {
    static auto& map = *new Snapshot<AltUpnMap>(AltUpnMap());
    return map;
}

// Whether the name can be written into the setting. Other forests choose their own suffixes, and a
// separator in one could add lines to the file.
bool fitsIntoLine(std::string_view name) {
    // The explicit length of 3 keeps the NUL in the set; without it the literal would end after
    // the line break.
    return name.find_first_of(std::string_view("=\n\0", 3)) == name.npos;
}

}  // namespace

AltUpnDomains findAltUpnDomains(std::string_view suffix) {
    const std::string name = lower(suffix);
    const JoinedDomainPtr joined = joinedDomain();
    const std::string localForest = joined ? lower(joined->forest) : "";
    // Real domain names are ruled out first, so they are never reported as alternate suffixes.
    // With no joined domain, localForest is empty and an empty suffix also ends here.
    if (name == localForest || (joined && equalNoCase(name, joined->domain))) return {};
    if (getDomainList()->find(name)) return {};

    AltUpnDomains found;
    const auto map = getAltUpnMap();
    for (const auto& [forest, suffixes] : *map) {
        if (!listContains(suffixes, name, Case::exact)) continue;
        found.forests.push_back(forest);
        found.where |=
            equalNoCase(forest, localForest) ? ALTUPN_LOCAL_FOREST : ALTUPN_TRUSTED_FOREST;
    }
    // The configured list can only add the local forest, so it isn't read when the table has
    // already named that one. A suffix of a trusted forest goes on and can end with both bits, 2 |
    // 1 = 3.
    if (found.where & ALTUPN_LOCAL_FOREST) return found;

    const ValueListPtr configured =
        Props().getValueList(PN::QUORAD_ALTUPNS, DEFAULT_CONFIGURED_SUFFIXES);
    if (listContains(*configured, name, Case::ignored)) {
        found.forests.push_back(localForest);
        found.where |= ALTUPN_LOCAL_FOREST;
    }
    return found;
}

std::shared_ptr<const AltUpnMap> getAltUpnMap() { return current().get(); }

void setAltUpnMap(AltUpnMap map) { current().set(std::move(map)); }

void setAltUpnSuffixes(std::string_view forest, std::vector<std::string> suffixes) {
    // Only the forest is lowered here. The suffixes must arrive in lower case, because
    // findAltUpnDomains compares them exactly with a lowered name.
    current().update([&](AltUpnMap& map) { map[lower(forest)] = std::move(suffixes); });
}

void writeAltUPNToFile() {
    LOG(logger, DEBUG, "Updating altupn kset file...");
    std::string text;
    const auto map = getAltUpnMap();
    for (const auto& [forest, suffixes] : *map)
        for (const std::string& suffix : suffixes)
            if (fitsIntoLine(forest) && fitsIntoLine(suffix))
                text += lower(forest) + "=" + lower(suffix) + "\n";
    saveSetting(SETTING, text, SettingAccess::open, /*retryOnFailure=*/true, /*force=*/true);
}

void loadAltUPNFromFile() {
    const std::string text = loadSettingWithDefault(SETTING, "");
    if (text.empty()) return;
    LOG(logger, DEBUG, "Getting altupn info from kset...");
    AltUpnMap map;
    for (const std::string& line : splitChar(text, '\n')) {
        const std::vector<std::string> fields = splitChar(line, '=');
        if (fields.size() < 2) continue;
        // Appending collects the lines of one forest: a.example=x and a.example=y give one key
        // with two suffixes.
        map[fields[0]].push_back(fields[1]);
        LOG(logger, DEBUG, "Loading into internal altupn map: %s=%s\n", fields[0].c_str(),
            fields[1].c_str());
    }
    setAltUpnMap(std::move(map));
}

}  // namespace zorv
