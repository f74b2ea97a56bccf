// Finding the entries of NIS maps. The directory only has their text and ignores case, so a search
// finds too many, and each is then checked against its parsed attributes.

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/schemas/netgroup_triple.h"
#include "base/schemas/nis_maps.h"
#include "base/schemas/vxq_schema.h"
#include "base/schemas/zone_format.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

// Lowers the text when case is ignored. Filters that differ only in case then share one answer in
// the cache.
std::string inCase(Case match, std::string text) {
    return match == Case::exact ? text : lower(text);
}

bool hasValue(const ADObject& entry, std::string_view attribute, std::string_view value,
              Case match) {
    if (!entry.hasValue(attribute)) return value.empty();
    return listContains(entry[attribute], value, match);
}

bool hasSeveralValues(const ADObject& entry, std::string_view attribute) {
    return entry.attributeExists(attribute) && entry[attribute].size() > 1;
}

// The literal texts between the wildcards of a value; one text when it has no wildcard.
std::vector<std::string> betweenWildcards(std::string_view value) {
    std::vector<std::string> pieces(1);
    for (size_t i = 0; i < value.size(); ++i) {
        if (value.substr(i).starts_with("\\*"))
            pieces.back() += value[++i];
        else if (value[i] == '*')
            pieces.emplace_back();
        else
            pieces.back() += value[i];
    }
    return pieces;
}

// Entries keep their triples without blanks.
std::string normalized(const std::string& attribute, const std::string& value) {
    if (attribute != PN::ZORV_NGRTRIPLES) return value;
    const auto triple = parseTriple(value + ")");
    return triple ? makeTriple(*triple) : value;
}

// Whether one of the netgroup's triples has the `pieces` in this order.
bool hasTripleWith(const ADObject& netgroup, const std::vector<std::string>& pieces, Case match) {
    return std::ranges::any_of(netgroup[PN::ZORV_NGRTRIPLES], [&](const std::string& triple) {
        const std::string text = inCase(match, triple);
        size_t position = 0;
        for (const std::string& piece : pieces) {
            position = text.find(inCase(match, piece), position);
            if (position == text.npos) return false;
            position += piece.size();
        }
        return true;
    });
}

// An entry's text may have blanks around the fields of a triple, so each field and each separator
// is a piece of its own.
std::vector<std::string> splitAtTripleFields(const std::vector<std::string>& pieces) {
    std::vector<std::string> split;
    for (const std::string& piece : pieces) {
        split.emplace_back();
        for (const char c : piece) {
            if (c == '(' || c == ',' || c == ')')
                split.insert(split.end(), {std::string(1, c), std::string()});
            else
                split.back() += c;
        }
    }
    return split;
}

// Tests that an entry's text holds these pieces in this order.
std::string textTest(const std::vector<std::string>& pieces) {
    std::string test = "(adminDescription=*";
    for (const std::string& piece : pieces)
        if (!piece.empty()) test += DN::escapeLDAPFilter(piece) + "*";
    return test + ")";
}

std::string valueOf(const NssAttributes& attributes, const char* name) {
    const auto found = attributes.find(name);
    return found == attributes.end() ? std::string() : found->second;
}

// The text is "name:policy:type:res1:res2:id:attributes"; a field that is not sought is a wildcard.
std::vector<std::string> execAttrPieces(const NssAttributes& attributes) {
    std::vector<std::string> pieces{valueOf(attributes, PN::ZORV_EXECATTRPOLICY)};
    if (pieces.back().empty()) pieces = {":", ""};
    pieces.back() += ':';
    for (const char* field : {PN::ZORV_EXECATTRTYPE, PN::ZORV_EXECATTRRES1, PN::ZORV_EXECATTRRES2,
                              PN::ZORV_EXECATTRID}) {
        const std::string value = valueOf(attributes, field);
        if (value.empty()) pieces.emplace_back();
        pieces.back() += value + ':';
    }
    return pieces;
}

std::vector<std::string> textPieces(const NssAttributes& attributes, std::string_view category) {
    if (category == AD_EXEC_ATTR_CATEGORY) return execAttrPieces(attributes);
    if (category == AD_SERVICE_CATEGORY)
        return {valueOf(attributes, PN::ZORV_SERVICEPORT) + "/" +
                    valueOf(attributes, PN::ZORV_SERVICEPROTO),
                valueOf(attributes, PN::ZORV_SERVICEALIASES)};
    const auto& [attribute, value] = *attributes.begin();
    if (!allowsWildcards(category)) return {value};
    const std::vector<std::string> pieces = betweenWildcards(normalized(attribute, value));
    return attribute == PN::ZORV_NGRTRIPLES ? splitAtTripleFields(pieces) : pieces;
}

