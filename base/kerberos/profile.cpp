#include "base/kerberos/profile.h"

#include <krb5.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/handles.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/krb5_conf_text.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.wrap");

using Values = std::vector<std::string>;

// The socket of the product's KCM daemon. The library's default belongs to other KCM daemons.
std::string kcmSocket() { return "/var/run/.velmora-kcm-socket"; }

// The library looks for tickets in a cache by this list, not by the one that the context was given.
std::string tgsEnctypes() {
    Values names;
    for (const krb5_enctype enctype : readKrb5EncListFromConf())
        names.push_back(enctypeName(enctype));
    return names.empty() ? "DEFAULT" : joinStrings(names, " ");
}

// The product's module that decides which principal may log in as which local user. The path is
// relative to the library's plug-in directory, and the library skips a module that isn't installed.
constexpr const char* K5LOGIN_MODULE = "vxq_k5login:localauth/vxq_k5login.so";

bool asksForLocalAuthModules(const char* const* names) {
    for (const std::string_view wanted : {"plugins", "localauth", "module"})
        if (!*names || *names++ != wanted) return false;
    return !*names;
}

// Our values for [libdefaults]. `first` overrides krb5.conf, and `last` applies only when krb5.conf
// doesn't set the relation.
enum class Rank { first, last };
constexpr struct {
    std::string_view relation;
    std::string (*value)();
    Rank rank;
} DEFAULTS[] = {
    {"udp_preference_limit", udpPreferenceLimit, Rank::first},
    {"allow_weak_crypto", allowWeakCrypto, Rank::first},
    {"default_tgs_enctypes", tgsEnctypes, Rank::first},
    {"kcm_socket", kcmSocket, Rank::last},
};

std::optional<Values> defaultValue(std::string_view relation, Rank rank) {
    for (const auto& known : DEFAULTS)
        if (known.relation == relation && known.rank == rank) return Values{known.value()};
    return std::nullopt;
}

// The parsed krb5.conf, which all copies of a context share.
struct Krb5Conf {
    // Returns 0, or PROF_NO_RELATION when there are no values. The library reads a changed file
    // again, and an administrator's typo must not refuse every logon, so a file that has become
    // malformed counts as empty until it is mended. The log says so once.
    long getValues(const char* const* names, Values& values) {
        char** found = nullptr;
        {
            const std::lock_guard hold(mutex);
            const long code = profile_get_values(profile.get(), names, &found);
            const bool isMissing = code == PROF_NO_RELATION || code == PROF_NO_SECTION;
            const long error = isMissing ? 0 : code;
            if (error != 0 && error != lastError)
                LOG(logger, WARN, "krb5.conf can't be read and counts as empty: %s",
                    kerberosErrorText(error).c_str());
            lastError = error;
            if (code != 0) return PROF_NO_RELATION;
        }
        for (char** value = found; *value; ++value) values.emplace_back(*value);
        profile_free_list(found);
        return 0;
    }

    explicit Krb5Conf(ProfilePtr file) : profile(std::move(file)) {}
    std::mutex mutex;
    const ProfilePtr profile;
    long lastError = 0;
};

// The profile of one library context.
struct Overlay {
    explicit Overlay(std::shared_ptr<Krb5Conf> file) : krb5Conf(std::move(file)) {}

    std::optional<Values> servers(std::string_view realm, std::string_view relation) {
        if (relation == "kpasswd_server")
            return findKdcServers(std::string(realm), KdcService::kpasswd);
        const bool isPrimary = relation == "primary_kdc" || relation == "master_kdc";
        if (relation != "kdc" && !isPrimary) return std::nullopt;
        // After a refusal the library repeats the request at a primary KDC, unless the refusal came
        // from one. So the KDCs of the last request are reported as primary: a wrong password must
        // not count twice.
        if (!isPrimary || realm != lastRealm) {
            lastServers = findKdcServers(std::string(realm), KdcService::kdc);
            lastRealm = realm;
        }
        return lastServers;
    }

    // Null when krb5.conf is malformed.
    std::shared_ptr<Krb5Conf> krb5Conf;
    std::string lastRealm;
    std::optional<Values> lastServers;
};

// `names` ends with a null.
std::optional<Values> ownValues(Overlay& overlay, const char* const* names, Rank rank) {
    const std::string_view section = names[0] ? names[0] : "";
    if (section == "libdefaults" && names[1] && !names[2]) return defaultValue(names[1], rank);
    if (rank == Rank::first && section == "realms" && names[1] && names[2] && !names[3])
        return overlay.servers(names[1], names[2]);
    return std::nullopt;
}

thread_local const ScopedRelations::Relations* scopedRelations = nullptr;

// Null unless the calling thread has set the relation that `names` ends with.
const Values* scopedValues(const char* const* names) {
    if (!scopedRelations || !names[0]) return nullptr;
    while (names[1]) ++names;
    const auto found = scopedRelations->find(*names);
    return found == scopedRelations->end() ? nullptr : &found->second;
}

// Returns `values` as the null-terminated array that the library expects; `freeValues` frees it.
char** listOf(const Values& values) {
    auto** list = static_cast<char**>(calloc(values.size() + 1, sizeof(char*)));
    for (size_t i = 0; list && i < values.size(); ++i) list[i] = strdup(values[i].c_str());
    return list;
}

