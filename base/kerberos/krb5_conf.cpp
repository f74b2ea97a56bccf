#include "base/kerberos/krb5_conf.h"

#include <unistd.h>

#include <chrono>
#include <filesystem>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/lock_file.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/krb5_conf_custom.h"
#include "base/kerberos/krb5_conf_editor.h"
#include "base/kerberos/profile.h"
#include "base/kerberos/slots.h"
#include "base/system/host_names.h"
#include "safe/replace_file.h"
#include "safe/secure_open.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.krb5conf");

// The warnings for an untrusted mapping file, as the texts before and after the file's name.
constexpr struct {
    int reason;
    const char *before, *after;
} REFUSALS[] = {
    {SECURE_OPEN_NOT_ROOT_OWNED, "domain_realm file [",
     "] is not owned by root. Skip reading. Please change its owner to root to enhance security."},
    {SECURE_OPEN_WRITABLE_BY_OTHERS, "domain_realm file [",
     "] is world writable. Skip reading. Please ensure the file is not world writable to enhance "
     "security."},
    {SECURE_OPEN_NO_PERMISSION, "No permission to access domain_realm file [",
     "]. Skip reading. Please ensure the file is accessible."},
    {SECURE_OPEN_SYMBOLIC_LINK, "domain_realm file [",
     "] is symlink. Skip reading. Please ensure the file is not symlink"},
    {SECURE_OPEN_HARD_LINKS, "domain_realm [",
     "] has more than one hardlinks. Skip reading. Please ensure the file has only one hardlink"},
    {SECURE_OPEN_NOT_REGULAR, "domain_realm [",
     "] is not a regular file. Skip reading. Please ensure the file is a regular file."},
};

void logRefusal(const FileSecurityException& e) {
    if (e.reason() == SECURE_OPEN_MISSING) return;
    for (const auto& [reason, before, after] : REFUSALS)
        if (reason == e.reason()) {
            LOG(logger, WARN, "%s%s%s", before, e.path().c_str(), after);
            return;
        }
    LOG(logger, WARN,
        "Cannot open domain_realm file [%s] due to unknown error. Skip reading. (status=%d).",
        e.path().c_str(), e.reason());
}

// Lines like "CORP.TEST=sales.corp.test;.sales.corp.test" from the group policies.
void updateDomainRealmFromReg(Krb5ConfEditor& editor) {
    const std::string path =
        Props().getProperty(PN::GP_MAPPERS_DOMAIN_REALM_FILE, "/etc/velmorix/domain_realm");
    std::string text;
    try {
        text = readSecureFile(path);
    } catch (const FileSecurityException& e) {
        logRefusal(e);
        return;
    } catch (const SystemException& e) {
        LOG(logger, INFO, "Could not open domain_realm:%s for reading. %s", path.c_str(), e.what());
        return;
    }
    for (const std::string& line : tokenize(text, "\n")) {
        const size_t equals = line.find('=');
        if (equals == std::string::npos) continue;
        for (const std::string& name : tokenize(line.substr(equals + 1), ";"))
            if (!trim(name).empty())
                editor.setDomainRealm(trim(name), trim(line.substr(0, equals)));
    }
}

void addControllers(Krb5ConfEditor& editor, const KnownDomains& known, const std::string& domain) {
    const auto hosts = controllersOfSlot()(
        domain, Props().getBool(PN::QUORAD_KRB5_CONF_DOMAIN_REALM_ANYSITE, false));
    if (hosts.empty()) {
        LOG(logger, WARN, "Can not get KDC for the domain '%s'", domain.c_str());
        return;
    }
    if (domain == known.domain && !known.preferredDc.empty())
        editor.addServer(domain, known.preferredDc);
    for (const std::string& host : hosts) editor.addServer(domain, host);
}

void addNames(Krb5ConfEditor& editor, const KnownDomains& known) {
    editor.setDomainRealm(known.hostName, known.domain);
    const std::string localName = fullLocalHostName();
    for (const std::string& domain : {known.domain, localName.substr(localName.find('.') + 1)}) {
        editor.setDomainRealm(domain, known.domain);
        editor.setDomainRealm("." + domain, known.domain);
    }
}

