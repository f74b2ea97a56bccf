#include "base/kerberos/krb5_conf_custom.h"

#include <algorithm>
#include <span>
#include <utility>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/krb5_conf_text.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.krb5conf");

constexpr std::string_view MERGED_SECTIONS[] = {"libdefaults", "domain_realm", "realms"};
constexpr std::string_view REPLACED_SECTIONS[] = {
    "capaths",   "appdefaults", "plugins", "login",  "logging",          "dbdefaults",
    "dbmodules", "kdcdefaults", "kdc",     "kadmin", "password_quality", "otp",
};

bool isAmong(std::span<const std::string_view> sections, std::string_view name) {
    return std::find(sections.begin(), sections.end(), name) != sections.end();
}

ConfEntry indented(ConfEntry entry) {
    for (ConfEntry& inner : entry.entries) inner = indented(std::move(inner));
    // An inclusion counts only at the start of its line.
    if (!entry.isBlock() && !entry.name.empty()) entry.text.insert(0, 1, ' ');
    return entry;
}

// Adds the custom relations and blocks that `entries` lacks. `where` names the section for the log.
void merge(ConfEntries& entries, const ConfEntries& custom, const std::string& where) {
    ConfEntries added;
    for (const ConfEntry& wanted : custom) {
        if (wanted.name.empty()) {
            if (!wanted.text.starts_with(';'))
                LOG(logger, WARN, "Malformed line detected in custom krb5.conf: %s",
                    wanted.text.c_str());
            continue;
        }
        const auto isIt = [&](const ConfEntry& entry) {
            return entry.name == wanted.name && entry.isBlock() == wanted.isBlock();
        };
        const auto own = std::find_if(entries.begin(), entries.end(), isIt);
        if (own == entries.end())
            added.push_back(indented(wanted));
        else if (own->isBlock())
            merge(own->entries, wanted.entries, "realm " + wanted.name + " in " + where);
        else if (std::none_of(own, entries.end(), [&](const ConfEntry& entry) {
                     return isIt(entry) && entry.value == wanted.value;
                 }))
            LOG(logger, WARN, "Skip conflicting keyword %s in %s in custom krb5.conf.",
                wanted.text.c_str(), where.c_str());
    }
    entries.insert(entries.end(), added.begin(), added.end());
}

}  // namespace

std::string updateKrb5ConfCustom(std::string_view text, const std::vector<std::string>& custom) {
    ConfEntries conf = parseKrb5Conf(text);
    for (const ConfEntry& wanted : parseKrb5Conf(joinStrings(custom, "\n"))) {
        const bool isMerged = isAmong(MERGED_SECTIONS, wanted.name);
        if (!isMerged && !isAmong(REPLACED_SECTIONS, wanted.name)) continue;
        auto section = std::find_if(conf.begin(), conf.end(), [&](const ConfEntry& entry) {
            return entry.name == wanted.name;
        });
        if (section == conf.end()) section = conf.insert(section, ConfEntry::section(wanted.name));
        if (isMerged)
            merge(section->entries, wanted.entries, "[" + wanted.name + "]");
        else
            section->entries = wanted.entries;
    }
    return krb5ConfText(conf);
}

}  // namespace zorv
