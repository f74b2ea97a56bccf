/*
 * Turns the text of NIS entries into zone attributes, with one parser for each kind of entry. The
 * line-based parsers share the steps of Record: take the key, cut the comment, split the text,
 * check the repeated key and store the rest. Failures are passed on through the entry itself, as a
 * logged warning and the "_nssEntryInvalid" mark, which later steps test. Attributes that were
 * stored before a failure stay on the entry, so a reader has to check the mark before it uses
 * them.
 */
#include "base/schemas/nis_records.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/schemas/nis_maps.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

using Fields = std::vector<std::string>;

constexpr char BLANKS[] = " \t";
// Begins an alias member that refers to a file. parseAlias leaves such members out.
constexpr char INCLUDE[] = ":include:";

// An entry that is being parsed. `kind` names its map in messages.
struct Record {
    // A reference, so the record must not outlive the entry. Attributes are written through it
    // although the object is const.
    const ADObject& entry;
    const char* kind;

    std::string text() const { return entry.getString(PN::AD_ADMINDESCRIPTION); }
    // An entry without the mark counts as valid.
    bool isInvalid() const { return entry.getBool(PN::ZORV_NSSENTRYINVALID, false); }

    // Rejecting neither stops the parser nor removes what it has stored, so the caller has to
    // return by itself. A second rejection only logs another warning.
    void reject(const std::string& reason) const {
        LOG(logger, WARN, "Badly formatted %s object \"%s\": %s", kind,
            entry.getString(PN::ZORV_DN).c_str(), reason.c_str());
        entry[PN::ZORV_NSSENTRYINVALID] = true;
    }
    void rejectFields(const Fields& fields) const {
        reject("Invalid adminDescription " + joinComma(fields));
    }

    // Returns the trimmed key. A key with a blank inside marks the entry invalid and gives nothing.
    std::optional<std::string> oneWordKey(const char* attribute) const {
        // Blanks around the key are harmless: " ftp " gives "ftp", while "my ftp" is rejected. An
        // empty key has no blank inside and is returned as it is.
        std::string key = trim(entry.getString(attribute));
        if (key.find_first_of(BLANKS) == key.npos) return key;
        reject(VS("Invalid %s name", kind));
        return std::nullopt;
    }

    // Splits the text before any comment into fields. Empty fields are kept only in colon-separated
    // maps.
    Fields parseNetdbAliases(std::string_view separators) const {
        // The cut comes before the split, so a "#" ends the text even in the middle of a field. A
        // text that starts with "#" is empty here and is rejected as missing.
        const std::string value = substringBefore(text(), "#");
        if (value.empty()) {
            reject("Missing adminDescription");
            return {};
        }
        // In colon-separated maps the position of a field gives its meaning, so "a::c" must yield
        // three fields. Between blanks, empty fields would only be runs of separators.
        Fields fields = splitEscaped(value, separators, /*keepEmpty=*/separators == ":");
        if (fields.empty()) reject("Empty adminDescription");
        return fields;
    }

    // When the key does not match, the wrong first token is still among the returned fields.
    // Callers therefore test isInvalid() before they rely on positions.
    Fields fieldsAfterKey(std::string_view key, std::string_view separators) const {
        Fields fields = parseNetdbAliases(separators);
        takeOutKeyFromValue(entry, key, fields, kind);
        return fields;
    }

    // Returns the fields after the key, or no fields when the entry is invalid. An entry that has
    // only its key is rejected with the reason `missing`.
    Fields requiredFields(std::string_view key, std::string_view separators,
                          const char* missing) const {
        // For the key "tcp", the text "tcp 6 TCP" gives {"6", "TCP"} and "tcp" alone is rejected.
        // "udp 17" leaves fields behind, but the key check has marked the entry, so the last line
        // returns none. An empty result thus always means an invalid entry, and callers simply
        // return on it.
        const Fields fields = fieldsAfterKey(key, separators);
        if (fields.empty()) reject(missing);
        return isInvalid() ? Fields() : fields;
    }

