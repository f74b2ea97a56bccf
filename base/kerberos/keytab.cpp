#include "base/kerberos/keytab.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/selinux.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/context.h"
#include "base/kerberos/memory_file.h"
#include "base/system/host_names.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.keytab");

constexpr const char* ACL_ATTRIBUTE = "system.posix_acl_access";
// The header of the keytab format. The library refuses a file without it.
constexpr std::string_view EMPTY_KEYTAB = "\x05\x02";

std::string pathOf(const std::string& path) { return path.empty() ? hostKeytabPath() : path; }

// A file that can't be examined is not missing: reading it then reports the reason.
bool isMissing(const std::string& path) {
    return access(pathOf(path).c_str(), F_OK) != 0 && errno == ENOENT;
}

bool isOlder(const KerberosKeytabEntry& a, const KerberosKeytabEntry& b) {
    const time_t timeA = toUnixTime(a->timestamp);
    const time_t timeB = toUnixTime(b->timestamp);
    return timeA == timeB ? a->vno < b->vno : timeA < timeB;
}

// Returns the most recently written entry, or null for an empty list.
const krb5_keytab_entry* lastWritten(const std::vector<KerberosKeytabEntry>& entries) {
    const auto last = std::max_element(entries.begin(), entries.end(), isOlder);
    return last == entries.end() ? nullptr : last->get();
}

std::vector<KerberosKeytabEntry> entriesOf(krb5_context context, const std::string& path,
                                           krb5_const_principal principal) {
    auto entries = readKeytab(context, openKeytab(context, path));
    std::erase_if(entries, [&](const KerberosKeytabEntry& entry) {
        return !isSamePrincipal(context, entry->principal, principal);
    });
    return entries;
}

// Returns all entries when `principal` is empty.
std::vector<KerberosKeytabEntry> entriesOf(krb5_context context, const std::string& path,
                                           const std::string& principal) {
    if (principal.empty()) return readKeytab(context, openKeytab(context, path));
    return entriesOf(context, path, parsePrincipal(context, principal));
}

}  // namespace

std::string hostKeytabPath() {
    return Props().getProperty(PN::QUORAD_KRB5_KEYTAB, "/etc/krb5.keytab");
}

std::string GetKeytabPath(const std::string& path) { return "WRFILE:" + pathOf(path); }

KerberosKeytabHolder openKeytab(krb5_context context, const std::string& path) {
    const std::string name = GetKeytabPath(path);
    LOG(logger, DEBUG, "Using keytab %s", name.c_str());
    KerberosKeytabHolder keytab(context);
    if (const auto code = krb5_kt_resolve(context, name.c_str(), keytab.out()))
        throw IOException("Cannot open ktab " + name, code);
    return keytab;
}

std::vector<KerberosKeytabEntry> readKeytab(krb5_context context, krb5_keytab keytab) {
    krb5_kt_cursor cursor = nullptr;
    if (const auto code = krb5_kt_start_seq_get(context, keytab, &cursor))
        throw KerberosException(KerbMessage(code, "Scanning keytab"), code);
    std::vector<KerberosKeytabEntry> entries;
    krb5_error_code code;
    do {
        KerberosKeytabEntry entry(context);
        code = krb5_kt_next_entry(context, keytab, entry.out(), &cursor);
        if (!code) entries.push_back(std::move(entry));
    } while (!code);
    krb5_kt_end_seq_get(context, keytab, &cursor);
    if (code != KRB5_KT_END)
        throw KerberosException(KerbMessage(code, "Cannot get next entry in the keytab"), code);
    return entries;
}

