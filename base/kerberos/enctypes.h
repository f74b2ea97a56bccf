// Kerberos encryption types: their names, and which of them are asked for.
#pragma once

#include <krb5.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/kerberos/handles.h"

namespace zorv {

using EnctypeList = std::vector<krb5_enctype>;

// What the configuration's lists of enctypes hold when they aren't set. Single DES is in them for
// other programs that read krb5.conf.
inline constexpr char DEFAULT_ENCTYPES[] =
    "aes256-cts aes128-cts arcfour-hmac-md5 des-cbc-md5 des-cbc-crc";

// Knows single DES too, which the Kerberos library has given up.
std::optional<krb5_enctype> enctypeFromName(const std::string& name);
// The same, and warns of a name that makes no sense.
std::optional<krb5_enctype> EncStrToEncType(const std::string& name);
// The long name, "aes256-cts-hmac-sha1-96"; empty for an unknown type.
std::string enctypeName(krb5_enctype enctype);
bool isSingleDes(krb5_enctype enctype);
// With SHA-1, which is what the directory knows.
bool isAES(krb5_enctype enctype);

// False for single DES and for what is forbidden; the log then says that it is left out.
bool isUsableEnctype(krb5_enctype enctype);
// Throws FipsNonCompliantException when FIPS mode forbids the enctype.
void requireAllowedEnctype(krb5_enctype enctype);

// Unless it is in the list.
void addUniqueEnctype(EnctypeList& enctypes, krb5_enctype enctype);

// What the configuration names, in its order, without what is misspelt, forbidden or single DES.
EnctypeList readKrb5EncListFromConf();

// The same for requests to a domain (the joined one when the name is empty), without AES where that
// domain or the joined one is too old for it. Throws ConfFileException when nothing is left.
EnctypeList getKrb5EncList(const std::string& domain);

// Whether only AES is configured.
bool machineSupportAESOnly();
// Whether the directory is told this host's operating system with the prefix of Windows 7.
bool useWin7OSVersionPrefix();

// The key that a password gives. Throws KerberosException, and FipsNonCompliantException for an
// enctype that is forbidden.
KerberosKeyblock deriveKey(krb5_context context, krb5_enctype enctype, std::string_view password,
                           std::string_view salt);

}  // namespace zorv
