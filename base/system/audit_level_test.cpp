#include "base/system/audit_level.h"

#include <gtest/gtest.h>

using namespace zorv;

TEST(AuditLevel, FollowsTheStrictestFlag) {
    EXPECT_EQ(auditLevelToString(auditLevelFromFlags(0x30)), "AuditRequired");
    EXPECT_EQ(auditLevelToString(auditLevelFromFlags(0x10)), "AuditNotRequested");
    EXPECT_EQ(auditLevelToString(auditLevelFromFlags(0x20f)), "AuditIfPossible");
    EXPECT_EQ(auditLevelToString(3), "Unknown");
    EXPECT_EQ(auditLevelToString(-1), "Unknown");
}
