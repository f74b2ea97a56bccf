// Test helpers that make users, groups and configurations.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <initializer_list>
#include <string>
#include <utility>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/object/object.h"

namespace zorv {

using TestAttributes = std::vector<std::pair<std::string, std::string>>;

// Returns an account of corp.test in the category "Person", "Group" or "Computer".
inline ADObject testAccount(const std::string& category, const std::string& name,
                            const TestAttributes& attributes = {}) {
    const ADObject object("CN=" + name + ",OU=Staff,DC=corp,DC=test");
    object.setGuid(Guid::generate());
    object["objectCategory"] = "CN=" + category + ",CN=Schema,CN=Configuration,DC=corp,DC=test";
    object["sAMAccountName"] = name;
    for (const auto& [attribute, value] : attributes) object[attribute] += value;
    return object;
}

inline ADObject testUser(const TestAttributes& attributes) {
    return testAccount("Person", "ann", attributes);
}

// Returns the first value of each attribute, separated by blanks; "-" stands for a missing value.
inline std::string valuesOf(const ADObject& object, std::initializer_list<const char*> names) {
    std::vector<std::string> values;
    for (const char* name : names) values.push_back(object.getString(name, "-"));
    return joinStrings(values, " ");
}

// Replaces the configuration file by `text` and reloads it.
inline void configure(const std::string& text) {
    std::filesystem::create_directories("/etc/velmorix");
    writeFile("/etc/velmorix/velmorix.conf", text + "\n", 0644);
    ASSERT_TRUE(Props().reload());
}

}  // namespace zorv
