#include "base/kerberos/renewal_keytab.h"

#include <sys/stat.h>

#include <filesystem>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/path.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/infinite_renewal.h"
#include "base/kerberos/keytab_writer.h"
#include "base/kerberos/user_names.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.keytab");

const std::string FOLDER = "/var/velmorix/renewal/";
constexpr std::string_view PREFIX = "keytab_";
constexpr mode_t MODE = 0600;

void prepareFolder() {
    struct stat status;
    if (stat(FOLDER.c_str(), &status) != 0) {
        createDataDir();
        Path::createOwnedDirectories(FOLDER, 0, 0, MODE);
        return;
    }
    if (status.st_mode != (S_IFDIR | MODE)) {
        LOG(logger, INFO,
            "The directory (%s) mode (0%o) is incorrect, changing the directory mode to 0600",
            FOLDER.c_str(), status.st_mode);
        Path::changeMode(FOLDER, MODE);
    }
    if (status.st_uid != 0 || status.st_gid != 0) {
        LOG(logger, INFO,
            "The directory (%s) ownership (uid=%u, gid=%u) is incorrect, changing the directory "
            "ownership to root",
            FOLDER.c_str(), status.st_uid, status.st_gid);
        Path::changeOwner(FOLDER, 0, 0);
    }
}

krb5_kvno keyVersionOf(const ADObject& user, const std::string& userName) {
    if (user.hasValue("msDS-KeyVersionNumber")) {
        LOG(logger, DEBUG, "Using Win 2003 key version for user %s", userName.c_str());
        return user["msDS-KeyVersionNumber"].toUInt();
    }
    if (!Props().getBool(PN::KRB5_GENERATE_KVNO, true)) return 1;
    LOG(logger, DEBUG, "Faking key version starting with 2 for user %s", userName.c_str());
    return 2;
}

// Whether the keytab of that Unix user is still needed.
bool isNeeded(uid_t uid) {
    const ADObject user = lookUpUser(uid);
    if (user.isNull()) return false;
    const std::string name = user.getString("_UnixName");
    return name.empty() || IsInInfiniteRenewalList(name);
}

}  // namespace

void WriteInfiniteRenewalUserKeytab(krb5_context context, const std::string& userName,
                                    std::string_view password) {
    prepareFolder();
    ADObject user = lookUpUser(userName);
    if (user.isNull() || !user.hasValue("_Uid") || !user.hasValue("_Gid"))
        throw BaseException(VS("Invalid unix user %s", userName.c_str()), result::INVALID_USER);
    const uid_t uid = user["_Uid"].toUInt();
    const gid_t gid = user["_Gid"].toUInt();
    const std::string path = FOLDER + std::string(PREFIX) + std::to_string(uid);

    const std::string name = getKerberosName(userName, user);
    const KerberosPrincipal principal = parsePrincipal(context, name);
    writeKrb5Keytab(context, password,
                    {.principal = principal,
                     .computerName = name,
                     .kvno = keyVersionOf(user, userName),
                     .keytabFile = path,
                     .keyBase = userName,
                     .numKeep = 1});
    Path::changeMode(path, MODE);
    Path::changeOwner(path, uid, gid);
}

std::vector<RenewalKeytab> listRenewalKeytabs() {
    std::vector<RenewalKeytab> keytabs;
    std::error_code error;
    for (const auto& file : std::filesystem::directory_iterator(FOLDER, error)) {
        const std::string name = file.path().filename();
        if (!name.starts_with(PREFIX)) continue;
        if (const auto uid = parseNumber<uid_t>(name.substr(PREFIX.size())))
            keytabs.push_back({*uid, file.path()});
        else
            LOG(logger, DEBUG, "The keytab name %s is invalid, which should be keytab_<uid>",
                name.c_str());
    }
    if (error) LOG(logger, DEBUG, "can't find %s directory", FOLDER.c_str());
    return keytabs;
}

void CleanUnusedInfiniteRenewalUserKeytab() {
    for (const auto& [uid, path] : listRenewalKeytabs()) {
        try {
            if (isNeeded(uid)) continue;
            LOG(logger, DEBUG, "Removing keytab file '%s'", path.c_str());
            Path::remove(path);
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "Keeping keytab file '%s': %s", path.c_str(), e.what());
        }
    }
}

}  // namespace zorv
