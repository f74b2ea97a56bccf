// The Kerberos library's context, set up from the agent configuration. Every Kerberos operation
// needs one. It finds KDCs through `locateKdcSlot` and works without a krb5.conf.
//
// A long-lived object builds one context and clones it for each operation. Only one thread at a
// time may use a context and the objects made in it, but several threads may call `clone`.
#pragma once

#include <krb5.h>

#include <cstdint>
#include <functional>
#include <memory>

#include "base/kerberos/handles.h"

namespace zorv {

class KerberosContext;

// A "get initial credentials" callback: puts a new TGT for `client` into `creds` when a request
// finds no usable TGT in its cache. Returns 0 or the Kerberos library's error code, or throws.
using GicCallbackFn = std::function<krb5_error_code(KerberosContext& context, KerberosCreds& creds,
                                                    krb5_principal client)>;

class KerberosContext final {
public:
    // Reads krb5.conf; a malformed file is renamed to "krb5.conf.bad" and ignored. Throws
    // KerberosException.
    KerberosContext();
    KerberosContext(KerberosContext&&) noexcept;
    KerberosContext& operator=(KerberosContext&&) noexcept;
    ~KerberosContext();

    // Returns an independent context with the same settings. Throws KerberosException.
    KerberosContext clone() const;

    operator krb5_context() const;

    // Applies the current agent configuration to the context: the enctypes, weak crypto, and the
    // joined domain as default realm if krb5.conf names none.
    void profileUpdate();

    // Sets the callback with which `getServiceTicket` gets a new TGT. Clones inherit it.
    void setGicCallback(GicCallbackFn callback);
    const GicCallbackFn& gicCallback() const;

    // Returns the NTSTATUS that a KDC sent with an error since `clearLastStatus`, or 0.
    int32_t lastStatus() const;
    void clearLastStatus();

private:
    struct State;
    explicit KerberosContext(std::unique_ptr<State> state);

    std::unique_ptr<State> m_state;
};

}  // namespace zorv
