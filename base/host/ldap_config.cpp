#include "base/host/ldap_config.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/host/config_scripts.h"
#include "base/host/file_modifier.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/machine_credentials.h"

namespace zorv {

static LogCategory logger("util.configfiles");

void updateLDAPConfig(std::string_view baseDN, const std::string& path) {
    const Lines block = {
        "BASE    " + std::string(baseDN),
        "URI     ldap://",
        "SASL_MACHINE_CCACHE    " + getMachineCCacheName(),
        "SASL_MACHINE_KEYTAB    " + hostKeytabPath(),
    };
    FileModifier(path, FileModifier::Missing::create).modify([&](Lines lines) {
        lines.insert(lines.end(), block.begin(), block.end());
        return lines;
    });
}

int applySlapdConf() {
    if (!Props().getBool(PN::QUORAD_AUTOEDIT_SLAPD, true)) {
        LOG(logger, DEBUG, "Auto edit slapd config file is turned off, skipped.");
        return 0;
    }
    return RunAutoEditScript("autoedit_default_slapd",
                             {"--cfg_file", "/etc/velmorix/openldap/slapd.conf"});
}

}  // namespace zorv