void freeValues(void*, char** list) {
    for (char** value = list; value && *value; ++value) free(*value);
    free(list);
}

long getValues(void* data, const char* const* names, char*** list) {
    auto& overlay = *static_cast<Overlay*>(data);
    try {
        long code = 0;
        const Values* scoped = scopedValues(names);
        if (scoped && scoped->empty()) return PROF_NO_RELATION;
        auto values = scoped ? *scoped : ownValues(overlay, names, Rank::first);
        if (!values)
            code = overlay.krb5Conf ? overlay.krb5Conf->getValues(names, values.emplace())
                                    : PROF_NO_RELATION;
        if (code) values = ownValues(overlay, names, Rank::last);
        if (asksForLocalAuthModules(names)) {
            if (!values) values.emplace();
            values->insert(values->begin(), K5LOGIN_MODULE);
        }
        if (!values) return code;
        *list = listOf(*values);
        return *list ? 0 : ENOMEM;
    } catch (const KerberosException& e) {
        return e.rc();
    } catch (const std::exception& e) {
        LOG(logger, WARN, "Unable to read the kerberos profile: %s", e.what());
        return KRB5_CONFIG_CANTOPEN;
    }
}

long copyProfile(void* data, void** copy) {
    *copy = new Overlay(static_cast<const Overlay*>(data)->krb5Conf);
    return 0;
}

void freeProfile(void* data) { delete static_cast<Overlay*>(data); }

void moveBadFileAside() {
    const std::string path = krb5ConfPath();
    try {
        // The fault may be in a file that this one includes.
        if (isMalformedKrb5Conf(readFile(path)) && rename(path.c_str(), (path + ".bad").c_str()))
            LOG(logger, DEBUG, "Failed to move bad %s aside(errno=%d)", path.c_str(), errno);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Cannot check %s: %s", path.c_str(), e.what());
    }
}

// Null when krb5.conf can't be used.
std::shared_ptr<Krb5Conf> readKrb5Conf() {
    krb5_context plain = nullptr;
    const krb5_error_code code = krb5_init_context(&plain);
    // A package that is removed can take a folder with it that krb5.conf still includes.
    if (code == KRB5_CONFIG_BADFORMAT || code == PROF_FAIL_INCLUDE_FILE ||
        code == PROF_FAIL_INCLUDE_DIR) {
        moveBadFileAside();
        LOG(logger, INFO,
            "Kerberos config file format error, reinit kerberos context using empty profile.");
        return nullptr;
    }
    if (code) {
        const std::string reason = KerbMessage(code, "init context");
        LOG(logger, WARN, "Failed to initialize kerberos context (rc=%d), reason=%s", code,
            reason.c_str());
        throw KerberosException(reason, code);
    }
    profile_t profile = nullptr;
    const krb5_error_code got = krb5_get_profile(plain, &profile);
    krb5_free_context(plain);
    checkKerberos(got, "get profile");
    return std::make_shared<Krb5Conf>(ProfilePtr(profile));
}

}  // namespace

ScopedRelations::ScopedRelations(Relations relations)
    : m_relations(std::move(relations)), m_before(std::exchange(scopedRelations, &m_relations)) {}

ScopedRelations::~ScopedRelations() { scopedRelations = m_before; }

std::string krb5ConfPath() { return Props().getProperty(PN::KRB5_CONFFILE_NAME, "/etc/krb5.conf"); }

std::string udpPreferenceLimit() {
    if (Props().getBool(PN::KRB5_FORCETCP, defaults::KRB5_FORCETCP)) return "1";
    const std::string limit = Props().getProperty(PN::KRB5_UDP_PREFERENCE_LIMIT, "1465");
    return std::to_string(stringToInt64(limit));
}

std::string allowWeakCrypto() {
    return boolToString(
        Props().getBool(PN::KRB5_ALLOW_WEAK_CRYPTO, defaults::KRB5_ALLOW_WEAK_CRYPTO));
}

void avoidMalformedKrb5Conf() {
    try {
        // The first call moves krb5.conf aside when the fault is in that file and this is root.
        if (readKrb5Conf() || readKrb5Conf()) return;
        LOG(logger, WARN, "%s or a file that it includes is malformed, and is not used by this run",
            krb5ConfPath().c_str());
        setenv("KRB5_CONFIG", "/dev/null", 1);
    } catch (const KerberosException&) {
        // Whoever makes a context gets this error too, and can report it.
    }
}

ProfilePtr makeProfile() {
    profile_vtable functions{};
    functions.minor_ver = 1;
    functions.get_values = getValues;
    functions.free_values = freeValues;
    functions.cleanup = freeProfile;
    functions.copy = copyProfile;

    auto overlay = std::make_unique<Overlay>(readKrb5Conf());
    profile_t profile = nullptr;
    if (const long code = profile_init_vtable(&functions, overlay.get(), &profile))
        checkKerberos(static_cast<krb5_error_code>(code), "init profile");
    overlay.release();
    return ProfilePtr(profile);
}

}  // namespace zorv
