// Where every Kerberos operation starts: the library's context, set up as the agent configuration
// says. It finds controllers through `locateKdcSlot` and works without a krb5.conf.
//
// An owner builds one and clones it for each operation. A context, with all that was made in it,
// belongs to one thread at a time; `clone` alone may be called by several.
#pragma once

#include <krb5.h>

#include <cstdint>
#include <functional>
#include <memory>

#include "base/kerberos/handles.h"

namespace zorv {

class KerberosContext;

// Gets initial credentials for `client` when a request finds none in its cache. Returns the
// library's code, or throws.
using GicCallbackFn = std::function<krb5_error_code(KerberosContext& context, KerberosCreds& creds,
                                                    krb5_principal client)>;

class KerberosContext final {
public:
    // A malformed krb5.conf is moved aside to its name with ".bad". Throws KerberosException.
    KerberosContext();
    KerberosContext(KerberosContext&&) noexcept;
    KerberosContext& operator=(KerberosContext&&) noexcept;
    ~KerberosContext();

    // An independent context with the same settings. Throws KerberosException.
    KerberosContext clone() const;

    operator krb5_context() const;

    // Takes over the realm and the enctypes that the agent configuration names now.
    void profileUpdate();

    // What `getServiceTicket` calls. Clones keep it.
    void setGicCallback(GicCallbackFn callback);
    const GicCallbackFn& gicCallback() const;

    // The Windows status that a controller sent with its last refusal, 0 when there was none.
    int32_t lastStatus() const;
    void clearLastStatus();

private:
    struct State;
    explicit KerberosContext(std::unique_ptr<State> state);

    std::unique_ptr<State> m_state;
};

}  // namespace zorv
