#include "base/host/protected_credential.h"

#include <fcntl.h>
#include <lber.h>
#include <unistd.h>

#include <memory>
#include <thread>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/kerberos/context.h"
#include "base/kerberos/kcrypt.h"
#include "base/kerberos/keytab.h"
#include "safe/read_file.h"
#include "safe/secure_open.h"

namespace zorv {

namespace {

LogCategory logger("credapi.protectedcred");

// Stored files depend on this number. RFC 4120 leaves 1024 to 2047 to applications.
constexpr krb5_keyusage KEY_USAGE = 1026;

using BerPointer = std::unique_ptr<BerElement, decltype([](BerElement* ber) { ber_free(ber, 1); })>;

BerPointer own(BerElement* ber) {
    if (!ber) throw CredApiException("Failed to call ber_alloc_t", CRED_API_NO_MEMORY);
    return BerPointer(ber);
}

krb5_enctype chooseEnctype(const KeytabKeys& keys) {
    if (keys.contains(ENCTYPE_AES256_CTS_HMAC_SHA1_96)) return ENCTYPE_AES256_CTS_HMAC_SHA1_96;
    LOG(logger, DEBUG, "No AES256_CTS_HMAC_SHA1_96 encryption");
    const ValueListPtr permitted =
        Props().getValueList(PN::QUORAD_KRB5_PERMITTED_ENCRYPTION_TYPES, DEFAULT_ENCTYPES);
    for (const std::string& name : *permitted) {
        const std::optional<krb5_enctype> enctype = EncStrToEncType(name);
        if (enctype && keys.contains(*enctype)) return *enctype;
        LOG(logger, DEBUG, "No key found for encType %s", name.c_str());
    }
    throw CredApiException("No key found for any krb5 permitted encType", CRED_API_NO_KEY);
}

// Several principals may have a key of the same version and type.
std::vector<Shredder> findKeys(krb5_kvno kvno, krb5_enctype enctype) {
    const KerberosContext context;
    std::vector<Shredder> keys;
    bool hasVersion = false;
    for (const KerberosKeytabEntry& entry : readKeytab(context, openKeytab(context))) {
        if (entry->vno != kvno) continue;
        hasVersion = true;
        if (entry->key.enctype == enctype) keys.emplace_back(bytesOf(entry->key));
    }
    if (!hasVersion)
        throw CredApiException(
            VS("No any key found for current kvno(%u) in %s", kvno, hostKeytabPath().c_str()),
            CRED_API_NO_KEY);
    if (keys.empty())
        throw CredApiException(VS("No key found for current enctype(%d)", enctype),
                               CRED_API_NO_KEY);
    return keys;
}

// Takes a read lock, which ends when the file is closed. False when a writer keeps the file locked.
bool lock_with_retry(int file) {
    const unsigned delay = Props().getUInt(PN::HTTP_PROXY_CRED_FILE_LOCK_RETRY_DELAY, 5);
    const unsigned total = Props().getUInt(PN::HTTP_PROXY_CRED_FILE_LOCK_RETRY_TOTAL_DELAY, 500);
    const unsigned retries = delay ? total / delay : 0;
    struct flock whole {};
    whole.l_type = F_RDLCK;
    for (unsigned attempt = 0; fcntl(file, F_SETLK, &whole) != 0; ++attempt) {
        if (attempt == retries || (errno != EAGAIN && errno != EACCES)) {
            LOG(logger, WARN, "Failed to lock the fd %d", file);
            return false;
        }
        if (attempt == 0)
            LOG(logger, DEBUG,
                "Failed to lock the fd %d, will retry after sleep %u ms, max try %u times", file,
                delay, retries);
        std::this_thread::sleep_for(std::chrono::milliseconds(delay));
    }
    return true;
}

}  // namespace

ProtectedCredential::ProtectedCredential(std::string_view name)
    : m_path("/var/velmorix/" + std::string(name) + ".cred") {}

void ProtectedCredential::setCred(std::string_view userName, std::string_view secret) {
    clear();
    const KerberosContext context;
    const std::string machine = getComputerPrincipal();
    const krb5_kvno kvno = lastKvnoKrb5Keytab(context, {}, machine);
    const KeytabKeys keys = getKeytabKeys(context, {}, kvno, machine);
    if (keys.empty())
        throw CredApiException(
            VS("No any key found for latest kvno(%u) in %s", kvno, hostKeytabPath().c_str()),
            CRED_API_NO_KEY);
    const krb5_enctype enctype = chooseEnctype(keys);
    const KCrypt cipher(enctype, keys.at(enctype), KEY_USAGE);
    m_record = {std::string(userName), kvno, enctype, cipher.encrypt(secret, KCrypt::Form::sized)};
    LOG(logger, TRACE, "The username: %s, kvno: %u, etype: %d", m_record->userName.c_str(), kvno,
        enctype);
}

std::optional<Shredder> ProtectedCredential::getSecret() const {
    if (!m_record) {
        LOG(logger, DEBUG, "in-memory credential does not exist.");
        return std::nullopt;
    }
    const std::vector<Shredder> keys = findKeys(m_record->kvno, m_record->enctype);
    for (auto key = keys.begin();;) {
        try {
            return KCrypt(m_record->enctype, *key, KEY_USAGE)
                .decrypt(m_record->sealedSecret, KCrypt::Form::sized);
        } catch (const KCryptException&) {
            if (++key == keys.end()) throw;
        }
    }
}

void ProtectedCredential::reseal() {
    if (const std::optional<Shredder> secret = getSecret())
        setCred(userName(), *secret);
    else
        LOG(logger, DEBUG, "Credential data is not available");
}

std::string ProtectedCredential::encode(const Record& record) {
    const BerPointer ber = own(ber_alloc_t(LBER_USE_DER));
    berval encoded{};
    if (ber_printf(ber.get(), "{siio}", record.userName.c_str(), ber_int_t(record.kvno),
                   ber_int_t(record.enctype), record.sealedSecret.data(),
                   ber_len_t(record.sealedSecret.size())) < 0 ||
        ber_flatten2(ber.get(), &encoded, /*alloc=*/0) != 0)
        throw CredApiException(
            VS("Failed to call ber_printf for username(%s), kvno(%u) and etype(%d)",
               record.userName.c_str(), record.kvno, record.enctype),
            CRED_API_CANNOT_ENCODE);
    return {encoded.bv_val, encoded.bv_len};
}

ProtectedCredential::Record ProtectedCredential::decode(std::string_view bytes) {
    berval encoded{bytes.size(), const_cast<char*>(bytes.data())};
    const BerPointer ber = own(ber_init(&encoded));
    // Both texts point into `ber`.
    berval user{}, sealed{};
    ber_int_t kvno = 0, enctype = 0;
    if (ber_scanf(ber.get(), "{miim}", &user, &kvno, &enctype, &sealed) == LBER_ERROR)
        throw CredApiException("Failed to call ber_scanf", CRED_API_CANNOT_DECODE);
    const std::string_view userName(user.bv_val, user.bv_len);
    return {std::string(userName.substr(0, userName.find('\0'))), static_cast<krb5_kvno>(kvno),
            enctype, std::string(sealed.bv_val, sealed.bv_len)};
}

void ProtectedCredential::writeFile() const {
    if (!m_record)
        throw CredApiException("Credential data is not available", CRED_API_CANNOT_ENCODE);
    if (const int error =
            replaceFile(m_path, encode(*m_record), {.mode = 0600, .owner = 0, .group = 0}))
        throw IOException(
            VS("Cannot write credential file %s: %s", m_path.c_str(), safeStrerror(error).c_str()),
            error);
}

void ProtectedCredential::readFile(bool reload) {
    if (m_record && !reload) throw AlreadyException("The credential data is already loaded", 0);
    int refused = 0;
    const Descriptor file(SecureOpenForReading(m_path.c_str(), &refused));
    if (file < 0) throw FileSecurityException(m_path, refused);
    std::string bytes;
    if (!lock_with_retry(file) || readAll(file, &bytes) != 0 || bytes.empty())
        throw CredApiException("Failed to call ber_get_next", CRED_API_CANNOT_DECODE);
    m_record = decode(bytes);
}

void ProtectedCredential::cleanup() {
    if (access(m_path.c_str(), F_OK) != 0)
        LOG(logger, DEBUG, "Failed to access the credential file %s", m_path.c_str());
    else if (const int error = removeFile(m_path))
        throw IOException(
            VS("Cannot remove file %s: %s", m_path.c_str(), safeStrerror(error).c_str()), error);
    clear();
}

}  // namespace zorv
