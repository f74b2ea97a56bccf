// Group policy as it reaches the host: a tree of folders that stand for registry keys, each with a
// file "Registry.pol" whose lines are "name;type;size;data".
#pragma once

#include <cstdint>
#include <exception>
#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace smartcard {

// What was asked for isn't there, or a line is no value.
class RegNotFoundException final : public std::exception {};

struct RegValue {
    // Throws RegNotFoundException when the line has too few fields or an unknown type.
    explicit RegValue(std::string_view line);

    std::string name;
    std::string data;
    // A registry type, from REG_SZ (1) to REG_MULTI_SZ (7).
    uint16_t type;
    // As the line gives it, whatever the size of `data` is.
    uint16_t size;
};

// The files are read once, by the constructors. They throw RegNotFoundException when there are
// none that the user may read, and SystemException when reading fails for another reason.
class RegPolicy final {
public:
    // The machine's policy.
    RegPolicy();
    // A user's policy; with `sub`, only that key and what is below it.
    explicit RegPolicy(const std::string& user, const std::string& sub = {});

    // Keys look like "software/policies/x". Keys and names are compared exactly. Both functions
    // throw RegNotFoundException.
    const std::string& getValue(const std::string& key, std::string_view name) const;
    const std::vector<RegValue>& getValueSet(const std::string& key) const;

    // Writes all keys and values to standard output.
    void print() const;

private:
    void load(const std::filesystem::path& base, const std::string& sub);

    std::map<std::string, std::vector<RegValue>> m_policies;
};

}  // namespace smartcard
