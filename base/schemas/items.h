// Zone data is "crammed" into one multi-valued attribute. Each value is an item of the form
// "name:value". Extension objects keep their items in `keywords`, zones in `description`, and
// computers keep their own status in `postalAddress`. Item names are case-sensitive.
#pragma once

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

struct Item {
    std::string_view name;
    std::string_view value;
};

// Splits an item at its first colon. A text without a colon is both the name and the value.
Item splitItem(std::string_view text);
std::string makeItem(std::string_view name, std::string_view value);

// Returns the name of the attribute that holds the items of a zone or an extension object.
const char* cramAttributeName(const ADObject& object);
// Returns the attribute that holds the object's items, or null when the object has no items.
const ADAttribute* fetchCramAttribute(const ADObject& object);
// Returns the attribute that holds a computer's status items. Returns null when the computer has
// none, and for all other objects.
const ADAttribute* fetchTargetCramAttribute(const ADObject& object);

// Returns the values of all items with this name, separated by commas.
std::string fetchCramValues(const ADObject& object, std::string_view name);

}  // namespace zorv
