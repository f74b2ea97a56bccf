#include "base/kerberos/krb5_conf_editor.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache_location.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/profile.h"
#include "safe/text.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.krb5conf");

bool isDnsName(std::string_view name) {
    return !name.empty() && std::all_of(name.begin(), name.end(), [](char c) {
        return IsAlnumChar(c) || c == '.' || c == '-' || c == '_';
    });
}

// A relation of [libdefaults].
struct Default {
    std::string name;
    // Without a value, the relation is removed from the file.
    std::optional<std::string> value;
    // Whether the value is a list whose items are added to the file's list instead of replacing it.
    bool isMerged = false;
};

Default enctypes(const char* name, const char* key, const char* strictKey) {
    return {name, joinStrings(*Props().getValueList(key, DEFAULT_ENCTYPES), " "),
            !Props().getBool(strictKey, false)};
}

Default boolean(const char* name, const char* key, bool otherwise) {
    return {name, boolToString(Props().getBool(key, otherwise))};
}

std::optional<std::string> unlessEmpty(std::string value) {
    return value.empty() ? std::nullopt : std::optional(std::move(value));
}

std::optional<std::string> defaultCCacheName() {
    if (configuredCCacheType() == CCacheType::kcm) return "KCM:%{uid}";
    std::string folder = configuredCCacheDir();
    if (folder.empty()) return std::nullopt;
    if (!folder.ends_with('/')) folder += '/';
    return "FILE:" + folder + "krb5cc_%{uid}";
}

std::vector<Default> libDefaults(const std::string& realm) {
    const std::string chosenRealm = Props().getProperty(PN::QUORAD_KRB5_CONF_DOMAIN_REALM);
    const std::string socket = configuredKcmSocket();
    std::vector<Default> defaults = {
        {"default_realm", chosenRealm.empty() ? realm : chosenRealm},
        enctypes("default_tgs_enctypes", PN::QUORAD_KRB5_TKT_ENCRYPTION_TYPES,
                 PN::QUORAD_KRB5_TKT_ENCRYPTION_TYPES_STRICT),
        enctypes("default_tkt_enctypes", PN::QUORAD_KRB5_TKT_ENCRYPTION_TYPES,
                 PN::QUORAD_KRB5_TKT_ENCRYPTION_TYPES_STRICT),
        enctypes("permitted_enctypes", PN::QUORAD_KRB5_PERMITTED_ENCRYPTION_TYPES,
                 PN::QUORAD_KRB5_PERMITTED_ENCRYPTION_TYPES_STRICT),
        boolean("dns_lookup_realm", PN::KRB5_USE_DNS_LOOKUP_REALM, true),
        boolean("dns_lookup_kdc", PN::KRB5_USE_DNS_LOOKUP_KDC, true),
        boolean("passwd_check_s_address", PN::QUORAD_KRB5_PASSWD_CHECK_S_ADDRESS, false),
        {"noaddresses", boolToString(!Props().getBool(PN::QUORAD_KRB5_USE_ADDRESSES,
                                                      defaults::QUORAD_KRB5_USE_ADDRESSES))},
        {"udp_preference_limit", udpPreferenceLimit()},
        {"ccache_type", std::to_string(Props().getInt(PN::KRB5_CCACHE_TYPE, 3))},
        {"kdc_timesync", Props().getBool(PN::KRB5_USE_KDC_TIMESYNC, false) ? "1" : "0"},
        {"default_ccache_name", defaultCCacheName()},
        {"allow_weak_crypto", allowWeakCrypto()},
        {"k5login_directory", unlessEmpty(Props().getProperty(PN::KRB5_CONF_K5LOGIN_DIRECTORY))},
        {"kcm_socket", unlessEmpty(socket.empty() ? "" : '"' + socket + '"')},
        // Deprecated, and in conflict with udp_preference_limit.
        {"use_tcp_only", std::nullopt},
    };
    const auto addresses = Props().getValueList(PN::QUORAD_KRB5_EXTRA_ADDRESSES);
    if (!addresses->empty())
        defaults.insert(std::ranges::find(defaults, "noaddresses", &Default::name) + 1,
                        {"extra_addresses", joinStrings(*addresses, ",")});
    return defaults;
}

