#include "base/foundation/exception.h"

#include <strings.h>

#include <array>
#include <atomic>
#include <cstring>
#include <utility>

#include "safe/secure_open.h"

namespace {

constexpr std::string_view NAMESPACE = "zorv::";

// The position is the class's number.
constexpr std::array CLASS_NAMES = {
    "Unknown", "LogicException", "IOException", "SystemException", "NotFoundException",
    "TryAgainException", "AlreadyException", "UserNotFoundException", "DomainNotFoundException",
    "BadDataException", "ConnectionBrokenException", "ZoneNotFoundException",
    "ZoneBadMapException", "TimeoutException", "BufferFullException", "AllocationFailedException",
    "DNSUnavailableException", "ExtSchemaException", "EndOfFileException", "BadTableException",
    "AttributeNotFoundException", "BadZoneDataMismatchException", "ConfFileException",
    "BaseException", "GSSCredException", "LDAPGSSException", "KCryptException", "NetBufException",
    "InteropException", "TreeCopyFailure", "DSException", "GPException", "SamException",
    "RegExpException", "XrDigestException", "NfsSetupException", "SambaSetupException",
    "VxqfsException", "NBTException", "NetIFException", "NTLMException", "SMBException",
    "RPCException", "NetAddrException", "BSDSocketsException", "SMBClientException",
    "InvalidRangeException", "KerberosException", "LDAPException", "LDAPReferralException",
    "LDAPNoSuchObjectException", "ADSMBException", "FipsNonCompliantException",
    "EndOfListException", "FileSecurityException", "ECID_LAST",
};

struct CodeText {
    int code;
    const char* text;
};

constexpr CodeText RESULT_CODES[] = {
    {1000, "Success"},
    {1001, "Invalid User"},
    {1002, "Bad Packet"},
    {1003, "Unknown Error"},
    {1004, "Bad Data"},
    {1005, "Not Joined"},
    {1006, "Value Not Set"},
    {1007, "No Server"},
    {1008, "Not Found"},
    {1009, "Permission Error"},
    {1010, "IO Error"},
    {1011, "Account Expired"},
    {1012, "Password Expired"},
    {1013, "Password Policy Not Matched"},
    {1014, "Password Change Rejected"},
    {1015, "Workstation Denied"},
    {1016, "In Another Domain"},
    {1017, "Client Disconnected"},
    {1018, "Process Authentication"},
    {1019, "Network Error"},
    {1020, "Already Joined"},
    {1021, "Name Matches DC"},
    {1022, "Invalid Container"},
    {1023, "Group Policy Not Found"},
    {1024, "Host Zone Access Permission"},
    {1025, "OutBound Trust"},
    {1026, "No Memory"},
    {1027, "Account disabled"},
    {1028, "Account locked out"},
    {1029, "Account logon hour restrictions"},
    {1030, "Invalid Password"},
    {1031, "Invalid Host name"},
    {1032, "Writable Domain Controller Not Found"},
    {1033, "User service ticket not cached"},
    {1034, "There is no directory service for MIT Realm"},
    {1035, "Operation was aborted"},
    {1036, "Name is blocked in configuration file"},
    {1037, "Not implemented in NULL Schema"},
    {1038,
     "Zone server AD domain and AD domain that you are going to join are not located in the same "
     "forest."},
    {1039, "Operation is in progress"},
    {1042, "PAC Information cannot be validated, probably is being tampered."},
};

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

template <size_t size>
const char* textOf(const CodeText (&table)[size], int code, const char* otherwise) {
    for (const auto& row : table)
        if (row.code == code) return row.text;
    return otherwise;
}

std::atomic<ExceptionRecorder> recorder{nullptr};

void record(const char* category, std::string_view className, const ZORVException& exception,
            const std::source_location& where) {
    if (const auto write = recorder.load(std::memory_order_acquire))
        write({category, className, exception.what(), exception.rc(), where});
}

}  // namespace

ZORVException::ZORVException(std::string message, std::string_view className, int rc)
    : m_message(std::move(message)), m_rc(rc) {
    if (className.starts_with(NAMESPACE)) className.remove_prefix(NAMESPACE.size());
    m_className = className;
}

int ZORVException::classID() const noexcept {
    for (size_t id = 0; id < CLASS_NAMES.size(); ++id)
        if (strcasecmp(CLASS_NAMES[id], m_className.c_str()) == 0) return static_cast<int>(id);
    return 0;
}

const char* errorCodeText(int code) { return textOf(RESULT_CODES, code, "Unknown"); }

void setExceptionRecorder(ExceptionRecorder next) {
    recorder.store(next, std::memory_order_release);
}

KELException::KELException(std::string message, std::string_view className, int rc,
                           const std::source_location& where)
    : ZORVException(std::move(message), className, rc) {
    record("base.except", className, *this, where);
}

namespace zorv {

Base_Exception::Base_Exception(std::string message, std::string_view className, int rc,
                               const std::source_location& where)
    : ZORVException(std::move(message), className, rc) {
    if (className != "EndOfFileException") record("util.except", className, *this, where);
}

FileSecurityException::FileSecurityException(std::string path, int reason)
    : ZORVException(fileSecurityMessage(path, reason), "FileSecurityException", reason),
      m_path(std::move(path)) {}

std::string fileSecurityMessage(std::string_view path, int reason) {
    return std::string(path) + textOf(SECURITY_REASONS, reason, " has other security issues.");
}

void throwSystemError(std::string_view message, int error, const std::source_location& where) {
    throw SystemException(std::string(message) + ": " + safeStrerror(error), error, where);
}

std::string safeStrerror(int error) {
    char buffer[256];
    return strerror_r(error, buffer, sizeof buffer);
}

}  // namespace zorv
