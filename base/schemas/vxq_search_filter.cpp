// Rewrites a filter that tests zone attributes, such as (&(objectCategory=person)(_Uid=1000)), into
// one that finds the extension objects.

#include <ldap.h>

#include <algorithm>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/names.h"
#include "base/schemas/vxq_filters.h"
#include "base/schemas/vxq_schema.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

constexpr char OPERATORS[] = ">=<~";

constexpr struct {
    std::string_view test;
    DSObjectType type;
} ACCOUNTS[] = {
    {"(objectCategory=group)", DSObjectType_Group},
    {"(objectClass=group)", DSObjectType_Group},
    {"(objectCategory=person)", DSObjectType_User},
    {"(objectClass=user)", DSObjectType_User},
    {"(objectCategory=computer)", DSObjectType_Computer},
    {"(objectClass=computer)", DSObjectType_Computer},
};

// Replaces the first occurrence, in any case. Returns whether there was one.
bool replaceFirst(std::string& text, std::string_view old, std::string_view replacement) {
    const size_t position = lower(text).find(lower(old));
    if (position != text.npos) text.replace(position, old.size(), replacement);
    return position != text.npos;
}

// Copies a filter and replaces each test of a zone attribute on the way.
class TestRewriter final {
public:
    TestRewriter(const SchemaAttrMap& rows, std::string_view original, SchemaSearch& search)
        : m_rows(rows), m_original(original), m_search(search) {}

    std::string rewrite();

private:
    // `test` is without its parentheses. The result has them, or is empty for a range.
    std::string rewriteTest(std::string_view test, bool isClosed);
    // Returns false when the caller can't apply the test.
    bool addRange(const std::string& attribute, std::string_view comparison,
                  std::string_view value);
    [[noreturn]] void refuse(const char* reason, int code) const;

    const SchemaAttrMap& m_rows;
    const std::string m_original;
    SchemaSearch& m_search;
    // The "&", "|" and "!" that the current test stands in.
    std::string m_enclosing;
};

std::string TestRewriter::rewrite() {
    const std::string_view filter = m_search.filter;
    std::string rewritten;
    for (size_t i = 0; i < filter.size();) {
        const bool opens = filter[i] == '(' && i + 1 < filter.size();
        if (opens && filter.find_first_of("&|!", i + 1) != i + 1) {
            size_t end = i + 1;
            while (end < filter.size() && filter[end] != ')') end += filter[end] == '\\' ? 2 : 1;
            rewritten += rewriteTest(filter.substr(i + 1, end - i - 1), end < filter.size());
            i = end + 1;
            continue;
        }
        if (opens) m_enclosing += filter[i + 1];
        if (filter[i] == ')' && !m_enclosing.empty()) m_enclosing.pop_back();
        rewritten += filter[i++];
    }
    return rewritten;
}

std::string TestRewriter::rewriteTest(std::string_view test, bool isClosed) {
    const size_t start = test.find_first_of(OPERATORS);
    const auto row = m_rows.find(trim(test.substr(0, start)));
    const std::string close = isClosed ? ")" : "";
    if (row == m_rows.end()) return "(" + std::string(test) + close;

    const auto& [attribute, mapping] = *row;
    if (start == test.npos) refuse("zoneSearch: Missing start operator: ", LDAP_INVALID_SYNTAX);
    const size_t end = std::min(test.find_first_not_of(OPERATORS, start), test.size());
    if (end == test.size() && !isClosed)
        refuse("zoneSearch: Missing end operator:  ", LDAP_INVALID_SYNTAX);
    if (!isClosed) refuse("Bad search filter ", LDAP_FILTER_ERROR);

    const std::string comparison(test.substr(start, end - start));
    const std::string value = trim(test.substr(end)) == "*" ? "*" : std::string(test.substr(end));
    const bool isId = attribute == PN::ZORV_UID || attribute == PN::ZORV_GID;
    const bool isRange = isId && comparison.find_first_of("<>") != comparison.npos;
    // An override can also change an id that the directory has compared.
    const bool isNoted = isRange && addRange(attribute, comparison, value);
    if (!mapping.keywordItem) return "(" + mapping.name + comparison + value + ")";
    if (!isRange) return "(keywords" + comparison + mapping.name + ":" + value + ")";
    if (!isNoted) refuse("Bad search filter ", LDAP_FILTER_ERROR);
    return {};
}

bool TestRewriter::addRange(const std::string& attribute, std::string_view comparison,
                            std::string_view value) {
    // The caller can only narrow down what the directory finds.
    const bool mustHold = m_enclosing.find_first_not_of('&') == m_enclosing.npos;
    const auto bound = parseNumber<uint32_t>(trim(value));
    if (!mustHold || !bound) return false;
    m_search.ranges.push_back({attribute, std::string(comparison), *bound});
    return true;
}

void TestRewriter::refuse(const char* reason, int code) const {
    throw LDAPException(reason + m_original + " -> " + m_search.filter, code);
}

// Leaving out the ranges may have left a conjunction with nothing in it, which is no filter.
void removeEmptyConjunctions(std::string& filter) {
    while (replaceFirst(filter, "(&)", "")) {
    }
}

