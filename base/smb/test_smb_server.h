// For tests: the file server of a controller of the domain that runs beside them.
#pragma once

#include <cstdlib>
#include <string>

#include "base/binding/test_live_controller.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/user_ccache.h"
#include "base/locate/startup.h"
#include "base/smb/smb_params.h"

namespace zorv {

// The folder behind the share "files", and behind "secret", which asks for encryption.
inline const std::string SHARED_FOLDER = "/tmp/share";
inline const std::string ADMINISTRATOR_CACHE = "FILE:/tmp/administrator";

inline SmbParams shareOfDc1(const std::string& share) {
    return {.domain = "corp.test",
            .server = "dc1.corp.test",
            .share = share,
            .credential = {ADMINISTRATOR_CACHE}};
}

inline void logOnAdministrator() {
    startLocating();
    KerberosContext context;
    const Logon logon =
        getCredentialsForPrincipal(context, "Administrator@CORP.TEST", getenv("DOMAIN_PASSWORD"));
    storeUserCredentials(context, ADMINISTRATOR_CACHE, {0, 0, "root"}, *logon.creds);
}

// The first logons after a controller's start can fail although its port is open.
inline void awaitSmbServer(const std::string& host = "dc1.corp.test",
                           const std::string& domain = "CORP") {
    outputOf("for try in $(seq 600); do smbclient //" + host + "/IPC$ -W " + domain +
             " -U Administrator%$DOMAIN_PASSWORD --use-kerberos=off -c exit >/dev/null 2>&1 && "
             "exit; sleep 0.1; done; exit 1");
}

// Samba starts its spooler for the first job, and sometimes loses that job.
inline void awaitSpoolerOfDc1() {
    outputOf(
        "for try in $(seq 20); do smbclient //dc1.corp.test/printer -W CORP "
        "-U Administrator%$DOMAIN_PASSWORD --use-kerberos=off -c 'print /etc/hosts' "
        ">>/tmp/spool.log 2>&1; rm " +
        SHARED_FOLDER + "/printed 2>/dev/null && exit; sleep 0.5; done; exit 1");
}

// Starts dc1 anew with the two shares and with `options`, lines for the global section of its
// smb.conf. The options of an earlier call are gone. The share "printer" prints into the file
// "printed" of the shared folder.
inline void restartDc1(const std::string& options = "") {
    const LiveController dc1("DC1");
    const std::string on = getenv("ON_DC1");
    const std::string share = "path = " + SHARED_FOLDER + "\nread only = no\n";
    const std::string printer =
        "[printer]\npath = /tmp\nprintable = yes\nprinting = bsd\nlpq command = true\n"
        "print command = mv %s " +
        SHARED_FOLDER + "/printed\n";
    outputOf("mkdir -p " + SHARED_FOLDER + "; cat >/tmp/options.conf <<END\n[global]\n" + options +
             "\n" + printer + "[files]\n" + share + "[secret]\n" + share +
             "server smb encrypt = required\nEND");
    outputOf(on +
             " sh -c 'grep -q options.conf /mnt/etc/smb.conf || "
             "echo include = /tmp/options.conf >>/mnt/etc/smb.conf'");
    dc1.stop();
    dc1.start();
    awaitSmbServer();
}

}  // namespace zorv
