// The logon information is one NDR structure: a fixed part, and behind it the deferred data of its
// pointers in the same order. Two readers walk through both in step.

#include <algorithm>

#include "base/foundation/exception.h"
#include "base/foundation/file_time.h"
#include "base/foundation/text.h"
#include "base/tickets/pac_buffer.h"

namespace zorv::PacParser {

namespace {

// Says where the two readers start. For a PAC the deferred data begins at byte 20 + 216 = 236, for
// NTLM at 24 + 204 = 228.
struct Layout {
    // The bytes before the structure: NDR's type header, or the head of the NETLOGON answer.
    size_t head;
    size_t fixedPart;
};
// The two fixed parts differ by 216 - 204 = 12 bytes. Those are the three words that
// readResourceGroups takes: a pointer, a count and another pointer. The NTLM form ends before
// them.
constexpr Layout PAC_LAYOUT{20, 216};
constexpr Layout NTLM_LAYOUT{24, 204};

// Bits of UserFlags that say whether the extra SIDs and the resource groups are to be used.
enum UserFlag : uint32_t { LOGON_EXTRA_SIDS = 0x20, LOGON_RESOURCE_GROUPS = 0x200 };

// Ties a name for the trace to a member of PacInfo, so that one table serves both reading and
// tracing. Moving an entry would assign the bytes to the wrong members.
template <class Type>
struct Field {
    const char* name;
    Type PacInfo::*member;
};
// Both in the order of the structure.
constexpr Field<int64_t> TIMES[] = {
    {"LogonTime", &PacInfo::LogonTime},
    {"LogoffTime", &PacInfo::LogoffTime},
    {"KickoffTime", &PacInfo::KickoffTime},
    {"PasswordLastSet", &PacInfo::PasswordLastSet},
    {"PasswordCanChange", &PacInfo::PasswordCanChange},
    {"PasswordMustChange", &PacInfo::PasswordMustChange},
};
constexpr Field<std::string> NAMES[] = {
    {"EffectiveName", &PacInfo::EffectiveName},
    {"FullName", &PacInfo::FullName},
    {"LogonScript", &PacInfo::LogonScript},
    {"ProfilePath", &PacInfo::ProfilePath},
    {"HomeDirectory", &PacInfo::HomeDirectory},
    {"HomeDirectoryDrive", &PacInfo::HomeDirectoryDrive},
};

// A GROUP_MEMBERSHIP.
struct GroupId {
    uint32_t rid;
    uint32_t attributes;
};

// Walks the structure with two readers: m_fixed takes the fields, and m_deferred takes what their
// pointers refer to. The read methods must run in the order of their declaration, because each
// goes on where the last one stopped. A field that nobody needs still has to be skipped, or all
// later ones would shift.
class Decoder final {
public:
    // The cut is limited to the input's size, because substr throws out_of_range beyond it. Short
    // input gives an empty deferred part.
    Decoder(std::string_view bytes, Layout layout, PacInfo& info)
        : m_fixed(bytes, Buffer::Alignment::ndr),
          m_deferred(bytes.substr(std::min(bytes.size(), layout.head + layout.fixedPart)),
                     Buffer::Alignment::ndr),
          m_info(info) {
        m_fixed.getBytes(layout.head);
        // The fixed part is not logged: it holds the user's session key.
        traceBytes("### PAC parsing: LogonInfo params section info ...", m_deferred.rest());
    }

    void readAccount();
    void readDomainAndGroups();
    void readExtraSids();
    void readResourceGroups();

private:
    // Consumes the pointer's word, so it must be called exactly once for each pointer. Only null
    // or not null matters; the data is found by its order.
    bool hasPointer() { return m_fixed.getUint32() != 0; }
    SID readSid() { return hasPointer() ? m_deferred.getSid() : SID(); }
    void expectCount(uint32_t count, const char* what);
    std::vector<GroupId> readGroupIds(uint32_t count);
    const SID& addGroup(SID domain, uint32_t rid);
    void addExtraSid(const SID& sid, uint32_t attributes, bool isFirst);