void requireTestOf(std::string_view attribute, const SchemaAttrMap& rows,
                   const SchemaSearch& search) {
    const std::string name(attribute);
    if (!rows.contains(attribute))
        throw LDAPException("Miss-match between " + getObjectTypeName(search.objectType) +
                                " object type and attribute " + name,
                            LDAP_FILTER_ERROR);
    if (search.filter.find(attribute) == std::string::npos)
        throw LDAPException(
            "zoneSearch: Missing expected attribute: " + name + " filter: " + search.filter,
            LDAP_NO_SUCH_ATTRIBUTE);
}

bool isNisMapType(DSObjectType type) {
    return type >= DSObjectType_Netgroup && type <= DSObjectType_AutoMap;
}

void transformNisSearch(ExtSchema& schema, SchemaSearch& search, const AttributeList& requested) {
    search.isNisMap = true;
    // Clients ask for netmasks as for networks.
    if (search.objectType == DSObjectType_Net &&
        listContains(requested, "netmask", Case::ignored)) {
        search.objectType = DSObjectType_Netmask;
        replaceFirst(search.filter, PN::ZORV_NETNAME, PN::ZORV_NETMASKNAME);
    }
    search.transformed = ExtSchema::isSimpleCategoryFilter(search.filter);
    if (search.transformed) search.filter = schema.getEnumerationFilter(search.objectType);
}

ExtType accountType(DSObjectType type) {
    if (type == DSObjectType_User) return ExtType::user;
    if (type == DSObjectType_Group) return ExtType::group;
    if (type == DSObjectType_Computer) return ExtType::computer;
    throw LDAPException("must specify a known ADObjectHelper objectCategory", LDAP_FILTER_ERROR);
}

}  // namespace

bool VXQSchema::asksForAnyUnixName(std::string_view attribute, std::string_view filter) {
    const std::string_view name = PN::ZORV_UNIXNAME;
    const size_t position = filter.find(name);
    if (position == filter.npos) return false;
    std::string rest(filter.substr(position + name.size()));
    std::erase(rest, ' ');
    if (!rest.starts_with("=*)")) return false;
    LOG(logger, DEBUG, "Use %s iteration for filter '%s'", std::string(attribute).c_str(),
        std::string(filter).c_str());
    return true;
}

std::optional<DSObjectType> VXQSchema::accountTypeIn(std::string_view filter) {
    for (const auto& [test, type] : ACCOUNTS)
        if (type != DSObjectType_Computer && containsNoCase(filter, test)) return type;
    return std::nullopt;
}

DSObjectType VXQSchema::getSearchFilterCategory(std::string& filter) {
    for (const auto& [test, type] : ACCOUNTS) {
        const std::string replacement = type == DSObjectType_Computer
                                            ? "(objectcategory=serviceconnectionpoint)"
                                            : markerTest(getCategoryForType(type));
        if (replaceFirst(filter, test, replacement)) return type;
    }

    std::string category = extractAttrValue(PN::AD_OBJECTCLASS, filter);
    if (category.empty()) category = extractAttrValue(PN::AD_OBJECTCATEGORY, filter);
    const DSObjectType type = getTypeForCategory(category);
    if (isNisMapType(type)) return type;
    const char* reason = category.empty()
                             ? "Can't determine category or objectClass from search filter: "
                         : type <= DSObjectType_Computer
                             ? "filter too complex for Zone search: "
                             : "filter must specify an well-know NIS or RFC2307 objectCategory: ";
    throw LDAPException(reason + filter, LDAP_FILTER_ERROR);
}

SchemaSearch VXQSchema::transformSchemaSearchFilter(std::string_view attribute,
                                                    std::string_view filter,
                                                    const AttributeList& requested) {
    return transformFilter(
        attribute, filter,
        requested, [&](ExtType type) -> const auto& { return getExtensionAttrMap(nullptr, type); });
}

SchemaSearch VXQSchema::transformFilter(
    std::string_view attribute, std::string_view filter, const AttributeList& requested,
    const std::function<const SchemaAttrMap&(ExtType)>& rowsOf) {
    SchemaSearch search{.filter = std::string(filter)};
    LOG(logger, DEBUG, "Transforming zoneSearch filter %s", search.filter.c_str());
    const DSObjectType type = search.objectType = getSearchFilterCategory(search.filter);
    if (type == DSObjectType_Shadow || isNisMapType(type)) {
        transformNisSearch(*this, search, requested);
        return search;
    }

    const SchemaAttrMap& rows = rowsOf(accountType(type));
    search.unixNameIteration =
        type != DSObjectType_Computer && asksForAnyUnixName(attribute, filter);
    if (attribute.empty()) return search;

    requireTestOf(attribute, rows, search);
    search.filter = TestRewriter(rows, filter, search).rewrite();
    if (search.ranges.empty()) return search;
    removeEmptyConjunctions(search.filter);
    const std::string all = getEnumerationFilter(type);
    if (search.filter == "(&" + all + ")") search.filter = all;
    return search;
}

}  // namespace zorv
