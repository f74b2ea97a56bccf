// Helpers with which tests fill and inspect keytabs.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "base/foundation/text.h"
#include "base/kerberos/context.h"
#include "base/kerberos/keytab.h"

// The library exports them, but its header doesn't declare them.
extern "C" krb5_error_code krb5_set_debugging_time(krb5_context, krb5_timestamp, krb5_int32);
extern "C" krb5_error_code krb5_use_natural_time(krb5_context);

namespace zorv {

// Returns the entries as sorted lines of name, kvno and enctype, such as "host/a 3 18". The realm
// CORP.TEST is left out.
inline std::vector<std::string> listKeytab(krb5_context context, const std::string& path = {}) {
    std::vector<std::string> lines;
    for (const auto& entry : readKeytab(context, openKeytab(context, path))) {
        const std::string name = unparsePrincipal(context, entry->principal);
        lines.push_back(VS("%s %u %d", substringBefore(name, "@CORP.TEST").c_str(), entry->vno,
                           entry->key.enctype));
    }
    std::sort(lines.begin(), lines.end());
    return lines;
}

// Adds a key whose timestamp is `time`.
inline void addKey(krb5_context context, KerberosKeytab& keytab, const std::string& name,
                   krb5_kvno kvno, time_t time = 1'700'000'000,
                   krb5_enctype enctype = ENCTYPE_AES256_CTS_HMAC_SHA1_96,
                   const std::string& key = std::string(32, 'k')) {
    // A clock that runs could reach the next second before the key is added.
    EXPECT_EQ(krb5_set_debugging_time(context, static_cast<krb5_timestamp>(time), 0), 0);
    keytab.add(parsePrincipal(context, name, "CORP.TEST"), kvno, enctype, key);
    EXPECT_EQ(krb5_use_natural_time(context), 0);
}

}  // namespace zorv
