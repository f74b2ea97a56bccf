#include "base/tickets/user_keys.h"

#include <map>
#include <mutex>

#include "base/foundation/config_keys.h"
#include "base/foundation/feature.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/kcrypt.h"
#include "base/kerberos/salt.h"
#include "base/kerberos/slots.h"
#include "base/kerberos/user_names.h"
#include "base/system/random_util.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.user");

// Holds neither a key nor a user's name in the clear, so that a search of the memory finds none.
class SecretStore final {
public:
    static SecretStore& instance() {
        static auto& store = *new SecretStore;
        return store;
    }

    void put(const std::string& principal, const krb5_keyblock& key) {
        Shredder sealed(m_sealingKey.encrypt(bytesOf(key), KCrypt::Form::sized));
        const std::lock_guard hold(m_mutex);
        m_keys[disguise(principal)][key.enctype] = std::move(sealed);
    }

    std::optional<Shredder> get(const std::string& principal, krb5_enctype enctype) const {
        const std::lock_guard hold(m_mutex);
        const auto keys = m_keys.find(disguise(principal));
        if (keys == m_keys.end() || !keys->second.contains(enctype)) return std::nullopt;
        return m_sealingKey.decrypt(keys->second.at(enctype), KCrypt::Form::sized);
    }

    void erase(const std::string& principal, krb5_enctype enctype) {
        const std::lock_guard hold(m_mutex);
        const auto keys = m_keys.find(disguise(principal));
        if (keys == m_keys.end()) return;
        keys->second.erase(enctype);
        if (keys->second.empty()) m_keys.erase(keys);
    }

    void eraseAll(const std::string& principal) {
        const std::lock_guard hold(m_mutex);
        m_keys.erase(disguise(principal));
    }

private:
    static constexpr size_t PAD_SIZE = 256;
    static constexpr krb5_keyusage KEY_USAGE = 7;

    std::string disguise(std::string name) const {
        for (size_t i = 0; i < name.size(); ++i) name[i] ^= m_pad.view()[i % PAD_SIZE];
        return name;
    }

    const KCrypt m_sealingKey{ENCTYPE_AES256_CTS_HMAC_SHA1_96, {}, KEY_USAGE};
    const Shredder m_pad = Generate(PAD_SIZE);
    mutable std::mutex m_mutex;
    std::map<std::string, std::map<krb5_enctype, Shredder>> m_keys;
};

}  // namespace

bool saveUserAuthInfoRequired() {
    const bool renewal = Props().getBool(PN::KRB5_CACHE_INFINITE_RENEWAL, false);
    const bool msPam = msPamPrivEscalationFeatureEnabled();
    LOG(logger, TRACE,
        "Save auth info: %d (Infinite Renewal Enabled:%d; MS Pam Priv Escalation Feature Enabled: "
        "%d)",
        renewal || msPam, renewal, msPam);
    return renewal || msPam;
}

void saveUserAuthInfo(krb5_context context, const std::string& principal, krb5_enctype enctype,
                      std::string_view password, std::string_view knownSalt, SaveKey when) {
    if (when == SaveKey::ifRequired && !saveUserAuthInfoRequired()) return;
    const KerberosPrincipal parsed = parsePrincipal(context, principal);
    std::string salt(knownSalt);
    if (salt.empty() && enctype != ENCTYPE_ARCFOUR_HMAC) {
        salt = getSalt(context, parsed);
        if (salt.empty()) {
            LOG(logger, WARN, "Unable to save user auth data due to lack of salt");
            return;
        }
    }
    SecretStore::instance().put(principal, *deriveKey(context, enctype, password, salt));
}

void saveUserAuthInfoDisconnected(krb5_context context, ADObject user, std::string_view password) {
    const std::string principal = getKerberosName({}, user);
    std::string salt = user.getString(PN::ZORV_USERSALT);
    if (salt.empty()) salt = calculateSalt(user);
    for (const krb5_enctype enctype : readKrb5EncListFromConf()) {
        if (SecretStore::instance().get(principal, enctype)) {
            LOG(logger, DEBUG, "User authinfo enctype %d exist - not overwriting.", enctype);
            continue;
        }
        LOG(logger, DEBUG, "Add user %s auth token(%d) to store.", principal.c_str(), enctype);
        saveUserAuthInfo(context, principal, enctype, password, salt, SaveKey::always);
    }
}

std::optional<KerberosKeyblock> getUserAuthInfo(krb5_context context, const std::string& principal,
                                                krb5_enctype enctype) {
    LOG(logger, DEBUG, "Get user authinfo %s (%d)", principal.c_str(), enctype);
    std::optional<Shredder> bytes = SecretStore::instance().get(principal, enctype);
    if (!bytes) return std::nullopt;
    const krb5_keyblock borrowed{KV5M_KEYBLOCK, enctype, static_cast<unsigned>(bytes->size()),
                                 reinterpret_cast<krb5_octet*>(bytes->data())};
    KerberosKeyblock key(context);
    checkKerberos(krb5_copy_keyblock_contents(context, &borrowed, key.out()), "malloc(skey)");
    return key;
}

Logon logonWithUserAuthInfo(KerberosContext& context, const std::string& principal,
                            krb5_enctype enctype) {
    const auto key = getUserAuthInfo(context, principal, enctype);
    if (!key) {
        LOG(logger, DEBUG, "%s:No auth token stored with agent with key %d", principal.c_str(),
            enctype);
        return {.code = KRB5KRB_AP_ERR_NOKEY, .creds = KerberosCreds(context)};
    }
    Logon logon = getCredentialsForPrincipal(context, principal, {}, {.key = key->get()});
    if (logon.code)
        LOG(logger, DEBUG, "Failed to obtain credential for %s using user's skey : %s",
            principal.c_str(), KerbMessage(logon.code, "getCredentials").c_str());
    else
        LOG(logger, DEBUG, "Success in obtain credential for %s using skey.", principal.c_str());
    if (logon.code == KRB5KDC_ERR_PREAUTH_FAILED) clearAllUserAuthInfo(principal);
    return logon;
}

Logon getKrb5CredsWithUserAuthInfo(KerberosContext& context, const std::string& principal) {
    Logon failure{.code = KRB5KRB_AP_ERR_NOKEY, .creds = KerberosCreds(context)};
    for (const krb5_enctype enctype : getKrb5EncList(splitUpnSlot()(principal).domain)) {
        Logon logon = logonWithUserAuthInfo(context, principal, enctype);
        if (!logon.code || logon.code == KRB5KDC_ERR_PREAUTH_FAILED) return logon;
        if (failure.code == KRB5KRB_AP_ERR_NOKEY) failure = std::move(logon);
    }
    return failure;
}

void clearUserAuthInfo(const std::string& principal, krb5_enctype enctype) {
    LOG(logger, DEBUG, "clear user authinfo %s (%d)", principal.c_str(), enctype);
    SecretStore::instance().erase(principal, enctype);
}

void clearAllUserAuthInfo(const std::string& principal) {
    LOG(logger, DEBUG, "clear all user authinfo %s", principal.c_str());
    SecretStore::instance().eraseAll(principal);
}

}  // namespace zorv
