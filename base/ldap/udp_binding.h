// A binding that asks one controller over UDP, without a connection or a logon. Controllers answer
// for their own entry only, the root DSE, and do so within milliseconds.
#pragma once

#include <string>

#include "base/ldap/ldap_binding.h"

namespace zorv {

class UDPBinding final : public LDAPBinding {
public:
    // By name or address. Sends nothing.
    explicit UDPBinding(const std::string& server);

    // Each request has a socket of its own, so that no late answer to an earlier one can be taken
    // for the answer. These two read the root DSE, whatever the scope.
    ADObject fetch(const FetchRequest& request) override;
    ADObjectList search(const SearchRequest& request) override;

private:
    void reConnect(Timeout timeout);
};

}  // namespace zorv
