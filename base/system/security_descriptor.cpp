#include "base/system/security_descriptor.h"

#include <algorithm>
#include <climits>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/system/netbuf.h"

namespace zorv {

namespace {

LogCategory logger("com.velmora.secdesc");

constexpr size_t ACL_HEADER = 8;
constexpr uint8_t ACL_REVISION_OBJECTS = 4;

constexpr uint8_t COMPOUND = 4;
constexpr uint8_t LAST_KNOWN_TYPE = 19;

[[noreturn]] void damaged(const char* what) { throw NetBufException(what, 3); }

bool hasSID(uint8_t type) { return type != COMPOUND && type <= LAST_KNOWN_TYPE; }

// The position of the entry's kind in the canonical order of an ACL, 0 to 3.
int rank(const ACEntry& entry) { return 2 * entry.isInherited() + entry.isAllow(); }

std::string marshalEntry(const ACEntry& entry) {
    NetBuf out;
    out.putUint8(entry.type);
    out.putUint8(entry.flags);
    out.putUint16(0);
    out.putUint32(entry.mask);
    if (entry.isObject()) {
        out.putUint32(entry.objectFlags);
        if (entry.objectFlags & ACEntry::OBJECT_TYPE) out.putGUID(entry.objectType);
        if (entry.objectFlags & ACEntry::INHERITED_OBJECT_TYPE)
            out.putGUID(entry.inheritedObjectType);
    }
    if (hasSID(entry.type)) out.putSID(entry.sid);
    out.putBytes(entry.data);
    out.putUint16At(static_cast<uint16_t>(out.length()), 2);
    return std::string(out.data());
}

size_t sizeOf(const ACEntry& entry) {
    constexpr size_t ENTRY_HEADER = 8;
    size_t size = ENTRY_HEADER + entry.sid.binary().size() + entry.data.size();
    if (!entry.isObject()) return size;
    for (const uint32_t flag : {ACEntry::OBJECT_TYPE, ACEntry::INHERITED_OBJECT_TYPE})
        if (entry.objectFlags & flag) size += Guid::SIZE;
    return size + sizeof entry.objectFlags;
}

// Takes the next entry out of its list.
ACEntry unmarshalEntry(NetBuf& list) {
    NetBuf in(list.getBytes(list.getUint16At(list.cursor() + 2)));
    ACEntry entry;
    entry.type = in.getUint8();
    entry.flags = in.getUint8();
    in.getUint16();
    entry.mask = in.getUint32();
    if (entry.isObject()) {
        entry.objectFlags = in.getUint32();
        if (entry.objectFlags & ACEntry::OBJECT_TYPE) entry.objectType = in.getGUID();
        if (entry.objectFlags & ACEntry::INHERITED_OBJECT_TYPE)
            entry.inheritedObjectType = in.getGUID();
    }
    if (hasSID(entry.type)) entry.sid = in.getSID();
    entry.data = in.getRemainingBuf();
    return entry;
}

}  // namespace

// Each type has a conditional twin: 9 and 10, 11 and 12.
bool ACEntry::isAllow() const { return type == 0 || type == 5 || type == 9 || type == 11; }

bool ACEntry::isObject() const {
    return (type >= 5 && type <= 8) || type == 11 || type == 12 || type == 15 || type == 16;
}

void ACList::addEntry(ACEntry entry) {
    if (entry.isObject()) m_revision = std::max(m_revision, ACL_REVISION_OBJECTS);
    const auto next = std::ranges::find_if(
        m_entries, [&](const ACEntry& other) { return rank(other) > rank(entry); });
    m_entries.insert(next, std::move(entry));
}

void ACList::removeEntries(const SID& sid) {
    std::erase_if(m_entries,
                  [&](const ACEntry& entry) { return !entry.isInherited() && entry.sid == sid; });
}

std::string ACList::marshal() const {
    std::string entries;
    for (const ACEntry& entry : m_entries) entries += marshalEntry(entry);
    if (ACL_HEADER + entries.size() > USHRT_MAX)
        throw BadDataException("The access control list is longer than a descriptor can hold");
    NetBuf out;
    out.putUint16(m_revision);
    out.putUint16(static_cast<uint16_t>(ACL_HEADER + entries.size()));
    out.putUint32(static_cast<uint32_t>(m_entries.size()));
    out.putBytes(entries);
    return std::string(out.data());
}

ACList ACList::unmarshal(std::string_view bytes) {
    NetBuf in(bytes);
    ACList list;
    list.m_revision = in.getUint8();
    in.getUint8();
    const size_t size = in.getUint16();
    const size_t count = in.getUint16();
    in.getUint16();
    if (size < ACL_HEADER || size > in.length())
        damaged("The access control list has a wrong size");
    in.setLength(size);
    for (size_t i = 0; i < count; ++i) list.m_entries.push_back(unmarshalEntry(in));
    return list;
}

SecurityDescriptor SecurityDescriptor::parse(std::string_view bytes) {
    NetBuf in(bytes);
    const uint16_t revision = in.getUint16();
    SecurityDescriptor descriptor(revision, in.getUint16());
    const auto offset = [&](Part part) { return in.getUint32At(offsetField(part)); };
    for (const Part part : descriptor.m_layout)
        if (offset(part) != 0) {
            if (offset(part) > bytes.size())
                damaged("A part of the security descriptor is missing");
            descriptor.readPart(part, bytes.substr(offset(part)));
        }
    // Absent parts would go to the end.
    std::ranges::sort(descriptor.m_layout, {}, [&](Part part) { return offset(part) - 1; });
    descriptor.m_read = bytes;
    return descriptor;
}

void SecurityDescriptor::readPart(Part part, std::string_view bytes) {
    switch (part) {
        case Part::owner:
            m_owner = NetBuf(bytes).getSID();
            break;
        case Part::group:
            m_group = NetBuf(bytes).getSID();
            break;
        case Part::sacl:
            if (m_control & SACL_PRESENT) m_sacl = ACList::unmarshal(bytes);
            break;
        case Part::dacl:
            if (m_control & DACL_PRESENT) m_dacl = ACList::unmarshal(bytes);
            break;
    }
}

std::string SecurityDescriptor::marshalPart(Part part) const {
    switch (part) {
        case Part::owner:
            return m_owner.binary();
        case Part::group:
            return m_group.binary();
        case Part::sacl:
            return m_sacl ? m_sacl->marshal() : "";
        default:
            return m_dacl ? m_dacl->marshal() : "";
    }
}

std::string SecurityDescriptor::marshal() const {
    if (!m_read.empty() && parse(m_read).value() == value()) return m_read;
    NetBuf out;
    out.putUint16(m_revision);
    out.putUint16(m_control);
    out.fill(0, 4 * m_layout.size());
    for (const Part part : m_layout)
        if (const std::string bytes = marshalPart(part); !bytes.empty())
            out.putUint32At(static_cast<uint32_t>(out.putBytes(bytes)), offsetField(part));
    return std::string(out.data());
}

void SecurityDescriptor::setOwner(const SID& owner) {
    m_owner = owner;
    m_populated |= 1;
}

void SecurityDescriptor::setGroup(const SID& group) {
    m_group = group;
    m_populated |= 2;
}

void SecurityDescriptor::setDacl(ACList dacl) {
    m_dacl = std::move(dacl);
    m_control |= DACL_PRESENT;
    m_populated |= 4;
}

void SecurityDescriptor::setSacl(ACList sacl) {
    m_sacl = std::move(sacl);
    m_control |= SACL_PRESENT;
    m_populated |= 8;
}

bool SecurityDescriptor::findObjectAce(bool allow, const SID& sid, const Guid& object) const {
    return m_dacl && std::ranges::any_of(m_dacl->entries(), [&](const ACEntry& entry) {
               return entry.isAllow() == allow && entry.isObject() && entry.sid == sid &&
                      (entry.objectType == object || entry.inheritedObjectType == object);
           });
}

bool SecurityDescriptor::isObjectAllowed(const SID& sid, const Guid& object) const {
    return findObjectAce(true, sid, object);
}

bool SecurityDescriptor::isObjectDenied(const SID& sid, const Guid& object) const {
    return findObjectAce(false, sid, object);
}

void ACEntry::dump() const {
    if (isObject())
        LOG(logger, DEBUG,
            "------- ACE: type=0x%02x, flags=0x%02x, size=0x%02zx, mask=0x%x, object flags=0x%x, "
            "object guid=%s, sid=%s\n",
            type, flags, sizeOf(*this), mask, objectFlags & 0xff, objectType.toString().c_str(),
            sid.toMSString().c_str());
    else
        LOG(logger, DEBUG, "------- ACE: size=%zu type=0x%x flags=0x%x mask=0x%x sid=%s\n",
            sizeOf(*this), type, flags, mask, sid.toMSString().c_str());
}

void ACList::dump() const {
    constexpr const char* TITLES_BY_RANK[] = {"--Denies--", "--Allows--", "--Inherited Denies--",
                                              "--Inherited Allows--"};
    size_t size = ACL_HEADER;
    for (const ACEntry& entry : m_entries) size += sizeOf(entry);
    LOG(logger, DEBUG, "ACList: revision=%d size=%zu aceCount=%zu\n", m_revision, size,
        m_entries.size());
    for (int shown = 0; shown < std::ssize(TITLES_BY_RANK); ++shown) {
        LOG(logger, DEBUG, "    %s\n", TITLES_BY_RANK[shown]);
        for (const ACEntry& entry : m_entries)
            if (rank(entry) == shown) entry.dump();
    }
}

void SecurityDescriptor::dump() const {
    LOG(logger, DEBUG, "SecurityDescriptor: Populated = 0x%x  Revision=0x%x  Type=0x%x\n",
        m_populated, m_revision, m_control);
    if (!m_owner.empty()) LOG(logger, DEBUG, "    Owner = %s\n", m_owner.toEscapedString().c_str());
    if (!m_group.empty()) LOG(logger, DEBUG, "    Group = %s\n", m_group.toEscapedString().c_str());
    for (const auto* list : {&m_dacl, &m_sacl})
        if (*list && !(*list)->entries().empty()) (*list)->dump();
}

}  // namespace zorv
