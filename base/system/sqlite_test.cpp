/*
 * Tests the SQLite wrapper against a real database file, which the fixture creates anew for each
 * test. Results are checked through the wrapper and, where the file itself matters, through the
 * separate `sqlite3` program. Failures are compared by their full text, so a change in the
 * wrapper's wording or in SQLite's breaks these tests.
 */
#include "base/system/sqlite.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

namespace Sqlite {
namespace {

namespace fs = std::filesystem;

constexpr const char* SCHEMA =
    "CREATE TABLE rights (name TEXT, uid INTEGER, data BLOB); CREATE INDEX by_uid ON rights(uid);";

// What the `sqlite3` program answers.
std::string ask(const std::string& file, const std::string& sql) {
    // A separate process sees only what has reached the file. The SQL stands in double quotes for
    // the shell, so it must not contain any itself.
    FILE* answer = popen(("sqlite3 " + file + " \"" + sql + "\"").c_str(), "re");
    std::string text;
    for (int c; (c = getc(answer)) != EOF;) text += static_cast<char>(c);
    pclose(answer);
    return text;
}

// Turns the outcome into a string: the message of a DBException, or "none" when nothing is thrown.
// Other exceptions pass through and fail the test.
template <class Act>
std::string failureOf(Act act) {
    try {
        act();
    } catch (const DBException& error) {
        return error.what();
    }
    return "none";
}

class SqliteTest : public testing::Test {
protected:
    // Replaces what an earlier test left, so the tests don't depend on their order.
    SqliteTest() { DB::create(m_file, SCHEMA, 0640); }

    const std::string m_file = "/var/rights.db";
};

TEST_F(SqliteTest, KeepsValues) {
    DB database(m_file, SQLITE_OPEN_READWRITE);
    // NULLIF stores NULL for the empty name, so the second row also checks that columnBlob turns
    // NULL into an empty string.
    Statement insert = database.prepare("INSERT INTO rights VALUES (?1, ?2, NULLIF(?3, ''))");
    // The first uid needs more than 32 bits, the quote would break SQL put together as text, and
    // the zero byte shows whether lengths are kept.
    const std::pair<std::string, int64_t> rows[] = {
        {"J\u00fcrgen's", 5'000'000'000}, {"", -1}, {std::string("a\0b", 3), 7}};
    for (const auto& [name, uid] : rows) {
        insert.bindText(1, name);
        insert.bindInt64(2, uid);
        insert.bindText(3, name);
        insert.execute();
    }
    Statement select = database.prepare("SELECT name, uid, data FROM rights ORDER BY rowid");
    for (const auto& [name, uid] : rows) {
        ASSERT_TRUE(select.step());
        EXPECT_EQ(select.columnText(0), name);
        EXPECT_EQ(select.columnInt64(1), uid);
        EXPECT_EQ(select.columnBlob(2), name);
    }
    EXPECT_FALSE(select.step());
    // Of the uids 5000000000, -1 and 7, only the first is above 7.
    EXPECT_EQ(ask(m_file, "SELECT name, uid FROM rights WHERE uid > 7"),
              "J\u00fcrgen's|5000000000\n");
}

TEST_F(SqliteTest, CanUseAStatementAgainAfterAFailure) {
    DB database(m_file, SQLITE_OPEN_READWRITE);
    database.exec("CREATE UNIQUE INDEX one ON rights(name); INSERT INTO rights(name) VALUES('a')");
    Statement insert = database.prepare("INSERT INTO rights(name) VALUES(?)");
    insert.bindText(1, "a");
    EXPECT_EQ(failureOf([&] { insert.execute(); }),
              "Failed to step: UNIQUE constraint failed: rights.name\n");
    // This bind works only because the failed execute has reset the statement.
    insert.bindText(1, "b");
    insert.execute();

    Statement find = database.prepare("SELECT 3 FROM rights WHERE name = ?");
    // Nothing is bound yet, so the name is compared with NULL, which matches no row.
    EXPECT_EQ(failureOf([&] { find.queryInt(); }), "No result\n");
    find.bindText(1, "b");
    EXPECT_EQ(find.queryInt(), 3);
    // The statement has one parameter, so index 2 is out of range.
    EXPECT_EQ(failureOf([&] { find.bindInt(2, 1); }),
              "Failed to bind: column index out of range\n");
    EXPECT_EQ(failureOf([&] { database.prepare("SELECT 1").execute(); }),
              "Failed to step: another row available\n");
}

TEST_F(SqliteTest, SaysWhatIsWrong) {
    DB database(m_file, SQLITE_OPEN_READWRITE);
    // Without SQLITE_OPEN_CREATE a missing file is an error.
    EXPECT_EQ(failureOf([] { DB("/nowhere/x.db", SQLITE_OPEN_READWRITE); }),
              "Failed to open database /nowhere/x.db: unable to open database file\n");
    EXPECT_EQ(failureOf([&] { database.exec("NONSENSE"); }),
              "Failed to execute statement: NONSENSE : near \"NONSENSE\": syntax error\n");
    EXPECT_EQ(failureOf([&] { database.prepare("SELECT x"); }),
              "Failed to prepare statement: SELECT x : no such column: x\n");

    DB other(m_file, SQLITE_OPEN_READWRITE);
    // Takes the write lock at once, so the delete on the first connection fails without waiting.
    other.exec("BEGIN IMMEDIATE");
    EXPECT_EQ(failureOf([&] { database.prepare("DELETE FROM rights").execute(); }),
              "Failed to step: database is locked\n");
}

TEST_F(SqliteTest, CallsFunctionsOfTheProgram) {
    // Read-only access is enough, because the function belongs to the connection and not to the
    // file.
    DB database(m_file, SQLITE_OPEN_READONLY);
    database.createFunction("short", [](std::string_view text) {
        if (text == "boom") throw zorv::BadDataException("no answer");
        return text.size() < 3;
    });
    // The number 12 arrives as two bytes and gives 1, NULL arrives empty and gives 1, and 'long'
    // has four bytes and gives 0: the sum is 2.
    EXPECT_EQ(database.prepare("SELECT short(12) + short(NULL) + short('long')").queryInt(), 2);
    EXPECT_EQ(failureOf([&] { database.prepare("SELECT short('boom')").step(); }),
              "Failed to step: no answer\n");
}

TEST_F(SqliteTest, IsReplacedAsAWhole) {
    DB(m_file, SQLITE_OPEN_READWRITE).exec("INSERT INTO rights(uid) VALUES(1)");
    // The first statement is valid and runs, but only in the temporary file. The old database
    // keeps its one row.
    EXPECT_EQ(failureOf([&] { DB::create(m_file, "CREATE TABLE t(x); NONSENSE", 0600); }),
              "Failed to execute statement: CREATE TABLE t(x); NONSENSE : near \"NONSENSE\": "
              "syntax error\n");
    EXPECT_EQ(ask(m_file, "SELECT count(*) FROM rights"), "1\n");

    // Stands for a leftover journal, which SQLite could otherwise try to roll back into the new
    // file.
    std::ofstream(m_file + "-journal") << "from a writer that crashed";
    DB::create(m_file, SCHEMA, 0600);
    EXPECT_EQ(ask(m_file, "SELECT count(*) FROM rights"), "0\n");
    EXPECT_FALSE(fs::exists(m_file + "-journal"));
    // The mode is that of the latest create, not the 0640 of the replaced file.
    EXPECT_EQ(fs::status(m_file).permissions(), fs::perms(0600));
    EXPECT_THROW(DB::create("/nowhere/x.db", SCHEMA, 0600), zorv::IOException);
}

}  // namespace
}  // namespace Sqlite
