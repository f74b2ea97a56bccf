// Changes users' passwords over SAMR, where Kerberos can't be used. Each call has its own
// connection, so the function is thread-safe.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "safe/deadline.h"

namespace zorv {

// The arguments of SamrUnicodeChangePasswordUser2; `SamPwdBuffer` and `SamPwdVerifier` make them.
struct SamChgPwdUserParams {
    // The account's sAMAccountName.
    std::string user{};
    // 516 bytes: the new password, encrypted with the old NT hash.
    std::string ntNewPassword{};
    // 16 bytes: the old NT hash, encrypted with the new NT hash.
    std::string ntVerifier{};
    // The same two blocks for the old LM hash. Neither is sent when `lmNewPassword` is empty.
    std::string lmNewPassword{};
    std::string lmVerifier{};

    // Throws RPCException INVALID_PARAMETER when one of the blocks has a wrong size.
    void checkSizes() const;
};

// Sends the change, once, to a writable controller of `domain`, the DNS name of the account's
// domain. Returns the controller's status: 0, WRONG_PASSWORD when the old password is wrong,
// PASSWORD_RESTRICTION when the policy refuses the new one, and so on (base/smb/nt_status.h).
// Throws when the controller could not be asked: RPCException NO_LOGON_SERVERS when there is none.
uint32_t SamChangePasswordUser(const SamChgPwdUserParams& change, std::string_view domain,
                               Deadline deadline = Deadline::never());

}  // namespace zorv
