/*
 * Checks the names, numbers, texts and log records of the exceptions. A `Recording` installs a
 * recorder that copies each record into the global `records`, and the test then compares these
 * copies with the exceptions it made. Only the test that holds a `Recording` looks at the records;
 * the others examine the exception objects or the text functions directly.
 */
#include "base/foundation/exception.h"

#include <gtest/gtest.h>

#include <vector>

#include "safe/secure_open.h"

using namespace zorv;

namespace {

// Owns its strings, because an `ExceptionRecord` points into an exception that is gone by the time
// of the checks.
struct Record {
    std::string category, className, message;
    int rc;
    unsigned line;
};
// Global because a recorder is a plain function pointer, so the lambda below cannot capture
// anything.
std::vector<Record> records;

// Takes the place of the log while it lives.
class Recording {
public:
    Recording() {
        records.clear();
        setExceptionRecorder([](const ExceptionRecord& record) {
            records.push_back({record.category, std::string(record.className), record.message,
                               record.rc, record.where.line()});
        });
    }
    ~Recording() { setExceptionRecorder(nullptr); }
};

}  // namespace

TEST(Exceptions, TellWhatTheyAre) {
    // Holding a reference keeps the dynamic type, so an overridden method is still reached.
    struct Case {
        const ZORVException& exception;
        std::string className;
        int id;
    };
    const NotFoundException notFound("message", 2);
    EXPECT_STREQ(notFound.what(), "message");
    EXPECT_EQ(notFound.rc(), 2);
    // The temporaries live as long as the array, since each is bound to a reference in its braced
    // initialiser. The rows with number 0 are classes that the table does not list.
    const Case cases[] = {
        {notFound, "NotFoundException", 4},
        {EndOfFileException(""), "EndOfFileException", 18},
        {LDAPReferralException(""), "LDAPReferralException", 49},
        {BaseException(""), "BaseException", 23},
        {FileSecurityException("", 0), "FileSecurityException", 54},
        {CredApiException(""), "CredApiException", 0},
        {Sqlite::DBException(""), "Sqlite::DBException", 0},
        {ZORVException("", "zorv::IOEXCEPTION", 0), "IOEXCEPTION", 2},
        {QueueInterrupted(), "", 0},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(c.exception.className(), c.className);
        EXPECT_EQ(c.exception.classID(), c.id) << c.className;
    }
}

TEST(Exceptions, AreRecordedWhereTheyAreMade) {
    const Recording recording;
    // Gives the line of the next statement. The default `source_location` is taken where the call
    // stands, so the two throwing statements must stay on adjacent lines, directly below this one.
    const unsigned line = __LINE__ + 1;
    EXPECT_THROW(throw LDAPNoSuchObjectException("gone", 32), LDAPException);
    EXPECT_THROW(throwSystemError("Cannot open x", ENOENT), SystemException);
    // Neither of these two may add a record, hence the count of 2 below.
    EndOfFileException("");
    FileSecurityException("", 0);

    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(records[0].category, "base.except");
    EXPECT_EQ(records[0].className, "LDAPNoSuchObjectException");
    EXPECT_EQ(records[0].message, "gone");
    EXPECT_EQ(records[0].rc, 32);
    EXPECT_EQ(records[0].line, line);
    EXPECT_EQ(records[1].category, "util.except");
    // The record keeps the "zorv::" that `className()` drops.
    EXPECT_EQ(records[1].className, "zorv::SystemException");
    EXPECT_EQ(records[1].message, "Cannot open x: No such file or directory");
    EXPECT_EQ(records[1].rc, ENOENT);
    EXPECT_EQ(records[1].line, line + 1);
}

TEST(Exceptions, NameResultCodes) {
    const struct {
        int code;
        const char* text;
    } cases[] = {{999, "Unknown"},
                 {1000, "Success"},
                 {1040, "Unknown"},
                 {1042, "PAC Information cannot be validated, probably is being tampered."}};
    for (const auto& c : cases) EXPECT_STREQ(errorCodeText(c.code), c.text);
}

TEST(Exceptions, SayWhyAFileWasRefused) {
    const FileSecurityException exception("/etc/x", SECURE_OPEN_HARD_LINKS);
    EXPECT_STREQ(exception.what(), "/etc/x has more than one hardlink.");
    EXPECT_EQ(exception.path(), "/etc/x");
    EXPECT_EQ(exception.reason(), SECURE_OPEN_HARD_LINKS);
    // This reason has no row in the table and so gets the general text.
    EXPECT_EQ(fileSecurityMessage("/etc/x", SECURE_OPEN_FAILED),
              "/etc/x has other security issues.");
}