    // Stores all fields but the first as aliases, and returns them.
    Fields setAliases(const char* attribute, const Fields& fields) const {
        // `fields` must have at least one element, or the range would start past the end. Without
        // aliases the attribute is not touched.
        const Fields aliases(fields.begin() + 1, fields.end());
        if (!aliases.empty()) entry[attribute] = aliases;
        return aliases;
    }

    // The last step for entries of the form "key number aliases". The caller has already stored
    // the number, whose attribute and type differ between maps.
    void finishNumbered(const char* aliasAttribute, const std::string& key,
                        const std::string& value, const Fields& fields) const {
        const Fields aliases = setAliases(aliasAttribute, fields);
        LOG(logger, DEBUG, "Parsed %s %s:%s %s", kind, key.c_str(), value.c_str(),
            joinStrings(aliases, " ").c_str());
    }
};

// `rest` is a view into the parsed text, which must outlive it.
struct LeadingNumber {
    int value;
    std::string_view rest;
};

// Parses the decimal number at the start of `text`. Returns nothing when there is no number or it
// overflows.
std::optional<LeadingNumber> leadingNumber(std::string_view text) {
    // std::from_chars skips neither white space nor a plus sign, so both are removed first. "+-5"
    // keeps its plus and fails instead of being read as -5. When the text is all white space, the
    // position found is npos, and std::min limits it to the length.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    int value = 0;
    const auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc()) return std::nullopt;
    // "80/tcp" gives 80 and the rest "/tcp". Whether a rest is acceptable is left to the caller.
    return LeadingNumber{value, text.substr(stop - text.data())};
}

bool isHostAddress(const std::string& text) {
    in6_addr six;
    in_addr four;
    return isPrintable(text) &&
           (inet_pton(AF_INET6, text.c_str(), &six) == 1 ||
            (inet_pton(AF_INET, text.c_str(), &four) == 1 && four.s_addr != INADDR_NONE));
}

bool isNetworkNumber(const std::string& text) {
    return text.size() < INET_ADDRSTRLEN && isPrintable(text) &&
           inet_network(text.c_str()) != INADDR_NONE;
}

// The first of `attributes` is the key.
void parseColonFields(const Record& record, const std::vector<const char*>& attributes) {
    const ADObject& entry = record.entry;
    // The key may contain blanks here, since only a colon ends it.
    const Fields fields = record.fieldsAfterKey(trim(entry.getString(attributes[0])), ":");
    if (record.isInvalid()) return;
    std::string parsed = entry.getString(attributes[0]);
    for (size_t i = 1; i < attributes.size(); ++i) {
        // The key is gone from `fields`, so attribute i takes field i - 1. Attributes beyond the
        // last field are left alone, and surplus fields are ignored.
        if (i <= fields.size()) entry[attributes[i]] = fields[i - 1];
        parsed += ":" + entry.getString(attributes[i]);
    }
    LOG(logger, DEBUG, "Parsed %s %s", record.kind, parsed.c_str());
}

// Returns the entry's text, or nothing when the entry is invalid.
std::optional<std::string> wholeText(const Record& record, const char* keyAttribute) {
    // The text of these maps does not repeat the key, so only the key's form is checked. The text
    // is returned uncut, with any "#" still in it.
    if (!record.oneWordKey(keyAttribute)) return std::nullopt;
    if (!record.text().empty()) return record.text();
    record.reject("Missing adminDescription");
    return std::nullopt;
}

// Takes "name:" off the first member of an alias. ":include:/file" has colons of its own.
void dropAliasName(const Record& record, const std::string& name, std::string& member) {
    const size_t colon = member.find(':');
    // The name in front is optional. A member without a colon has none, and one that begins with a
    // colon, such as ":include:/f", is left whole.
    if (colon == member.npos || colon == 0) return;
    Fields parts{member.substr(0, colon)};
    // `parts` serves only the comparison and the mark, and is then thrown away.
    takeOutKeyFromValue(record.entry, name, parts, record.kind);
    // The colon is removed with the name unless it opens the include marker: for the name "staff",
    // "staff:ann" becomes "ann", but "staff:include:/f" becomes ":include:/f".
    member.erase(0, member.find(INCLUDE) == colon ? colon : colon + 1);
}

}  // namespace

