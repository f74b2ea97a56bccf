// The configured DNS servers: how well each one answers, and which one the rest of the run asks.
#pragma once

#include <map>
#include <string>

#include "preflint/dns_server_record.h"
#include "preflint/test.h"

namespace preflint {

// By address. Filled by `dnsCheck`.
std::map<std::string, DnsServerRecord>& dnsServerTable();

// Adds a line for each server.
void commentDnsServerTable(Test& test);

// From now on look-ups go to this server, over TCP too unless it is dead there.
void useDnsServer(const DnsServerRecord& server);

// Probes and judges the servers, and chooses one. False when none is usable.
bool dnsCheck();

// Whether the server of the option -s has an address.
bool checkServerOption();

}  // namespace preflint
