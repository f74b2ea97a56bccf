// The SQLite file that holds the authorization store on this host. docs/rights.md has its tables.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/system/sqlite.h"

namespace zorv::sam {

inline constexpr char XR_CACHE_PATH[] = "/var/velmorix/xr.cache";
inline constexpr mode_t XR_CACHE_MODE = 0600;
// Part of the name of each temporary file that is going to replace the cache file.
inline constexpr std::string_view XR_CACHE_BUILD_MARK = ".new";
// `XRCache::getData` has this key when the build left out some roles or assignments.
inline constexpr std::string_view XR_CACHE_SKIPPED_KEY = "skipped_objects";
// Set when the table `member` lacks the members of an assigned group, because another domain could
// not be asked about them. The value is the time since when that has been so.
inline constexpr std::string_view XR_CACHE_LACKS_MEMBERS_KEY = "lacks_members";
// The DNs, one in each line, of the containers that this host could read and that had any object.
inline constexpr std::string_view XR_CACHE_CONTAINERS_KEY = "containers";

// An open cache file, for one thread at a time. All failures throw Sqlite::DBException.
class XRCache final {
public:
    // All modes except `readOnly` write in one transaction, which `close` ends. They use no journal
    // and do not sync, so use them only on a file that is not installed yet. `readWrite` and
    // `truncate` create the tables in a missing or empty file, and record the present time in it.
    enum class Mode { readOnly, readWrite, convert, truncate };

    static std::unique_ptr<XRCache> Open(const std::string& path, Mode mode);
    // Closes the file; a failure is only logged.
    ~XRCache();

    // Writes the statistics, the indexes of a new file, and all that is pending. When it throws,
    // the file is incomplete. Further calls do nothing.
    void close();

    Sqlite::DB& database() { return m_database; }
    Sqlite::Statement prepare(std::string_view sql) { return m_database.prepare(sql); }

    // Read and write the key/value table "velmora_sam_db_data".
    std::optional<std::string> getData(std::string_view key);
    void setData(std::string_view key, std::string_view value);

    // Returns when the file was last opened for writing, or 0 when that can't be read.
    int64_t getDBTimeFromCache();
    // Returns the file's schema version, or "0.0.0" when it can't be read.
    std::string getSchemaVersion();
    // Returns the index of the file's version in the list of versions, oldest first; -1 if unknown.
    int schemaVersionIndex();
    bool hasCurrentSchema();

private:
    XRCache(const std::string& path, Mode mode, bool isNew);

    Sqlite::DB m_database;
    const bool m_isNew;
    bool m_needsClose = false;
};

// Replaces a file of an older schema version by a converted copy, in one step. Returns whether the
// file has the current version afterwards. When it returns false, the file is unchanged.
bool ConvertXRCache(const std::string& path);

}  // namespace zorv::sam