void parseProtocol(const ADObject& entry) {
    const Record record{entry, "protocol"};
    const auto key = record.oneWordKey(PN::ZORV_PROTONAME);
    if (!key) return;
    // Stores the key without the blanks around it, which is the form compared with the text below.
    entry[PN::ZORV_PROTONAME] = *key;
    const Fields fields = record.requiredFields(*key, BLANKS, "protocol number is not defined");
    if (fields.empty()) return;
    const auto number = leadingNumber(fields[0]);
    // Nothing may follow the number, so "6x" is rejected.
    if (!number || !number->rest.empty()) {
        LOG(logger, DEBUG, "Protocol number includes non-numeric character(s)");
        return record.rejectFields(fields);
    }
    entry[PN::ZORV_PROTONUMBER] = number->value;
    record.finishNumbered(PN::ZORV_PROTOALIASES, *key, std::to_string(number->value), fields);
}

void parseRpc(const ADObject& entry) {
    const Record record{entry, "rpc"};
    const auto key = record.oneWordKey(PN::ZORV_RPCNAME);
    if (!key) return;
    const Fields fields = record.requiredFields(*key, BLANKS, "rpc port is not defined");
    if (fields.empty()) return;
    const auto number = leadingNumber(fields[0]);
    // Unlike in parseProtocol, characters after the number are ignored: "100003x" is stored as
    // 100003.
    if (!number) return record.rejectFields(fields);
    entry[PN::ZORV_RPCNUMBER] = number->value;
    record.finishNumbered(PN::ZORV_RPCALIASES, *key, std::to_string(number->value), fields);
}

void parseNet(const ADObject& entry) {
    const Record record{entry, "net"};
    const auto key = record.oneWordKey(PN::ZORV_NETNAME);
    if (!key) return;
    entry[PN::ZORV_NETNAME] = *key;
    const Fields fields = record.requiredFields(*key, BLANKS, "net number is not defined");
    if (fields.empty()) return;
    if (!isNetworkNumber(fields[0])) return record.reject("Invalid net number");
    // The number is stored as written, so "10.1" stays "10.1" and is not converted to an integer.
    entry[PN::ZORV_NETNET] = fields[0];
    record.finishNumbered(PN::ZORV_NETALIASES, *key, fields[0], fields);
}

void parseService(const ADObject& entry) {
    static constexpr char INVALID[] = "Invalid service key";
    const Record record{entry, "service"};
    const std::string key = trim(entry.getString(PN::ZORV_SERVICENAME));
    if (key.empty() || key.find_first_of(BLANKS) != key.npos) return record.reject(INVALID);
    const Fields fields = record.fieldsAfterKey(key, BLANKS);
    if (record.isInvalid() || fields.empty()) return record.reject(INVALID);
    const auto port = leadingNumber(fields[0]);
    // The field must have the form "port/protocol". "80/tcp" passes with the rest "/tcp", while
    // "-1/tcp", "80" and "80/" are refused, the last because its rest is the slash alone.
    if (!port || port->value < 0 || !port->rest.starts_with('/') || port->rest.size() == 1)
        return record.reject(INVALID);
    entry[PN::ZORV_SERVICEPORT] = port->value;
    // Drops the slash, so "80/tcp" stores "tcp".
    entry[PN::ZORV_SERVICEPROTO] = port->rest.substr(1);
    record.finishNumbered(PN::ZORV_SERVICEALIASES, key,
                          std::to_string(port->value).append(port->rest), fields);
}

void parseHost(const ADObject& entry) {
    const Record record{entry, "host"};
    const std::string address = trim(entry.getString(PN::ZORV_HOSTIPADDR));
    const Fields fields = record.fieldsAfterKey(address, BLANKS);
    if (fields.empty()) return record.reject("hostname is empty");
    if (!isHostAddress(address)) return record.reject("ip address " + address + " is invalid");
    // A text that begins with another address gets this far, because its fields are not empty.
    // Only the mark set by the key check stops it.
    if (record.isInvalid()) return;
    entry[PN::ZORV_HOSTNAME] = fields[0];
    const Fields aliases = record.setAliases(PN::ZORV_HOSTALIASES, fields);
    LOG(logger, DEBUG, "Parsed host %s:%s %s", fields[0].c_str(), address.c_str(),
        joinComma(aliases).c_str());
}

