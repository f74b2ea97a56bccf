#include "base/kerberos/error_status.h"

#include <gtest/gtest.h>

#include "base/foundation/hex.h"

namespace zorv {
namespace {

TEST(ErrorStatus, IsFoundInTheDataOfAnError) {
    const struct {
        const char *what, *data;
        std::optional<int32_t> status;
    } cases[] = {
        {"alone", "3015a103020103a20e040c720000c00000000001000000",
         static_cast<int32_t>(0xc0000072)},
        {"behind hints",
         "30223009a103020102a2020400"
         "3015a103020103a20e040c240200c00000000001000000",
         static_cast<int32_t>(0xc0000224)},
        {"a salt of the same size", "30173015a103020103a20e040c434f52502e54455354616e6e", {}},
        {"hints only", "300b3009a103020102a2020400", {}},
        {"cut", "3015a103020103a20e040c720000c000000000010000", {}},
        {"empty", "", {}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(extendedErrorStatus(hexToBytes(c.data)), c.status) << c.what;
}

}  // namespace
}  // namespace zorv
