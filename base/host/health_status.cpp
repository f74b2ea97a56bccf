#include "base/host/health_status.h"

#include <krb5.h>
#include <ldap.h>

#include <span>

#include "base/foundation/result_codes.h"
#include "base/kerberos/handles.h"
#include "base/system/windows_errors.h"
#include "partners/libquern.h"

// The Kerberos library exports this function without declaring it in a public header.
extern "C" krb5_error_code krb5_chpw_result_code_string(krb5_context context, int code,
                                                        const char** text);

namespace zorv {

namespace {

// What a failure means to the agent's clients, in their two vocabularies.
struct Outcome {
    ValidationResult validationResult;
    int resultCode;
};

constexpr Outcome SUCCESS{ValidationResult_Success, VXQ_CODE_SUCCESS};
constexpr Outcome INVALID_USER{ValidationResult_InvalidUser, VXQ_CODE_INVALID_USER};
constexpr Outcome INVALID_PASSWORD{ValidationResult_InvalidPassword, VXQ_CODE_INVALID_PASSWORD};
constexpr Outcome ACCOUNT_LOCKED{ValidationResult_AccountLocked, VXQ_CODE_ACCOUNT_LOCKED};
constexpr Outcome PASSWORD_EXPIRED{ValidationResult_PasswordExpired, VXQ_CODE_PASSWORD_EXPIRED};
constexpr Outcome PASSWORD_POLICY_NOT_MATCHED{ValidationResult_PasswordPolicyNotMatched,
                                              VXQ_CODE_PASSWORD_POLICY_NOT_MATCHED};
constexpr Outcome PASSWORD_CHANGE_REJECTED{ValidationResult_PasswordChangeRejected,
                                           VXQ_CODE_PASSWORD_CHANGE_REJECTED};
constexpr Outcome ACCOUNT_EXPIRED{ValidationResult_AccountExpired, VXQ_CODE_ACCOUNT_EXPIRED};
constexpr Outcome WORKSTATION_DENIED{ValidationResult_WorkstationDenied,
                                     VXQ_CODE_WORKSTATION_DENIED};
constexpr Outcome EXTENDED_ERROR{ValidationResult_ExtendedError, VXQ_CODE_SYS_ERROR};
constexpr Outcome PERMISSION{ValidationResult_Permission, VXQ_CODE_PERMISSION};
constexpr Outcome SYSTEM_ERROR{ValidationResult_SystemError, VXQ_CODE_SYS_ERROR};
constexpr Outcome BAD_PACKET{ValidationResult_BadPacket, VXQ_CODE_BAD_PACKET};
constexpr Outcome UNKNOWN{ValidationResult_Unknown, VXQ_CODE_UNKNOWN};
constexpr Outcome NOT_JOINED{ValidationResult_NotJoined, VXQ_CODE_NOT_JOINED};
constexpr Outcome VALUE_NOT_SET{ValidationResult_ValueNotSet, VXQ_CODE_VALUE_NOT_SET};
constexpr Outcome NO_SERVER{ValidationResult_NoServer, VXQ_CODE_SERVER_UNREACHABLE};
constexpr Outcome IN_ANOTHER_DOMAIN{ValidationResult_InAnotherDomain, VXQ_CODE_IN_ANOTHER_DOMAIN};
constexpr Outcome CLIENT_DISCONNECTED{ValidationResult_ClientDisconnected,
                                      VXQ_CODE_CLIENT_DISCONNECTED};
constexpr Outcome PROCESS_AUTHENTICATION{ValidationResult_ProcessAuthentication,
                                         VXQ_CODE_PROCESS_AUTHENTICATION};
constexpr Outcome NETWORK_ERROR{ValidationResult_NetworkError, VXQ_CODE_NETWORK_ERROR};
constexpr Outcome ALREADY_JOINED{ValidationResult_AlreadyJoined, VXQ_CODE_ALREADY_JOINED};
constexpr Outcome NAME_MATCHES_DC{ValidationResult_NameMatchesDC, VXQ_CODE_NAME_MATCHES_DC};
constexpr Outcome INVALID_CONTAINER{ValidationResult_InvalidContainer, VXQ_CODE_INVALID_CONTAINER};
constexpr Outcome GROUP_POLICY_NOT_FOUND{ValidationResult_GroupPolicyNotFound,
                                         VXQ_CODE_GROUP_POLICY_NOT_FOUND};
constexpr Outcome ZONE_ACCESS_PERMISSION{ValidationResult_ZoneAccessPermission,
                                         VXQ_CODE_ZONE_ACCESS_PERMISSION};
constexpr Outcome OUT_BOUND_TRUST{ValidationResult_OutBoundTrust, VXQ_CODE_OUT_BOUND_TRUST};
constexpr Outcome NO_MEMORY{ValidationResult_NoMemory, VXQ_CODE_NOMEM};
constexpr Outcome ACCOUNT_DISABLED{ValidationResult_AccountDisabled, VXQ_CODE_ACCOUNT_DISABLED};
constexpr Outcome ACCOUNT_RESTRICTION{ValidationResult_AccountRestriction,
                                      VXQ_CODE_ACCOUNT_RESTRICTION};
constexpr Outcome NO_SUCH_ATTR{ValidationResult_NoSuchAttr, VXQ_CODE_NO_SUCH_ATTR};
constexpr Outcome NO_SUCH_OBJECT{ValidationResult_NoSuchObject, VXQ_CODE_NO_SUCH_OBJECT};
constexpr Outcome BAD_PARAM{ValidationResult_BadParam, VXQ_CODE_BAD_PARAM};
constexpr Outcome IN_PROGRESS{ValidationResult_InProgress, VXQ_CODE_SEARCH_IN_PROGRESS};
constexpr Outcome NO_DNS{ValidationResult_NoDNS, VXQ_CODE_NO_DNS};
constexpr Outcome LOGON_FAILURE{ValidationResult_LogonFailure, VXQ_CODE_LOGON_FAILURE};
constexpr Outcome BAD_COMPUTER_OBJECT{ValidationResult_BadComputerObject,
                                      VXQ_CODE_BAD_COMPUTER_OBJECT};
constexpr Outcome BAD_DATA{ValidationResult_BadData, VXQ_CODE_BAD_DATA};
constexpr Outcome NO_MORE{ValidationResult_NoMore, VXQ_CODE_NO_MORE};
constexpr Outcome IO_ERROR{ValidationResult_IOError, VXQ_CODE_IO_ERROR};
constexpr Outcome TRY_AGAIN{ValidationResult_TryAgain, VXQ_TRY_AGAIN};
constexpr Outcome FIPS_NON_COMPLIANT{ValidationResult_FipsNonCompliant, VXQ_CODE_FIPS_NONCOMPLIANT};
constexpr Outcome BLOCKED{ValidationResult_Blocked, VXQ_CODE_BLOCKED};
constexpr Outcome NOT_FOUND{ValidationResult_NotFound, VXQ_CODE_NO_SUCH_OBJECT};
constexpr Outcome FOREIGN_DOMAIN{ValidationResult_InAnotherDomain, VXQ_CODE_FOREIGN_DOMAIN};

struct Row {
    // Wide enough for signed and for unsigned codes; the low 32 bits count.
    int64_t code;
    Outcome outcome;
};

constexpr Row KERBEROS_CODES[] = {
    {KRB5KDC_ERR_NONE, SUCCESS},
    {KRB5KDC_ERR_NAME_EXP, ACCOUNT_EXPIRED},
    {KRB5KDC_ERR_BADOPTION, VALUE_NOT_SET},
    {KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN, NO_SUCH_OBJECT},
    {KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN, ACCOUNT_DISABLED},
    {KRB5KDC_ERR_CLIENT_REVOKED, ACCOUNT_LOCKED},
    {KRB5KDC_ERR_TGT_REVOKED, ACCOUNT_DISABLED},
    {KRB5KDC_ERR_CLIENT_NOTYET, INVALID_USER},
    {KRB5KDC_ERR_KEY_EXP, PASSWORD_EXPIRED},
    {KRB5KDC_ERR_PREAUTH_FAILED, INVALID_PASSWORD},
    {KRB5KRB_AP_ERR_BAD_INTEGRITY, INVALID_PASSWORD},
    {KRB5_LIBOS_BADPWDMATCH, INVALID_PASSWORD},
    {KRB5_CONFIG_NOTENUFSPACE, NO_MEMORY},
    {KRB5KRB_AP_WRONG_PRINC, INVALID_USER},
    {KRB5_KDC_UNREACH, NO_SERVER},
};

constexpr Row LDAP_CODES[] = {
    {LDAP_SUCCESS, SUCCESS},
    {LDAP_AUTH_METHOD_NOT_SUPPORTED, WORKSTATION_DENIED},
    {LDAP_STRONG_AUTH_REQUIRED, WORKSTATION_DENIED},
    {LDAP_CONFIDENTIALITY_REQUIRED, WORKSTATION_DENIED},
    {LDAP_NO_SUCH_ATTRIBUTE, NO_SUCH_ATTR},
    {LDAP_NO_SUCH_OBJECT, NO_SUCH_OBJECT},
    {LDAP_INVALID_DN_SYNTAX, BAD_PARAM},
    {LDAP_X_PROXY_AUTHZ_FAILURE, WORKSTATION_DENIED},
    {LDAP_INAPPROPRIATE_AUTH, WORKSTATION_DENIED},
    {LDAP_INVALID_CREDENTIALS, INVALID_PASSWORD},
    {LDAP_INSUFFICIENT_ACCESS, PERMISSION},
    {LDAP_NAMING_VIOLATION, BAD_PARAM},
    {LDAP_SERVER_DOWN, NO_SERVER},
    {LDAP_TIMEOUT, NO_SERVER},
    {LDAP_AUTH_UNKNOWN, WORKSTATION_DENIED},
    {LDAP_FILTER_ERROR, BAD_PARAM},
    {LDAP_PARAM_ERROR, BAD_PARAM},
    {LDAP_NO_MEMORY, NO_MEMORY},
    {LDAP_CONNECT_ERROR, NO_SERVER},
    {LDAP_NO_RESULTS_RETURNED, NO_MORE},
    {LDAP_MORE_RESULTS_TO_RETURN, IN_PROGRESS},
};

// NTSTATUS values, then Win32 errors.
constexpr Row WINDOWS_CODES[] = {
    {0, SUCCESS},
    {0xC0000064, INVALID_USER},
    {0xC000006A, INVALID_PASSWORD},
    {0xC000006D, LOGON_FAILURE},
    {0xC0000234, ACCOUNT_LOCKED},
    {0xC0000071, PASSWORD_EXPIRED},
    {0xC000006E, ACCOUNT_RESTRICTION},
    {0xC000006F, WORKSTATION_DENIED},
    {0xC0000070, WORKSTATION_DENIED},
    {0xC000025A, PASSWORD_CHANGE_REJECTED},
    {0xC000025B, PASSWORD_CHANGE_REJECTED},
    {0xC000025C, PASSWORD_CHANGE_REJECTED},
    {0xC0000193, ACCOUNT_EXPIRED},
    {0xC0000199, WORKSTATION_DENIED},
    {0xC0000022, PERMISSION},
    {0xC00000C4, NETWORK_ERROR},
    {0xC000018B, NO_SERVER},
    {0xC000018D, BAD_COMPUTER_OBJECT},
    {0xC0000072, ACCOUNT_DISABLED},
    {0xC000020D, NO_SERVER},
    {1331, ACCOUNT_DISABLED},
    {1329, BAD_COMPUTER_OBJECT},
    {1311, NO_SERVER},
};

constexpr Row BASE_CODES[] = {
    {result::SUCCESS, SUCCESS},
    {result::INVALID_USER, INVALID_USER},
    {result::BAD_PACKET, BAD_PACKET},
    {result::UNKNOWN_ERROR, UNKNOWN},
    {result::BAD_DATA, BAD_DATA},
    {result::NOT_JOINED, NOT_JOINED},
    {result::VALUE_NOT_SET, VALUE_NOT_SET},
    {result::NO_SERVER, NO_SERVER},
    {result::NOT_FOUND, NO_SUCH_OBJECT},
    {result::PERMISSION_ERROR, PERMISSION},
    {result::IO_ERROR, IO_ERROR},
    {result::ACCOUNT_EXPIRED, ACCOUNT_EXPIRED},
    {result::PASSWORD_EXPIRED, PASSWORD_EXPIRED},
    {result::PASSWORD_POLICY_NOT_MATCHED, PASSWORD_POLICY_NOT_MATCHED},
    {result::PASSWORD_CHANGE_REJECTED, PASSWORD_CHANGE_REJECTED},
    {result::WORKSTATION_DENIED, WORKSTATION_DENIED},
    {result::IN_ANOTHER_DOMAIN, IN_ANOTHER_DOMAIN},
    {result::CLIENT_DISCONNECTED, CLIENT_DISCONNECTED},
    {result::PROCESS_AUTHENTICATION, PROCESS_AUTHENTICATION},
    {result::NETWORK_ERROR, NETWORK_ERROR},
    {result::ALREADY_JOINED, ALREADY_JOINED},
    {result::NAME_MATCHES_DC, NAME_MATCHES_DC},
    {result::INVALID_CONTAINER, INVALID_CONTAINER},
    {result::GROUP_POLICY_NOT_FOUND, GROUP_POLICY_NOT_FOUND},
    {result::ZONE_ACCESS_PERMISSION, ZONE_ACCESS_PERMISSION},
    {result::OUTBOUND_TRUST, OUT_BOUND_TRUST},
    {result::NO_MEMORY, NO_MEMORY},
    {result::ACCOUNT_DISABLED, ACCOUNT_DISABLED},
    {result::ACCOUNT_LOCKED, ACCOUNT_LOCKED},
    {result::LOGON_HOURS_RESTRICTED, ACCOUNT_RESTRICTION},
    {result::INVALID_PASSWORD, INVALID_PASSWORD},
    {result::INVALID_HOST_NAME, BAD_COMPUTER_OBJECT},
    {result::NO_WRITABLE_DC, NO_SERVER},
    {result::SERVICE_TICKET_NOT_CACHED, LOGON_FAILURE},
    {result::MIT_REALM, FOREIGN_DOMAIN},
    {result::ABORTED, SYSTEM_ERROR},
    {result::NAME_BLOCKED, BLOCKED},
    {result::NOT_IN_NULL_SCHEMA, VALUE_NOT_SET},
    {result::ZONE_IN_ANOTHER_FOREST, IN_ANOTHER_DOMAIN},
    {result::IN_PROGRESS, IN_PROGRESS},
    {result::PAC_NOT_VALIDATED, LOGON_FAILURE},
};

constexpr Row NETWORK_CODES[] = {
    {0, SUCCESS},
    {ETIME, NO_SERVER},
    {EHOSTUNREACH, NO_SERVER},
    {EALREADY, NETWORK_ERROR},
    {EAFNOSUPPORT, NETWORK_ERROR},
    {ENOTCONN, NETWORK_ERROR},
};

// Classes of exceptions whose own code doesn't matter.
constexpr struct FixedClass {
    std::string_view name;
    int errorSystem;
    int code;
    Outcome outcome;
} FIXED_CLASSES[] = {
    {"IOException", VXQ_ERR_SYS_BASE, result::UNKNOWN_ERROR, SYSTEM_ERROR},
    {"SystemException", VXQ_ERR_SYS_BASE, result::UNKNOWN_ERROR, SYSTEM_ERROR},
    {"DomainNotFoundException", VXQ_ERR_SYS_BASE, result::UNKNOWN_ERROR, SYSTEM_ERROR},
    {"ExtSchemaException", VXQ_ERR_SYS_BASE, result::UNKNOWN_ERROR, SYSTEM_ERROR},
    {"EndOfFileException", VXQ_ERR_SYS_BASE, result::UNKNOWN_ERROR, SYSTEM_ERROR},
    {"FileSecurityException", VXQ_ERR_SYS_BASE, result::UNKNOWN_ERROR, SYSTEM_ERROR},
    {"NotFoundException", VXQ_ERR_SYS_BASE, result::NOT_FOUND, NOT_FOUND},
    {"TryAgainException", VXQ_ERR_SYS_BASE, -1, TRY_AGAIN},
    {"BadDataException", VXQ_ERR_SYS_BASE, result::BAD_DATA, BAD_DATA},
    {"AllocationFailedException", VXQ_ERR_SYS_BASE, result::NO_MEMORY, NO_MEMORY},
    {"DNSUnavailableException", VXQ_ERR_SYS_DNS, -1, NO_DNS},
    {"NetBufException", VXQ_ERR_SYS_NETWORK, EIO, BAD_PARAM},
    {"NetIFException", VXQ_ERR_SYS_NETWORK, EIO, BAD_PARAM},
    {"NetAddrException", VXQ_ERR_SYS_NETWORK, EIO, BAD_PARAM},
    {"FipsNonCompliantException", VXQ_ERR_SYS_FIPS, 1, FIPS_NON_COMPLIANT},
};

// Classes of exceptions whose code is looked up.
constexpr struct CodedClass {
    std::string_view name;
    int errorSystem;
    std::span<const Row> codes;
} CODED_CLASSES[] = {
    {"BaseException", VXQ_ERR_SYS_BASE, BASE_CODES},
    {"NTLMException", VXQ_ERR_SYS_NTSTATUS, WINDOWS_CODES},
    {"SMBException", VXQ_ERR_SYS_NTSTATUS, WINDOWS_CODES},
    {"RPCException", VXQ_ERR_SYS_NTSTATUS, WINDOWS_CODES},
    {"BSDSocketsException", VXQ_ERR_SYS_NETWORK, NETWORK_CODES},
    {"KerberosException", VXQ_ERR_SYS_KERBEROS, KERBEROS_CODES},
    {"LDAPException", VXQ_ERR_SYS_LDAP, LDAP_CODES},
    {"LDAPReferralException", VXQ_ERR_SYS_LDAP, LDAP_CODES},
    {"LDAPNoSuchObjectException", VXQ_ERR_SYS_LDAP, LDAP_CODES},
};

Outcome outcomeOf(std::span<const Row> codes, int code) {
    for (const Row& row : codes)
        if (static_cast<int>(row.code) == code) return row.outcome;
    return EXTENDED_ERROR;
}

std::string kerberosText(int code) {
    if (code >= KRB5_KPASSWD_SUCCESS && code <= KRB5_KPASSWD_INITIAL_FLAG_NEEDED) {
        const char* text = "";
        krb5_chpw_result_code_string(nullptr, code, &text);
        return text;
    }
    return kerberosErrorText(code);
}

std::string textOfCode(int system, int code, std::string_view otherwise) {
    switch (system) {
        case VXQ_ERR_SYS_KERBEROS:
            return kerberosText(code);
        case VXQ_ERR_SYS_LDAP:
            return ldap_err2string(code);
        case VXQ_ERR_SYS_NTSTATUS:
            return winErrorToString(code);
        case VXQ_ERR_SYS_BASE:
            return errorCodeText(code);
        case VXQ_ERR_SYS_AZMAN:
            return "AZMAN error";
        case VXQ_ERR_SYS_DNS:
            return "DNS error";
        case VXQ_ERR_SYS_NETWORK:
            return safeStrerror(code);
        case VXQ_ERR_SYS_FIPS:
            return "FIPS error";
        case VXQ_ERR_SYS_EOL:
            return "EOL";
        default:
            return std::string(otherwise);
    }
}

}  // namespace

SysStatusMap::SysStatusMap(const ZORVException& error, std::string_view failedOperation)
    : exceptionClass(error.classID()),
      code(error.rc() ? error.rc() : -1),
      reason(error.what()),
      operation(failedOperation) {
    Outcome outcome = SUCCESS;
    for (const FixedClass& fixed : FIXED_CLASSES) {
        if (fixed.name != error.className()) continue;
        errorSystem = fixed.errorSystem;
        code = fixed.code;
        outcome = fixed.outcome;
    }
    for (const CodedClass& coded : CODED_CLASSES) {
        if (coded.name != error.className()) continue;
        errorSystem = coded.errorSystem;
        outcome = outcomeOf(coded.codes, code);
    }
    validationResult = outcome.validationResult;
    resultCode = outcome.resultCode;
}

bool SysStatusMap::isEmpty() const {
    return !exceptionClass && !code && !resultCode && !validationResult;
}

std::string SysStatusMap::getMessage(int system, int codeInSystem, bool useReason) const {
    const std::string text = textOfCode(system, codeInSystem, useReason ? reason : "");
    return text.empty() || operation.empty() ? text : text + " (" + operation + ")";
}

}  // namespace zorv
