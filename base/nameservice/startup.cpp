#include "base/nameservice/startup.h"

#include "base/cache/category_table.h"
#include "base/nameservice/netgroups.h"
#include "base/nameservice/nis_map_helper.h"
#include "base/schemas/slots.h"

namespace zorv {

void startNameService() {
    for (const Category& category : CATEGORIES) {
        if (!isNisMapCategory(category.name)) continue;
        NisMapObjectHelper& helper = NisMapObjectHelper::instance(category.type);
        registerObjectHelper(category.name, &helper);
        // Automount maps are containers, and are read like all others.
        if (category.attributes != AttrListId::container)
            registerAttributeList(category.attributes, [&helper] { return helper.buildAttrs(); });
    }
    createADNetgroupsSlot().fill(createADNetgroups);
}

}  // namespace zorv
