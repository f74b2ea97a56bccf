// The exceptions of the base library. Catch `ZORVException` by reference: it gives the message, a
// numeric code and the name of the class. Constructing a `KELException` or a `Base_Exception`
// writes a DEBUG record to the log.
#pragma once

#include <cerrno>
#include <exception>
#include <source_location>
#include <string>
#include <string_view>

class ZORVException : public std::exception {
public:
    // Drops a leading "zorv::" from the class name.
    ZORVException(std::string message, std::string_view className, int rc);

    const char* what() const noexcept override { return m_message.c_str(); }
    // The error code: an errno value, a library's code, one of result_codes.h, or -1.
    virtual int rc() const noexcept { return m_rc; }
    virtual const char* className() const noexcept { return m_className.c_str(); }
    // A number for the exception's class that never changes; 0 for a class without a number.
    virtual int classID() const noexcept;

    // The directory domain that was being asked when the failure occurred; empty when none was.
    // Only the first call of `setDomain` counts, so the layer nearest to the cause names the
    // domain.
    const std::string& domain() const noexcept { return m_domain; }
    void setDomain(std::string_view domain) {
        if (m_domain.empty()) m_domain = domain;
    }

private:
    std::string m_message;
    std::string m_domain;
    std::string m_className;
    int m_rc;
};

// The text for one of the result codes in result_codes.h; "Unknown" for any other code.
const char* errorCodeText(int code);

// What the constructor of an exception passes to the log. The logger installs its recorder with
// `setExceptionRecorder`; until then nothing is recorded. A recorder must not throw.
struct ExceptionRecord {
    const char* category;
    std::string_view className;
    const char* message;
    int rc;
    const std::source_location& where;
};
using ExceptionRecorder = void (*)(const ExceptionRecord&);
void setExceptionRecorder(ExceptionRecorder recorder);

// The base class for failures of Kerberos, of LDAP, and of the agent itself.
class KELException : public ZORVException {
public:
    KELException(std::string message, std::string_view className, int rc,
                 const std::source_location& where = std::source_location::current());
};

