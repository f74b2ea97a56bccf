// The attribute maps, which say for each type of object where the directory stores each zone
// attribute ("_Uid", "_LoginShell" ...). items.h explains what an item is.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace zorv {

struct SchemaAttrMapping {
    // The name of the item, or of the directory attribute.
    std::string name;
    // True when the value is stored as an item, false when it is a directory attribute.
    bool keywordItem = false;
    // True when every item of this name adds values, false when the last item wins.
    bool multiValued = false;
    // True when the item is stored on the target itself instead of its extension object.
    bool targetHeld = false;
    // The characters at which an item splits into values, unless a backslash precedes them.
    std::string separators{};
};

// The key is the name of the zone attribute.
using SchemaAttrMap = std::map<std::string, SchemaAttrMapping, std::less<>>;

// These build the maps of the product's own format. `version` is the zone's version.
SchemaAttrMap userAttributeMap(int version);
SchemaAttrMap groupAttributeMap(int version);
SchemaAttrMap computerAttributeMap();
SchemaAttrMap zoneAttributeMap();
SchemaAttrMap localUserAttributeMap();
SchemaAttrMap localGroupAttributeMap();

}  // namespace zorv
