/*
 * Creates, opens, converts and closes the SQLite file that holds roles, assignments, commands and
 * their links. A writable connection is one long transaction: the constructor begins it, and
 * close() adds the indexes of a new file, counts the groups and ends it. The journal is off, so a
 * failed write can't be rolled back. ConvertXRCache therefore changes a temporary copy, which
 * takes the place of the file only after each step has succeeded.
 */
#include "base/rights/xr_cache.h"

#include <sys/stat.h>
#include <unistd.h>

#include <iterator>
#include <utility>

#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "safe/clock.h"
#include "safe/replace_file.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.xr.cache");

constexpr char SCHEMA_VERSION[] = "schema_version";
constexpr char DB_TIME[] = "db_time";

// This must describe the same schema as the last entry of VERSIONS, including the version that it
// inserts. Columns that came with later versions stand last, in the order in which the conversions
// add them. The two unique indexes are made here and not in CREATE_INDEXES, so that they already
// reject duplicates while rows are inserted.
constexpr char CREATE_TABLES[] =
    "CREATE TABLE [assignment] ([id] INTEGER  PRIMARY KEY  NOT NULL,[role] INTEGER  NOT NULL,"
    "[principal_type] VARCHAR(1)  NOT NULL,[principal] text  NOT NULL,[start] integer  NULL,"
    "[end] integer  NULL,[computer_role] text NULL);"
    "CREATE TABLE [command] ([id] INTEGER  NOT NULL PRIMARY KEY ,name text not null,"
    "description text ,cmd text ,form integer ,xrdo_runas text ,flags int,priority int ,"
    "umask int ,keep_env text,del_env text,add_env text,path text,operation int, xrsh_runas text,"
    " dn text not null, serole text, setype text, digest text );"
    "CREATE TABLE [pam] ([id] INTEGER  NOT NULL PRIMARY KEY ,[name] text  NULL,"
    "description text null,application text not null,operation int not null,dn text not null );"
    "CREATE TABLE [role] ([id] INTEGER  PRIMARY KEY  NOT NULL,[name] text NOT NULL,[timebox] blob,"
    "[sysrights] INTEGER  NULL,rsh text null,description text null,[dn] not null,"
    "[allowlocaluser] INTEGER NULL,[visible] INTEGER NOT NULL);"
    "create table role_pam (role integer not null,pam integer not null);"
    "create table role_cmd (role integer not null,cmd integer not null);"
    "create table [member] ([user] not null,[group] not null);"
    "create table user_info ([user] not null,uid integer not null,gid integer not null);"
    "CREATE TABLE [velmora_sam_stat1] ([id] INTEGER PRIMARY KEY NOT NULL,[key] text NOT NULL,"
    "[value] INTEGER NOT NULL);"
    "create table [velmora_sam_db_data] ([key] text NOT NULL,[value] text NULL);"
    "insert or replace into velmora_sam_db_data(key, value) VALUES ('schema_version','1.0.3');"
    "create index idx0 on role(dn asc);"
    "create unique index idx10 on [member] ([user],[group]);"
    "create unique index idx11 on user_info(uid asc);";

// Building these once, over all rows, is cheaper than keeping them up to date.
constexpr char CREATE_INDEXES[] =
    "create index idx1 on assignment(role asc);"
    "create index idx2 on role_pam(role asc);"
    "create index idx3 on role_pam(pam asc);"
    "create index idx4 on role_cmd(role asc);"
    "create index idx5 on role_cmd(cmd asc);"
    "create index idx6 on assignment(principal_type asc);"
    "create index idx7 on assignment(principal asc);"
    "create index idx8 on assignment(start asc);"
    "create index idx9 on assignment(end asc);";

// The keys are not unique in this table, so the old counts are deleted first. A group with three
// assignments counts once, because distinct principals are counted.
constexpr char COUNT_GROUPS[] =
    "delete from velmora_sam_stat1 where key='adgroup' or key='lgroup';"
    "insert into velmora_sam_stat1(key, value) select 'adgroup', count(distinct principal)"
    " from assignment where principal_type='g';"
    "insert into velmora_sam_stat1(key, value) select 'lgroup', count(distinct principal)"
    " from assignment where principal_type='%';";

