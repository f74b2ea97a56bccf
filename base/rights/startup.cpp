/*
 * Registers, for six object classes of an authorization store, the attributes to be read, and ties
 * each class to its list. The searches in the store code ask for these lists by id, so this has to
 * run before a store is opened.
 */
#include "base/rights/startup.h"

#include "base/cache/attribute_lists.h"
#include "base/foundation/config_keys.h"

namespace zorv {

void startRights() {
    using namespace PN;
    const struct {
        const char* objectClass;
        AttrListId id;
        AttributeList names;
    } lists[] = {
        {AD_MSDS_AZADMINMANAGER,
         AttrListId::azContainer,
         {AD_WBEMPATH, AD_MSDS_AZAPPLICATIONDATA, AD_CN}},
        {AD_MSDS_AZAPPLICATION, AttrListId::azApplication, {AD_MSDS_AZAPPLICATIONDATA, AD_CN}},
        {AD_MSDS_AZOPERATION,
         AttrListId::azOperation,
         {AD_MSDS_AZAPPLICATIONDATA, AD_CN, AD_DESCRIPTION, AD_MSDS_AZOPERATIONID,
          AD_MSDS_OPERATIONSFORAZTASKBL}},
        {AD_MSDS_AZSCOPE,
         AttrListId::azScope,
         {AD_MSDS_AZAPPLICATIONDATA, AD_CN, AD_MSDS_AZSCOPENAME, AD_DISPLAYNAME}},
        {AD_MSDS_AZROLE,
         AttrListId::azRole,
         {AD_MSDS_AZAPPLICATIONDATA, AD_DISPLAYNAME, AD_CN, AD_MSDS_TASKSFORAZROLE,
          AD_MSDS_MEMBERSFORAZROLE}},
        {AD_MSDS_AZTASK,
         AttrListId::azTask,
         {AD_MSDS_AZAPPLICATIONDATA, AD_CN, AD_DESCRIPTION, AD_MSDS_TASKSFORAZTASK,
          AD_MSDS_AZTASKISROLEDEFINITION}},
    };
    for (const auto& list : lists) {
        // Every list starts with these three names, so the table holds only what a class needs
        // besides. The container gets 3 + 3 = 6 names.
        AttributeList names{AD_OBJECTCATEGORY, AD_OBJECTCLASS, AD_USNCHANGED};
        names.insert(names.end(), list.names.begin(), list.names.end());
        // The lambda keeps its own copy, since `names` ends with this pass of the loop.
        registerAttributeList(list.id, [names] { return names; });
        registerCategoryAttributes(list.objectClass, list.id);
    }
}

}  // namespace zorv
