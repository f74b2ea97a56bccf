// Starts the download of revocation lists. A separate program fetches them in the background.
#pragma once

#include "cardrig/certificate.h"

namespace smartcard {

// Stores the certificate in /var/velmora/net/certs and starts the fetcher for it, without waiting.
// Failures are only logged; ordinary users usually can't write there.
void initiateAsynchCRLDownload(const Certificate& certificate);

}  // namespace smartcard
