// The account attributes of AIX and HP-UX that a Unix profile can carry beside the usual ones.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

class ExtAttrMap final {
public:
    enum class Kind { number, boolean, text };

    // The `defaultValue` of an attribute that has none.
    static constexpr std::string_view NO_DEFAULT = "vxq_no_default";

    struct Entry {
        // The name of the item in the zone: "aix.maxage".
        std::string_view key;
        // The zone attribute of a user or group: "_Maxage".
        std::string_view attribute;
        Kind kind;
        bool listValued;
        // Only the profiles of local users carry it.
        bool localOnly;
        std::string_view defaultValue = NO_DEFAULT;
    };

    static const ExtAttrMap& aixUserAttrs();
    static const ExtAttrMap& hpuxUserAttrs();
    static const ExtAttrMap& aixGroupAttrs();

    // In the order of the keys.
    auto begin() const { return m_entries.begin(); }
    auto end() const { return m_entries.end(); }
    const std::vector<std::string>& attributeNames() const { return m_attributeNames; }

private:
    explicit ExtAttrMap(std::span<const Entry> entries);

    std::vector<Entry> m_entries;
    std::vector<std::string> m_attributeNames;
};

}  // namespace zorv
