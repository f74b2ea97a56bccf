/*
 * Stores domain entries as text, one line each with nine fields separated by "|", and reads them
 * back. Writing goes through `formatTrustsCache` and `formatLine` to the setting; reading goes
 * from the setting through `parseTrustsCache` and `parseLine`. `Field` fixes the layout for both
 * directions, so a change to its order makes saved caches unreadable or, worse, misread. A bad
 * line costs only its own entry, but clears `complete`.
 */
#include "base/domains/trusts_cache.h"

#include <array>
#include <optional>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.domaininfo");

constexpr char SETTING[] = "trusts";

// The fields of a line, in their order.
enum Field { DN, NAME, DOMAIN_SID, ATTRIBUTES, DIRECTION, TYPE, NTLM_NAME, FOREIGN, SITE, FIELDS };

bool fitsIntoField(std::string_view value) {
    // The length is given because the view would otherwise end before the NUL and not search for
    // it.
    return value.find_first_of(std::string_view("|\n\0", 3)) == value.npos;
}

std::string formatLine(const DomainInfo& entry) {
    std::array<std::string, FIELDS> fields;
    fields[DN] = entry.dn;
    fields[NAME] = entry.name;
    fields[DOMAIN_SID] = entry.sid.toMSString();
    fields[ATTRIBUTES] = std::to_string(entry.trustAttributes);
    fields[DIRECTION] = std::to_string(static_cast<int>(entry.trustDirection));
    fields[TYPE] = std::to_string(static_cast<int>(entry.trustType));
    if (fitsIntoField(entry.ntlmName)) fields[NTLM_NAME] = entry.ntlmName;
    fields[FOREIGN] = entry.foreign ? "TRUE" : "FALSE";
    if (fitsIntoField(entry.site)) fields[SITE] = entry.site;
    return joinStrings(fields, "|") + "\n";
}

std::optional<SID> parseSid(const std::string& field) {
    try {
        // An entry without a SID is written with the text of the null SID, so that text is
        // recognised before any parsing.
        return field == SID().toMSString() ? SID() : SID::fromMSString(field);
    } catch (const ZORVException&) {
        return std::nullopt;
    }
}

std::optional<int> parseInteger(const std::string& field) {
    // An empty field counts as 0, but text that isn't a number makes the whole line bad.
    return field.empty() ? 0 : parseNumber<int>(field);
}

std::optional<DomainInfo> parseLine(const std::string& line) {
    std::vector<std::string> fields = splitChar(line, '|');
    LOG(logger, DEBUG, "cached trust list \"%s\", split into %zu items", line.c_str(),
        fields.size());
    // `SITE` is also the number of fields before the site. A line with exactly these eight, such
    // as "DC=c|c|<NULL>||3|2|C|true", is accepted with an empty site; one with seven is rejected
    // below.
    if (fields.size() == SITE) fields.emplace_back();
    if (fields.size() != FIELDS || fields[DN].empty() || fields[NAME].empty()) return std::nullopt;
    const std::optional<SID> sid = parseSid(fields[DOMAIN_SID]);
    const std::optional<int> attributes = parseInteger(fields[ATTRIBUTES]);
    const std::optional<int> direction = parseInteger(fields[DIRECTION]);
    const std::optional<int> type = parseInteger(fields[TYPE]);
    if (!sid || !attributes || !direction || !type) return std::nullopt;
    return DomainInfo{.dn = fields[DN],
                      .name = upper(fields[NAME]),
                      .sid = *sid,
                      .trustAttributes = *attributes,
                      .trustDirection = TrustDirection{*direction},
                      .trustType = TrustType{*type},
                      .ntlmName = fields[NTLM_NAME],
                      .foreign = equalNoCase(fields[FOREIGN], "TRUE"),
                      .site = fields[SITE]};
}

}  // namespace

std::string formatTrustsCache(const std::vector<DomainInfo>& entries) {
    std::string text;
    for (const DomainInfo& entry : entries) {
        if (fitsIntoField(entry.dn) && fitsIntoField(entry.name))
            text += formatLine(entry);
        else
            LOG(logger, WARN, "not caching trust entry with a separator in its name: %s",
                entry.dn.c_str());
    }
    return text;
}

CachedTrusts parseTrustsCache(std::string_view text) {
    CachedTrusts cached;
    const std::vector<std::string> lines = tokenize(text, "\n");
    for (const std::string& line : lines) {
        if (std::optional<DomainInfo> entry = parseLine(line))
            cached.entries.push_back(std::move(*entry));
        else
            LOG(logger, WARN, "skipping bad cached trust entry: %s", line.c_str());
    }
    // Without the first condition an empty or missing cache would count as complete, since zero
    // entries match zero lines.
    cached.complete = !lines.empty() && cached.entries.size() == lines.size();
    return cached;
}

void WriteTrustsCache(const std::vector<DomainInfo>& entries) {
    saveSetting(SETTING, formatTrustsCache(entries), SettingAccess::open, /*retryOnFailure=*/true,
                /*force=*/true);
}

CachedTrusts ReadTrustsCache() { return parseTrustsCache(loadSettingWithDefault(SETTING, "")); }

}  // namespace zorv
