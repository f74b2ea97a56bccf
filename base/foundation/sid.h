// A Windows security identifier.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zorv {

namespace WELL_KNOWN_SID {
// The revision of the SIDs that the agent makes up for users without one, and their domain.
constexpr std::string_view FAKE_SID_REVISION = "99";
constexpr std::string_view FAKE_DOMAIN = "S-1-5-21-11-11-11";
// How the SIDs of built-in groups, of logon sessions, of the accounts of domains and hosts, and of
// authentication assertions begin.
constexpr std::string_view BUILTIN_PREFIX = "S-1-5-32";
constexpr std::string_view LOGON_SESSION_PREFIX = "S-1-5-5";
constexpr std::string_view DOMAIN_PREFIX = "S-1-5-21";
constexpr std::string_view ASSERTION_PREFIX = "S-1-18";
}  // namespace WELL_KNOWN_SID

class SID final {
public:
    static constexpr size_t MAX_SUB_AUTHORITIES = 15;

    // The empty SID: an object has none.
    SID() = default;
    // Reads any of the forms below, the bytes themselves, or base64. Never throws: a text that is
    // no SID is logged and gives the empty SID.
    explicit SID(std::string_view text);

    // "S-1-5-21-1-2-3-500". Throws BaseException when the text is anything else; an empty text is
    // the empty SID.
    static SID fromMSString(std::string_view text);
    // The "<SID=" + digits + ">" in an extended DN. Throws BaseException when there is none.
    static SID fromExtendedDN(std::string_view text);
    // The SID that the bytes begin with, if they do.
    static std::optional<SID> fromBinary(std::string_view bytes);

    // "<NULL>" for the empty SID.
    std::string toMSString() const;
    // "<SID=010500...>"
    std::string toDN() const;
    // "\01\05\00...", for LDAP filters. Like the functions on sub-authorities below, throws
    // BadDataException for the empty SID.
    std::string toEscapedString() const;

    // 0 beyond the last one.
    uint32_t subAuthority(size_t index) const;
    // Adds sub-authorities of 0 up to `index` when there are fewer.
    void setSubAuthority(size_t index, uint32_t value);
    // The number of an account in its domain: the fifth sub-authority.
    uint32_t rid() const { return subAuthority(4); }
    void setRid(uint32_t rid) { setSubAuthority(4, rid); }

    // The domain of an account: the SID without its last sub-authority. Empty for a SID that is not
    // an account's (S-1-5-21-...).
    SID domainSID() const;

    // Whether it means the same on every host, as S-1-5-32-544 does.
    bool isWellKnown() const;
    // Whether it is the SID of a domain or of an account in one (S-1-5-21-...).
    bool hasDomainPrefix() const;

    bool empty() const { return m_binary.empty(); }
    void clear() { m_binary.clear(); }
    const std::string& binary() const { return m_binary; }

    friend auto operator<=>(const SID&, const SID&) = default;

private:
    void requireValue() const;
    unsigned revision() const;
    uint64_t authority() const;
    size_t subAuthorityCount() const;

    std::string m_binary;
};

}  // namespace zorv