namespace zorv {

// The base class for failures of utility, network and protocol code.
class Base_Exception : public ZORVException {
public:
    Base_Exception(std::string message, std::string_view className, int rc,
                   const std::source_location& where = std::source_location::current());
};

// Declares the exception class NAME, derived from BASE and constructed as NAME(message, rc).
// RECORDED_AS is its class name in the log. The protected constructor lets subclasses pass their
// own class name.
#define ZORV_DECLARE_EXCEPTION(NAME, BASE, RECORDED_AS)                                    \
    class NAME : public BASE {                                                             \
    public:                                                                                \
        explicit NAME(std::string message, int rc = -1,                                    \
                      const std::source_location& where = std::source_location::current()) \
            : BASE(std::move(message), RECORDED_AS, rc, where) {}                          \
                                                                                           \
    protected:                                                                             \
        NAME(std::string message, std::string_view className, int rc,                      \
             const std::source_location& where)                                            \
            : BASE(std::move(message), className, rc, where) {}                            \
    }

ZORV_DECLARE_EXCEPTION(AllocationFailedException, Base_Exception,
                       "zorv::AllocationFailedException");
ZORV_DECLARE_EXCEPTION(AlreadyException, Base_Exception, "zorv::AlreadyException");
ZORV_DECLARE_EXCEPTION(BSDSocketsException, Base_Exception, "zorv::BSDSocketsException");
ZORV_DECLARE_EXCEPTION(BadDataException, Base_Exception, "zorv::BadDataException");
ZORV_DECLARE_EXCEPTION(BufferFullException, Base_Exception, "zorv::BufferFullException");
ZORV_DECLARE_EXCEPTION(ConfFileException, Base_Exception, "zorv::ConfFileException");
ZORV_DECLARE_EXCEPTION(CredApiException, Base_Exception, "zorv::CredApiException");
ZORV_DECLARE_EXCEPTION(DNSUnavailableException, Base_Exception, "zorv::DNSUnavailableException");
ZORV_DECLARE_EXCEPTION(DomainNotFoundException, Base_Exception, "zorv::DomainNotFoundException");
// Thrown by a post to a queue that is shutting down. That is no failure, and the class name without
// "zorv::" keeps it out of the log.
ZORV_DECLARE_EXCEPTION(EndOfFileException, Base_Exception, "EndOfFileException");
ZORV_DECLARE_EXCEPTION(ExtSchemaException, Base_Exception, "zorv::ExtSchemaException");
ZORV_DECLARE_EXCEPTION(FipsNonCompliantException, Base_Exception,
                       "zorv::FipsNonCompliantException");
ZORV_DECLARE_EXCEPTION(GSSCredException, Base_Exception, "zorv::GSSCredException");
ZORV_DECLARE_EXCEPTION(IOException, Base_Exception, "zorv::IOException");
ZORV_DECLARE_EXCEPTION(KCryptException, Base_Exception, "zorv::KCryptException");
ZORV_DECLARE_EXCEPTION(NBTException, Base_Exception, "zorv::NBTException");
ZORV_DECLARE_EXCEPTION(NTLMException, Base_Exception, "zorv::NTLMException");
ZORV_DECLARE_EXCEPTION(NetAddrException, Base_Exception, "zorv::NetAddrException");
ZORV_DECLARE_EXCEPTION(NetBufException, Base_Exception, "zorv::NetBufException");
ZORV_DECLARE_EXCEPTION(NetIFException, Base_Exception, "zorv::NetIFException");
ZORV_DECLARE_EXCEPTION(NotFoundException, Base_Exception, "zorv::NotFoundException");
ZORV_DECLARE_EXCEPTION(RPCException, Base_Exception, "zorv::RPCException");
ZORV_DECLARE_EXCEPTION(SMBClientException, Base_Exception, "zorv::SMBClientException");
ZORV_DECLARE_EXCEPTION(SMBException, Base_Exception, "zorv::SMBException");
ZORV_DECLARE_EXCEPTION(SystemException, Base_Exception, "zorv::SystemException");
ZORV_DECLARE_EXCEPTION(TimeoutException, Base_Exception, "zorv::TimeoutException");
ZORV_DECLARE_EXCEPTION(TryAgainException, Base_Exception, "zorv::TryAgainException");
ZORV_DECLARE_EXCEPTION(ZoneBadMapException, Base_Exception, "zorv::ZoneBadMapException");
ZORV_DECLARE_EXCEPTION(ZoneNotFoundException, Base_Exception, "zorv::ZoneNotFoundException");
ZORV_DECLARE_EXCEPTION(DADirException, KELException, "DADirException");

// A file failed the check of its owner, its mode or its kind. `reason` is a SecureOpenResult.
class FileSecurityException final : public ZORVException {
public:
    FileSecurityException(std::string path, int reason);

    const std::string& path() const { return m_path; }
    int reason() const { return rc(); }

private:
    std::string m_path;
};

// The message for a refused file, such as "/etc/x is world writable.". `reason` is a
// SecureOpenResult.
std::string fileSecurityMessage(std::string_view path, int reason);

// Ends `RunQueue::run` after `RunQueue::interrupt` was called.
class QueueInterrupted final : public ZORVException {
public:
    QueueInterrupted() : ZORVException("", "", 0) {}
    const char* what() const noexcept override { return "QueueInterrupted exception"; }
};

// Throws a SystemException whose message is `message`, ": " and the system's text for the errno
// value `error`. Its code is `error`.
[[noreturn]] void throwSystemError(
    std::string_view message = "OS call failed", int error = errno,
    const std::source_location& where = std::source_location::current());

// The system's text for an errno value. Unlike `strerror`, this is thread-safe.
std::string safeStrerror(int error);

}  // namespace zorv

ZORV_DECLARE_EXCEPTION(BaseException, KELException, "BaseException");
ZORV_DECLARE_EXCEPTION(KerberosException, KELException, "KerberosException");
ZORV_DECLARE_EXCEPTION(LDAPException, KELException, "LDAPException");
ZORV_DECLARE_EXCEPTION(LDAPReferralException, LDAPException, "LDAPReferralException");
ZORV_DECLARE_EXCEPTION(LDAPNoSuchObjectException, LDAPException, "LDAPNoSuchObjectException");

namespace Sqlite {
ZORV_DECLARE_EXCEPTION(DBException, zorv::Base_Exception, "Sqlite::DBException");
}
