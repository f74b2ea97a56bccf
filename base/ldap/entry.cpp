#include "base/ldap/entry.h"

#include "base/foundation/exception.h"

namespace zorv {

static std::string_view textOf(const berval& bytes) { return {bytes.bv_val, bytes.bv_len}; }

LdapEntry::LdapEntry(LDAP* handle, LDAPMessage* message)
    : m_handle(handle), m_message(message), m_reader(nullptr, [](BerElement* reader) {
          // The bytes belong to the message.
          ber_free(reader, 0);
      }) {
    berval dn{};
    BerElement* reader = nullptr;
    const int result = ldap_get_dn_ber(handle, message, &reader, &dn);
    m_reader.reset(reader);
    require(result);
    m_dn = textOf(dn);
}

void LdapEntry::require(int result) const {
    if (result != LDAP_SUCCESS) throw LDAPException("make object", result);
}

bool LdapEntry::next() {
    berval name{};
    berval* values = nullptr;
    const int result = ldap_get_attribute_ber(m_handle, m_message, m_reader.get(), &name, &values);
    m_values.reset(values);
    require(result);
    m_name = textOf(name);
    return name.bv_val != nullptr;
}

std::vector<std::string_view> LdapEntry::values() const {
    std::vector<std::string_view> values;
    for (const berval* value = m_values.get(); value && value->bv_val; ++value)
        values.push_back(textOf(*value));
    return values;
}

}  // namespace zorv
