// The parsers of NIS map entries. Each splits the entry's text ("adminDescription"), which is a
// line of the Unix file of that name, into zone attributes. The entry's key attribute is set
// already.
//
// Bad data never throws: it is logged, and the entry is marked with "_nssEntryInvalid".
#pragma once

#include "base/object/object.h"

namespace zorv {

// "(host,user,domain)" and names of member netgroups, in any mix. A name with "@" is a directory
// group unless "quorad.parse.netgroup" is false. Bad members are left out one by one. Throws when a
// directory group could not be asked for.
void parseNetgroup(const ADObject& entry);

// Fields between blanks; "#" begins a comment.
void parseProtocol(const ADObject& entry);
void parseRpc(const ADObject& entry);
void parseNet(const ADObject& entry);
void parseService(const ADObject& entry);
void parseHost(const ADObject& entry);
void parseEther(const ADObject& entry);

// Fields between colons, of which the first repeats the key; "#" begins a comment.
void parseAuUser(const ADObject& entry);
void parseProfAttr(const ADObject& entry);
void parseExecAttr(const ADObject& entry);
void parseAuthAttr(const ADObject& entry);
void parseUserAttr(const ADObject& entry);
void parseProject(const ADObject& entry);

// The text is taken whole.
void parseBootparams(const ADObject& entry);
void parseNetmask(const ADObject& entry);
void parsePrinter(const ADObject& entry);

// Members between commas, optionally behind the name and a colon. ":include:" members are dropped.
void parseAlias(const ADObject& entry);

}  // namespace zorv
