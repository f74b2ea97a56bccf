// Zone data is "crammed" into one attribute with many values, each an item "name:value". Extension
// objects keep their items in `keywords`, zones in `description`, and computers their own status in
// `postalAddress`. Names are compared exactly.
#pragma once

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

struct Item {
    std::string_view name;
    std::string_view value;
};

// Splits at the first colon. A text without one is both name and value.
Item splitItem(std::string_view text);
std::string makeItem(std::string_view name, std::string_view value);

// The name of the attribute that holds the items of a zone or an extension object.
const char* cramAttributeName(const ADObject& object);
// Null when the object has no items.
const ADAttribute* fetchCramAttribute(const ADObject& object);
// The status items of a computer; null when it has none, and for all other objects.
const ADAttribute* fetchTargetCramAttribute(const ADObject& object);

// The values of all items of this name, with commas between them.
std::string fetchCramValues(const ADObject& object, std::string_view name);

}  // namespace zorv