std::string mergeEnctypeList(const std::string& existing, const std::string& wanted) {
    std::string merged = existing;
    const auto names = tokenize(existing, " \t,");
    for (const std::string& name : tokenize(wanted, " "))
        if (!listContains(names, name, Case::exact)) merged += " " + name;
    return merged;
}

constexpr struct {
    std::string_view relation;
    const char* port;
} SERVER_RELATIONS[] = {
    {"kdc", "88"},           {"master_kdc", "88"}, {"kpasswd", "464"}, {"kpasswd_server", "464"},
    {"admin_server", "749"},
};

bool isServer(const ConfEntry& entry) {
    return std::any_of(std::begin(SERVER_RELATIONS), std::end(SERVER_RELATIONS),
                       [&](const auto& known) { return entry.isRelation(known.relation); });
}

ConfEntries kdcLines(const std::vector<std::string>& hosts) {
    const bool hasAdminServer = Props().getBool(PN::QUORAD_KRB5_CONF_REALM_ADMIN_SERVER, false);
    ConfEntries lines;
    for (const std::string& host : hosts)
        for (const auto& [relation, port] : SERVER_RELATIONS)
            if (relation != "admin_server" || hasAdminServer)
                lines.push_back(ConfEntry::relation(std::string(relation), host + ":" + port));
    return lines;
}

}  // namespace

Krb5ConfEditor::Krb5ConfEditor(const std::string& defaultRealm)
    : m_defaultRealm(upper(defaultRealm)) {}

void Krb5ConfEditor::setDomainRealm(const std::string& name, const std::string& realm) {
    if (isDnsName(name) && isDnsName(realm))
        m_domainRealm[lower(name)] = upper(realm);
    else
        LOG(logger, WARN, "Skipping realm name %s=%s: not a host or domain name", realm.c_str(),
            name.c_str());
}

void Krb5ConfEditor::addTo(Servers& servers, const std::string& realm, const std::string& host) {
    setDomainRealm(host, realm);
    if (!isDnsName(host) || !isDnsName(realm)) return;
    auto& hosts = servers[upper(realm)];
    if (!listContains(hosts, host, Case::ignored)) hosts.push_back(lower(host));
}

void Krb5ConfEditor::addServer(const std::string& realm, const std::string& host) {
    addTo(m_realmKdcs, realm, host);
}

void Krb5ConfEditor::addExtraServer(const std::string& realm, const std::string& host) {
    addTo(m_realmExtraServers, realm, host);
}

void Krb5ConfEditor::updateLibDefaultsSection(ConfEntries& entries) const {
    ConfEntries added;
    for (const Default& wanted : libDefaults(m_defaultRealm)) {
        const auto isIt = [&](const ConfEntry& entry) { return entry.isRelation(wanted.name); };
        if (!wanted.value) {
            std::erase_if(entries, isIt);
        } else if (std::none_of(entries.begin(), entries.end(), isIt)) {
            added.push_back(ConfEntry::relation(wanted.name, *wanted.value));
        } else {
            for (ConfEntry& entry : entries)
                if (isIt(entry))
                    entry.setValue(wanted.isMerged ? mergeEnctypeList(entry.value, *wanted.value)
                                                   : *wanted.value);
        }
    }
    entries.insert(entries.begin(), added.begin(), added.end());
}

