// The checks of the configured DNS servers, and the choice of the server that the rest of the run
// asks.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "base/dns/looker.h"
#include "preflint/dns_server_record.h"
#include "preflint/test.h"

namespace preflint {

// Returns the probed servers, keyed by address. `dnsCheck` fills the table.
std::map<std::string, DnsServerRecord>& dnsServerTable();

// Adds one comment to `test` for each server, with its address, name and verdict.
void commentDnsServerTable(Test& test);

// For look-ups that later checks make at `server`.
std::unique_ptr<zorv::NSLooker> lookerAt(const DnsServerRecord& server,
                                         zorv::DnsTransport transport);

// Sends all later look-ups to `server`. TCP is used only if the server's TCP probe was answered.
void useDnsServer(const DnsServerRecord& server);

// The tests DNSPROBE and DNSCHECK: probes every server and chooses one for later look-ups. Returns
// false when no server is usable.
bool dnsCheck();

// The test SRVOPT: returns whether /etc/hosts or DNS has an address for the server of -s.
bool checkServerOption();

}  // namespace preflint
