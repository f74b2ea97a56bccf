/*
 * Checks the lookup with samples from the low Win32 range and from the HRESULT and NTSTATUS ranges
 * above 0x80000000, including the first code, 0, and two codes that have no text.
 */
#include "base/system/windows_errors.h"

#include <gtest/gtest.h>

namespace zorv {
namespace {

TEST(WindowsErrors, HaveTheirTexts) {
    const struct {
        // Unsigned, so that 0xC0000022 can be written as it is; the call below casts it to the
        // negative number that callers pass.
        uint32_t code;
        const char* text;
    } cases[] = {
        {0, "ERROR_SUCCESS"},
        {5, "Access is denied."},
        {87, "The parameter is incorrect."},
        {259, "No more data is available."},  // as an NTSTATUS it is "pending"
        {1326, "Logon failure: unknown user name or bad password."},
        {1722, "The RPC server is unavailable."},
        {0x80010001, "Call was rejected by callee."},
        {0x80070005, "General access denied error"},
        {0x8000FFFF, "Catastrophic failure"},
        {0x8009030C, "The logon attempt failed"},
        {0xC0000022, "Access Denied"},
        {0xC0000064, "The specified user does not exist."},
        {0xC000006D,
         "The attempted logon is invalid. This is either due to a bad username or authentication "
         "information."},
        {14081, "Unknown error"},
        {0xFFFFFFFF, "Unknown error"},
    };
    // The code is printed in hex on a failure, as the cases share one expectation.
    for (const auto& c : cases)
        EXPECT_STREQ(winErrorToString(static_cast<int32_t>(c.code)), c.text) << std::hex << c.code;
}

}  // namespace
}  // namespace zorv