    Buffer m_fixed;
    Buffer m_deferred;
    PacInfo& m_info;
};

// An array in the deferred data starts with its own count, which has to agree with the one in the
// fixed part. The call also moves the reader to the first element.
void Decoder::expectCount(uint32_t count, const char* what) {
    const uint32_t inArray = m_deferred.getUint32();
    if (inArray != count)
        throw BadDataException(VS("PAC %s count inconsistent: %u != %u", what, count, inArray), 0);
}

// The values in braces are evaluated from left to right, so the rid is read before the attributes.
std::vector<GroupId> Decoder::readGroupIds(uint32_t count) {
    std::vector<GroupId> groups;
    while (count--) groups.push_back({m_deferred.getUint32(), m_deferred.getUint32()});
    return groups;
}

// The domain is taken by value, so the rid is set in a copy and the caller's SID stays as it was.
// The returned reference holds only until GroupSids grows again.
const SID& Decoder::addGroup(SID domain, uint32_t rid) {
    domain.setRid(rid);
    return m_info.GroupSids.emplace_back(std::move(domain));
}

void Decoder::readAccount() {
    for (const auto& time : TIMES) m_info.*time.member = static_cast<int64_t>(m_fixed.getUint64());
    // Each call takes the string's header from the fixed part and its characters from the deferred
    // part.
    for (const auto& name : NAMES) m_info.*name.member = m_fixed.getUnicodeString(m_deferred);
    m_info.LogonCount = m_fixed.getUint16();
    m_info.BadPasswordCount = m_fixed.getUint16();
    m_info.UserID = m_fixed.getUint32();
    m_info.PrimaryGroupId = m_fixed.getUint32();
}

void Decoder::readDomainAndGroups() {
    const uint32_t count = m_fixed.getUint32();
    LOG(logger, TRACE, "Parsing %u account domain groups", count);
    // The rids come before the domain's SID in the deferred data, so they are kept here until
    // LogonDomainSid has been read and can be joined with them.
    std::vector<GroupId> groups;
    if (hasPointer()) {
        m_deferred.skipWords(1);  // MaximumCount
        groups = readGroupIds(count);
    }
    m_info.UserFlags = m_fixed.getUint32();
    // Four words, the 16 bytes of the key, are passed over and neither stored nor logged.
    m_fixed.skipWords(4);  // UserSessionKey
    m_info.LogonServer = m_fixed.getUnicodeString(m_deferred);
    m_info.LogonDomainName = m_fixed.getUnicodeString(m_deferred);
    m_info.LogonDomainSid = readSid();
    m_fixed.skipWords(2);  // Reserved1
    m_info.UserAccountControl = m_fixed.getUint32();
    m_fixed.skipWords(7);  // SubAuthStatus to Reserved3

    LOG(logger, TRACE, "Convert %zu account domain group RIDS to SIDS", groups.size());
    for (const GroupId& group : groups) {
        const SID& sid = addGroup(m_info.LogonDomainSid, group.rid);
        LOG(logger, TRACE, "  Adding account domain group %s (rid=%u)  ", sid.toMSString().c_str(),
            group.rid);
    }
}

// Decides what an extra SID is: the user's own, a mark of how the user logged on, or a group. The
// user test comes first, so with UserID 0 the first SID becomes UserSID whatever its prefix.
void Decoder::addExtraSid(const SID& sid, uint32_t attributes, bool isFirst) {
    // These SIDs tell how the user was authenticated; they are no groups.
    constexpr std::string_view AUTHENTICATION_AUTHORITY = "S-1-18-";
    const std::string text = sid.toMSString();
    if (isFirst && m_info.UserID == 0) {
        m_info.UserSID = sid;
        LOG(logger, DEBUG,
            "  UserID is 0, and this %s is SID for the users, skip adding to groups list, "
            "attribute=0x%08X",
            text.c_str(), attributes);
    } else if (text.starts_with(AUTHENTICATION_AUTHORITY)) {
        LOG(logger, DEBUG, "  Skipping well-known SID %s, attribute=0x%08X", text.c_str(),
            attributes);
    } else {
        LOG(logger, DEBUG, "  Adding remote group SID=%s, attribute=0x%08X", text.c_str(),
            attributes);
        m_info.GroupSids.push_back(sid);
    }
}

void Decoder::readExtraSids() {
    m_info.SidCount = m_fixed.getUint32();
    LOG(logger, TRACE, "Parsing %u remote groups (extrasids)", m_info.SidCount);
    // Without an array there is nothing deferred to skip, and SidCount keeps the number that was
    // sent.
    if (!hasPointer()) return;
    expectCount(m_info.SidCount, "SID");

    std::vector<uint32_t> attributes;
    // The array of pointers and attributes comes first and the SIDs follow it, so two passes are
    // needed. Attribute i belongs to SID i.
    while (attributes.size() < m_info.SidCount) {
        m_deferred.skipWords(1);  // The pointer to the SID
        attributes.push_back(m_deferred.getUint32());
    }
    for (size_t i = 0; i < attributes.size(); ++i) {
        const SID sid = m_deferred.getSid();
        // Each SID is read even when the flag is off, because the resource domain's SID comes
        // after them in the deferred data.
        if (m_info.UserFlags & LOGON_EXTRA_SIDS) addExtraSid(sid, attributes[i], i == 0);
    }
}

// Resource groups have a domain SID of their own, which takes the place of LogonDomainSid when the
// rids become SIDs.
void Decoder::readResourceGroups() {
    m_info.ResourceGroupDomainSid = readSid();
    m_info.ResourceGroupCount = m_fixed.getUint32();
    if (!hasPointer()) return;
    expectCount(m_info.ResourceGroupCount, "Resource Group");
    // The group ids may stay unread here, since nothing after them is taken from the deferred
    // data.
    if (!(m_info.UserFlags & LOGON_RESOURCE_GROUPS) || !m_info.ResourceGroupCount) return;

    LOG(logger, DEBUG, "Resource Domain SID: %s; total of %u resource groups.  ",
        m_info.ResourceGroupDomainSid.toMSString().c_str(), m_info.ResourceGroupCount);
    for (const GroupId& group : readGroupIds(m_info.ResourceGroupCount)) {
        addGroup(m_info.ResourceGroupDomainSid, group.rid);
        LOG(logger, DEBUG, "  Adding resource domain group rid=%u, attribute=0x%08X", group.rid,
            group.attributes);
    }
}

void traceFields(const PacInfo& info) {
    const auto trace = [](const char* name, const std::string& value) {
        LOG(logger, TRACE, "%s: %s", name, value.c_str());
    };
    // A time of 0 is passed on as 0 and not converted, as it would otherwise become a date in
    // 1601.
    for (const auto& [name, member] : TIMES)
        trace(name, timeToString(info.*member ? fileTimeToUnixTime(info.*member) : 0));
    for (const auto& name : NAMES) trace(name.name, info.*name.member);
    trace("LogonCount", std::to_string(info.LogonCount));
    trace("BadPasswordCount", std::to_string(info.BadPasswordCount));
    trace("UserID", std::to_string(info.UserID));
    trace("UserSID", info.UserSID.empty() ? "<NA>" : info.UserSID.toMSString());
    trace("PrimaryGroupId", std::to_string(info.PrimaryGroupId));
    trace("LogonServer", info.LogonServer);
    trace("LogonDomainName", info.LogonDomainName);
    trace("LogonDomainSid", info.LogonDomainSid.toMSString());
    trace("UserAccountControl", uintToString(info.UserAccountControl, 16));
    trace("ResourceGroupDomainSid", info.ResourceGroupDomainSid.toMSString());
    LOG(logger, TRACE, "SID List (acct domain/resource domain/other domain)");
    for (const SID& sid : info.GroupSids) LOG(logger, TRACE, "  %s", sid.toMSString().c_str());
}

}  // namespace

// Fills `info` step by step, so an exception leaves it partly filled. readAccount supplies the
// UserID and readDomainAndGroups the UserFlags that readExtraSids depends on.
void DoLogonInfo(std::string_view bytes, LogonInfoForm form, PacInfo& info) {
    const bool ntlm = form == LogonInfoForm::ntlm;
    LOG(logger, TRACE, "DoLogonInfo: NTLM %s", boolToString(ntlm).c_str());
    Decoder decoder(bytes, ntlm ? NTLM_LAYOUT : PAC_LAYOUT, info);
    decoder.readAccount();
    decoder.readDomainAndGroups();
    decoder.readExtraSids();
    if (!ntlm) decoder.readResourceGroups();
    LOG(logger, TRACE, "Found %zu total groups", info.GroupSids.size());
    // The check saves turning all fields into strings when they would not be logged.
    if (logger.isLevelEnabled(Logger::TRACE)) traceFields(info);
}

}  // namespace zorv::PacParser
