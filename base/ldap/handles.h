// What the LDAP library hands out, released at the end of the scope.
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
// Text, and everything else that is one piece of memory.
template <class Thing>
using LdapMemory = std::unique_ptr<Thing, LdapRelease<ldap_memfree>>;
// Null-terminated lists of texts.
inline void releaseTexts(char** texts) { ldap_memvfree(reinterpret_cast<void**>(texts)); }
using LdapTexts = std::unique_ptr<char*, LdapRelease<releaseTexts>>;

}  // namespace zorv
