#include "base/kerberos/ccache_ops.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/ccache_file.h"
#include "base/kerberos/kcm.h"
#include "base/kerberos/memory_file.h"

namespace zorv {

namespace {

namespace fs = std::filesystem;

LogCategory logger("base.kerberos.krb5cacheops");

bool contains(const std::string& text, const char* part) { return text.find(part) != text.npos; }

// Returns the cache name without its type. A FILE cache can also be named by its path alone.
std::string residualOf(const std::string& name) {
    return name.starts_with('/') ? name : name.substr(name.find(':') + 1);
}

void initialise(krb5_context context, krb5_ccache cache, const krb5_creds& creds) {
    checkKerberos(krb5_cc_initialize(context, cache, creds.client),
                  VS("init ccache %s", krb5_cc_get_name(context, cache)));
}

void storeFor(const CCacheOwner& owner, krb5_context context, krb5_ccache cache,
              const krb5_creds& creds) {
    if (const auto code = storeCreds(context, cache, creds))
        throw SystemException(
            VS("Can not store the credentials for the user %s, Cache ticket store error %d, "
               "error message: %s ",
               owner.name.c_str(), code, KerbMessage(code, "krb5_cc_store_cred").c_str()),
            code);
}

void fill(krb5_context context, const std::string& name, const CCacheOwner& owner,
          const krb5_creds& creds) {
    const KerberosCCacheHolder cache = resolveCCache(context, name);
    initialise(context, cache, creds);
    storeFor(owner, context, cache, creds);
}

class Krb5CCacheOpsFile final : public Krb5CCacheOps {
public:
    std::string genFixedName(uid_t user) const override {
        return VS("FILE:%s/krb5cc_%u", getKrb5CCacheDir().c_str(), user);
    }

    // Leaves an empty file, so that the name is taken.
    std::string genUniqueName(krb5_context, uid_t user) const override {
        std::string path = VS("%s/krb5cc_vxq%u_XXXXXX", getKrb5CCacheDir().c_str(), user);
        const Descriptor file(mkostemp(path.data(), O_CLOEXEC));
        if (file < 0) throwSystemError("Generate Cred Cache: " + path);
        return "FILE:" + path;
    }

    bool isVxqCCache(const std::string& name) const override {
        return contains(name, "krb5cc_vxq");
    }

    std::vector<UserCCache> list(krb5_context) const override {
        std::vector<UserCCache> caches;
        const std::string folder = getKrb5CCacheDir();
        std::error_code error;
        fs::directory_iterator entry(folder, error);
        for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
            const std::string path = entry->path();
            struct stat status;
            if (contains(entry->path().filename(), "krb5cc_") &&
                lstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode))
                caches.push_back({"FILE:" + path, status.st_uid});
        }
        if (error && error != std::errc::no_such_file_or_directory)
            throwSystemError(folder + ": Failed to open", error.value());
        return caches;
    }

    OpenCCache open(krb5_context context, const UserCCache& cache) const override {
        Descriptor copy = copyCCacheFile(residualOf(cache.name), cache.owner);
        auto opened = resolveCCache(context, "FILE:" + pathOfDescriptor(copy));
        return {std::move(copy), std::move(opened)};
    }

    void store(krb5_context context, const std::string& name, const CCacheOwner& owner,
               const krb5_creds& creds) const override {
        replaceCCacheFile(residualOf(name), owner.uid, owner.gid, [&](const std::string& path) {
            fill(context, "FILE:" + path, owner, creds);
        });
    }

    void cleanup(krb5_context, const UserCCache& cache,
                 const std::string& userName) const override {
        const std::string path = residualOf(cache.name);
        removeCCacheFile(path, cache.owner);
        LOG(logger, DEBUG, "removed credentials cache %s for user %s", path.c_str(),
            userName.c_str());
    }
};

class Krb5CCacheOpsKCM final : public Krb5CCacheOps {
public:
    std::string genFixedName(uid_t user) const override { return VS("KCM:%u", user); }

