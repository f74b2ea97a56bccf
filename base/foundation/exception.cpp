/*
 * Builds the base library's exceptions and reports them to the log as they are made. The two
 * recording base classes first let `ZORVException` store the message, the shortened class name and
 * the code, and then hand these to one process-wide recorder; an exception derived directly from
 * `ZORVException` is not reported. Constant tables turn class names into numbers and codes into
 * text, by linear search with a fallback for what is not listed.
 */
#include "base/foundation/exception.h"

#include <strings.h>

#include <array>
#include <atomic>
#include <cstring>
#include <utility>

#include "base/foundation/result_codes.h"
#include "safe/secure_open.h"

namespace {

constexpr std::string_view NAMESPACE = "zorv::";

// The position is the class's number.
constexpr std::array CLASS_NAMES = {
    "Unknown",
    "LogicException",
    "IOException",
    "SystemException",
    "NotFoundException",
    "TryAgainException",
    "AlreadyException",
    "UserNotFoundException",
    "DomainNotFoundException",
    "BadDataException",
    "ConnectionBrokenException",
    "ZoneNotFoundException",
    "ZoneBadMapException",
    "TimeoutException",
    "BufferFullException",
    "AllocationFailedException",
    "DNSUnavailableException",
    "ExtSchemaException",
    "EndOfFileException",
    "BadTableException",
    "AttributeNotFoundException",
    "BadZoneDataMismatchException",
    "ConfFileException",
    "BaseException",
    "GSSCredException",
    "LDAPGSSException",
    "KCryptException",
    "NetBufException",
    "InteropException",
    "TreeCopyFailure",
    "DSException",
    "GPException",
    "SamException",
    "RegExpException",
    "XrDigestException",
    "NfsSetupException",
    "SambaSetupException",
    "VxqfsException",
    "NBTException",
    "NetIFException",
    "NTLMException",
    "SMBException",
    "RPCException",
    "NetAddrException",
    "BSDSocketsException",
    "SMBClientException",
    "InvalidRangeException",
    "KerberosException",
    "LDAPException",
    "LDAPReferralException",
    "LDAPNoSuchObjectException",
    "ADSMBException",
    "FipsNonCompliantException",
    "EndOfListException",
    "FileSecurityException",
    "ECID_LAST",
};

// `textOf` hands out `text` itself, so it must live as long as the program, as a string literal
// does.
struct CodeText {
    int code;
    const char* text;
};

// Rows may stand in any order, because `textOf` compares the codes; if a code were listed twice,
// the first row would win.
constexpr CodeText RESULT_CODES[] = {
    {zorv::result::SUCCESS, "Success"},
    {zorv::result::INVALID_USER, "Invalid User"},
    {zorv::result::BAD_PACKET, "Bad Packet"},
    {zorv::result::UNKNOWN_ERROR, "Unknown Error"},
    {zorv::result::BAD_DATA, "Bad Data"},
    {zorv::result::NOT_JOINED, "Not Joined"},
    {zorv::result::VALUE_NOT_SET, "Value Not Set"},
    {zorv::result::NO_SERVER, "No Server"},
    {zorv::result::NOT_FOUND, "Not Found"},
    {zorv::result::PERMISSION_ERROR, "Permission Error"},
    {zorv::result::IO_ERROR, "IO Error"},
    {zorv::result::ACCOUNT_EXPIRED, "Account Expired"},
    {zorv::result::PASSWORD_EXPIRED, "Password Expired"},
    {zorv::result::PASSWORD_POLICY_NOT_MATCHED, "Password Policy Not Matched"},
    {zorv::result::PASSWORD_CHANGE_REJECTED, "Password Change Rejected"},
    {zorv::result::WORKSTATION_DENIED, "Workstation Denied"},
    {zorv::result::IN_ANOTHER_DOMAIN, "In Another Domain"},
    {zorv::result::CLIENT_DISCONNECTED, "Client Disconnected"},
    {zorv::result::PROCESS_AUTHENTICATION, "Process Authentication"},
    {zorv::result::NETWORK_ERROR, "Network Error"},
    {zorv::result::ALREADY_JOINED, "Already Joined"},
    {zorv::result::NAME_MATCHES_DC, "Name Matches DC"},
    {zorv::result::INVALID_CONTAINER, "Invalid Container"},
    {zorv::result::GROUP_POLICY_NOT_FOUND, "Group Policy Not Found"},
    {zorv::result::ZONE_ACCESS_PERMISSION, "Host Zone Access Permission"},
    {zorv::result::OUTBOUND_TRUST, "OutBound Trust"},
    {zorv::result::NO_MEMORY, "No Memory"},
    {zorv::result::ACCOUNT_DISABLED, "Account disabled"},
    {zorv::result::ACCOUNT_LOCKED, "Account locked out"},
    {zorv::result::LOGON_HOURS_RESTRICTED, "Account logon hour restrictions"},
    {zorv::result::INVALID_PASSWORD, "Invalid Password"},
    {zorv::result::INVALID_HOST_NAME, "Invalid Host name"},
    {zorv::result::NO_WRITABLE_DC, "Writable Domain Controller Not Found"},
    {zorv::result::SERVICE_TICKET_NOT_CACHED, "User service ticket not cached"},
    {zorv::result::MIT_REALM, "There is no directory service for MIT Realm"},
    {zorv::result::ABORTED, "Operation was aborted"},
    {zorv::result::NAME_BLOCKED, "Name is blocked in configuration file"},
    {zorv::result::NOT_IN_NULL_SCHEMA, "Not implemented in NULL Schema"},
    {zorv::result::ZONE_IN_ANOTHER_FOREST,
     "Zone server AD domain and AD domain that you are going to join are not located in the same "
     "forest."},
    {zorv::result::IN_PROGRESS, "Operation is in progress"},
    {zorv::result::PAC_NOT_VALIDATED,
     "PAC Information cannot be validated, probably is being tampered."},
};

// Each text begins with a space because `fileSecurityMessage` appends it directly to the path.
constexpr CodeText SECURITY_REASONS[] = {
    {SECURE_OPEN_MISSING, " does not exist."},
    {SECURE_OPEN_NOT_ROOT_OWNED, " is not root owned."},
    {SECURE_OPEN_WRITABLE_BY_OTHERS, " is world writable."},
    {SECURE_OPEN_NO_PERMISSION, " cannot be accessed (insufficient permission)."},
    {SECURE_OPEN_SYMBOLIC_LINK, " is a symlink."},
    {SECURE_OPEN_HARD_LINKS, " has more than one hardlink."},
    {SECURE_OPEN_EXISTS, " already exists."},
    {SECURE_OPEN_NOT_REGULAR, " is not a regular file."},
    {SECURE_OPEN_WOULD_BLOCK, " access is blocked."},
};

// Deduces the table's length from the array type, so a new row needs no count to be updated. The
// caller must not free the result.
template <size_t size>
const char* textOf(const CodeText (&table)[size], int code, const char* otherwise) {
    for (const auto& row : table)
        if (row.code == code) return row.text;
    return otherwise;
}

std::atomic<ExceptionRecorder> recorder{nullptr};

// Runs inside the constructor of `exception`, once its `ZORVException` part is complete. The
// record only borrows its strings, so a recorder that keeps them must copy them.
void record(const char* category, std::string_view className, const ZORVException& exception,
            const std::source_location& where) {
    // Loading the pointer once keeps a concurrent change to null from coming between the test and
    // the call. A thread that has already loaded the old recorder may still call it after
    // `setExceptionRecorder` returns.
    if (const auto write = recorder.load(std::memory_order_acquire))
        write({category, className, exception.what(), exception.rc(), where});
}

}  // namespace

