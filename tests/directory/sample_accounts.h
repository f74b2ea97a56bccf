// For tests: makes and changes accounts in the sample domain, and asks its controller about them.
// Accounts are named by their cn. New ones are in OU=Staff.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "base/dns/test_daemon.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/kerberos/test_domain.h"
#include "base/object/object.h"

namespace zorv {

using Texts = std::vector<std::string>;

inline const std::string SAMPLE_PASSWORD = "Sample.pass1";

// Runs Python on dc1's database with the functions below, and returns the words it prints, sorted.
inline Texts withAccounts(const std::string& script) {
    Texts words = tokenize(inDirectory(R"py(
import ldb
from samba.dcerpc.security import dom_sid
from samba.ndr import ndr_unpack
GLOBAL, LOCAL, UNIVERSAL = -2147483646, -2147483644, -2147483640
def dn(name):
    return name if name[0] == "<" else str(sam.search(expression=f"(&(cn={name})(objectSid=*))")[0].dn)
def values(name, attribute):
    return list(sam.search(dn(name), ldb.SCOPE_BASE, attrs=[attribute])[0].get(attribute, []))
def text(sid):
    return str(ndr_unpack(dom_sid, sid))
def sid(name):
    return text(values(name, "objectSid")[0])
def change(name, attribute, value, how="replace"):
    sam.modify_ldif(f"dn: {dn(name)}\nchangetype: modify\n{how}: {attribute}\n{attribute}: {value}")
def join(group, *members):
    for member in members:
        change(group, "member", dn(member), "add")
def leave(group, member):
    change(group, "member", dn(member), "delete")
def profile(name, kind, *keywords, account_sid=None):
    sam.add({"dn": f"CN={name},CN={kind}s,CN=classic,OU=Zones,DC=corp,DC=test",
             "objectClass": "serviceConnectionPoint", "displayName": f"$Zorv{kind}Version2",
             "keywords": ["parentLink:" + (account_sid or sid(name)), *keywords]})
def unix_user(name, uid, *keywords, account_sid=None):
    profile(name, "User", f"uid:{uid}", "gid:20001", "home:/home/" + name, "shell:/bin/sh",
            "unix_enabled:True", *keywords, account_sid=account_sid)
def user(name, uid=None):
    sam.newuser(name, "Sample.pass1", userou="OU=Staff")
    if uid:
        unix_user(name, uid)
def group(name, kind, *members, gid=None):
    sam.add({"dn": f"CN={name},OU=Staff,DC=corp,DC=test", "objectClass": "group",
             "sAMAccountName": name, "groupType": str(kind)})
    join(name, *members)
    if gid:
        profile(name, "Group", f"gid:{gid}")
def policy(attribute, value):
    sam.modify_ldif(f"dn: DC=corp,DC=test\nchangetype: modify\nreplace: {attribute}\n{attribute}: {value}")
)py" + script),
                           " \n");
    std::ranges::sort(words);
    return words;
}

inline std::string sidOfAccount(const std::string& name) {
    return withAccounts("print(sid('" + name + "'))").at(0);
}

// Makes a user with the sample password in the other forest, and returns the SID.
inline std::string addForeignUser(const std::string& name) {
    return trim(outputOf("$ON_DC3 sh -c 'samba-tool user add " + name + " " + SAMPLE_PASSWORD +
                         " -s /mnt/etc/smb.conf >/dev/null && samba-tool user show " + name +
                         " -s /mnt/etc/smb.conf' | sed -n 's/^objectSid: //p'"));
}

// Makes a group with one member in the other forest, and returns the SID.
inline std::string addForeignGroup(const std::string& name, const std::string& member) {
    return trim(outputOf(VS(R"($ON_DC3 sh -c 'tool() { samba-tool group "$@" -s /mnt/etc/smb.conf; }
        tool add %1$s >/dev/null; tool addmembers %1$s %2$s >/dev/null
        tool show %1$s' | sed -n 's/^objectSid: //p')",
                            name.c_str(), member.c_str())));
}

// Makes a user or a global group in the other forest, with the GUID of our object that has the DN
// `ours`: the administrators there can choose it. Returns the SID.
inline std::string addForeignTwin(const std::string& name, const std::string& ours,
                                  const char* kind = "user") {
    const std::string guid = trim(inDirectory(
        "print(sam.search('" + ours + "', 0, attrs=['objectGUID'])[0]['objectGUID'][0].hex())"));
    return trim(inDirectory(VS(R"py(
from samba.dcerpc import security
from samba.ndr import ndr_unpack
dn = "CN=%1$s,CN=Users,DC=other,DC=test"
sam.add({"dn": dn, "objectClass": "%2$s", "sAMAccountName": "%1$s",
         "objectGUID": bytes.fromhex("%3$s"),
         **({"userAccountControl": "544"} if "%2$s" == "user" else {})}, ["relax:0"])
print(ndr_unpack(security.dom_sid, sam.search(dn, 0)[0]["objectSid"][0])))py",
                               name.c_str(), kind, guid.c_str()),
                            "DC3"));
}

// The values of an attribute; none when the object lacks it.
inline Texts valuesIn(const ADObject& object, const char* name) {
    return object.attributeExists(name) ? object[name].getValues() : Texts();
}

// The code of what the call throws; 0 when it throws nothing.
template <class Call>
int errorCodeOf(Call call) {
    try {
        call();
        return 0;
    } catch (const ZORVException& e) {
        return e.rc();
    }
}

}  // namespace zorv
