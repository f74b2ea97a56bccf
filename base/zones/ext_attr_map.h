// Tables of the AIX and HP-UX account attributes that a Unix profile can carry in addition to the
// fields of the passwd and group files.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

class ExtAttrMap final {
public:
    enum class Kind { number, boolean, text };

    // The value of `Entry::defaultValue` for an attribute without a default.
    static constexpr std::string_view NO_DEFAULT = "vxq_no_default";

    struct Entry {
        // The name of the item in the zone: "aix.maxage".
        std::string_view key;
        // The zone attribute of a user or group: "_Maxage".
        std::string_view attribute;
        Kind kind;
        bool listValued;
        // True when only the profiles of local users carry the attribute.
        bool localOnly;
        std::string_view defaultValue = NO_DEFAULT;
    };

    static const ExtAttrMap& aixUserAttrs();
    static const ExtAttrMap& hpuxUserAttrs();
    static const ExtAttrMap& aixGroupAttrs();

    // Iterates over the entries, sorted by `key`.
    auto begin() const { return m_entries.begin(); }
    auto end() const { return m_entries.end(); }
    const std::vector<std::string>& attributeNames() const { return m_attributeNames; }

private:
    explicit ExtAttrMap(std::span<const Entry> entries);

    std::vector<Entry> m_entries;
    std::vector<std::string> m_attributeNames;
};

}  // namespace zorv
