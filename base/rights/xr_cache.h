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
// In the names of files that are to become the cache.
inline constexpr std::string_view XR_CACHE_BUILD_MARK = ".new";
// Under this key of `XRCache::getData` a build says that it has left out roles or assignments.
inline constexpr std::string_view XR_CACHE_SKIPPED_KEY = "skipped_objects";

// An open cache file, for one thread at a time. All failures are a Sqlite::DBException.
class XRCache final {
public:
    // All modes but `readOnly` write in one transaction that `close` ends, without a journal and
    // without waiting for the disk: use them on a file that is not installed yet. `readWrite` and
    // `truncate` give a missing or empty file its tables, and stamp the file with the time.
    enum class Mode { readOnly, readWrite, convert, truncate };

    static std::unique_ptr<XRCache> Open(const std::string& path, Mode mode);
    // Closes the file; a failure is only logged.
    ~XRCache();

    // Writes the statistics, the indexes of a new file, and all that is pending. When it throws,
    // the file is incomplete. Further calls do nothing.
    void close();

    Sqlite::DB& database() { return m_database; }
    Sqlite::Statement prepare(std::string_view sql) { return m_database.prepare(sql); }

    // The table of named texts, "velmora_sam_db_data".
    std::optional<std::string> getData(std::string_view key);
    void setData(std::string_view key, std::string_view value);

    // When the file was last opened for writing; 0 when that can't be read.
    int64_t getDBTimeFromCache();
    // "0.0.0" when the version can't be read.
    std::string getSchemaVersion();
    // The position of the file's version among all versions, the oldest first; -1 when unknown.
    int schemaVersionIndex();
    bool hasCurrentSchema();

private:
    XRCache(const std::string& path, Mode mode, bool isNew);

    Sqlite::DB m_database;
    const bool m_isNew;
    bool m_needsClose = false;
};

// Replaces a file of an older version by a converted copy, in one step. Returns whether the file
// is of the current version afterwards; when not, it is as it was.
bool ConvertXRCache(const std::string& path);

}  // namespace zorv::sam