KerberosKeytab::KerberosKeytab(krb5_context context, const std::string& path)
    : m_context(context),
      // When the keytab is a symbolic link, its target is replaced and the link stays.
      m_path(GetSymLinkPath(pathOf(path)).value_or(pathOf(path))),
      m_copy(makeMemoryFile("keytab")),
      m_keytab(context) {
    const Descriptor file(open(m_path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    m_isNew = file < 0 && errno == ENOENT;
    struct stat status {};
    if (!m_isNew) {
        if (file < 0 || fstat(file, &status) != 0) throwSystemError("Cannot open ktab " + m_path);
        // Mode and owner come from the open file, so that swapping a link can't expose its keys.
        m_attributes = {
            .mode = status.st_mode & 07777u, .owner = status.st_uid, .group = status.st_gid};
        char acl[4096];
        if (const ssize_t size = fgetxattr(file, ACL_ATTRIBUTE, acl, sizeof acl); size > 0)
            m_acl.assign(acl, size);
        if (const int error = copyContent(file, m_copy))
            throwSystemError("Cannot read ktab " + m_path, error);
    }
    if (status.st_size == 0 &&
        write(m_copy, EMPTY_KEYTAB.data(), EMPTY_KEYTAB.size()) != EMPTY_KEYTAB.size())
        throwSystemError("Cannot copy keytab");
    m_keytab = openKeytab(context, pathOfDescriptor(m_copy));
}

void KerberosKeytab::add(krb5_const_principal principal, krb5_kvno kvno, krb5_enctype enctype,
                         std::string_view key) {
    krb5_keytab_entry entry{};
    entry.principal = const_cast<krb5_principal>(principal);
    entry.vno = kvno;
    entry.key = keyblockOf(enctype, key);
    if (const auto code = krb5_kt_add_entry(m_context, m_keytab, &entry))
        throw KerberosException(KerbMessage(code, "Cannot write ktab " + m_path), code);
    m_isChanged = true;
}

void KerberosKeytab::remove(const krb5_keytab_entry& entry) {
    const auto code =
        krb5_kt_remove_entry(m_context, m_keytab, const_cast<krb5_keytab_entry*>(&entry));
    if (code == KRB5_KT_NOTFOUND) return;
    if (code) throw KerberosException(KerbMessage(code, "Cannot write ktab " + m_path), code);
    m_isChanged = true;
}

void KerberosKeytab::commit() {
    if (!m_isChanged) return;
    LOG(logger, DEBUG, "Writing to ktabname %s", m_path.c_str());
    FileReplacement file;
    int error = file.open(m_path, m_attributes);
    if (!error && !m_acl.empty() &&
        fsetxattr(file.descriptor(), ACL_ATTRIBUTE, m_acl.data(), m_acl.size(), 0) != 0)
        error = errno;
    if (!error) error = copyContent(m_copy, file.descriptor());
    if (!error) error = file.commit();
    if (error) throwSystemError("Cannot write ktab " + m_path, error);
    if (m_isNew) RestoreFileSELinuxLabel(m_path);
    m_isNew = false;
    m_isChanged = false;
}

krb5_kvno lastKvnoKrb5Keytab(krb5_context context, const std::string& path,
                             const std::string& principal) {
    if (isMissing(path)) return 0;
    const auto entries = entriesOf(context, path, principal);
    const krb5_keytab_entry* last = lastWritten(entries);
    return last ? last->vno : 0;
}

KeytabKeys getKeytabKeys(krb5_context context, const std::string& path, krb5_kvno kvno,
                         const std::string& principal) {
    KeytabKeys keys;
    for (const auto& entry : entriesOf(context, path, principal))
        if (entry->vno == kvno) keys.try_emplace(entry->key.enctype, bytesOf(entry->key));
    return keys;
}

KeytabKeys getLatestKeytabKeys(krb5_context context, const std::string& path) {
    return getKeytabKeys(context, path, lastKvnoKrb5Keytab(context, path));
}

EnctypeList GetEncTypesInKeytab(krb5_context context, const std::string& path, krb5_kvno kvno,
                                const std::string& principal) {
    EnctypeList enctypes;
    if (isMissing(path)) {
        LOG(logger, DEBUG, "Keytab file '%s' does not exist.", pathOf(path).c_str());
        return enctypes;
    }
    for (const auto& entry : entriesOf(context, path, parsePrincipal(context, principal)))
        if (entry->vno == kvno) addUniqueEnctype(enctypes, entry->key.enctype);
    return enctypes;
}

KerberosPrincipal spellingInKeytab(krb5_context context, krb5_const_principal principal,
                                   const std::string& path) {
    std::vector<KerberosKeytabEntry> entries;
    try {
        entries = entriesOf(context, path, principal);
    } catch (const KerberosException&) {
        // The logon will say what is wrong with the keytab.
    }
    const krb5_keytab_entry* last = lastWritten(entries);
    const bool isKept = !last || std::ranges::any_of(entries, [&](const auto& entry) {
        return entry->vno == last->vno &&
               krb5_principal_compare(context, entry->principal, principal);
    });
    return copyPrincipal(context, isKept ? principal : last->principal);
}

KerberosKeytabHolder openKeysOf(krb5_context context, krb5_const_principal principal) {
    std::vector<KerberosKeytabEntry> entries = entriesOf(context, {}, principal);
    // Of two keys with the same kvno and enctype, the library uses the one that was added last.
    std::ranges::stable_sort(entries, isOlder);
    // A MEMORY keytab vanishes when it is closed. Until then, its name leads to it.
    static std::atomic<uint64_t> lastNumber = 0;
    const std::string name = "MEMORY:host keys " + std::to_string(++lastNumber);
    KerberosKeytabHolder keytab(context);
    checkKerberos(krb5_kt_resolve(context, name.c_str(), keytab.out()), "resolve keytab");
    for (const KerberosKeytabEntry& entry : entries) {
        krb5_keytab_entry renamed = *entry;
        renamed.principal = const_cast<krb5_principal>(principal);
        checkKerberos(krb5_kt_add_entry(context, keytab, &renamed), "add keytab entry");
    }
    return keytab;
}

std::string getComputerPrincipal() {
    return machineAccountName() + "@" + upper(loadSetting("domain"));
}

KerberosPrincipal snameToPrincipal(krb5_context context) {
    return parsePrincipal(context, getComputerPrincipal());
}

HostKey getHostKeytabEntry(bool samName) {
    const KerberosContext context;
    auto entries = entriesOf(context, {}, snameToPrincipal(context));
    std::erase_if(entries, [](const KerberosKeytabEntry& entry) {
        return entry->key.enctype != ENCTYPE_ARCFOUR_HMAC;
    });
    const krb5_keytab_entry* last = lastWritten(entries);
    if (!last)
        throw KerberosException(KerbMessage(KRB5_KT_NOTFOUND, "getting keytab entry"),
                                KRB5_KT_NOTFOUND);
    return {samName ? machineAccountName() : preWin2kHostName(), Shredder(bytesOf(last->key))};
}

}  // namespace zorv
