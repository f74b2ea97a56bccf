// Owners for what the LDAP library allocates.
#pragma once

#include <ldap.h>

#include <memory>

namespace zorv {

template <auto release>
struct LdapRelease {
    template <class Thing>
    void operator()(Thing* thing) const {
        release(thing);
    }
};

using LdapMessage = std::unique_ptr<LDAPMessage, LdapRelease<ldap_msgfree>>;
using LdapControl = std::unique_ptr<LDAPControl, LdapRelease<ldap_control_free>>;
using LdapControls = std::unique_ptr<LDAPControl*, LdapRelease<ldap_controls_free>>;
// Owns a text, or anything else that is one block of memory.
template <class Thing>
using LdapMemory = std::unique_ptr<Thing, LdapRelease<ldap_memfree>>;
// Frees a null-terminated list of texts.
inline void releaseTexts(char** texts) { ldap_memvfree(reinterpret_cast<void**>(texts)); }
using LdapTexts = std::unique_ptr<char*, LdapRelease<releaseTexts>>;

}  // namespace zorv
