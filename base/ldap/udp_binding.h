// A binding that asks one controller over UDP, without a bind. Controllers answer only for their
// own entry, the root DSE, and do so within milliseconds.
#pragma once

#include <string>

#include "base/ldap/ldap_binding.h"

namespace zorv {

class UDPBinding final : public LDAPBinding {
public:
    // `server` is a name or an address. Nothing is sent yet.
    explicit UDPBinding(const std::string& server);

    // These read the root DSE; the scope is ignored. Each request uses a new socket, so that a late
    // answer to an earlier request can't be taken for its answer.
    ADObject fetch(const FetchRequest& request) override;
    ADObjectList search(const SearchRequest& request) override;

private:
    void reConnect(Timeout timeout);
};

}  // namespace zorv
