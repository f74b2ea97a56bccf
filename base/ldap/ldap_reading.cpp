// The reading operations of LDAPBinding.

#include <ldap.h>

#include <algorithm>
#include <iterator>
#include <sstream>

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/ldap/ldap_binding.h"
#include "base/ldap/ldap_connection.h"
#include "base/ldap/paged_search.h"
#include "base/ldap/range.h"

namespace zorv {

static LogCategory logger("base.bind.ldap");

namespace {

constexpr int GLOBAL_CATALOG_PORT = 3268;

std::string valueFor(std::string_view value, ExtendedDN extendedDNs) {
    const bool extended = value.starts_with("<GUID=") || value.starts_with("<SID=");
    return extended && extendedDNs == ExtendedDN::strip ? DN::dnFromExtendedDN(value)
                                                        : std::string(value);
}

// Extends `filter` to leave out replication conflicts: objects that were renamed because two
// controllers created the same name. Their new names hold a line feed and "CNF:".
std::string ignoreReplicationErrors(const LdapConnection& server, const std::string& filter) {
    if (server.transport() == Transport::udp ||
        !Props().getBool(PN::LDAP_USE_CONFLICT_FILTER, true))
        return filter;
    return "(&" + filter + "(!(|(cn=*\\0ACNF:*)(ou=*\\0ACNF:*))))";
}

// The connection's default controls, followed by the control that asks for a page.
class PageControls final {
public:
    PageControls(LDAP* handle, unsigned pageSize, const std::string& cookie) {
        LDAPControl** defaults = nullptr;
        ldap_get_option(handle, LDAP_OPT_SERVER_CONTROLS, &defaults);
        m_defaults.reset(defaults);
        for (; defaults && *defaults; ++defaults) m_list.push_back(*defaults);

        berval bytes{cookie.size(), const_cast<char*>(cookie.data())};
        LDAPControl* paging = nullptr;
        constexpr int CRITICAL = 1;
        const int result = ldap_create_page_control(handle, static_cast<ber_int_t>(pageSize),
                                                    &bytes, CRITICAL, &paging);
        if (result != LDAP_SUCCESS) throw LDAPException("ldap_create_control", result);
        m_paging.reset(paging);
        m_list.insert(m_list.end(), {paging, nullptr});
    }

    LDAPControl** list() { return m_list.data(); }

private:
    LdapControls m_defaults;
    LdapControl m_paging;
    std::vector<LDAPControl*> m_list;
};

void readPageControl(LDAP* handle, LDAPControl** controls, SearchProgress& progress) {
    progress.cookie.clear();
    if (!controls) return;
    LDAPControl* paging = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr);
    if (!paging) throw BaseException("No paged control", 1);
    berval cookie{};
    ber_int_t estimate = 0;
    const int result = ldap_parse_pageresponse_control(handle, paging, &estimate, &cookie);
    const LdapMemory<char> release(cookie.bv_val);
    if (result != LDAP_SUCCESS) throw LDAPException("ber scanf in paged result", result);
    progress.estimate = estimate;
    progress.cookie.assign(cookie.bv_val, cookie.bv_len);
}

// Appends the entry's values of the attribute `name` to `into`, and returns their range. Returns
// nothing when the entry has no such values.
std::optional<ValueRange> takeValues(LdapEntry& entry, std::string_view name,
                                     ExtendedDN extendedDNs, ADAttribute::Values& into) {
    bool known = true;
    while (entry.next()) {
        // The entry may also list the bare name, without values, beside the ranged one.
        const auto range = matchAttributeRange(name, entry.name());
        known = known && range;
        const auto values = entry.values();
        if (!range || values.empty()) continue;
        for (const std::string_view value : values) into.push_back(valueFor(value, extendedDNs));
        return range;
    }
    if (!known) throw BadDataException("Invalid object attribute " + std::string(name), 0);
    return std::nullopt;
}

}  // namespace

ADObject LDAPBinding::makeObject(LdapEntry& entry, ExtendedDN extendedDNs) const {
    const ADObject object(entry.dn());
    object["_dn"].setClean();
    ADAttribute& server = object["_server"];
    server = getServer();
    server.setClean();
    while (entry.next()) {
        const std::vector<std::string_view> values = entry.values();
        if (values.empty()) continue;
        const std::string_view name = entry.name().substr(0, entry.name().find(';'));
        ADAttribute& attribute = object[name];
        if (matchAttributeRange(name, entry.name()) != ValueRange()) {
            LOG(logger, DEBUG, "Unexpected data truncation in %s attr=%s", object.dn().c_str(),
                attribute.name().c_str());
            attribute.truncated(true);
        }
        for (const std::string_view value : values)
            attribute.addVal(valueFor(value, extendedDNs), ADAttribute::From::directory);
    }
    if (logger.isLevelEnabled(Logger::TRACE)) {
        std::ostringstream text;
        object.dump(text);
        LOG(logger, TRACE, "Make Object %s", text.str().c_str());
    }
    return object;
}

ADObjectList LDAPBinding::readEntries(const std::string& task, SearchRequest request) {
    const Lock hold(m_mutex);
    LdapConnection& server = connection(task);
    request.filter = ignoreReplicationErrors(server, request.filter);
    ADObjectList objects;
    const auto end = server.search(request, m_timeout, nullptr, [&](LdapEntry& entry) {
        objects.push_back(makeObject(entry, request.extendedDNs));
    });
    if (end.code != LDAP_SUCCESS) fail(task, end.code);
    return objects;
}

