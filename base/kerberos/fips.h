// Whether FIPS mode is on, and what may be used in it. Everybody asks here; this build has no such
// mode.
#pragma once

#include <krb5.h>

#include <string_view>

namespace zorv {

class FIPSHelper final {
public:
    static bool isStarted() { return false; }
    // To be called before an algorithm that isn't approved is used.
    static void checkNonCompliant(std::string_view /*algorithm*/) {}
    static bool isCipherAllowed(std::string_view /*cipher*/) { return true; }
    static bool isEnctypeAllowed(krb5_enctype /*enctype*/) { return true; }
    static bool isMacAllowed(std::string_view /*mac*/) { return true; }
    static bool isChecksumTypeAllowed(int /*type*/) { return true; }
    // Takes the keys of other enctypes out of the host's keytab.
    static void removeNonFipsKeys(krb5_context /*context*/) {}
};

}  // namespace zorv