void parseEther(const ADObject& entry) {
    const Record record{entry, "ether"};
    // The key stands second in this map, as in "08:00:20:01:02:03 web", so the shared check of the
    // first field cannot be used. Exactly two fields are allowed, and the second is compared with
    // the key below.
    const Fields fields = record.parseNetdbAliases(BLANKS);
    if (record.isInvalid() || fields.size() != 2) return record.rejectFields(fields);
    if (!isValidEtherAddress(fields[0])) return record.reject("ether address is invalid");
    entry[PN::ZORV_ETHERADDR] = fields[0];
    const std::string key = entry.getString(PN::ZORV_ETHERNAME);
    if (fields[1] != key)
        return record.reject("Invalid key is defined in ether(" + key + " != " + fields[1] + ")");
    LOG(logger, DEBUG, "Parsed ether %s %s", fields[0].c_str(), key.c_str());
}

// In this and the following colon-separated maps, the list names the attributes in the order of
// the fields, with the key first. Reordering it would store values under the wrong attributes.
void parseAuUser(const ADObject& entry) {
    parseColonFields({entry, "auUser"},
                     {PN::ZORV_AUUSERNAME, PN::ZORV_AUUSERALWAYS, PN::ZORV_AUUSERNEVER});
}

void parseProfAttr(const ADObject& entry) {
    parseColonFields({entry, "profAttr"},
                     {PN::ZORV_PROFATTRNAME, PN::ZORV_PROFATTRRES1, PN::ZORV_PROFATTRRES2,
                      PN::ZORV_PROFATTRDESC, PN::ZORV_PROFATTRATTR});
}

// Empty fields keep their places: in "Net:suser:cmd:::/sbin/ip:uid=0" the two reserved fields are
// empty, "/sbin/ip" is the sixth field and "uid=0" the seventh.
void parseExecAttr(const ADObject& entry) {
    parseColonFields(
        {entry, "execAttr"},
        {PN::ZORV_EXECATTRNAME, PN::ZORV_EXECATTRPOLICY, PN::ZORV_EXECATTRTYPE,
         PN::ZORV_EXECATTRRES1, PN::ZORV_EXECATTRRES2, PN::ZORV_EXECATTRID, PN::ZORV_EXECATTRATTR});
}

void parseAuthAttr(const ADObject& entry) {
    parseColonFields({entry, "authAttr"}, {PN::ZORV_AUTHATTRNAME, PN::ZORV_AUTHATTRRES1,
                                           PN::ZORV_AUTHATTRRES2, PN::ZORV_AUTHATTRSHORTDESC,
                                           PN::ZORV_AUTHATTRLONGDESC, PN::ZORV_AUTHATTRATTR});
}

void parseUserAttr(const ADObject& entry) {
    parseColonFields({entry, "userAttr"},
                     {PN::ZORV_USERATTRNAME, PN::ZORV_USERATTRQUALIFIER, PN::ZORV_USERATTRRES1,
                      PN::ZORV_USERATTRRES2, PN::ZORV_USERATTRATTR});
}

