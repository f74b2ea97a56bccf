// Where the directory keeps each zone attribute ("_Uid", "_LoginShell" ...) of each kind of object.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace zorv {

struct SchemaAttrMapping {
    // The name of the item, or of the directory attribute.
    std::string name;
    // The value is an item, and not a directory attribute.
    bool keywordItem = false;
    // Each item of this name adds values. Otherwise the last item wins.
    bool multiValued = false;
    // The item is on the target itself, and not on its extension object.
    bool targetHeld = false;
    // The characters at which an item splits into values, unless a backslash precedes them.
    std::string separators{};
};

// By zone attribute.
using SchemaAttrMap = std::map<std::string, SchemaAttrMapping, std::less<>>;

// The maps of the product's own format, for zones of this version.
SchemaAttrMap userAttributeMap(int version);
SchemaAttrMap groupAttributeMap(int version);
SchemaAttrMap computerAttributeMap();
SchemaAttrMap zoneAttributeMap();
SchemaAttrMap localUserAttributeMap();
SchemaAttrMap localGroupAttributeMap();

}  // namespace zorv
