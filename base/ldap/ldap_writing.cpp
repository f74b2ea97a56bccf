// The writing operations of LDAPBinding.

#include <ldap.h>

#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/ldap/ldap_binding.h"
#include "base/ldap/ldap_connection.h"
#include "base/ldap/names.h"

namespace zorv {

static LogCategory logger("base.bind.ldap");

namespace {

// Whether the attribute is one of our own, which are never sent to the directory.
bool isLocal(std::string_view name) { return name.starts_with('_'); }

// A list of modifications in the form that the library takes. It points into the attributes, which
// must outlive it.
class Changes final {
public:
    void add(int operation, const std::string& name, const ADAttribute& attribute) {
        Change& change = m_changes.emplace_back();
        for (const std::string& value : attribute)
            change.values.push_back({value.size(), const_cast<char*>(value.data())});
        for (berval& value : change.values) change.list.push_back(&value);
        change.list.push_back(nullptr);
        change.record.mod_op = operation | LDAP_MOD_BVALUES;
        change.record.mod_type = const_cast<char*>(name.c_str());
        change.record.mod_bvalues = change.list.data();
    }

    size_t size() const { return m_changes.size(); }
    bool empty() const { return m_changes.empty(); }

    std::vector<LDAPMod*> list() {
        std::vector<LDAPMod*> list;
        for (Change& change : m_changes) list.push_back(&change.record);
        list.push_back(nullptr);
        return list;
    }

private:
    struct Change {
        std::vector<berval> values;
        std::vector<berval*> list;
        LDAPMod record{};
    };
    std::vector<Change> m_changes;
};

void setClean(const ADObject& object) {
    for (auto& [name, attribute] : object) attribute.setClean();
}

}  // namespace

void LDAPBinding::change(const std::string& task, const char* call, const std::string& dn,
                         const std::function<int(ldap*, int*)>& send) {
    const Lock hold(m_mutex);
    LdapConnection& server = connection(task);
    const Deadline deadline = Deadline::after(m_timeout);
    server.setDeadline(deadline);
    int id;
    int code = send(server.handle(), &id);
    if (code != LDAP_SUCCESS) fail(task, code);

    const std::string request = call + (" " + dn);
    const LdapMessage message = server.receive(id, LDAP_MSG_ALL, deadline, code);
    if (!message) fail(code == LDAP_TIMEOUT ? request : "ldap_result " + request, code);
    char** found = nullptr;
    const int parsed = ldap_parse_result(server.handle(), message.get(), &code, nullptr, nullptr,
                                         &found, nullptr, 0);
    const LdapTexts referrals(found);
    if (parsed != LDAP_SUCCESS) code = parsed;
    if (code == LDAP_REFERRAL && found && *found) throw LDAPReferralException(*found, code);
    if (code == LDAP_REFERRAL) fail("No ldap referrals supplied for " + request, code);
    if (code != LDAP_SUCCESS) fail("ldap_result2error " + request, code);
}

void LDAPBinding::add(const ADObject& object) {
    const std::string dn = object.dn();
    LOG_DIAG(logger, "%s add dn=\"%s\"", getServer().c_str(), dn.c_str());
    Changes attributes;
    for (const auto& [name, attribute] : object)
        if (!isLocal(name) && !attribute.empty()) attributes.add(LDAP_MOD_ADD, name, attribute);
    change("add " + dn, "ldap_add_ext", dn, [&](LDAP* handle, int* id) {
        // Send no controls: the connection's default controls concern reading.
        LDAPControl* none[] = {nullptr};
        return ldap_add_ext(handle, dn.c_str(), attributes.list().data(), none, nullptr, id);
    });
    setClean(object);
}

void LDAPBinding::update(const ADObject& object, Modification modification) {
    const std::string dn = object.dn();
    Changes changes;
    for (const auto& [name, attribute] : object) {
        if (!attribute.isDirty()) continue;
        if (isLocal(name)) {
            LOG(logger, DEBUG, "ignoring dirty VXQ attribute %s", name.c_str());
            continue;
        }
        int operation = static_cast<int>(modification);
        if (modification == Modification::replaceOrRemove)
            operation = attribute.empty() ? LDAP_MOD_DELETE : LDAP_MOD_REPLACE;
        LOG_DIAG(logger, "update attribute %s", name.c_str());
        changes.add(operation, name, attribute);
    }
    if (changes.empty()) return;
    LOG_DIAG(logger, "%s update dn=\"%s\" %zu dirty attributes", getServer().c_str(), dn.c_str(),
             changes.size());
    change("ldap_modify_ext " + dn, "ldap_modify_ext", dn, [&](LDAP* handle, int* id) {
        return ldap_modify_ext(handle, dn.c_str(), changes.list().data(), nullptr, nullptr, id);
    });
    setClean(object);
}

void LDAPBinding::remove(const ADObject& object, TreeDelete treeDelete) {
    const std::string dn = object.dn();
    LOG_DIAG(logger, "%s remove dn=\"%s\"", getServer().c_str(), dn.c_str());
    change("remove " + dn, "ldap_delete_ext", dn, [&](LDAP* handle, int* id) {
        char type[] = "1.2.840.113556.1.4.805";
        LDAPControl tree{type, {0, nullptr}, 0};
        LDAPControl* controls[] = {&tree, nullptr};
        return ldap_delete_ext(handle, dn.c_str(),
                               treeDelete == TreeDelete::yes ? controls : nullptr, nullptr, id);
    });
}

void LDAPBinding::rename(const ADObject& object, const std::string& newName) {
    const std::string dn = object.dn();
    const bool hasType =
        startsWith(newName, "cn=", Case::ignored) || startsWith(newName, "ou=", Case::ignored);
    const std::string name = (hasType ? "" : "CN=") + newName;
    LOG_DIAG(logger, "%s rename %s -> %s", getServer().c_str(), dn.c_str(), name.c_str());
    change("rename " + dn + " -> " + name, "ldap_rename", dn, [&](LDAP* handle, int* id) {
        return ldap_rename(handle, dn.c_str(), name.c_str(), nullptr, 1, nullptr, nullptr, id);
    });
}

void LDAPBinding::move(const ADObject& object, const std::string& newParent) {
    const std::string dn = object.dn();
    const std::string name = firstRDN(dn);
    change("move " + dn + " to " + newParent + " (rdn " + name + ")", "ldap_rename", dn,
           [&](LDAP* handle, int* id) {
               return ldap_rename(handle, dn.c_str(), name.c_str(), newParent.c_str(), 1, nullptr,
                                  nullptr, id);
           });
}

void LDAPBinding::simpleBind(const std::string& userDN, std::string_view password) {
    const std::string task = "simple_bind user:" + userDN;
    if (password.empty() && !userDN.empty())
        throw LDAPException(task + " : the password is empty", LDAP_INVALID_CREDENTIALS);
    berval credentials{password.size(), const_cast<char*>(password.data())};
    change(task, "ldap_sasl_bind", userDN, [&](LDAP* handle, int* id) {
        return ldap_sasl_bind(handle, userDN.c_str(), LDAP_SASL_SIMPLE, &credentials, nullptr,
                              nullptr, id);
    });
}

}  // namespace zorv
