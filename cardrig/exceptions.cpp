/*
 * Builds each message before the base class receives it: the caller's text, then a colon and the
 * library's text for the code, or for an OSStatus just its number.
 */
#include "cardrig/exceptions.h"

#include <krb5.h>

#include "partners/libquern.h"

namespace {

// An empty `text` leaves no stray colon: "" and "5" give "5", "Login" and "5" give "Login: 5".
std::string joined(const std::string& text, const std::string& detail) {
    return text.empty() ? detail : text + ": " + detail;
}

std::string kerberosText(int code) {
    // Unlike error_message, this loads the library's tables first.
    const char* message = krb5_get_error_message(nullptr, code);
    // The message belongs to the library, so it is copied before it is freed.
    const std::string text = message;
    krb5_free_error_message(nullptr, message);
    return text;
}

}  // namespace

smartcard::PkinitException::PkinitException(int code, const std::string& text)
    : Exception(joined(text, kerberosText(code))), code(code) {}

smartcard::OSStatusException::OSStatusException(int osStatus, const std::string& text)
    : Exception(joined(text, std::to_string(osStatus))), osStatus(osStatus) {}

VXQ::Exception::Exception(int code, const std::string& text)
    : runtime_error(text + ": " + vxqGetVxqCodeStr(code)), code(code) {}

VXQ::OfflineLogon::OfflineLogon()
    : Exception(VXQ_CODE_SERVER_UNREACHABLE,
                "Not connected to the AD domain.  Local challenge / response succeeded.") {}
