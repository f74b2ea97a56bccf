// A report on the card in the reader, for finding out why a logon fails.
#pragma once

#include "cardrig/manager.h"

namespace smartcard {

enum class DirectoryNames { lookUp, skip };

// Writes to standard output, for each certificate: its names and whose they are in the directory,
// its validity and its issuers, and whether the card's key works with it.
void SCDump(const SmartCardManager& manager, DirectoryNames names);

}  // namespace smartcard
