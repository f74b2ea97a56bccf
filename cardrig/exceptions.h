// The errors of cardrig. They carry a finished message and, unlike those of the base library, leave
// nothing in the log.
#pragma once

#include <stdexcept>
#include <string>

namespace smartcard {

class Exception : public std::runtime_error {
public:
    using runtime_error::runtime_error;
};

class CertificateException : public Exception {
public:
    using Exception::Exception;
};

// The card has no logon certificate, or no certificate that belongs to a user of this zone.
class CertificateNotFoundException final : public CertificateException {
public:
    using CertificateException::CertificateException;
};

class CertificateNotValidException final : public CertificateException {
public:
    using CertificateException::CertificateException;
};

// `code` is a Kerberos code or an errno value. Its text follows `text` in the message.
class PkinitException final : public Exception {
public:
    PkinitException(int code, const std::string& text);
    const int code;
};

// The number `osStatus` follows `text` in the message.
class OSStatusException final : public Exception {
public:
    OSStatusException(int osStatus, const std::string& text);
    const int osStatus;
};

}  // namespace smartcard

namespace VXQ {

// `code` is a VXQ_CODE of the client API library. Its text follows `text` in the message.
class Exception : public std::runtime_error {
public:
    Exception(int code, const std::string& text);
    const int code;
};

// Reports a success, not a failure: the user has logged on without the domain, and so has no
// ticket.
class OfflineLogon final : public Exception {
public:
    OfflineLogon();
};

}  // namespace VXQ
