// The parsers of NIS map entries. An entry's text ("adminDescription") is one line of the map's
// Unix file, and each parser splits it into zone attributes. The caller has already set the entry's
// key attribute.
//
// Bad data causes no exception: it is logged, and the entry is marked with "_nssEntryInvalid".
#pragma once

#include "base/object/object.h"

namespace zorv {

// Parses any mix of triples and names of member netgroups. A name with "@" is a directory group
// unless "quorad.parse.netgroup" is false. Malformed members are skipped. Throws when the directory
// could not be asked for such a group.
void parseNetgroup(const ADObject& entry);

// In these maps, blanks separate the fields and "#" begins a comment.
void parseProtocol(const ADObject& entry);
void parseRpc(const ADObject& entry);
void parseNet(const ADObject& entry);
void parseService(const ADObject& entry);
void parseHost(const ADObject& entry);
void parseEther(const ADObject& entry);

// In these maps, colons separate the fields, the first field repeats the key, and "#" begins a
// comment.
void parseAuUser(const ADObject& entry);
void parseProfAttr(const ADObject& entry);
void parseExecAttr(const ADObject& entry);
void parseAuthAttr(const ADObject& entry);
void parseUserAttr(const ADObject& entry);
void parseProject(const ADObject& entry);

// In these maps, the whole text is one value.
void parseBootparams(const ADObject& entry);
void parseNetmask(const ADObject& entry);
void parsePrinter(const ADObject& entry);

// Parses a comma-separated list of members, which may follow the alias's name and a colon.
// ":include:" members are dropped.
void parseAlias(const ADObject& entry);

}  // namespace zorv
