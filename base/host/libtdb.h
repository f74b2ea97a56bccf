// Samba's secrets database, reached through Samba's own TDB library, which is loaded at run time.
#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/foundation/shredder.h"

namespace zorv {

struct SambaInfo;

// The codes of the IOException that `LibTdb` throws.
enum LibTdbResult : int {
    // The library, or one of its functions, is missing.
    LIBTDB_NOT_LOADED = -1,
    LIBTDB_CANNOT_OPEN = 1,
    LIBTDB_CANNOT_STORE = 4,
    LIBTDB_EMPTY_ARGUMENT = 6,
    LIBTDB_NO_VALUE = 7,
    LIBTDB_CANNOT_TRAVERSE = 8,
};

// Returns the path of libtdb: `samba.libtdb.path`, or else the library in Samba's LIBDIR. The path
// is empty when no library is found.
std::string findLibTdb(const SambaInfo& samba);

// What Samba keeps about its machine account in one domain.
struct SambaMachineInfo {
    Shredder password;
    time_t lastChange = 0;
    uint32_t secureChannelType = 0;
};

// One thread at a time may use an object. All operations throw IOException.
class LibTdb final {
public:
    explicit LibTdb(const std::string& libraryPath);

    // Returns the value of one key. A key without a value throws LIBTDB_NO_VALUE.
    Shredder read(const std::string& file, const std::string& key) const;
    // Stores or replaces the value of one key. The file is created when it is missing.
    void write(const std::string& file, const std::string& key, std::string_view value) const;

    // Reads the machine account's entries. `workgroup` is the domain's NetBIOS name in upper case.
    SambaMachineInfo getMachineInfo(const std::string& file, const std::string& workgroup) const;
    // Writes all three values or none, and keeps a password that changes as the previous one. The
    // file is created when it is missing.
    void setMachineInfo(const std::string& file, const std::string& workgroup,
                        const SambaMachineInfo& info) const;

    // Calls `visit` for each record until it returns false, and returns the number of calls.
    // `visit` must not throw.
    using Visitor = std::function<bool(std::string_view key, std::string_view value)>;
    int traverse(const std::string& file, Visitor visit) const;

private:
    class Database;

    std::shared_ptr<void> m_library;
};

}  // namespace zorv
