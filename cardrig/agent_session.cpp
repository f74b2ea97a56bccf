/*
 * Asks the agent daemon about directory users. The look-ups of the two classes turn an error code
 * into an exception through check, whereas GetSamAccountName and getMappedUsers log what they
 * catch and return an empty or partial result. An AgentSession owns the connection and converts to
 * the raw handle that the library calls take; an AgentObject owns one returned entry and borrows
 * that handle. Strings that the library allocates pass through takeText.
 */
#include "cardrig/agent_session.h"

#include <thread>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/object/object.h"
#include "cardrig/exceptions.h"
#include "partners/libskein.h"

namespace smartcard {
namespace {

using namespace zorv;

LogCategory accountLogger("mac.skeincall");
LogCategory mappingLogger("smartcard.namemapping");

const char* const NO_ATTRIBUTES[] = {nullptr};

void check(int code, const std::string& failure) {
    if (code != VXQ_CODE_SUCCESS) throw VXQ::Exception(code, failure);
}

// Takes ownership of the text. The return value is built before the owner is destroyed, so the
// copy is complete when the library's string is freed. A null pointer gives an empty string.
std::string takeText(char* text) {
    const std::unique_ptr<char, decltype(&vxqFreeString)> owner(text, vxqFreeString);
    return text ? text : "";
}

// Escapes a value for an LDAP filter as RFC 4515 prescribes.
std::string escapedForFilter(std::string_view value) {
    std::string escaped;
    // The explicit length 5 makes the NUL a member of the set; a plain literal would end before
    // it. The value bob (*) becomes bob \28\2a\29.
    for (const char c : value)
        escaped += std::string_view("*()\\\0", 5).find(c) == std::string_view::npos
                       ? std::string(1, c)
                       : VS("\\%02x", c);
    return escaped;
}

std::vector<std::string> readNames(VxqSession* session, VxqSearch* search) {
    int32_t total = 0, read = 0;
    std::vector<std::string> names;
    int code = vxqLdapSearchInfo(search, &total);
    if (code != VXQ_CODE_SUCCESS && code != VXQ_CODE_SEARCH_IN_PROGRESS) {
        LOG(mappingLogger, DEBUG, "vxqLdapSearchInfo failed: %d", code);
        return {};
    }
    if (total <= 0) return {};
    // The code outlives the loop, so that the end of the results can be told from a failure
    // afterwards. Neither loses the names read until then.
    for (VxqObject* entry; (code = vxqLdapSearchNext(search, &entry)) == VXQ_CODE_SUCCESS;) {
        const AgentObject owner(session, entry);
        if (++read > total) {
            LOG(mappingLogger, DEBUG, "Dump Mapped Users failed: total %d but read %d", total,
                read);
            return {};
        }
        char* name = nullptr;
        // An entry without this attribute gives no name but still counts as read, so it causes no
        // mismatch with the total.
        if (vxqGetAttributeStr(session, entry, "_dn", &name) == VXQ_CODE_SUCCESS)
            names.push_back(takeText(name));
    }
    if (code != VXQ_CODE_NO_MORE) LOG(mappingLogger, DEBUG, "vxqLdapSearchNext failed: %d", code);
    if (read != total)
        LOG(mappingLogger, DEBUG, "Dump Mapped Users finished: total %d but read %d", total, read);
    return names;
}

}  // namespace

SamAccount GetSamAccountName(const std::string& name) {
    SamAccount account;
    try {
        LocalRpcSession session("/var/velmorix/daemon", false, false);
        const ADObject user = session.getUserObj(name, 0);
        if (user.isNull()) {
            LOG(accountLogger, DEBUG, "The user is empty\n");
            return {};
        }
        // Both values are fetched before the account is assigned, so an exception from either
        // leaves it empty, with zoned false.
        account = {user.getString(PN::AD_SAMACCOUNTNAME), user.hasValue(PN::ZORV_UNIXNAME)};
    } catch (const std::exception& e) {
        LOG(accountLogger, DEBUG, "Exception seen: %s\n", e.what());
    }
    LOG(accountLogger, DEBUG, "This is the final sam name returned [%s]\n", account.name.c_str());
    return account;
}

std::vector<std::string> getMappedUsers(const std::string& mapping) try {
    AgentSession session;
    for (const int option : {VXQ_OPT_ZONE_SEARCH, VXQ_OPT_APPLY_OVERRIDES, VXQ_OPT_UNIX_ONLY,
                             VXQ_OPT_GROUP_MEMBERSHIP})
        session.setOption(option, 0);
    // The escaping keeps a mapping such as X509:<S>CN=bob (*) one literal value; unescaped, its
    // parentheses and asterisk would act as filter syntax.
    const std::string filter = "(altSecurityIdentities=" + escapedForFilter(mapping) + ")";
    VxqSearch* search = nullptr;
    if (const int code = vxqLdapSearchOpen(session, nullptr, filter.c_str(), nullptr, NO_ATTRIBUTES,
                                           VXQ_SEARCH_SUBTREE, 0, 0, &search)) {
        LOG(mappingLogger, DEBUG, "vxqLdapSearchOpen failed: %d", code);
        return {};
    }
    std::vector<std::string> names = readNames(session, search);
    if (const int code = vxqLdapSearchClose(search))
        LOG(mappingLogger, DEBUG, "vxqLdapSearchClose failed: %d", code);
    return names;
} catch (const VXQ::Exception& e) {
    LOG(mappingLogger, DEBUG, "vxqSessionOpen failed: %d", e.code);
    return {};
}

std::string AgentObject::text(const char* attribute, const std::string& failure) const {
    char* value = nullptr;
    check(vxqGetAttributeStr(m_session, m_object.get(), attribute, &value), failure);
    return takeText(value);
}

std::vector<std::string> AgentObject::texts(const char* attribute,
                                            const std::string& failure) const {
    char** values = nullptr;
    int32_t count = 0;
    check(vxqGetAttributeList(m_session, m_object.get(), attribute, &values, &count), failure);
    // The list is owned once the call has succeeded, and its strings are copied into the vector
    // before the owner frees it.
    const std::unique_ptr<char*, decltype(&vxqFreeStringList)> owner(values, vxqFreeStringList);
    return {values, values + count};
}

uint32_t AgentObject::number(const char* attribute, const std::string& failure) const {
    int32_t value = 0;
    check(vxqGetAttributeInt(m_session, m_object.get(), attribute, &value), failure);
    // The library returns signed values, so a number from 2147483648 on arrives negative: -2
    // becomes 4294967294.
    return static_cast<uint32_t>(value);
}

AgentSession::AgentSession() {
    VxqSession* session = nullptr;
    check(vxqSessionOpen(1, 1, &session), "Could not open VXQ session");
    m_session.reset(session);
}

void AgentSession::setOption(int option, int32_t value) {
    vxqSetOption(*this, option, &value, sizeof value);
}

// Polls once a second, without a limit, while the status call succeeds and says unsettled; a
// failing status call ends the wait as well. The fetch then decides: its object is freed unused,
// and a code other than the two in isUnreachable counts as reached, even if it is another error.
bool AgentSession::reachesDomain() {
    for (int status = 0; vxqGetNetworkStatus(*this, &status) == VXQ_CODE_SUCCESS &&
                         status == VXQ_NETWORK_UNSETTLED;)
        std::this_thread::sleep_for(std::chrono::seconds(1));
    setOption(VXQ_OPT_CHECK_AD_FIRST, 1);
    VxqObject* root = nullptr;
    const int code = vxqLdapFetch(*this, "", "", NO_ATTRIBUTES, &root);
    if (root) vxqFreeObject(root);
    return !isUnreachable(code);
}

AgentObject AgentSession::findUser(const std::string& name, const std::string& failure) {
    VxqObject* user = nullptr;
    check(vxqLookupObjectByName(*this, "Person", name.c_str(), &user), failure);
    return {*this, user};
}

std::string AgentSession::kerberosName(const std::string& samName) {
    char* name = nullptr;
    check(vxqGetKerberosName(*this, samName.c_str(), 1, &name),
          "Could not get kerberos name for user " + samName);
    return takeText(name);
}

}  // namespace smartcard
