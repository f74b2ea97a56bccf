// Parses a name that a user has typed into its forms: the ways in which it can be read, each with
// the domain to search.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

enum class NameType : int {
    unknown = 0,
    // "CORP\ann": the account in the domain that the prefix stands for.
    ntlm = 1,
    // "ann@corp.test": the whole text as a user principal name.
    upn = 2,
    // "ann@example.org": the whole text, in a forest that has this alternate UPN suffix.
    altUpn = 3,
    // "ann@corp.test": the account "ann" in that domain.
    samDom = 4,
    // "ann@REALM": the whole text as a principal of an MIT realm, mapped in the joined domain.
    mit = 5,
    // "host/web.corp.test@CORP.TEST": without the realm, in the realm or else the host's domain.
    spn = 6,
    // "corp.test/Users/Ann"
    canonical = 7,
    // A distinguished name.
    fqdn = 8,
    // "<GUID=...>" and "<SID=...>"; these have no domain.
    guid = 9,
    sid = 10,
    // "ann": an account of the joined domain.
    sam = 11,
    // "host/web", in the joined domain.
    shortSpn = 12,
};

struct ADNameForm {
    NameType type = NameType::unknown;
    std::string name{};
    std::string domain{};
    // Why the configuration excludes the domain; empty when it doesn't.
    std::string blockedReason{};

    friend bool operator==(const ADNameForm&, const ADNameForm&) = default;
};

class ADNames final {
public:
    // Parses the name, and may ask DNS about its domain. A malformed or blocked name doesn't throw;
    // it only has fewer forms. Throws ConfFileException when the configuration takes a list of
    // blocked or allowed names from a file that can't be read or trusted.
    explicit ADNames(std::string_view name);

    const std::string& name() const { return m_name; }
    // The forms, in the order in which they should be tried.
    const std::vector<ADNameForm>& forms() const { return m_forms; }
    // The first form of that type; null when there is none.
    const ADNameForm* findType(NameType type) const;
    // Returns the reason when the configuration excludes the name's domain or UPN suffix, unless a
    // form carries that reason in its `blockedReason`.
    std::optional<std::string> isBlocked() const;

    std::string toString() const;
    static const char* typeName(NameType type);

private:
    void parseSpecialForms();
    void parseServicePrincipal();
    void parseCanonicalName();
    void parseNtlmName();
    void parseUpn();
    void parseAccountName();

    void addAltUpnForms(std::vector<std::string> forests);
    void add(NameType type, std::string_view name, std::string_view domain);
    bool checkDomain(std::string_view domain);
    void recordRefusal(const char* reason);

    std::string m_name;
    // Whether a step has settled the name, so that no further step runs.
    bool m_found = false;
    std::vector<ADNameForm> m_forms;
    std::string m_blockedReason;
};

}  // namespace zorv
