#include "base/host/libtdb.h"

#include <dlfcn.h>
#include <fcntl.h>

#include <cstdlib>
#include <filesystem>

#include "base/foundation/bytes.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/host/samba_info.h"

namespace zorv {

namespace {

LogCategory logger("samba.libtdbso");

constexpr char PASSWORD_KEY[] = "SECRETS/MACHINE_PASSWORD/";
constexpr char PREVIOUS_PASSWORD_KEY[] = "SECRETS/MACHINE_PASSWORD.PREV/";
constexpr char LAST_CHANGE_KEY[] = "SECRETS/MACHINE_LAST_CHANGE_TIME/";
constexpr char CHANNEL_TYPE_KEY[] = "SECRETS/MACHINE_SEC_CHANNEL_TYPE/";
constexpr size_t LAST_CHANGE_SIZE = 8;
constexpr size_t NUMBER_SIZE = 4;

// A key or a value, as the library takes and gives it.
struct TdbBytes {
    const char* data;
    size_t size;

    std::string_view view() const { return {data, size}; }
};

TdbBytes tdbBytes(std::string_view bytes) { return {bytes.data(), bytes.size()}; }

// The number in the first four bytes of a value of `size` bytes.
std::string numberValue(uint32_t number, size_t size) {
    std::string value(size, '\0');
    writeUint32LE(value.data(), number);
    return value;
}

uint32_t numberOf(const Shredder& value) {
    return value.size() < NUMBER_SIZE ? 0 : readUint32LE(value.c_str());
}

[[noreturn]] void fail(LibTdbResult result, const std::string& message) {
    throw IOException(message, result);
}

}  // namespace

// An open database. Closing it drops a transaction that was not committed.
class LibTdb::Database final {
public:
    Database(void* library, const std::string& file, int openFlags)
        : m_library(library), m_file(file), m_close(function<int(void*)>("tdb_close")) {
        if (file.empty()) fail(LIBTDB_EMPTY_ARGUMENT, "the secrets database is not known");
        m_context = function<void*(const char*, int, int, int, mode_t)>("tdb_open")(
            file.c_str(), /*hash size*/ 0, /*TDB flags*/ 0, openFlags | O_CLOEXEC, 0600);
        if (!m_context)
            fail(LIBTDB_CANNOT_OPEN, "cannot open " + file + ": " + safeStrerror(errno));
    }
    ~Database() { m_close(m_context); }
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    // Empty when the key has no value.
    Shredder find(const std::string& key) const {
        const TdbBytes value =
            function<TdbBytes(void*, TdbBytes)>("tdb_fetch")(m_context, tdbBytes(key));
        Shredder copy(value.view());
        if (value.data) explicit_bzero(const_cast<char*>(value.data), value.size);
        free(const_cast<char*>(value.data));
        return copy;
    }

    Shredder read(const std::string& key) const {
        Shredder value = find(key);
        if (value.empty()) fail(LIBTDB_NO_VALUE, m_file + " has no " + key);
        return value;
    }

    void write(const std::string& key, std::string_view value) {
        constexpr int REPLACE = 1;
        checkWrite(function<int(void*, TdbBytes, TdbBytes, int)>("tdb_store")(
            m_context, tdbBytes(key), tdbBytes(value), REPLACE));
    }

    void begin() { checkWrite(function<int(void*)>("tdb_transaction_start")(m_context)); }
    void commit() { checkWrite(function<int(void*)>("tdb_transaction_commit")(m_context)); }

    int traverse(Visitor& visit) const {
        using Callback = int (*)(void*, TdbBytes, TdbBytes, void*);
        const Callback showRecord = [](void*, TdbBytes key, TdbBytes value, void* visitor) {
            return (*static_cast<Visitor*>(visitor))(key.view(), value.view()) ? 0 : 1;
        };
        const int count =
            function<int(void*, Callback, void*)>("tdb_traverse")(m_context, showRecord, &visit);
        if (count < 0) fail(LIBTDB_CANNOT_TRAVERSE, "cannot read the records of " + m_file);
        return count;
    }

private:
    template <class Signature>
    Signature* function(const char* name) const {
        void* address = dlsym(m_library, name);
        if (!address) fail(LIBTDB_NOT_LOADED, std::string("libtdb has no ") + name);
        return reinterpret_cast<Signature*>(address);
    }

