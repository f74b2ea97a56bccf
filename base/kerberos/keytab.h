// Keytabs: files with the keys of principals. Only the Kerberos library reads and writes their
// content.
//
// Functions that take a keytab's path mean the host's own keytab by an empty one.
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
// The name under which the library opens the file for reading and writing.
std::string GetKeytabPath(const std::string& path = {});
// Throws IOException when there can't be such a keytab.
KerberosKeytabHolder openKeytab(krb5_context context, const std::string& path = {});

// All entries, in the file's order. Throws KerberosException, also when there is no such file.
std::vector<KerberosKeytabEntry> readKeytab(krb5_context context, krb5_keytab keytab);

// A keytab file that is being changed. Others see nothing of that before `commit`, and nothing at
// all when it isn't called. Two that change one file at the same time must be kept apart by their
// callers: the last commit wins.
class KerberosKeytab final {
public:
    // The file need not exist. Throws SystemException, or IOException, when it can't be read.
    explicit KerberosKeytab(krb5_context context, const std::string& path = {});

    // With the changes.
    operator krb5_keytab() const { return m_keytab; }

    // These throw KerberosException.
    void add(krb5_const_principal principal, krb5_kvno kvno, krb5_enctype enctype,
             std::string_view key);
    // One that isn't there is no error.
    void remove(const krb5_keytab_entry& entry);

    // Puts the changed keytab in the file's place in one step, with the same owner and mode. Throws
    // SystemException, and then the file is as it was. More changes may follow.
    void commit();

private:
    krb5_context m_context;
    std::string m_path;
    FileReplacement::Attributes m_attributes;
    bool m_isNew = false;
    bool m_isChanged = false;
    // In memory, where the library's many small writes cost nothing and leave no keys behind.
    Descriptor m_copy;
    KerberosKeytabHolder m_keytab;
};

// The key version that was written last, of any principal when the name is empty; 0 when there is
// none or no file. It need not be the highest, since a computer that joins again starts anew. These
// throw KerberosException.
krb5_kvno lastKvnoKrb5Keytab(krb5_context context, const std::string& path,
                             const std::string& principal = {});
// One key for each enctype, of any principal when the name is empty.
KeytabKeys getKeytabKeys(krb5_context context, const std::string& path, krb5_kvno kvno,
                         const std::string& principal = {});
KeytabKeys getLatestKeytabKeys(krb5_context context, const std::string& path);
EnctypeList GetEncTypesInKeytab(krb5_context context, const std::string& path, krb5_kvno kvno,
                                const std::string& principal);

// The principal as the host's keytab spells it in the entry that was written last. Controllers know
// an account in any case, but the library finds keys only by the exact name. A principal without
// entries stays as it is.
KerberosPrincipal spellingInKeytab(krb5_context context, krb5_const_principal principal);

// The principal of this computer: its account in the joined domain. These throw IOException when
// the host hasn't joined one.
std::string getComputerPrincipal();
KerberosPrincipal snameToPrincipal(krb5_context context);

// What the computer needs for its secure channel to a controller.
struct HostKey {
    std::string accountName;
    // The RC4 key, which is the NT hash of the computer's password.
    Shredder key;
};
// `samName` gives the name as that of an account, "host1$". Also throws KerberosException.
HostKey getHostKeytabEntry(bool samName);

}  // namespace zorv
