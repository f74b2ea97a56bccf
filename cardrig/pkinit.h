// The logon with a card. On success two lines are written to standard output: the user's Unix name,
// and (without a line end) the part of the certificate's principal name before the "@".
//
// When the domain is reachable, the user gets a ticket. Otherwise the certificate must not be
// revoked and the card must prove that it has the certificate's key; the logon then ends by
// throwing VXQ::OfflineLogon. Failures throw smartcard::Exception or VXQ::Exception.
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
    // The credential cache that gets the ticket; empty for the user's default cache.
    std::string cacheName{};
};

// Logs on with the card's first valid certificate whose principal name is a user of this zone.
void pkinit(const SmartCardManager& manager, RootHelper& helper, const LogonOptions& options);

// Logs the user `unixName` on with a valid certificate that their `altSecurityIdentities` names.
void altpkinit(const SmartCardManager& manager, RootHelper& helper, const std::string& unixName,
               const LogonOptions& options);

}  // namespace smartcard
