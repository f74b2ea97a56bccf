// Kerberos encryption types (enctypes): their names, and the lists that requests ask for.
#pragma once

#include <krb5.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/kerberos/handles.h"

namespace zorv {

using EnctypeList = std::vector<krb5_enctype>;

// The default of `quorad.krb5.tkt.encryption.types` and `quorad.krb5.permitted.encryption.types`.
// Single DES is listed only for other programs that read krb5.conf.
inline constexpr char DEFAULT_ENCTYPES[] =
    "aes256-cts aes128-cts arcfour-hmac-md5 des-cbc-md5 des-cbc-crc";

// Returns the enctype of a name or alias, or nothing for an unknown name. Unlike the Kerberos
// library, it still knows the names of single DES.
std::optional<krb5_enctype> enctypeFromName(const std::string& name);
// Like `enctypeFromName`, and logs a warning for an unknown name.
std::optional<krb5_enctype> EncStrToEncType(const std::string& name);
// Returns the full name, such as "aes256-cts-hmac-sha1-96", or an empty string for an unknown type.
std::string enctypeName(krb5_enctype enctype);
bool isSingleDes(krb5_enctype enctype);
// Whether the enctype is one of the two AES types with SHA-1, which Active Directory uses.
bool isAES(krb5_enctype enctype);

// Whether keys of the enctype can be used. Single DES and enctypes that FIPS mode forbids can't;
// the log then says that the enctype is ignored.
bool isUsableEnctype(krb5_enctype enctype);
// Throws FipsNonCompliantException when FIPS mode forbids the enctype.
void requireAllowedEnctype(krb5_enctype enctype);

// Appends `enctype` unless the list already contains it.
void addUniqueEnctype(EnctypeList& enctypes, krb5_enctype enctype);

// Returns the usable enctypes of `quorad.krb5.tkt.encryption.types`, in the configured order.
EnctypeList readKrb5EncListFromConf();

// Returns the configured enctypes for requests to `domain`; an empty name means the joined domain.
// AES is left out when the functional level of that domain or of the joined domain is below Windows
// Server 2008. Throws ConfFileException when no enctype is left.
EnctypeList getKrb5EncList(const std::string& domain);

// Whether all usable enctypes of the configuration are AES types.
bool machineSupportAESOnly();
// Whether the OS version in the computer object gets the Windows 7 prefix; see
// `quorad.os.version.use.win7prefix`.
bool useWin7OSVersionPrefix();

// Derives the key of an enctype from password and salt. Throws KerberosException, or
// FipsNonCompliantException when FIPS mode forbids the enctype.
KerberosKeyblock deriveKey(krb5_context context, krb5_enctype enctype, std::string_view password,
                           std::string_view salt);

}  // namespace zorv