ZORVException::ZORVException(std::string message, std::string_view className, int rc)
    : m_message(std::move(message)), m_rc(rc) {
    if (className.starts_with(NAMESPACE)) className.remove_prefix(NAMESPACE.size());
    m_className = className;
}

// Searches for the stored name, which has lost its "zorv::", and ignores case: "zorv::IOEXCEPTION"
// is stored as "IOEXCEPTION" and gives 2. A class missing from the table, such as
// `CredApiException`, gets the same 0 as "Unknown".
int ZORVException::classID() const noexcept {
    for (size_t id = 0; id < CLASS_NAMES.size(); ++id)
        if (strcasecmp(CLASS_NAMES[id], m_className.c_str()) == 0) return static_cast<int>(id);
    return 0;
}

const char* errorCodeText(int code) { return textOf(RESULT_CODES, code, "Unknown"); }

void setExceptionRecorder(ExceptionRecorder next) {
    recorder.store(next, std::memory_order_release);
}

// The record gets the class name as passed, with any "zorv::" still on it. Virtual calls made
// during this constructor do not reach overrides in subclasses, so the stored message and code are
// recorded even if a subclass overrides `what` or `rc`.
KELException::KELException(std::string message, std::string_view className, int rc,
                           const std::source_location& where)
    : ZORVException(std::move(message), className, rc) {
    record("base.except", className, *this, where);
}

namespace zorv {

Base_Exception::Base_Exception(std::string message, std::string_view className, int rc,
                               const std::source_location& where)
    : ZORVException(std::move(message), className, rc) {
    // This compares the name as passed, not the shortened one, so "zorv::EndOfFileException" would
    // be recorded.
    if (className != "EndOfFileException") record("util.except", className, *this, where);
}

// Base classes are initialised before members, so the message is built from `path` before the path
// is moved away.
FileSecurityException::FileSecurityException(std::string path, int reason)
    : ZORVException(fileSecurityMessage(path, reason), "FileSecurityException", reason),
      m_path(std::move(path)) {}

std::string fileSecurityMessage(std::string_view path, int reason) {
    return std::string(path) + textOf(SECURITY_REASONS, reason, " has other security issues.");
}

// Passing `where` on makes the record name the caller's line instead of this one.
void throwSystemError(std::string_view message, int error, const std::source_location& where) {
    throw SystemException(std::string(message) + ": " + safeStrerror(error), error, where);
}

std::string safeStrerror(int error) {
    char buffer[256];
    // This relies on the GNU `strerror_r`, which returns a pointer that need not point into
    // `buffer`. The returned string copies the text before the buffer goes out of scope.
    return strerror_r(error, buffer, sizeof buffer);
}

}  // namespace zorv
