/*
 * Wraps SQLite's C calls so that connections and statements are owned by smart pointers and
 * failures become exceptions. A DB opens the connection, and a Statement borrows it to prepare,
 * bind, step and read columns. The message of an exception is taken from the connection, so it has
 * to be built before the next SQLite call there. Cleanup paths log at most, because they run in
 * destructors or repeat an error that was thrown before.
 */
#include "base/system/sqlite.h"

#include <unistd.h>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "safe/replace_file.h"

namespace Sqlite {
namespace {

zorv::LogCategory logger("sql.wrap");

// Leaves a statement ready for its next run on every way out of a scope. During a failure the
// exception already holds its message when this destructor runs, so the reset can't disturb it.
class ClearAtEnd final {
public:
    explicit ClearAtEnd(sqlite3_stmt* statement) : m_statement(statement) {}
    ClearAtEnd(const ClearAtEnd&) = delete;
    ClearAtEnd& operator=(const ClearAtEnd&) = delete;
    ~ClearAtEnd() {
        // The reset comes first, since SQLite refuses to change bindings in the middle of a run.
        // Its result repeats the last step's failure and is dropped.
        sqlite3_reset(m_statement);
        sqlite3_clear_bindings(m_statement);
    }

private:
    sqlite3_stmt* m_statement;
};

void throwError(const char* what, sqlite3* connection) {
    throw DBException(zorv::VS("%s: %s\n", what, sqlite3_errmsg(connection)), 0);
}

// The copy gives `%s` the terminating zero that a string_view may lack.
void throwError(const char* what, std::string_view sql, sqlite3* connection) {
    throw DBException(
        zorv::VS("%s: %s : %s\n", what, std::string(sql).c_str(), sqlite3_errmsg(connection)), 0);
}

// Runs inside sqlite3_step, so an exception must not leave it through SQLite's C frames. It
// becomes an SQL error instead, which makes the step fail, and Statement::step throws it again as
// a DBException.
void callPredicate(sqlite3_context* context, int, sqlite3_value** arguments) {
    const auto& predicate = *static_cast<DB::Predicate*>(sqlite3_user_data(context));
    // The bytes are asked for before their size, because fetching them may convert the value. NULL
    // gives a null pointer and size 0, hence an empty view.
    const auto* bytes = static_cast<const char*>(sqlite3_value_blob(arguments[0]));
    const auto size = static_cast<size_t>(sqlite3_value_bytes(arguments[0]));
    try {
        sqlite3_result_int(context, predicate(std::string_view(bytes, size)));
    } catch (const std::exception& e) {
        sqlite3_result_error(context, e.what(), -1);
    }
}

void deletePredicate(void* predicate) { delete static_cast<DB::Predicate*>(predicate); }

}  // namespace

// The statement is freed whatever the result; an error here is that of its last run.
void Statement::Finalize::operator()(sqlite3_stmt* statement) const {
    if (const int error = sqlite3_finalize(statement))
        LOG(logger, DEBUG, "Finalized statement with error code: %d\n", error);
}

Statement::Statement(DB& database, std::string_view sql)
    : m_connection(database.m_connection.get()) {
    sqlite3_stmt* statement = nullptr;
    // The length is passed because the view need not end in a zero. Only the first statement of
    // the text is compiled, and the null tail pointer drops the rest.
    if (sqlite3_prepare_v2(m_connection, sql.data(), static_cast<int>(sql.size()), &statement,
                           nullptr) != SQLITE_OK)
        throwError("Failed to prepare statement", sql, m_connection);
    m_statement.reset(statement);
}

void Statement::bindInt64(int index, int64_t value) {
    if (sqlite3_bind_int64(m_statement.get(), index, value) != SQLITE_OK)
        throwError("Failed to bind", m_connection);
}

void Statement::bindText(int index, std::string_view value) {
    // A null pointer would bind NULL.
    const char* text = value.data() ? value.data() : "";
    // SQLITE_TRANSIENT makes SQLite copy the text, so the caller's buffer may go away before the
    // step.
    if (sqlite3_bind_text64(m_statement.get(), index, text, value.size(), SQLITE_TRANSIENT,
                            SQLITE_UTF8) != SQLITE_OK)
        throwError("Failed to bind", m_connection);
}

bool Statement::step() {
    const int result = sqlite3_step(m_statement.get());
    if (result != SQLITE_ROW && result != SQLITE_DONE) throwError("Failed to step", m_connection);
    return result == SQLITE_ROW;
}

void Statement::reset() {
    // It reports the last step's failure once more.
    if (sqlite3_reset(m_statement.get()) != SQLITE_OK)
        LOG(logger, DEBUG, "Reseted statement with last error: %s\n", sqlite3_errmsg(m_connection));
}

void Statement::clear() {
    reset();
    if (sqlite3_clear_bindings(m_statement.get()) != SQLITE_OK)
        throwError("Failed to clear", m_connection);
}

std::string Statement::columnName(int column) const {
    const char* name = sqlite3_column_name(m_statement.get(), column);
    return name ? name : "";
}

std::string Statement::columnText(int column) const {
    const auto* text =
        reinterpret_cast<const char*>(sqlite3_column_text(m_statement.get(), column));
    // The size is read after the text, so it counts the bytes of the UTF-8 form. Passing it keeps
    // zero bytes inside the value.
    return text ? std::string(text, sqlite3_column_bytes(m_statement.get(), column)) : "";
}

std::string Statement::columnBlob(int column) const {
    const auto* bytes = static_cast<const char*>(sqlite3_column_blob(m_statement.get(), column));
    // SQLite returns a null pointer for an empty blob too, so it can't be told from NULL here.
    return bytes ? std::string(bytes, sqlite3_column_bytes(m_statement.get(), column)) : "";
}

void Statement::execute() {
    const ClearAtEnd clear(m_statement.get());
    // A returned row counts as a failure; SQLite's message is then "another row available".
    if (step()) throwError("Failed to step", m_connection);
}

int64_t Statement::queryInt64() {
    const ClearAtEnd clear(m_statement.get());
    if (!step()) throw DBException("No result\n", 0);
    // The value is read before `clear` is destroyed; after the reset the row would be gone.
    return columnInt64(0);
}

void DB::Close::operator()(sqlite3* connection) const {
    // sqlite3_close refuses while a statement is still unfinalized, and the connection then stays
    // open. Statements must therefore be destroyed first.
    if (sqlite3_close(connection) != SQLITE_OK) LOG(logger, WARN, "failed to close DB\n");
}

DB::DB(const std::string& file, int flags) {
    sqlite3* connection = nullptr;
    const int error = sqlite3_open_v2(file.c_str(), &connection, flags, nullptr);
    // SQLite usually hands out a connection even when opening fails. Owning it before the check
    // closes it when the constructor throws.
    m_connection.reset(connection);
    if (error == SQLITE_OK) return;
    if (!connection) throw DBException("Failed to open database " + file + "\n", 0);
    throwError(("Failed to open database " + file).c_str(), connection);
}

void DB::create(const std::string& path, const std::string& schema, mode_t mode) {
    FileReplacement file;
    if (const int error = file.open(path, {.mode = mode}))
        throw zorv::IOException("Cannot create " + path + ": " + zorv::safeStrerror(error), error);
    // The temporary DB is closed at the end of this line, so the new file is complete before it
    // takes the old one's place. Bad SQL throws here, before anything beside the old file is
    // removed.
    DB(file.temporaryPath(), SQLITE_OPEN_READWRITE).exec(schema);
    // What a crashed writer left beside the old file would be applied to the new one.
    for (const char* suffix : {"-journal", "-wal", "-shm"}) unlink((path + suffix).c_str());
    if (const int error = file.commit())
        throw zorv::IOException("Cannot replace " + path + ": " + zorv::safeStrerror(error), error);
}

void DB::exec(const std::string& sql) {
    // Rows are discarded. Statements before a failing one keep their effect, unless the text
    // itself opened a transaction.
    if (sqlite3_exec(m_connection.get(), sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
        throwError("Failed to execute statement", sql, m_connection.get());
}

// The predicate moves to the heap because SQLite keeps only a pointer to it. It lives until the
// function is redefined or the connection closes, when SQLite calls deletePredicate.
void DB::createFunction(const std::string& name, Predicate predicate) {
    // SQLite deletes the predicate, also when the call fails.
    if (sqlite3_create_function_v2(m_connection.get(), name.c_str(), 1, SQLITE_UTF8,
                                   new Predicate(std::move(predicate)), callPredicate, nullptr,
                                   nullptr, deletePredicate) != SQLITE_OK)
        throwError("Failed to create function", name, m_connection.get());
}

}  // namespace Sqlite
