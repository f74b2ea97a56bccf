#include "base/host/health.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <krb5.h>

#include "base/kerberos/context.h"
#include "partners/libquern.h"

namespace zorv {
namespace {

using testing::HasSubstr;

TEST(Health, ClassifiesFailures) {
    const struct {
        ZORVException error;
        int system, code, result;
        ValidationResult validation;
    } cases[] = {
        {KerberosException("", KRB5KDC_ERR_PREAUTH_FAILED), VXQ_ERR_SYS_KERBEROS,
         KRB5KDC_ERR_PREAUTH_FAILED, VXQ_CODE_INVALID_PASSWORD, ValidationResult_InvalidPassword},
        {LDAPReferralException("", 0), VXQ_ERR_SYS_LDAP, -1, VXQ_CODE_SERVER_UNREACHABLE,
         ValidationResult_NoServer},
        {RPCException("", int(0xC0000234)), VXQ_ERR_SYS_NTSTATUS, int(0xC0000234),
         VXQ_CODE_ACCOUNT_LOCKED, ValidationResult_AccountLocked},
        {SMBException("", 7), VXQ_ERR_SYS_NTSTATUS, 7, VXQ_CODE_SYS_ERROR,
         ValidationResult_ExtendedError},
        {BaseException("", 1034), VXQ_ERR_SYS_BASE, 1034, VXQ_CODE_FOREIGN_DOMAIN,
         ValidationResult_InAnotherDomain},
        {FileSecurityException("/x", 2), VXQ_ERR_SYS_BASE, 1003, VXQ_CODE_SYS_ERROR,
         ValidationResult_SystemError},
        {TimeoutException("", 0), VXQ_ERR_SYS_NONE, -1, VXQ_CODE_SUCCESS, ValidationResult_Success},
    };
    for (const auto& c : cases) {
        const SysStatusMap status(c.error, "test");
        EXPECT_EQ(
            std::tie(status.errorSystem, status.code, status.resultCode, status.validationResult),
            std::tie(c.system, c.code, c.result, c.validation))
            << c.error.className();
        EXPECT_FALSE(status.isEmpty());
    }
}

TEST(Health, ExplainsCodes) {
    // The Kerberos library loads its texts with its first context.
    const KerberosContext context;
    const SysStatusMap status(BaseException("why"), "what");
    EXPECT_EQ(status.getMessage(VXQ_ERR_SYS_BASE, 1001, true), "Invalid User (what)");
    EXPECT_EQ(status.getMessage(VXQ_ERR_SYS_KERBEROS, 4, true), "Password change rejected (what)");
    EXPECT_EQ(status.getMessage(VXQ_ERR_SYS_KERBEROS, KRB5KDC_ERR_PREAUTH_FAILED, true),
              "Preauthentication failed (what)");
    EXPECT_EQ(status.getMessage(VXQ_ERR_SYS_NONE, 0, true), "why (what)");
    EXPECT_EQ(status.getMessage(VXQ_ERR_SYS_NONE, 0, false), "");
}

TEST(Health, KeepsTheHistoryAfterARecovery) {
    ResetSubSystemHealth(HEALTH_HOST);
    EXPECT_THAT(GetSystemHealthReport(), HasSubstr("No health history"));
    SetSubSystemHealth(HEALTH_SMB, SMBException("first"), "connect");
    SetSubSystemHealth(HEALTH_SMB, SMBException("second"), "connect");
    SetSubSystemHealth(HEALTH_HOST_AUTH, BaseException("third"), "log on");
    EXPECT_EQ(GetSystemHealth().reason, "third");
    EXPECT_THAT(GetSystemHealthReport(), HasSubstr("\tLastReset:\tNever\n"));

    ResetSubSystemHealth(HEALTH_HOST_AUTH);
    EXPECT_EQ(GetSystemHealth().reason, "second");
    ResetSubSystemHealth(HEALTH_SMB);
    EXPECT_TRUE(IsSystemHealthy());
    EXPECT_THAT(GetSystemHealthReport(),
                HasSubstr("\tHealthStatus:\tHealthy\n\tSubSystem:\tSMB\n\tErrCount:\t2\n"));
    EXPECT_THAT(GetSystemHealthReport(), testing::Not(HasSubstr("Never")));
}

}  // namespace
}  // namespace zorv
