// The FIPS policy: whether FIPS mode is on, and which algorithms it allows. All cryptographic code
// asks this class. This build has no FIPS mode, so everything is allowed.
#pragma once

#include <krb5.h>

#include <string_view>

namespace zorv {

class FIPSHelper final {
public:
    static bool isStarted() { return false; }
    // Must be called before an algorithm is used that FIPS doesn't approve.
    static void checkNonCompliant(std::string_view /*algorithm*/) {}
    static bool isCipherAllowed(std::string_view /*cipher*/) { return true; }
    static bool isEnctypeAllowed(krb5_enctype /*enctype*/) { return true; }
    static bool isMacAllowed(std::string_view /*mac*/) { return true; }
    static bool isChecksumTypeAllowed(int /*type*/) { return true; }
    // Removes the keys of forbidden enctypes from the host's keytab.
    static void removeNonFipsKeys(krb5_context /*context*/) {}
};

}  // namespace zorv
