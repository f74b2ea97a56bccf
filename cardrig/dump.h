// A report on the card in the reader, for finding out why a logon fails.
#pragma once

#include "cardrig/manager.h"

namespace smartcard {

enum class DirectoryNames { lookUp, skip };

// Writes the report to standard output. For each certificate it shows the names and the directory
// users that they belong to, the validity, the issuers, and whether the card's key works with the
// certificate.
void SCDump(const SmartCardManager& manager, DirectoryNames names);

}  // namespace smartcard
