// For tests: a second domain of the sample forest, eu.corp.test. The sample controllers can't serve
// one, so its objects are made in the database of dc1, and only the global catalog shows them: any
// other search meets a referral or nothing. The domain itself has no controller that answers.
#pragma once

#include <sys/socket.h>

#include <netinet/in.h>

#include "tests/directory/search_hook.h"

namespace zorv {

// Whether the search goes to a global catalog.
inline bool isCatalogSearch(LDAP* ldap) {
    int socket = -1;
    ldap_get_option(ldap, LDAP_OPT_DESC, &socket);
    sockaddr_in peer{};
    socklen_t size = sizeof peer;
    getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size);
    return ntohs(peer.sin_port) == 3268;
}

// Makes the domain with the user emma and the universal group "euros", which has emma, ann and this
// host as members. To be called once in a program.
inline void addChildDomain() {
    inDirectory(R"py(
from samba.dcerpc import misc, security
from samba.ndr import ndr_pack
domain = "DC=eu,DC=corp,DC=test"
def add(dn, object_class, rid="", **values):
    # The description marks what is hidden, and so do parts of the SID and of the GUID.
    sam.add({"dn": dn, "objectClass": object_class, "adminDescription": "eu.corp.test",
             "objectSid": ndr_pack(security.dom_sid("S-1-5-21-238-238-238" + rid)),
             "objectGUID": ndr_pack(misc.GUID("eeeeeeee-eeee-eeee-0000-00000000" + (rid[1:] or "0000"))),
             **values}, ["relax:0", "provision:0"])
add(domain, "domainDNS")
add("CN=emma," + domain, "user", "-1101", sAMAccountName="emma", userPrincipalName="emma@eu.corp.test")
add("CN=euros," + domain, "group", "-1102", sAMAccountName="euros", groupType="-2147483640",
    member=["CN=emma," + domain, "CN=ann,OU=Staff,DC=corp,DC=test", "CN=host1,CN=Computers,DC=corp,DC=test"])
)py");
    visibilityHook.fill([](LDAP* ldap, std::string_view base, int scope, std::string& filter) {
        if (isCatalogSearch(ldap)) return LDAP_SUCCESS;
        std::string target = lower(base);
        std::erase(target, '-');
        for (const char* mark :
             {"dc=eu,dc=corp,dc=test", "eeeeeeeeeeeeeeee", "ee000000ee000000ee000000"})
            if (target.find(mark) != target.npos) return LDAP_REFERRAL;
        if (scope != LDAP_SCOPE_BASE)
            filter = "(&" + filter + "(!(adminDescription=eu.corp.test)))";
        return LDAP_SUCCESS;
    });
}

inline const std::string EUROS_SID = "S-1-5-21-238-238-238-1102";

}  // namespace zorv
