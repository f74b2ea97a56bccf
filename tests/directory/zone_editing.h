// For tests: changes to the accounts and zones of the sample domain.
#pragma once

#include <string>

#include "base/kerberos/test_domain.h"

namespace zorv {

// Like `inDirectory`, with these functions. Accounts are given by their account names.
inline std::string editZones(const std::string& script) {
    return inDirectory(R"py(
import ldb
from samba.dcerpc import security
from samba.ndr import ndr_pack, ndr_unpack
STAFF = "OU=Staff,DC=corp,DC=test"

def account(name, *attributes):
    return sam.search(expression="sAMAccountName=" + name, attrs=list(attributes))[0]

def change(dn, **values):
    sam.modify(ldb.Message.from_dict(sam, dict(values, dn=str(dn)), ldb.FLAG_MOD_REPLACE))

def add_user(name, *groups):
    sam.add({"dn": "CN=%s,%s" % (name, STAFF), "objectClass": "user", "sAMAccountName": name})
    for group in groups:
        sam.add_remove_group_members(group, [name])

def add_group(name):
    sam.add({"dn": "CN=%s,%s" % (name, STAFF), "objectClass": "group", "sAMAccountName": name})

# In a classic zone, the name of a profile is the Unix name.
def profile_dn(kind, name, zone="classic"):
    return "CN=%s,CN=%ss,CN=%s,OU=Zones,DC=corp,DC=test" % (name, kind, zone)

def add_profile(kind, name, owner, zone, items):
    if owner:
        sid = account(owner, "objectSid")["objectSid"][0]
        items["parentLink"] = ndr_unpack(security.dom_sid, sid)
    sam.add({"dn": profile_dn(kind, name, zone), "objectClass": "serviceConnectionPoint",
             "displayName": "$Zorv%sVersion%d" % (kind, 2 if zone == "classic" else 4),
             "keywords": ["%s:%s" % item for item in items.items()]})

def user_profile(name, owner, uid, zone="classic", **items):
    defaults = dict(uid=uid, gid=20001, home="/home", shell="/bin/sh", gecos="-")
    defaults.update({"unix_enabled": True} if zone == "classic" else {"login": name})
    add_profile("User", name, owner, zone, dict(defaults, **items))

def group_profile(name, owner, gid):
    add_profile("Group", name, owner, "classic", dict(gid=gid))
)py" + script);
}

}  // namespace zorv
