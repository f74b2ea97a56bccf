// Reading and changing keytabs, the files that hold the keys of principals. The Kerberos library
// handles the file format.
//
// In all functions, an empty `path` means the host's keytab. A kvno is a key version number.
#pragma once

#include <krb5.h>

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/shredder.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/handles.h"
#include "safe/descriptor.h"
#include "safe/replace_file.h"

namespace zorv {

using KerberosKeytabEntry = KerberosContents<krb5_keytab_entry, krb5_free_keytab_entry_contents>;
using KeytabKeys = std::map<krb5_enctype, Shredder>;

// Returns the path of the host's keytab: `quorad.krb5.keytab`, by default "/etc/krb5.keytab".
std::string hostKeytabPath();
// Returns the name ("WRFILE:PATH") under which the library opens the file for reading and writing.
std::string GetKeytabPath(const std::string& path = {});
// Returns a handle for the keytab without reading it. Throws IOException when the name is invalid.
KerberosKeytabHolder openKeytab(krb5_context context, const std::string& path = {});

// Returns all entries in the order of the file. Throws KerberosException, also when the file is
// missing.
std::vector<KerberosKeytabEntry> readKeytab(krb5_context context, krb5_keytab keytab);

// A change to a keytab file. The change is made in a private copy, and reaches the file only when
// `commit` is called. Callers must not change one file concurrently, since the last commit wins.
class KerberosKeytab final {
public:
    // The file need not exist. Throws SystemException, or IOException, when it can't be read.
    explicit KerberosKeytab(krb5_context context, const std::string& path = {});

    // The working copy, which includes the uncommitted changes.
    operator krb5_keytab() const { return m_keytab; }

    // Adds an entry with the current time as its timestamp. Throws KerberosException.
    void add(krb5_const_principal principal, krb5_kvno kvno, krb5_enctype enctype,
             std::string_view key);
    // Removes an entry; a missing entry is no error. Throws KerberosException.
    void remove(const krb5_keytab_entry& entry);

    // Replaces the file atomically by the working copy, keeping owner and mode. More changes may
    // follow. Throws SystemException, and the file is then unchanged.
    void commit();

private:
    krb5_context m_context;
    std::string m_path;
    FileReplacement::Attributes m_attributes;
    // The file's access control list, by which services may read it; mostly empty.
    std::string m_acl;
    bool m_isNew = false;
    bool m_isChanged = false;
    // The working copy is a file in memory, where the library's many small writes are cheap and
    // leave no keys on disk.
    Descriptor m_copy;
    KerberosKeytabHolder m_keytab;
};

// Returns the kvno of the most recently written entry of `principal`, or of any principal when that
// is empty. This need not be the highest kvno, since the count restarts when a computer joins
// again. Returns 0 when there is no entry or no file. This and the next three functions throw
// KerberosException.
krb5_kvno lastKvnoKrb5Keytab(krb5_context context, const std::string& path,
                             const std::string& principal = {});
// Returns one key of version `kvno` for each enctype. An empty `principal` means any principal.
KeytabKeys getKeytabKeys(krb5_context context, const std::string& path, krb5_kvno kvno,
                         const std::string& principal = {});
// Returns the keys of the most recently written version, of any principal.
KeytabKeys getLatestKeytabKeys(krb5_context context, const std::string& path);
// Returns the enctypes for which the keytab has a key of `principal` with version `kvno`.
EnctypeList GetEncTypesInKeytab(krb5_context context, const std::string& path, krb5_kvno kvno,
                                const std::string& principal);

// Controllers accept a name in any letter case, but the library finds keys only by the exact name.
// The next two functions make up for that.
//
// Returns `principal` in the letter case of its newest entry in the keytab, or unchanged when it
// has no entry. A logon with a key of the keytab needs this.
KerberosPrincipal spellingInKeytab(krb5_context context, krb5_const_principal principal,
                                   const std::string& path = {});
// Returns the host's keys for `principal`, also those under other spellings, in a keytab in memory
// that has them under `principal` itself. Clients' tickets need this: after a change of spelling,
// the keys of older tickets still stand under the former one. Throws KerberosException.
KerberosKeytabHolder openKeysOf(krb5_context context, krb5_const_principal principal);

// Return the principal of this computer's account, such as "host1$@CORP.TEST". Both throw
// IOException when the host has not joined a domain.
std::string getComputerPrincipal();
KerberosPrincipal snameToPrincipal(krb5_context context);

// The name and key with which the computer sets up a NETLOGON secure channel.
struct HostKey {
    std::string accountName;
    // The RC4 key, which is the NT hash of the computer's password.
    Shredder key;
};
// Reads the computer's newest RC4 key from the host's keytab. With `samName` the account name is
// "host1$", otherwise "host1". Throws IOException when the host has not joined, and
// KerberosException when the key is missing.
HostKey getHostKeytabEntry(bool samName);

}  // namespace zorv
