// The logon with a card. When it succeeds, the user's Unix name and, on a second line without a
// line end, the part of the certificate's principal name before its "@" are written to standard
// output.
//
// With the domain in reach, the user gets a ticket. Without it, the certificate must not be revoked
// and the card must prove that it has the certificate's key; the logon then ends with
// VXQ::OfflineLogon. Failures are smartcard::Exception and VXQ::Exception.
#pragma once

#include <string>

#include "cardrig/card_ticket.h"
#include "cardrig/manager.h"
#include "cardrig/root_helper.h"

namespace smartcard {

struct LogonOptions {
    // The certificate need not list smart-card logon among its usages.
    bool noEku = false;
    KdcUsage kdcUsage = KdcUsage::anyServer;
    // Where the ticket goes; the user's default cache when empty.
    std::string cacheName{};
};

// Logs on with the card's first valid certificate whose principal name is a user of this zone.
void pkinit(const SmartCardManager& manager, RootHelper& helper, const LogonOptions& options);

// Logs the user `unixName` on with a valid certificate that their `altSecurityIdentities` names.
void altpkinit(const SmartCardManager& manager, RootHelper& helper, const std::string& unixName,
               const LogonOptions& options);

}  // namespace smartcard
