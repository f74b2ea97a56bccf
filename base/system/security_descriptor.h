// A Windows security descriptor, which says who may do what with a directory object. It is the
// value of the attribute nTSecurityDescriptor.
//
// Entries of unknown types are preserved, and a descriptor that was parsed and not changed is
// marshalled to exactly the same bytes.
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

// An access control entry (ACE): allows, denies or audits the rights in `mask` for one SID.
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
    // Bits of `objectFlags`: whether `objectType` and `inheritedObjectType` are present.
    enum ObjectFlags : uint32_t { OBJECT_TYPE = 1, INHERITED_OBJECT_TYPE = 2 };

    uint8_t type = ALLOWED;
    uint8_t flags = 0;
    uint32_t mask = 0;
    SID sid{};
    // For object entries only: the property or class that the entry applies to.
    uint32_t objectFlags = 0;
    Guid objectType{};
    Guid inheritedObjectType{};
    // The bytes behind the SID, such as the condition of a conditional entry. For an unknown type,
    // all bytes behind the mask.
    std::string data{};

    bool isAllow() const;
    bool isObject() const;
    bool isInherited() const { return flags & INHERITED; }
    void dump() const;

    friend bool operator==(const ACEntry&, const ACEntry&) = default;
};

// An access control list (ACL).
class ACList final {
public:
    const std::vector<ACEntry>& entries() const { return m_entries; }
    // Inserts the entry in Windows' canonical order: explicit denies, explicit allows, inherited
    // denies, inherited allows. It becomes the last entry of its kind.
    void addEntry(ACEntry entry);
    // Removes the explicit entries for `sid`. Inherited entries stay.
    void removeEntries(const SID& sid);
    void clear() { m_entries.clear(); }

    // The binary form. Throws BadDataException when it would exceed 65535 bytes or an entry has no
    // SID.
    std::string marshal() const;
    // Parses the list at the start of `bytes`. Throws NetBufException when it is malformed.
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

    // Convert from and to the self-relative binary form. `parse` throws NetBufException for
    // malformed input; `marshal` throws as `ACList::marshal` does.
    static SecurityDescriptor parse(std::string_view bytes);
    std::string marshal() const;

    const SID& getOwner() const { return m_owner; }
    void setOwner(const SID& owner);
    const SID& getGroup() const { return m_group; }
    void setGroup(const SID& group);

    // The discretionary ACL. A missing DACL grants everybody every right; an empty DACL grants no
    // rights. To change the list, copy it, edit the copy and pass that to `setDacl`.
    const std::optional<ACList>& getDacl() const { return m_dacl; }
    void setDacl(ACList dacl);
    // Replaces the DACL by an empty list, which grants no rights.
    void clearDacl() { setDacl(ACList()); }
    const std::optional<ACList>& getSacl() const { return m_sacl; }
    void setSacl(ACList sacl);

    // Whether the DACL has an allowing, or a denying, object entry for `sid` and the property or
    // class `object`. The entry's access mask is not examined.
    bool isObjectAllowed(const SID& sid, const Guid& object) const;
    bool isObjectDenied(const SID& sid, const Guid& object) const;

    // The parts that were set since the descriptor was created or parsed, as a sum of: owner (1),
    // group (2), DACL (4), SACL (8).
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

    // The revision is the low byte. The high byte belongs to the object's resource manager.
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
