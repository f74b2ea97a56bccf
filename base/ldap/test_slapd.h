// For tests: a real directory server on a loopback address of this host.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "base/dns/test_daemon.h"
#include "base/foundation/exception.h"
#include "base/ldap/ldap_binding.h"

namespace zorv {

// An slapd with DC=example,DC=test, which everybody may change. It gives at most 500 entries at a
// time and refuses to make larger pages.
class TestSlapd final {
public:
    // `users` is the number of entries to create below OU=many.
    explicit TestSlapd(int users = 0, const std::string& address = "127.0.0.1")
        : m_folder("/tmp/slapd." + address), m_daemon(prepare(m_folder, users, address)) {
        LDAPBinding probe;
        for (int i = 0; i < 500; ++i) {
            try {
                probe.openConnection(address);
                return;
            } catch (const LDAPException&) {
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            }
        }
        throw SystemException("slapd doesn't start");
    }
    ~TestSlapd() { std::filesystem::remove_all(m_folder); }

    void signal(int number) const { m_daemon.signal(number); }

private:
    static std::vector<std::string> prepare(const std::string& folder, int users,
                                            const std::string& address) {
        std::filesystem::create_directories(folder + "/data");
        std::ofstream(folder + "/slapd.conf")
            << "include /etc/ldap/schema/core.schema\n"
               "include /etc/ldap/schema/cosine.schema\n"
               "include /etc/ldap/schema/inetorgperson.schema\n"
               "modulepath /usr/lib/ldap\nmoduleload back_mdb\nallow update_anon\n"
               "sizelimit size.soft=500 size.hard=500 size.pr=500 size.prtotal=unlimited\n"
               "database mdb\nmaxsize 1073741824\nsuffix dc=example,dc=test\n"
               "rootdn cn=admin,dc=example,dc=test\nrootpw secret\n"
               "access to * by * write\ndirectory "
            << folder << "/data\n";
        std::ofstream entries(folder + "/entries");
        entries << "dn: dc=example,dc=test\nobjectClass: domain\ndc: example\n\n"
                   "dn: ou=many,dc=example,dc=test\nobjectClass: organizationalUnit\nou: many\n\n";
        for (int i = 0; i < users; ++i)
            entries << "dn: cn=user" << i
                    << ",ou=many,dc=example,dc=test\nobjectClass: inetOrgPerson\nsn: " << i
                    << "\nmail: user" << i << "@example.test\n\n";
        entries.close();
        outputOf("slapadd -q -f " + folder + "/slapd.conf -l " + folder + "/entries 2>&1");
        return {"/usr/sbin/slapd",  "-d", "0", "-f", folder + "/slapd.conf", "-h",
                "ldap://" + address};
    }

    const std::string m_folder;
    const TestDaemon m_daemon;
};

}  // namespace zorv
