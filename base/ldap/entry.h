// An entry as it came from the server, read attribute by attribute.
#pragma once

#include <ldap.h>

#include <memory>
#include <string_view>
#include <vector>

#include "base/ldap/handles.h"
#include "base/object/object.h"

namespace zorv {

class LdapEntry final {
public:
    // `message` must outlive the entry. This and `next` throw LDAPException when it is malformed.
    LdapEntry(LDAP* handle, LDAPMessage* message);

    std::string_view dn() const { return m_dn; }

    // Moves on to the next attribute. Returns false after the last one.
    bool next();
    // The name of the current attribute, with its options: "member;range=0-1499".
    std::string_view name() const { return m_name; }
    std::vector<std::string_view> values() const;

private:
    void require(int result) const;

    LDAP* const m_handle;
    LDAPMessage* const m_message;
    std::string_view m_dn;
    std::unique_ptr<BerElement, void (*)(BerElement*)> m_reader;
    std::string_view m_name;
    LdapMemory<berval> m_values;
};

}  // namespace zorv
