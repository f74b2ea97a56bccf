// The parser of netgroup entries.

#include <set>

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/schemas/netgroup_triple.h"
#include "base/schemas/nis_records.h"
#include "base/schemas/slots.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

// Sorts the text of one netgroup into three sets while it is constructed. The sets drop duplicates
// and are ordered, so the stored values do not depend on the order of the text. "(h,u,d) g1 g2@x
// g1" gives one triple, the subgroup "g1" and, unless the property turns this off, the directory
// group "g2@x".
class NetgroupText final {
public:
    NetgroupText(std::string name, const std::string& text) : m_name(std::move(name)) {
        LOG(logger, TRACE, "Netgroup %s: %s", m_name.c_str(), text.c_str());
        // Triples are taken out before the split, because blanks inside a triple would tear it
        // into words.
        for (const std::string& word : tokenize(takeOutTriples(text), " \t")) addMember(word);
    }

    std::set<std::string> triples;
    std::set<std::string> memberGroups;
    std::set<std::string> directoryGroups;

private:
    // Returns what stands between the triples.
    std::string takeOutTriples(const std::string& text) {
        std::string rest;
        size_t position = 0;
        for (size_t open; (open = text.find('(', position)) != text.npos;) {
            // The added blank keeps the neighbours of a triple apart: "a(h,u,d)b" leaves "a b",
            // not "ab".
            rest.append(text, position, open - position).append(" ");
            // Looking for either parenthesis detects a missing close. In "(a,b (c,d,e)" the search
            // stops at the second "(", so "(a,b " is dropped and the loop goes on with "(c,d,e)".
            position = text.find_first_of("()", open + 1);
            if (position == text.npos) {
                LOG(logger, WARN,
                    "Unterminated triple found in netgroup. Truncating remaining info %s: %s",
                    m_name.c_str(), text.c_str() + open);
                return rest;
            }
            // The increment in the call below includes the ")" in the triple and moves the scan
            // past it.
            if (text[position] == ')')
                addTriple(text.substr(open, ++position - open));
            else
                LOG(logger, WARN,
                    "Unterminated triple found in netgroup. Skipping to next open-paren %s: %s",
                    m_name.c_str(), text.substr(open, position - open).c_str());
        }
        return rest.append(text, position);
    }

    void addTriple(const std::string& text) {
        LOG(logger, TRACE, "%s triple: %s", m_name.c_str(), text.c_str());
        // The set receives the normalised form, so "( h, u, d )" and "(h,u,d)" become one element.
        if (const auto triple = parseTriple(text))
            triples.insert(makeTriple(*triple));
        else
            LOG(logger, WARN, "Failed to parse netgroup triple. Skipping %s: %s", m_name.c_str(),
                text.c_str());
    }

    void addMember(const std::string& word) {
        std::string member;
        try {
            // When this throws, `member` stays empty and the test below drops the word. Unescaping
            // comes after the split, so a blank that it yields stays inside the name.
            member = DN::unescapeDNString(word);
        } catch (const BadDataException&) {
            LOG(logger, INFO, "Ignoring bad netgroup subgroup name %s", word.c_str());
        }
        if (member.empty()) return;
        if (member.find('@') != member.npos) {
            // When the property is off, the word falls through and is kept as a subgroup with its
            // "@".
            if (Props().getBool(PN::QUORAD_PARSE_NETGROUP, true)) {
                LOG(logger, DEBUG, "Adding AD group %s to netgroup %s", member.c_str(),
                    m_name.c_str());
                directoryGroups.insert(member);
                return;
            }
            LOG(logger, DEBUG, "AD group netgroups are disabled.  Treating %s as a normal netgroup",
                member.c_str());
        }
        memberGroups.insert(member);
    }

    const std::string m_name;
};

ADAttribute::Values valuesOf(const std::set<std::string>& texts) {
    return {texts.begin(), texts.end()};
}

}  // namespace

void parseNetgroup(const ADObject& entry) {
    const std::string name = entry.getString(PN::ZORV_NGRNAME);
    const std::string text = entry.getString(PN::AD_ADMINDESCRIPTION);
    if (text.empty())
        LOG(logger, DEBUG, "parseNetgroup(%s) attr:%s has no members", name.c_str(),
            PN::AD_ADMINDESCRIPTION);
    const NetgroupText members(name, text);
    entry[PN::ZORV_NGRTRIPLES] = valuesOf(members.triples);
    entry[PN::ZORV_NGRMEMBERGROUPS] = valuesOf(members.memberGroups);
    entry[PN::ZORV_NGRADGROUPS] = valuesOf(members.directoryGroups);
    // The callback gets the entry itself, so the three attributes are set first. The message below
    // counts the subgroups on the entry, including any change the callback made to them.
    if (!members.directoryGroups.empty()) createADNetgroupsSlot()(entry, defaultOps);
    LOG(logger, DEBUG, "Put %zu triples, %zu subgroups and %zu AD groups into %s",
        members.triples.size(), entry[PN::ZORV_NGRMEMBERGROUPS].size(),
        members.directoryGroups.size(), name.c_str());
}

}  // namespace zorv
