#include "base/users/override_list.h"

#include <algorithm>

#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/snapshot.h"
#include "base/kerberos/user_names.h"
#include "base/object/unix_id.h"

namespace zorv {

namespace {

LogCategory logger("daemon.override");

using Entries = std::vector<OverrideEntry>;

bool isWildcardMemberList(const ValueList& list) {
    return list.empty() || (list.size() == 1 && (list[0] == "+:::::::" || list[0] == "+::::"));
}

// A list of the configuration, parsed again only when the configuration gives another one.
class ConfiguredList final {
public:
    ConfiguredList(const char* key, const char* otherwise) : m_key(key), m_otherwise(otherwise) {}

    OverrideList get() {
        const JoinedDomainPtr agent = joinedDomain();
        if (!agent || !agent->isDaemon) return m_noEntries;
        ValueListPtr source = Props().getTrustedValueList(m_key, m_otherwise);
        if (isWildcardMemberList(*source)) return m_noEntries;
        if (const auto known = m_parsed.get(); known && known->source == source)
            return known->entries;

        auto entries = std::make_shared<Entries>();
        for (const std::string& text : *source) entries->push_back(parseOverrideEntry(text));
        m_parsed.set({std::move(source), entries});
        return entries;
    }

private:
    struct Parsed {
        ValueListPtr source;
        OverrideList entries;
    };

    const char* const m_key;
    const char* const m_otherwise;
    const OverrideList m_noEntries = std::make_shared<Entries>();
    Snapshot<Parsed> m_parsed;
};

bool hasAction(const OverrideEntry& entry) { return entry.action == '+' || entry.removes(); }

// Whether the entry's key is the name of the one object that the entry changes.
bool namesObject(const OverrideEntry& entry) { return entry.action == '+' && !entry.namesGroup(); }

bool isDirectoryName(std::string_view name, const ADObject& object) {
    if (object.category() == PN::AD_CATEGORY_PERSON)
        return equalNoCase(name, getWinKerberosName(object));
    const std::string account = object.getString(PN::AD_SAMACCOUNTNAME);
    return equalNoCase(name, DN::canonicalFromDN(object.dn())) || equalNoCase(name, account) ||
           equalNoCase(name, account + "@" + DN::domainFromDN(object.dn()));
}

}  // namespace

std::string_view OverrideEntry::field(Field which) const {
    return which < fields.size() ? std::string_view(fields[which]) : std::string_view();
}

OverrideEntry parseOverrideEntry(std::string_view text) {
    OverrideEntry entry;
    if (text.empty()) return entry;
    std::vector<std::string> parts = splitChar(text.substr(1), ':');
    entry.action = text[0];
    entry.key = parts[0];
    entry.fields.assign(parts.begin() + 1, parts.end());
    if (!entry.field(OverrideEntry::password).empty()) parts[1 + OverrideEntry::password] = "*";
    entry.shown = entry.action + joinStrings(parts, ":");
    return entry;
}

std::optional<uint32_t> parseOverrideId(std::string_view field) {
    std::optional<uint32_t> id;
    if (startsWith(field, "0x", Case::ignored))
        id = parseNumber<uint32_t>(field.substr(2), 16);
    else if (field.starts_with('0'))
        id = parseNumber<uint32_t>(field, 8);
    else
        return parseUnixId(field);
    return id ? parseUnixId(std::to_string(*id)) : std::nullopt;
}

OverrideList getPasswdOverrides() {
    static auto& list =
        *new ConfiguredList(PN::NSS_PASSWD_OVERRIDE, "file:/etc/velmorix/passwd.ovr");
    return list.get();
}

OverrideList getGroupOverrides() {
    static auto& list = *new ConfiguredList(PN::NSS_GROUP_OVERRIDE, "file:/etc/velmorix/group.ovr");
    return list.get();
}

bool isOverrideActive() { return !getPasswdOverrides()->empty() || !getGroupOverrides()->empty(); }

std::string OverrideAlias(const Entries& list, std::string_view name) {
    for (const OverrideEntry& entry : list) {
        if (!hasAction(entry) || entry.key.empty()) continue;
        const std::string_view newName = entry.field(OverrideEntry::name);
        LOG(logger, TRACE, "OverrideAlias(%s) \"%s\", parsed %c%s:%s", std::string(name).c_str(),
            entry.shown.c_str(), entry.action, entry.key.c_str(), std::string(newName).c_str());
        if (entry.removes() && entry.key == name) break;
        if (newName.empty() || newName != name) continue;
        if (namesObject(entry)) return entry.key;
        break;
    }
    return std::string(name);
}

std::string OverrideAlias(const Entries& list, uint32_t id) {
    for (const OverrideEntry& entry : list) {
        if (!hasAction(entry) || entry.key.empty()) continue;
        LOG(logger, TRACE, "OverrideAlias(%u) \"%s\"", id, entry.shown.c_str());
        if (parseOverrideId(entry.field(OverrideEntry::id)) == id)
            return namesObject(entry) ? entry.key : "";
    }
    return {};
}

std::string originalUnixName(const ADObject& object) {
    const std::string name = object.getString(PN::ZORV_UNIXNAME);
    return name.empty() ? name : object.getString(PN::ZORV_OVERRIDDENNAME, name);
}

bool NssOverridingNameMatchesObj(std::string_view name, const ADObject& object) {
    const std::string unixName = originalUnixName(object);
    const bool anyCase = Props().getBool(PN::QUORAD_UNIXNAME_CASE_INSENSITIVE, false);
    LOG(logger, TRACE, "Unixname is case %s", anyCase ? "insensitive" : "sensitive");
    const bool matches =
        (anyCase ? equalNoCase(name, unixName) : name == unixName) || isDirectoryName(name, object);
    LOG(logger, TRACE, "Checking if overriding name %s matches unix:%s AD:%s result:%s",
        std::string(name).c_str(), unixName.c_str(), object.dn().c_str(),
        matches ? "TRUE" : "FALSE");
    return matches;
}

}  // namespace zorv
