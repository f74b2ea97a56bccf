#include "base/cache/attribute_lists.h"

#include <gmock/gmock.h>

#include "base/cache/categories.h"
#include "base/foundation/properties.h"

namespace zorv {
namespace {

using testing::ElementsAre;

ADObject readWith(const char* category, ADAttribute::Values listIds) {
    const ADObject object("CN=a,DC=x");
    object["_objectCategory"] = category;
    object["_AttrHash"] = std::move(listIds);
    return object;
}

class AttributeLists : public testing::Test {
protected:
    void SetUp() override {
        registerAttributeList(AttrListId::user, [this] { return m_userNames; });
        registerAttributeList(AttrListId::computer, [] {
            return AttributeList{"cn", "dNSHostName"};
        });
    }
    void TearDown() override { registerAttributeList(AttrListId::user, {}); }

    AttributeList m_userNames = {"cn", "mail"};
};

TEST(Categories, ConvertBetweenNamesAndTypes) {
    const struct {
        int type;
        const char *category, *name;
    } cases[] = {
        {0, "Person", "Person"},
        {2, "Person", "shadow"},
        {3, "", "<unknown>"},
        {7, "Person", "user based alias"},
        {19, "BootableDevice", "BootableDevice"},
        {23, "SolarisAuthAttr", "SolarisAuthAttr"},
        {27, "", "any"},
        {28, "", "<unknown>"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(getCategoryForType(DSObjectType(c.type)), c.category) << c.type;
        EXPECT_EQ(getObjectTypeName(DSObjectType(c.type)), c.name) << c.type;
    }
    for (int type = DSObjectType_Netgroup; type <= DSObjectType_AutoMap; ++type) {
        const std::string category = getCategoryForType(DSObjectType(type));
        EXPECT_EQ(getTypeForCategory(upper(category)), type);
        EXPECT_TRUE(isNisMapCategory(category)) << category;
    }
    EXPECT_FALSE(isNisMapCategory("LocalGroup"));
    EXPECT_EQ(getCategoryIndex("person"), -1);
    EXPECT_EQ(findCategory("(&(objectClass=user)(objectCategory=PERSON))"), "Person");
}

TEST_F(AttributeLists, HaveIdsThatFollowFromTheirNames) {
    EXPECT_EQ(getAttrListId({"cn", "mail"}), 0u);
    EXPECT_EQ(getAttrListId(*getAttributesForCategory("user")), 2u);
    EXPECT_EQ(getAttrListId(*getAttributesForCategory("no such class")), 27u);
    EXPECT_EQ(getAttrListId({"1.1", "objectCategory"}), 30u);
    EXPECT_EQ(getAttrListId({}), 38u);
    EXPECT_EQ(getAttrListId({""}), 37u);
    EXPECT_EQ(getAttrListId({"Ab", "c"}), 97u * 31 + 98 + 99);
}

TEST_F(AttributeLists, AreRebuiltAfterAResetWhileTheOldOnesStayValid) {
    const AttrList before = getAttributesForCategory("Person");
    m_userNames.push_back("uidNumber");
    Props().setValueList("quorad.custom.attributes", {"room"});
    EXPECT_EQ(getAttributesForCategory("Person"), before);

    resetAttributeLists();
    EXPECT_THAT(*before, ElementsAre("cn", "mail"));
    EXPECT_EQ(getGenericAttrs()->back(), "room");
    EXPECT_THAT(*getAllAttrs(), testing::IsSupersetOf({"uidNumber", "dNSHostName", "room"}));
    EXPECT_THAT(*getAllAttrs(), testing::Contains("cn").Times(1));
    EXPECT_EQ(getAttrListId(mergeWithAllAttrs({"MAIL"})), 26u);
    EXPECT_EQ(mergeWithAllAttrs({"other"}).back(), "other");
    Props().deleteProperty("quorad.custom.attributes");
}

TEST_F(AttributeLists, TellWhetherACachedCopyServesARequest) {
    const struct {
        const char* category;
        ADAttribute::Values readWith;
        unsigned requested;
        bool serves;
    } cases[] = {
        {"Person", {"26"}, 0, true},  {"Person", {"26"}, 27, false},
        {"Person", {"4"}, 0, true},   {"Person", {"30", "0"}, 2, true},
        {"Person", {"30"}, 0, false}, {"Group", {"0"}, 1, false},
        {"Group", {"1"}, 4, true},    {"Container", {"6"}, 0, false},
        {"Person", {}, 0, false},     {"Person", {"4000000000"}, 4000000000, true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(cachedAttributesMatch(readWith(c.category, c.readWith), c.requested), c.serves)
            << c.category << " " << joinComma(c.readWith) << " " << c.requested;

    EXPECT_TRUE(cachedAttributesCover(readWith("Person", {"0"}), {"MAIL", "_Uid"}));
    EXPECT_FALSE(cachedAttributesCover(readWith("Person", {"0"}), {"mail", "title"}));
    std::string rejected;
    EXPECT_FALSE(validateAttributes("Person", {"_server", "MAIL", "title", "x"}, &rejected));
    EXPECT_EQ(rejected, "title");
}

}  // namespace
}  // namespace zorv
