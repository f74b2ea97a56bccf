// One failure, described in the terms that the agent's clients understand.
#pragma once

#include <string>
#include <string_view>

#include "base/foundation/exception.h"

namespace zorv {

// The numbers are those that the agent sends to its clients.
enum ValidationResult : int {
    ValidationResult_Success = 0,
    ValidationResult_InvalidUser = 1,
    ValidationResult_InvalidPassword = 2,
    ValidationResult_AccountLocked = 3,
    ValidationResult_PasswordExpired = 4,
    ValidationResult_PasswordPolicyNotMatched = 5,
    ValidationResult_PasswordChangeRejected = 6,
    ValidationResult_AccountExpired = 7,
    ValidationResult_WorkstationDenied = 8,
    ValidationResult_ExtendedError = 9,
    ValidationResult_Permission = 10,
    ValidationResult_SystemError = 11,
    ValidationResult_BadPacket = 12,
    ValidationResult_Unknown = 13,
    ValidationResult_NotJoined = 14,
    ValidationResult_ValueNotSet = 15,
    ValidationResult_NoServer = 16,
    ValidationResult_NotFound = 17,
    ValidationResult_InAnotherDomain = 18,
    ValidationResult_ClientDisconnected = 19,
    ValidationResult_ProcessAuthentication = 20,
    ValidationResult_NetworkError = 21,
    ValidationResult_AlreadyJoined = 22,
    ValidationResult_NameMatchesDC = 23,
    ValidationResult_InvalidContainer = 24,
    ValidationResult_GroupPolicyNotFound = 25,
    ValidationResult_ZoneAccessPermission = 26,
    ValidationResult_OutBoundTrust = 27,
    ValidationResult_NoMemory = 28,
    ValidationResult_AccountDisabled = 29,
    ValidationResult_AccountRestriction = 30,
    ValidationResult_NoSuchAttr = 31,
    ValidationResult_NoSuchObject = 32,
    ValidationResult_BadParam = 33,
    ValidationResult_InProgress = 34,
    ValidationResult_NoDNS = 35,
    ValidationResult_LogonFailure = 36,
    ValidationResult_BadComputerObject = 37,
    ValidationResult_BadData = 39,
    ValidationResult_NoMore = 42,
    ValidationResult_IOError = 43,
    ValidationResult_TryAgain = 44,
    ValidationResult_FipsNonCompliant = 46,
    ValidationResult_Blocked = 47,
};

struct SysStatusMap {
    // The empty record.
    SysStatusMap() = default;
    // Classifies the exception by its class and its code.
    SysStatusMap(const ZORVException& error, std::string_view failedOperation);

    // Whether the record describes no failure.
    bool isEmpty() const;
    // Returns the text of `codeInSystem` in the error system `system`, followed by the operation in
    // parentheses. For an error system without texts, the record's reason is used if `useReason` is
    // true, and the result is empty otherwise.
    std::string getMessage(int system, int codeInSystem, bool useReason) const;

    // The `ZORVException::classID` of the exception that reported the failure.
    int exceptionClass = 0;
    // The failure's number in `errorSystem`.
    int code = 0;
    std::string reason;
    std::string operation;
    // One of the `VXQ_ERR_SYS_` constants.
    int errorSystem = 0;
    // One of the `VXQ_CODE_` constants.
    int resultCode = 0;
    ValidationResult validationResult = ValidationResult_Success;
};

}  // namespace zorv
