// Who may do what with a directory object: the value of its attribute nTSecurityDescriptor.
//
// Entries of types that are not understood here are kept as they are, and a descriptor that was
// read and not changed is written as it came, byte for byte.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "base/foundation/guid.h"
#include "base/foundation/sid.h"

namespace zorv {

// One rule of a list.
struct ACEntry {
    enum Type : uint8_t {
        ALLOWED = 0,
        DENIED = 1,
        AUDIT = 2,
        ALLOWED_OBJECT = 5,
        DENIED_OBJECT = 6,
        AUDIT_OBJECT = 7,
        ALARM_OBJECT = 8,
    };
    static constexpr uint8_t INHERITED = 0x10;
    // Which of the two GUIDs count.
    enum ObjectFlags : uint32_t { OBJECT_TYPE = 1, INHERITED_OBJECT_TYPE = 2 };

    uint8_t type = ALLOWED;
    uint8_t flags = 0;
    uint32_t mask = 0;
    SID sid{};
    // Of object entries: the property or class that they are about.
    uint32_t objectFlags = 0;
    Guid objectType{};
    Guid inheritedObjectType{};
    // What follows the SID, as the condition of a conditional entry does; of an unknown type all
    // that follows the mask.
    std::string data{};

    bool isAllow() const;
    bool isObject() const;
    bool isInherited() const { return flags & INHERITED; }
    void dump() const;

    friend bool operator==(const ACEntry&, const ACEntry&) = default;
};

class ACList final {
public:
    const std::vector<ACEntry>& entries() const { return m_entries; }
    // Puts the entry where Windows wants it: denying before allowing, explicit before inherited
    // ones, behind those of its kind.
    void addEntry(ACEntry entry);
    // Those that are the object's own, not the inherited ones.
    void removeEntries(const SID& sid);
    void clear() { m_entries.clear(); }

    // Throws BadDataException when the list is too long or an entry lacks its SID.
    std::string marshal() const;
    // Reads the list that the bytes begin with. Throws NetBufException when it is damaged.
    static ACList unmarshal(std::string_view bytes);
    void dump() const;

    friend bool operator==(const ACList&, const ACList&) = default;

private:
    uint8_t m_revision = 2;
    std::vector<ACEntry> m_entries;
};

class SecurityDescriptor final {
public:
    enum Control : uint16_t {
        DACL_PRESENT = 0x0004,
        SACL_PRESENT = 0x0010,
        SELF_RELATIVE = 0x8000
    };

    explicit SecurityDescriptor(uint16_t revision = 1, uint16_t control = SELF_RELATIVE)
        : m_revision(revision), m_control(control) {}

    // The self-relative form. Reading throws NetBufException when it is damaged, writing what
    // ACList does.
    static SecurityDescriptor parse(std::string_view bytes);
    std::string marshal() const;

    const SID& getOwner() const { return m_owner; }
    void setOwner(const SID& owner);
    const SID& getGroup() const { return m_group; }
    void setGroup(const SID& group);

    // No list at all lets everybody do everything; an empty one nobody anything. To change a list,
    // take it out, and put it back.
    const std::optional<ACList>& getDacl() const { return m_dacl; }
    void setDacl(ACList dacl);
    // Leaves an empty list.
    void clearDacl() { setDacl(ACList()); }
    const std::optional<ACList>& getSacl() const { return m_sacl; }
    void setSacl(ACList sacl);

    // Whether the DACL has an entry for the SID that is about this property or class.
    bool isObjectAllowed(const SID& sid, const Guid& object) const;
    bool isObjectDenied(const SID& sid, const Guid& object) const;

    // Which parts were set since the descriptor was made or read: 1 owner, 2 group, 4 DACL, 8 SACL.
    unsigned populated() const { return m_populated; }

    // Writes the descriptor with its lists and their entries to the log, at level DEBUG.
    void dump() const;

private:
    // In the order of their offsets in the header.
    enum class Part : uint8_t { owner, group, sacl, dacl };

    static size_t offsetField(Part part) { return 4 + 4 * static_cast<size_t>(part); }
    void readPart(Part part, std::string_view bytes);
    std::string marshalPart(Part part) const;
    bool findObjectAce(bool allow, const SID& sid, const Guid& object) const;
    auto value() const { return std::tie(m_revision, m_control, m_owner, m_group, m_dacl, m_sacl); }

    // The upper byte belongs to the object's resource manager.
    uint16_t m_revision;
    uint16_t m_control;
    SID m_owner;
    SID m_group;
    std::optional<ACList> m_dacl;
    std::optional<ACList> m_sacl;
    unsigned m_populated = 0;
    std::array<Part, 4> m_layout{Part::dacl, Part::sacl, Part::group, Part::owner};
    std::string m_read;
};

}  // namespace zorv