void parseProject(const ADObject& entry) {
    // Positions in the fields once the key is removed. `count` must stay last, as it gives their
    // number.
    enum Field : size_t { id, comment, users, groups, attributes, count };
    const Record record{entry, "project"};
    const auto key = record.oneWordKey(PN::ZORV_PROJECTNAME);
    if (!key) return;
    Fields fields = record.requiredFields(*key, ":", "projid is not defined");
    if (fields.empty()) return;
    const auto number = leadingNumber(fields[id]);
    if (!number) return record.rejectFields(fields);

    entry[PN::ZORV_PROJECTPROJID] = number->value;
    // A field is stored only when the text reaches it. For the key "p", "p:100" sets the number
    // alone, while "p:100::ann,bob" also sets an empty comment and two users.
    if (comment < fields.size()) entry[PN::ZORV_PROJECTCOMMENT] = fields[comment];
    if (users < fields.size()) entry[PN::ZORV_PROJECTUSERS] = tokenize(fields[users], ",");
    if (groups < fields.size()) entry[PN::ZORV_PROJECTGROUPS] = tokenize(fields[groups], ",");
    if (attributes < fields.size()) entry[PN::ZORV_PROJECTATTR] = fields[attributes];
    // From here on `fields` serves only the message. Resizing pads or cuts it to five fields, so
    // the message has the same shape for each project.
    fields[id] = std::to_string(number->value);
    fields.resize(count);
    LOG(logger, DEBUG, "Parsed project %s:%s", key->c_str(), joinStrings(fields, ":").c_str());
}

void parseBootparams(const ADObject& entry) {
    const auto text = wholeText({entry, "bootparams"}, PN::ZORV_BOOTPARAMSNAME);
    if (!text) return;
    // The comment is cut here because wholeText returns the text with it.
    entry[PN::ZORV_BOOTPARAMSDESC] = substringBefore(*text, "#");
    LOG(logger, DEBUG, "Parsed bootparams %s:%s", entry.getString(PN::ZORV_BOOTPARAMSNAME).c_str(),
        entry.getString(PN::ZORV_BOOTPARAMSDESC).c_str());
}

void parseNetmask(const ADObject& entry) {
    const auto text = wholeText({entry, "netmask"}, PN::ZORV_NETMASKNAME);
    if (!text) return;
    entry[PN::ZORV_NETMASKMASK] = *text;
    LOG(logger, DEBUG, "Parsed netmask %s:%s", entry.getString(PN::ZORV_NETMASKNAME).c_str(),
        text->c_str());
}

void parsePrinter(const ADObject& entry) {
    const auto text = wholeText({entry, "printer"}, PN::ZORV_PRINTERNAME);
    if (!text) return;
    const Fields fields = tokenize(*text, ":");
    // The names stand before the first colon, separated by "|": "lp|laser:rm=host" gives "lp" and
    // "laser". The description keeps the whole text, names included.
    const Fields aliases = fields.empty() ? Fields() : tokenize(fields[0], "|");
    entry[PN::ZORV_PRINTERDESC] = *text;
    entry[PN::ZORV_PRINTERALIASES] = aliases;
    LOG(logger, DEBUG, "Parsed printer %s %s %s", entry.getString(PN::ZORV_PRINTERNAME).c_str(),
        joinComma(aliases).c_str(), text->c_str());
}

void parseAlias(const ADObject& entry) {
    const Record record{entry, "alias"};
    const std::string name = entry.getString(PN::ZORV_ALIASNAME);
    const std::string text = trim(record.text());
    if (text.empty()) return record.reject("Missing adminDescription");
    Fields written = tokenize(text, ",");
    if (written.empty()) return record.reject("Empty adminDescription");
    // Needs the test above, as it uses the first element. The entry's name can stand only there,
    // in front of the first member.
    dropAliasName(record, name, written[0]);
    if (record.isInvalid()) return;

    Fields members;
    for (const std::string& member : written) {
        // Unsupported and empty members are dropped without harm to the others: for "staff", the
        // text "staff:ann, :include:/f" gives just "ann". The entry is rejected only when no
        // member is left.
        if (member.find(INCLUDE) != member.npos)
            LOG(logger, DEBUG, "Removing unsupported alias type %s!", member.c_str());
        else if (trim(member).empty())
            LOG(logger, DEBUG, "Removing empty alias member %s!", member.c_str());
        else
            members.push_back(trim(member));
    }
    if (members.empty()) return record.reject("All entries in " + name + " are invalid");
    entry[PN::ZORV_ALIASMEMBERS] = members;
    LOG(logger, DEBUG, "Parsed alias %s: %s", name.c_str(), joinComma(members).c_str());
}

}  // namespace zorv