void Krb5ConfEditor::updateDomainRealmSection(ConfEntries& entries) const {
    // In strict mode, names that we don't know may not be mapped to the joined realm.
    if (Props().getBool(PN::QUORAD_KRB5_CONF_DOMAIN_REALM_STRICT, false))
        std::erase_if(entries, [&](const ConfEntry& entry) {
            return !entry.name.empty() && !m_domainRealm.contains(entry.name) &&
                   equalNoCase(entry.value, m_defaultRealm);
        });
    auto missing = m_domainRealm;
    for (ConfEntry& entry : entries)
        if (const auto known = m_domainRealm.find(entry.name); known != m_domainRealm.end()) {
            entry.setValue(known->second);
            missing.erase(entry.name);
        }
    ConfEntries added;
    for (const auto& [name, realm] : missing) added.push_back(ConfEntry::relation(name, realm));
    entries.insert(entries.begin(), added.begin(), added.end());
}

void Krb5ConfEditor::updateRealmSection(ConfEntries& entries) const {
    auto missing = m_realmKdcs;
    for (ConfEntry& realm : entries) {
        if (!realm.isBlock()) continue;
        if (const auto kdcs = m_realmKdcs.find(realm.name); kdcs != m_realmKdcs.end()) {
            missing.erase(realm.name);
            // The whole block is ours: a rule that the custom file no longer has must not live on.
            std::erase_if(realm.entries, [](const ConfEntry& entry) { return !entry.isComment(); });
            const ConfEntries lines = kdcLines(kdcs->second);
            realm.entries.insert(realm.entries.end(), lines.begin(), lines.end());
        } else if (const auto extra = m_realmExtraServers.find(realm.name);
                   extra != m_realmExtraServers.end()) {
            std::erase_if(realm.entries, [&](const ConfEntry& entry) {
                return isServer(entry) &&
                       listContains(extra->second, substringBefore(entry.value, ":"),
                                    Case::ignored);
            });
            const ConfEntries lines = kdcLines(extra->second);
            realm.entries.insert(realm.entries.begin(), lines.begin(), lines.end());
        }
    }
    ConfEntries added;
    for (const auto& [realm, hosts] : missing)
        added.push_back(ConfEntry::block(realm, kdcLines(hosts)));
    entries.insert(entries.begin(), added.begin(), added.end());
}

void Krb5ConfEditor::updatePluginSection(ConfEntries& entries) const {
    // The library's modules that choose among a user's caches; they know nothing of ours.
    const ConfEntries disabled = {ConfEntry::relation("disable", "k5identity"),
                                  ConfEntry::relation("disable", "realm")};
    const bool isDisabled = Props().getBool(PN::KRB5_CONF_PLUGINS_CCSELECT_DISABLE, true);
    bool isThere = false;
    for (ConfEntry& module : entries) {
        if (!module.isBlock() || module.name != "ccselect") continue;
        isThere = true;
        std::erase_if(module.entries, [&](const ConfEntry& entry) {
            return std::any_of(disabled.begin(), disabled.end(), [&](const ConfEntry& ours) {
                return entry.isRelation(ours.name) && entry.value == ours.value;
            });
        });
        if (isDisabled)
            module.entries.insert(module.entries.end(), disabled.begin(), disabled.end());
    }
    if (isDisabled && !isThere) entries.push_back(ConfEntry::block("ccselect", disabled));
}

std::string Krb5ConfEditor::edit(std::string_view text) const {
    constexpr std::pair<const char*, void (Krb5ConfEditor::*)(ConfEntries&) const> SECTIONS[] = {
        {"libdefaults", &Krb5ConfEditor::updateLibDefaultsSection},
        {"domain_realm", &Krb5ConfEditor::updateDomainRealmSection},
        {"realms", &Krb5ConfEditor::updateRealmSection},
        {"plugins", &Krb5ConfEditor::updatePluginSection},
    };
    ConfEntries conf = parseKrb5Conf(text);
    for (const auto& [name, update] : SECTIONS) {
        bool isThere = false;
        for (ConfEntry& section : conf) {
            if (section.name != name) continue;
            (this->*update)(section.entries);
            isThere = true;
        }
        if (isThere) continue;
        ConfEntry section = ConfEntry::section(name);
        (this->*update)(section.entries);
        if (!section.entries.empty() || section.name != "plugins")
            conf.push_back(std::move(section));
    }
    return krb5ConfText(conf);
}

}  // namespace zorv