    // Leaves an empty cache, so that the name is taken.
    std::string genUniqueName(krb5_context context, uid_t user) const override {
        KerberosCCacheHolder cache(context);
        checkKerberos(krb5_cc_new_unique(context, "KCM", nullptr, cache.out()),
                      "while generating KCM unique ccache name");
        const std::string made = krb5_cc_get_name(context, cache);
        const std::string name = VS("%u:%s", user, made.substr(made.rfind(':') + 1).c_str());
        // The daemon has made this cache for our own uid. The user's cache is created when tickets
        // are stored.
        if (made != name) krb5_cc_destroy(context, cache.release());
        return "KCM:" + name;
    }

    // Unique names look like "KCM:1000:abc", and fixed names like "KCM:1000".
    bool isVxqCCache(const std::string& name) const override {
        const std::string residual = residualOf(name);
        const size_t colon = residual.find(':');
        return colon != residual.npos && colon > 0 && colon + 1 < residual.size();
    }

    std::vector<UserCCache> list(krb5_context context) const override {
        std::vector<UserCCache> caches;
        for (const std::string& name : listKcmCaches(context)) {
            try {
                caches.push_back({"KCM:" + name, kcmCacheOwner(context, name)});
            } catch (const KerberosException& e) {
                LOG(logger, DEBUG, "Skipping KCM:%s: %s", name.c_str(), e.what());
            }
        }
        return caches;
    }

    OpenCCache open(krb5_context context, const UserCCache& cache) const override {
        if (kcmCacheOwner(context, residualOf(cache.name)) != cache.owner)
            throw BaseException("client doesn't own cache", result::PERMISSION_ERROR);
        return Krb5CCacheOps::open(context, cache);
    }

    void store(krb5_context context, const std::string& name, const CCacheOwner& owner,
               const krb5_creds& creds) const override {
        const KerberosCCacheHolder cache = resolveCCache(context, name);
        initialise(context, cache, creds);
        // This also verifies that the daemon runs as root, before it gets the tickets.
        changeKcmCacheOwner(context, residualOf(name), owner.uid, owner.gid);
        storeFor(owner, context, cache, creds);
    }

    void cleanup(krb5_context context, const UserCCache& cache,
                 const std::string& userName) const override {
        const std::string name = residualOf(cache.name);
        if (!listContains(listKcmCaches(context), name, Case::exact)) return;
        if (kcmCacheOwner(context, name) != cache.owner)
            throw BaseException("client doesn't own cache", result::PERMISSION_ERROR);
        Krb5CCacheOps::cleanup(context, cache, userName);
    }
};

class Krb5CCacheOpsMemory final : public Krb5CCacheOps {
public:
    std::string genFixedName(uid_t user) const override { return VS("MEMORY:%u", user); }

    std::string genUniqueName(krb5_context context, uid_t) const override {
        KerberosCCacheHolder cache(context);
        checkKerberos(krb5_cc_new_unique(context, "MEMORY", nullptr, cache.out()),
                      "while generating unique ccache name");
        return std::string("MEMORY:") + krb5_cc_get_name(context, cache);
    }

    bool isVxqCCache(const std::string&) const override { return false; }
    std::vector<UserCCache> list(krb5_context) const override { return {}; }

    void store(krb5_context context, const std::string& name, const CCacheOwner& owner,
               const krb5_creds& creds) const override {
        fill(context, name, owner, creds);
    }
};

}  // namespace

OpenCCache Krb5CCacheOps::open(krb5_context context, const UserCCache& cache) const {
    return {Descriptor(), resolveCCache(context, cache.name)};
}

void Krb5CCacheOps::cleanup(krb5_context context, const UserCCache& cache,
                            const std::string&) const {
    const auto code = krb5_cc_destroy(context, resolveCCache(context, cache.name).release());
    if (code != KRB5_FCC_NOFILE) checkKerberos(code, "destroying ccache " + cache.name);
}

const Krb5CCacheOps& getOps(CCacheType type) {
    static const Krb5CCacheOps* const OPS[] = {new Krb5CCacheOpsFile, new Krb5CCacheOpsKCM,
                                               new Krb5CCacheOpsMemory};
    return *OPS[static_cast<int>(type)];
}

const Krb5CCacheOps& getOps(const std::string& name) {
    if (name.starts_with("FILE:") || name.starts_with('/')) return getOps(CCacheType::file);
    if (name.starts_with("KCM:")) return getOps(CCacheType::kcm);
    if (name.starts_with("MEMORY:")) return getOps(CCacheType::memory);
    throw BadDataException("'" + name + "' is no cache for a user's credentials");
}

}  // namespace zorv