    void checkWrite(int result) const {
        if (result != 0)
            fail(LIBTDB_CANNOT_STORE, "cannot write " + m_file + ": " + safeStrerror(errno));
    }

    void* const m_library;
    const std::string m_file;
    int (*const m_close)(void*);
    void* m_context = nullptr;
};

std::string findLibTdb(const SambaInfo& samba) {
    namespace fs = std::filesystem;
    if (std::string path = Props().getProperty(PN::SAMBA_LIBTDB_PATH); !path.empty()) return path;
    if (samba.libDir.empty()) {
        LOG(logger, WARN, "Unable to determine LIBDIR in samba, can't locate libtdb.");
        return {};
    }
    std::error_code error;
    const std::string unversioned = samba.libDir + "/libtdb." + samba.sharedLibraryExtension;
    if (fs::exists(unversioned, error)) return unversioned;
    for (const fs::path& entry : fs::directory_iterator(samba.libDir, error)) {
        const std::string name = entry.filename();
        if (startsWith(name, "libtdb", Case::ignored) && !containsNoCase(name, ".la") &&
            !name.ends_with(".a"))
            return entry;
    }
    if (error)
        LOG(logger, ERROR, "Libtdb does not exists - Cannot open directory %s",
            samba.libDir.c_str());
    return {};
}

LibTdb::LibTdb(const std::string& libraryPath) {
    LOG(logger, DEBUG, "Location to libtdb: %s", libraryPath.c_str());
    if (libraryPath.empty()) fail(LIBTDB_NOT_LOADED, "libtdb was not found");
    void* library = dlopen(libraryPath.c_str(), RTLD_LAZY);
    if (!library) fail(LIBTDB_NOT_LOADED, dlerror());
    m_library.reset(library, dlclose);
}

Shredder LibTdb::read(const std::string& file, const std::string& key) const {
    return Database(m_library.get(), file, O_RDONLY).read(key);
}

void LibTdb::write(const std::string& file, const std::string& key, std::string_view value) const {
    Database(m_library.get(), file, O_RDWR | O_CREAT).write(key, value);
}

SambaMachineInfo LibTdb::getMachineInfo(const std::string& file,
                                        const std::string& workgroup) const {
    if (workgroup.empty()) fail(LIBTDB_EMPTY_ARGUMENT, "the workgroup is not known");
    const Database secrets(m_library.get(), file, O_RDONLY);
    // The stored password ends with a zero byte.
    return {.password = Shredder(secrets.read(PASSWORD_KEY + workgroup).c_str()),
            .lastChange = numberOf(secrets.read(LAST_CHANGE_KEY + workgroup)),
            .secureChannelType = numberOf(secrets.read(CHANNEL_TYPE_KEY + workgroup))};
}

void LibTdb::setMachineInfo(const std::string& file, const std::string& workgroup,
                            const SambaMachineInfo& info) const {
    if (workgroup.empty() || info.password.empty())
        fail(LIBTDB_EMPTY_ARGUMENT, "the workgroup or the password is empty");
    Database secrets(m_library.get(), file, O_RDWR | O_CREAT);
    const std::string_view password(info.password.c_str(), info.password.size() + 1);
    secrets.begin();
    // With the previous password Samba still accepts the tickets that its clients hold.
    const Shredder previous = secrets.find(PASSWORD_KEY + workgroup);
    if (!previous.empty() && previous.view() != password)
        secrets.write(PREVIOUS_PASSWORD_KEY + workgroup, previous.view());
    secrets.write(PASSWORD_KEY + workgroup, password);
    secrets.write(LAST_CHANGE_KEY + workgroup, numberValue(info.lastChange, LAST_CHANGE_SIZE));
    secrets.write(CHANNEL_TYPE_KEY + workgroup, numberValue(info.secureChannelType, NUMBER_SIZE));
    secrets.commit();
}

int LibTdb::traverse(const std::string& file, Visitor visit) const {
    return Database(m_library.get(), file, O_RDONLY).traverse(visit);
}

}  // namespace zorv