constexpr char BEGIN_WRITING[] =
    "PRAGMA synchronous=OFF; PRAGMA temp_store=MEMORY; PRAGMA journal_mode=OFF; begin transaction";

// Each version, and what makes the next one of it.
constexpr struct {
    std::string_view name;
    // The entries must stay in order from oldest to newest, because a conversion runs from the
    // file's own entry to the end. A "1.0.1" file is at index 3 and gets conversions 3 and 4. A
    // NOT NULL column needs a default here, as SQLite demands when it adds one to an existing
    // table.
    const char* conversion;
} VERSIONS[] = {
    {"0.0.0",
     "alter table [assignment] add column [computer_role] text null;"
     "alter table [role] add column [allowlocaluser] integer null;"
     "CREATE TABLE [velmora_sam_stat1] ([id] INTEGER PRIMARY KEY NOT NULL,[key] text NOT NULL,"
     "[value] INTEGER NOT NULL);"},
    {"0.9.0",
     "create table user_info ([user] not null,uid integer not null,gid integer not null);"
     "create table [velmora_sam_db_data] ([key] text NOT NULL,[value] text NULL);"},
    {"1.0.0", "ALTER TABLE [role] ADD COLUMN [visible] INTEGER NOT NULL DEFAULT 1;"},
    {"1.0.1",
     "ALTER TABLE [command] ADD COLUMN [serole] text;"
     "ALTER TABLE [command] ADD COLUMN [setype] text;"},
    {"1.0.2", "ALTER TABLE [command] ADD COLUMN [digest] text;"},
    {"1.0.3", nullptr},
};
// With six entries this is 5. Conversion stops before this index, so the null pointer of the last
// entry is never executed.
constexpr int CURRENT_VERSION = std::size(VERSIONS) - 1;

// A file of zero bytes counts as empty too: SQLite opens it as a database without tables, so they
// have to be created.
bool holdsNothing(const std::string& path) {
    struct stat status {};
    return stat(path.c_str(), &status) != 0 || status.st_size == 0;
}

bool hasStatistics(XRCache& cache) {
    try {
        // Preparing is enough, because SQLite looks up the table when it compiles the statement.
        cache.prepare("select count(*) from velmora_sam_stat1;");
        return true;
    } catch (const Sqlite::DBException&) {
        return false;
    }
}

void replaceByConvertedCopy(const std::string& path, int version) {
    FileReplacement copy;
    int error = copy.open(path, {.mode = XR_CACHE_MODE}, XR_CACHE_BUILD_MARK);
    if (!error) error = copy.write(readFile(path));
    if (error) throwSystemError("Cannot copy " + path, error);

    // Mode::convert creates no tables and leaves the stored time alone.
    const auto cache = XRCache::Open(copy.temporaryPath(), XRCache::Mode::convert);
    for (; version < CURRENT_VERSION; ++version)
        cache->database().exec(VERSIONS[version].conversion);
    // This has to follow the loop, because the table for the version is itself created by the
    // conversion of "0.9.0".
    cache->setData(SCHEMA_VERSION, VERSIONS[CURRENT_VERSION].name);
    // Closing explicitly lets an error escape before commit(). The destructor would only log it,
    // and an unfinished copy could replace the file.
    cache->close();
    if ((error = copy.commit())) throwSystemError("Cannot replace " + path, error);
}

}  // namespace

std::unique_ptr<XRCache> XRCache::Open(const std::string& path, Mode mode) {
    if (mode == Mode::truncate) unlink(path.c_str());
    // The modes readOnly and convert never create a file or its tables.
    const bool isNew = (mode == Mode::readWrite || mode == Mode::truncate) && holdsNothing(path);
    if (isNew && access(path.c_str(), F_OK) != 0) {
        LOG(logger, DEBUG, "xr cache file %s not exist. create.", path.c_str());
        Sqlite::DB::create(path, "", XR_CACHE_MODE);
    }
    return std::unique_ptr<XRCache>(new XRCache(path, mode, isNew));
}