bool meetsCondition(const ADObject& entry, const std::string& attribute, std::string value,
                    std::string_view category, Case match) {
    LOG(logger, DEBUG, "Input parameter attr: %s value: %s", attribute.c_str(), value.c_str());
    if (value.empty()) return true;
    if (allowsWildcards(category)) {
        const auto pieces = betweenWildcards(normalized(attribute, value));
        if (value.find('*') != value.npos)
            LOG(logger, DEBUG, "Single value nis item %s found by a wildcard search filter %s? %s",
                entry.dn().c_str(), entry.getString(attribute).c_str(),
                pieces.size() > 1 ? "Yes" : "No");
        // The directory has applied the wildcards, but to the whole text, across its triples.
        if (pieces.size() > 1)
            return attribute != PN::ZORV_NGRTRIPLES || hasTripleWith(entry, pieces, match);
        value = pieces.front();
    }
    if (hasValue(entry, attribute, value, match)) return true;
    LOG(logger, DEBUG, "Rejected %s value nis item %s returned value %s in adobject",
        hasSeveralValues(entry, attribute) ? "multi" : "single", entry.dn().c_str(),
        entry.getString(attribute).c_str());
    return false;
}

bool answers(const ADObject& entry, std::string_view key, const NssAttributes& attributes,
             std::string_view category, Case match) {
    if (isSkippedEntry(entry)) {
        LOG(logger, DEBUG, "Skipping invalid NIS item.");
        return false;
    }
    const std::string ownKey = entry.getString(PN::AD_DESCRIPTION);
    if (!key.empty() && match == Case::exact && key != ownKey) {
        LOG(logger, DEBUG, "Search using key %s does not match %s", std::string(key).c_str(),
            ownKey.c_str());
        return false;
    }
    for (const auto& [attribute, value] : attributes)
        if (!meetsCondition(entry, attribute, value, category, match)) return false;
    LOG(logger, DEBUG, "Returned nis item %s", entry.dn().c_str());
    return true;
}

}  // namespace

std::string VXQSchema::makeNisMapKeyFilter(std::string_view value,
                                           std::string_view category) const {
    if (!findNisMap(category)) return {};
    // The members of a netgroup stand anywhere in its text.
    const char* before = category == AD_NETGROUP_CATEGORY && !value.empty() ? "*" : "";
    return std::string("(&(adminDescription=") + before + DN::escapeLDAPString(value) + "*)" +
           NO_CONFLICT_FILTER + ")";
}

std::string VXQSchema::findByNssKeyValueFilter(std::string_view key,
                                               const NssAttributes& attributes,
                                               std::string_view category, Case match) const {
    if (!findNisMap(category)) return {};
    std::string tests;
    if (!key.empty()) tests = "(description=" + DN::escapeLDAPString(key) + ")";
    if (!attributes.empty() && category != AD_AUTOMOUNT_CATEGORY)
        tests += textTest(textPieces(attributes, category));
    return tests.empty() ? tests : inCase(match, "(&" + tests + NO_CONFLICT_FILTER + ")");
}

ADObjectList VXQSchema::findByNssKeyValue(std::string_view key, const NssAttributes& attributes,
                                          std::string_view category, CacheOps ops, Case match) {
    const std::string filter = findByNssKeyValueFilter(key, attributes, category, match);
    const bool isAutomount = category == AD_AUTOMOUNT_CATEGORY;
    const std::string mapName = valueOf(attributes, PN::ZORV_AUTOMOUNTMAPNAME);
    if (filter.empty() || (isAutomount && mapName.empty())) return {};

    ADObjectList entries = findListByFilter(filter, containerName(category, {}, mapName),
                                            getCategoryAttributes(category), ops);
    if (!isAutomount)
        std::erase_if(entries, [&](const ADObject& entry) {
            return !answers(entry, key, attributes, category, match);
        });
    return entries;
}

ADObject VXQSchema::findByNssKey(std::string_view attribute, std::string_view value,
                                 std::string_view category, CacheOps ops, Case match) {
    const std::string filter = inCase(match, makeNisMapKeyFilter(value, category));
    if (filter.empty()) return nullptr;
    return findByNssValueWithFilter(attribute, value, filter, category, ops, match);
}

ADObject VXQSchema::findByNssValueWithFilter(std::string_view attribute, std::string_view value,
                                             const std::string& filter, std::string_view category,
                                             CacheOps ops, Case match) {
    static constexpr char DUPLICATE[] = "duplicate item %s found by value %s.  Returning %s";
    const std::string sought(value);
    ADObject answer(nullptr);
    for (const ADObject& entry :
         findListByFilter(filter, containerName(category), getCategoryAttributes(category), ops)) {
        if (isSkippedEntry(entry) || !hasValue(entry, attribute, value, match)) continue;
        if (answer.isNull())
            answer = entry;
        else if (hasSeveralValues(entry, attribute))
            LOG(logger, DEBUG, DUPLICATE, entry.dn().c_str(), sought.c_str(), answer.dn().c_str());
        else
            LOG(logger, INFO, DUPLICATE, entry.dn().c_str(), sought.c_str(), answer.dn().c_str());
    }
    return answer;
}

}  // namespace zorv
