// A Windows security identifier.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zorv {

namespace WELL_KNOWN_SID {
// The revision and the domain of the placeholder SIDs that the agent makes up for users without a
// SID.
constexpr std::string_view FAKE_SID_REVISION = "99";
constexpr std::string_view FAKE_DOMAIN = "S-1-5-21-11-11-11";
// The prefixes of the SIDs of built-in groups, of logon sessions, of domain and host accounts, and
// of authentication assertions.
constexpr std::string_view BUILTIN_PREFIX = "S-1-5-32";
constexpr std::string_view LOGON_SESSION_PREFIX = "S-1-5-5";
constexpr std::string_view DOMAIN_PREFIX = "S-1-5-21";
constexpr std::string_view ASSERTION_PREFIX = "S-1-18";
}  // namespace WELL_KNOWN_SID

class SID final {
public:
    static constexpr size_t MAX_SUB_AUTHORITIES = 15;

    // The empty SID, which stands for "no SID".
    SID() = default;
    // Parses any form of a SID: "S-1-...", an extended DN, the escaped form of LDAP filters,
    // base64, or the binary form. Never throws: a malformed text is logged and gives the empty SID.
    explicit SID(std::string_view text);

    // Parses the form "S-1-5-21-1-2-3-500". An empty text gives the empty SID; any other malformed
    // text throws BaseException.
    static SID fromMSString(std::string_view text);
    // Parses the "<SID=" + hexadecimal digits + ">" of an extended DN. Throws BaseException when
    // that part is missing or malformed.
    static SID fromExtendedDN(std::string_view text);
    // Parses the binary SID at the start of `bytes` and ignores the rest; nothing when it is
    // malformed or cut short.
    static std::optional<SID> fromBinary(std::string_view bytes);

    // The form "S-1-5-21-1-2-3-500"; "<NULL>" for the empty SID.
    std::string toMSString() const;
    // The form that LDAP accepts in place of a DN: "<SID=010500...>".
    std::string toDN() const;
    // The form for LDAP filters: "\01\05\00...". Throws BadDataException for the empty SID, as do
    // the functions from `subAuthority` to `domainSID`.
    std::string toEscapedString() const;

    // The sub-authority at `index`; 0 when the SID has fewer.
    uint32_t subAuthority(size_t index) const;
    // Sets the sub-authority at `index`, first extending a shorter SID with zeros. Throws
    // BaseException when `index` is MAX_SUB_AUTHORITIES or more.
    void setSubAuthority(size_t index, uint32_t value);
    // The relative identifier (RID) of an account in its domain: the fifth sub-authority.
    uint32_t rid() const { return subAuthority(4); }
    void setRid(uint32_t rid) { setSubAuthority(4, rid); }

    // The SID of an account's domain: this SID without its last sub-authority. The result is empty
    // unless this SID has the form S-1-5-21-a-b-c or is longer.
    SID domainSID() const;

    // Whether this is a well-known SID, which means the same in every domain, such as S-1-5-32-544.
    bool isWellKnown() const;
    // Whether this is the SID of a domain or of a domain's account (S-1-5-21-...).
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
