#include "base/cache/object_helper.h"

#include <gtest/gtest.h>

#include "base/foundation/properties.h"

namespace zorv {
namespace {

ADObject copyOfAge(time_t age) {
    const ADObject object("CN=a,DC=x");
    object["_server"] = "dc1.x";
    object.setAcquired(wallSeconds() - age);
    return object;
}

TEST(ObjectHelper, ExpiresCopiesByAgeAndFlags) {
    using enum CacheOps;
    constexpr int64_t EXPIRE_AGE = 3600, REFRESH_AGE = 600;
    const struct {
        time_t age;
        const char* attribute;
        CacheOps ops;
        bool expired;
    } cases[] = {
        {3000, nullptr, defaultOps, false},
        {4000, nullptr, defaultOps, true},
        {4000, nullptr, neverExpire, false},
        {3000, nullptr, refresh, true},
        {0, nullptr, refresh, false},
        {0, "_negativeResponse", defaultOps, false},
        {0, "_negativeResponse", refresh, true},
        {0, "_negativeResponse", refresh | keepYoung, false},
        {3000, "_negativeResponse", refresh | keepYoung, true},
        {0, "_ObjectExpireTime", defaultOps, true},
        {0, "_ObjectExpireTime", neverExpire, false},
        // The clock was set back.
        {-86400, nullptr, defaultOps, true},
        {-10, nullptr, defaultOps, false},
    };
    for (const auto& c : cases) {
        const ADObject object = copyOfAge(c.age);
        if (c.attribute) object[c.attribute] = wallSeconds();
        EXPECT_EQ(ObjectHelper::expired(object, EXPIRE_AGE, REFRESH_AGE, c.ops), c.expired)
            << "case " << &c - cases;
    }
    EXPECT_TRUE(ObjectHelper::expired(copyOfAge(0), -1, REFRESH_AGE, neverExpire));
    EXPECT_TRUE(ObjectHelper::expired(ADObject("CN=a,DC=x"), EXPIRE_AGE, REFRESH_AGE, neverExpire));
}

TEST(ObjectHelper, TakesTheAgesOfItsKindBeforeTheGeneralOnes) {
    const ObjectHelper helper("Person", "user");
    EXPECT_EQ(helper.getExpireAge(), 3600);
    Props().setProperty("quorad.cache.expires", "2m");
    EXPECT_EQ(helper.getExpireAge(), 120);
    Props().setProperty("quorad.cache.expires.user", "7");
    EXPECT_EQ(helper.getExpireAge(), 7);
    EXPECT_EQ(ObjectHelper::instance().getExpireAge(), 120);
    EXPECT_EQ(helper.getRefreshAge(), 5);
}

TEST(ObjectHelper, CanDeclareAllOlderCopiesExpired) {
    ObjectHelper::setAllObjectsExpired(wallSeconds() - 50);
    EXPECT_TRUE(ObjectHelper::expired(copyOfAge(100), 3600, 5, CacheOps::neverExpire));
    EXPECT_FALSE(ObjectHelper::mustRefresh(copyOfAge(0)));
    EXPECT_TRUE(ObjectHelper::attributeChanged(copyOfAge(100), copyOfAge(0), "_server", false));
    EXPECT_FALSE(ObjectHelper::attributeChanged(copyOfAge(0), copyOfAge(0), "_server", true));
    ObjectHelper::setAllObjectsExpired(0);
}

}  // namespace
}  // namespace zorv
