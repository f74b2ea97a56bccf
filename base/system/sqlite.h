// A thin wrapper around SQLite. Every failure throws DBException with SQLite's own message. That
// includes a database that another process has locked: nothing here waits.
//
// A connection and its statements may be used by only one thread at a time.
#pragma once

#include <sqlite3.h>
#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/foundation/exception.h"

namespace Sqlite {

class DB;

// A prepared statement. Its database must outlive it. Parameters count from 1, columns from 0.
class Statement final {
public:
    Statement(DB& database, std::string_view sql);

    void bindInt(int index, int value) { bindInt64(index, value); }
    void bindInt64(int index, int64_t value);
    void bindText(int index, std::string_view value);

    // Advances to the next row. Returns false when there are no more rows.
    bool step();
    // Rewind the statement, so that it can run again. `clear` also unbinds the parameters.
    void reset();
    void clear();

    int columnCount() const { return sqlite3_column_count(m_statement.get()); }
    std::string columnName(int column) const;
    int columnInt(int column) const { return sqlite3_column_int(m_statement.get(), column); }
    int64_t columnInt64(int column) const {
        return sqlite3_column_int64(m_statement.get(), column);
    }
    // The value of a column in the current row; empty for NULL.
    std::string columnText(int column) const;
    std::string columnBlob(int column) const;

    // These run the statement and then clear it, even when they throw. `execute` is for statements
    // that return no rows. `queryInt` returns the first column of the first row, and throws when
    // there is no row.
    void execute();
    int queryInt() { return static_cast<int>(queryInt64()); }
    int64_t queryInt64();

private:
    struct Finalize {
        void operator()(sqlite3_stmt* statement) const;
    };

    sqlite3* m_connection;
    std::unique_ptr<sqlite3_stmt, Finalize> m_statement;
};

class DB final {
public:
    // `flags` are those of `sqlite3_open_v2`.
    DB(const std::string& file, int flags);

    // Creates a database with the SQL text `schema`, and atomically replaces the file at `path`
    // with it. After a failure the old file is unchanged. Throws IOException when the file can't be
    // replaced.
    static void create(const std::string& path, const std::string& schema, mode_t mode);

    // Runs one or more statements.
    void exec(const std::string& sql);
    Statement prepare(std::string_view sql) { return Statement(*this, sql); }
    // The row id of the row that this connection inserted last.
    int64_t lastInsertRowId() const { return sqlite3_last_insert_rowid(m_connection.get()); }

    // Defines the SQL function `name(x)` for this connection; it returns 1 or 0. The predicate gets
    // the bytes of the argument, which are empty for NULL. When the predicate throws, the statement
    // fails.
    using Predicate = std::function<bool(std::string_view argument)>;
    void createFunction(const std::string& name, Predicate predicate);

private:
    friend class Statement;
    struct Close {
        void operator()(sqlite3* connection) const;
    };

    std::unique_ptr<sqlite3, Close> m_connection;
};

}  // namespace Sqlite
