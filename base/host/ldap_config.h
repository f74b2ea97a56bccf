// The host's LDAP client files, and the configuration of the product's own slapd.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

// Appends the search base and the machine's credential cache and keytab to a client's configuration
// file, which is created when it is missing. Its old content becomes the backup. A full disk is
// logged; throws SystemException when a file can't be created or renamed.
void updateLDAPConfig(std::string_view baseDN, const std::string& path);

// Runs the script that edits slapd.conf. Returns 0 when it succeeded or `quorad.autoedit.slapd` is
// false.
int applySlapdConf();

}  // namespace zorv