ADObject LDAPBinding::fetch(const FetchRequest& request) {
    LOG_DIAG(logger, "%s fetch dn=\"%s\" filter=\"%s\" timeout=%ld", getServer().c_str(),
             request.dn.c_str(), request.filter.c_str(),
             std::chrono::floor<std::chrono::seconds>(getTimeout()).count());
    const ADObjectList found =
        readEntries("fetch " + request.dn, {.filter = request.filter,
                                            .base = request.dn,
                                            .attributes = request.attributes,
                                            .scope = Scope::base,
                                            .extendedDNs = request.extendedDNs});
    return found.size() == 1 ? found.front() : nullptr;
}

ADObjectList LDAPBinding::children(const ADObject& parent, const AttributeList& attributes) {
    const std::string dn = parent.dn();
    return readEntries("children of " + dn,
                       {.base = dn, .attributes = attributes, .scope = Scope::oneLevel});
}

ADObjectList LDAPBinding::readPage(SearchRequest request, std::optional<unsigned> pageSize,
                                   SearchProgress& progress) {
    LdapConnection& server = connection("search");
    if (request.base.empty() && server.port() != GLOBAL_CATALOG_PORT)
        request.base = m_defaultNamingContext;
    request.filter = ignoreReplicationErrors(server, request.filter);
    const size_t limit = request.sizeLimit > 0 ? request.sizeLimit : SIZE_MAX;

    for (;;) {
        std::optional<PageControls> controls;
        const unsigned size = std::min(pageSize.value_or(0), progress.largestPage);
        if (pageSize) controls.emplace(server.handle(), size, progress.cookie);
        ADObjectList objects;
        const auto end = server.search(
            request, m_searchTimeout, controls ? controls->list() : nullptr,
            [&](LdapEntry& entry) { objects.push_back(makeObject(entry, request.extendedDNs)); });
        const bool full = progress.received + objects.size() >= limit;
        // Servers ignore the paging control when the page size reaches the size limit (RFC 2696).
        const bool tooLarge = end.code == LDAP_ADMINLIMIT_EXCEEDED ||
                              (end.code == LDAP_SIZELIMIT_EXCEEDED && !full && size >= limit);
        if (tooLarge && size > 1) {
            progress.largestPage = size / 2;
            continue;
        }
        if (end.code != LDAP_SUCCESS && !(end.code == LDAP_SIZELIMIT_EXCEEDED && full))
            fail(end.step, end.code);
        if (pageSize) readPageControl(server.handle(), end.controls.get(), progress);
        progress.connection = server.id();
        if (full) objects.resize(limit - progress.received);
        progress.received += objects.size();
        progress.done = full || progress.cookie.empty();
        return objects;
    }
}

ADObjectList LDAPBinding::search(const SearchRequest& request) {
    LOG_DIAG(logger, "%s search base=\"%s\" filter=\"%s\"", getServer().c_str(),
             request.base.c_str(), request.filter.c_str());
    constexpr unsigned PAGE_SIZE = 1000;
    const Lock hold(m_mutex);
    ADObjectList found;
    SearchProgress progress;
    while (!progress.done) {
        ADObjectList page =
            readPage(request, request.paged ? std::optional(PAGE_SIZE) : std::nullopt, progress);
        std::ranges::move(page, std::back_inserter(found));
    }
    return found;
}

PagedObjectList LDAPBinding::pagedSearch(unsigned pageSize, const SearchRequest& request) {
    auto search = std::make_shared<PagedObjectListImpl>(shared_from_this(), request, pageSize);
    doPagedSearch(*search, pageSize);
    return search;
}

void LDAPBinding::checkConnectionOf(const SearchProgress& search) {
    if (!search.cookie.empty() && connection("search").id() != search.connection)
        throw LDAPException("search : the connection was lost between two pages", LDAP_SERVER_DOWN);
}

void LDAPBinding::doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) {
    LOG_DIAG(logger, "%s pagedSearch base=\"%s\" filter=\"%s\"", getServer().c_str(),
             search.request.base.c_str(), search.request.filter.c_str());
    const Lock hold(m_mutex);
    checkConnectionOf(search);
    search.objects = readPage(search.request, pageSize, search);
}

void LDAPBinding::getAttributeValues(const ADObject& object, const std::string& name,
                                     ExtendedDN extendedDNs) {
    const std::string base = object.guid().isNull() ? object.dn() : object.guid().toDN();
    const std::string task =
        "getAttributeValues search for '" + base + "'(dn:" + object.dn() + ") failed";
    LOG(logger, DEBUG, "%s: getattribute name=%s", getServer().c_str(), name.c_str());
    const Lock hold(m_mutex);
    LdapConnection& server = connection(task);
    ADAttribute::Values values;
    std::string wanted = name;
    for (uint64_t next = 0;;) {
        bool exists = false;
        std::optional<ValueRange> part;
        const auto end = server.search({.base = base, .attributes = {wanted}, .scope = Scope::base},
                                       m_timeout, nullptr, [&](LdapEntry& entry) {
                                           exists = true;
                                           part = takeValues(entry, name, extendedDNs, values);
                                       });
        if (end.code != LDAP_SUCCESS) fail(task, end.code);
        if (!exists) fail(task, LDAP_NO_SUCH_OBJECT);
        if (!part) break;
        // Any other range would leave values out, or make this loop endless.
        if (part->low != next || part->high.value_or(next) < next)
            throw BadDataException("the server sent " + rangedAttributeName(name, *part) +
                                   " when asked for " + wanted);
        if (!part->high) break;
        next = *part->high + 1;
        wanted = rangedAttributeName(name, {next, std::nullopt});
    }
    ADAttribute& attribute = object[name];
    for (std::string& value : values)
        attribute.addVal(std::move(value), ADAttribute::From::directory);
    attribute.truncated(false);
}

}  // namespace zorv