// The connection has a page cache of its own. A shared one would go on showing a replaced file.
XRCache::XRCache(const std::string& path, Mode mode, bool isNew)
    : m_database(path, SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_PRIVATECACHE |
                           (mode == Mode::readOnly ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE)),
      m_isNew(isNew) {
    if (mode == Mode::readOnly) return;
    m_database.exec(BEGIN_WRITING);
    if (isNew) m_database.exec(CREATE_TABLES);
    // A conversion keeps the time, since it doesn't renew the contents, and the oldest versions
    // have no table for it yet.
    if (mode != Mode::convert) setData(DB_TIME, std::to_string(wallSeconds()));
    m_needsClose = true;
}

XRCache::~XRCache() {
    try {
        close();
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "Exception closing cache: %s", e.what());
    }
}

void XRCache::close() {
    // The flag is cleared before the work, so a second call does nothing, and the destructor
    // doesn't try again after a failure.
    if (!std::exchange(m_needsClose, false)) return;
    // A file that already had contents is not given these indexes again, as creating an existing
    // index fails.
    if (m_isNew) m_database.exec(CREATE_INDEXES);
    m_database.exec(COUNT_GROUPS);
    m_database.exec("end transaction");
}

std::optional<std::string> XRCache::getData(std::string_view key) {
    Sqlite::Statement query = prepare("select value from velmora_sam_db_data where key = ?;");
    query.bindText(1, key);
    return query.step() ? std::optional(query.columnText(0)) : std::nullopt;
}

void XRCache::setData(std::string_view key, std::string_view value) {
    // The table has no unique key, so "insert or replace" would add a second row.
    Sqlite::Statement remove = prepare("delete from velmora_sam_db_data where key = ?;");
    remove.bindText(1, key);
    remove.execute();
    Sqlite::Statement insert = prepare("insert into velmora_sam_db_data(key, value) values(?, ?);");
    insert.bindText(1, key);
    insert.bindText(2, value);
    insert.execute();
}

int64_t XRCache::getDBTimeFromCache() {
    try {
        return stringToInt64(getData(DB_TIME).value_or(""));
    } catch (const Sqlite::DBException& e) {
        LOG(logger, DEBUG, "Exception reading XR DB timestamp: %s", e.what());
        return 0;
    }
}

std::string XRCache::getSchemaVersion() {
    try {
        if (const auto version = getData(SCHEMA_VERSION)) return *version;
    } catch (const Sqlite::DBException&) {
        // The two oldest versions have no such table.
    }
    // Both "0.0.0" and "0.9.0" files end up here; schemaVersionIndex tells them apart.
    return std::string(VERSIONS[0].name);
}

int XRCache::schemaVersionIndex() {
    const std::string version = getSchemaVersion();
    // The statistics table came with "0.9.0", so a file that has it is at index 1.
    if (version == VERSIONS[0].name) return hasStatistics(*this) ? 1 : 0;
    for (int i = 0; i <= CURRENT_VERSION; ++i)
        if (version == VERSIONS[i].name) return i;
    // An unlisted version, such as that of a newer program, is neither current nor convertible.
    return -1;
}

bool XRCache::hasCurrentSchema() { return schemaVersionIndex() == CURRENT_VERSION; }

bool ConvertXRCache(const std::string& path) {
    LOG(logger, DEBUG, "Converting xr cache file: %s", path.c_str());
    int version = -1;
    try {
        // The read-only connection is a temporary that closes at the end of this statement, before
        // the file is replaced.
        version = XRCache::Open(path, XRCache::Mode::readOnly)->schemaVersionIndex();
    } catch (const Sqlite::DBException&) {
        LOG(logger, DEBUG, "Fail to open xr cache file %s", path.c_str());
        return false;
    }
    if (version < 0) {
        LOG(logger, DEBUG, "Error: Unknown version of xr cache file %s", path.c_str());
        return false;
    }
    if (version == CURRENT_VERSION) {
        LOG(logger, DEBUG, "xr cache is the current version. No need to convert.");
        return true;
    }
    try {
        replaceByConvertedCopy(path, version);
        return true;
    } catch (const ZORVException&) {
        LOG(logger, DEBUG, "fail to convert xr.cache");
        return false;
    }
}

}  // namespace zorv::sam
