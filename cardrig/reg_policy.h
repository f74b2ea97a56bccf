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

// A key or value doesn't exist, or a line of a policy file is malformed.
class RegNotFoundException final : public std::exception {};

struct RegValue {
    // Throws RegNotFoundException when the line has too few fields or an unknown type.
    explicit RegValue(std::string_view line);

    std::string name;
    std::string data;
    // A registry type, from REG_SZ (1) to REG_MULTI_SZ (7).
    uint16_t type;
    // The size field of the line, which need not be the size of `data`.
    uint16_t size;
};

// The policy of the machine or of one user. The constructors read the files once. They throw
// RegNotFoundException when there is no file that the caller may read, and SystemException when
// reading fails for another reason.
class RegPolicy final {
public:
    // Loads the machine's policy.
    RegPolicy();
    // Loads the policy of `user`. With `sub`, loads only that key and the keys below it.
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