void addSuffixes(Krb5ConfEditor& editor, const NamesByRealm& suffixesByRealm) {
    for (const auto& [realm, suffixes] : suffixesByRealm)
        for (const std::string& suffix : suffixes) editor.setDomainRealm(suffix, realm);
}

// Returns `text` merged with the custom krb5.conf, if one is configured and usable.
std::string withCustomConf(const std::string& text) {
    const std::string file = Props().getProperty(PN::QUORAD_KRB5_CONF_FILE_CUSTOM);
    if (file.empty()) return text;
    const auto custom = Props().getValueList(PN::QUORAD_KRB5_CONF_FILE_CUSTOM);
    if (custom->empty()) {
        LOG(logger, WARN,
            "Cannot read the specified custom krb5.conf: %s. Please check if the file exists, is "
            "not empty and is root-owned.",
            file.c_str());
        return text;
    }
    LOG(logger, DEBUG, "Updating krb5.conf with the specified custom Conf File %s.", file.c_str());
    std::string merged = updateKrb5ConfCustom(text, *custom);
    if (!isMalformedKrb5Conf(merged)) return merged;
    LOG(logger, WARN, "The custom krb5.conf %s is malformed. Skip it.", file.c_str());
    return text;
}

void keepOldVersion(const std::string& path, const std::string& old) {
    const auto keepAs = [&](const std::string& backup) {
        if (const int error = replaceFile(backup, old, FileReplacement::attributesOf(path, {})))
            throwSystemError("Cannot write " + backup, error);
    };
    std::error_code none;
    // The first version is put back when the host leaves its domain.
    if (!std::filesystem::exists(path + ".pre_vxq", none)) keepAs(path + ".pre_vxq");
    // The older of the two backups is overwritten; a missing backup counts as the older.
    const bool isFirstNewer = std::filesystem::last_write_time(path + ".1", none) >
                              std::filesystem::last_write_time(path + ".2", none);
    keepAs(path + (isFirstNewer ? ".2" : ".1"));
}

void writeKrb5Conf(const std::string& path, const Krb5ConfEditor& editor) {
    LockFile lock(path + ".lock");
    if (const int error = lock.create(Deadline::after(std::chrono::seconds(30))))
        throwSystemError("cannot lock " + path, error);
    const bool exists = std::filesystem::exists(path);
    const std::string old = exists ? readFile(path) : "";
    std::string text = editor.edit(old);
    if (isMalformedKrb5Conf(text)) throw BadDataException(path + " is malformed", 0);
    text = withCustomConf(text);
    if (text == old) {
        LOG(logger, DEBUG, "%s is up to date", path.c_str());
        return;
    }
    if (exists) keepOldVersion(path, old);
    writeFile(path, text);
    LOG(logger, INFO, "Wrote %s", path.c_str());
}

}  // namespace

void updateKrb5Conf(const KnownDomains& known) {
    if (!Props().getBool(PN::QUORAD_KRB5_AUTOEDIT, defaults::QUORAD_KRB5_AUTOEDIT)) {
        LOG(logger, DEBUG, "krb5.conf file is not being edited because %s is set to false.",
            PN::QUORAD_KRB5_AUTOEDIT);
        return;
    }
    Krb5ConfEditor editor(known.domain);
    addSuffixes(editor, known.foreignUpnSuffixes);
    addNames(editor, known);
    for (const auto& [domain, site] : known.domainSites) {
        try {
            addControllers(editor, known, domain);
        } catch (const std::exception& e) {
            LOG(logger, WARN,
                "Problem updating krb5.conf file with information about domain '%s' in site '%s': "
                "%s (continuing with other domain/sites)",
                domain.c_str(), site.c_str(), e.what());
        }
    }
    updateDomainRealmFromReg(editor);
    addSuffixes(editor, known.altUpnSuffixes);
    for (const auto& [realm, hosts] : known.extraServers)
        for (const std::string& host : hosts) editor.addExtraServer(realm, host);
    try {
        writeKrb5Conf(krb5ConfPath(), editor);
    } catch (const SystemException& e) {
        throw IOException(e.what(), e.rc());
    }
}

bool krb5ConfExists() {
    const std::string path = krb5ConfPath();
    const bool exists = access(path.c_str(), F_OK) == 0;
    LOG(logger, DEBUG, "%s %s.", path.c_str(), exists ? "exists" : "does NOT exists");
    return exists;
}

}  // namespace zorv
