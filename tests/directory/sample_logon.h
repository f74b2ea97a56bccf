// For tests: logons as the daemon makes them, which return 0 or the code of the failure, and the
// search of a log for secrets.
#pragma once

#include <gmock/gmock.h>

#include <future>

#include "base/access/shell.h"
#include "base/directory/caches.h"
#include "base/directory/slots.h"
#include "base/dns/test_clock.h"
#include "base/domains/agent_context.h"
#include "base/foundation/encoding.h"
#include "base/foundation/hex.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/test_log.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/windows_hashes.h"
#include "base/logon/password_logon.h"
#include "base/tickets/saved_ticket.h"
#include "base/tickets/user_keys.h"
#include "base/users/find.h"
#include "tests/directory/sample_accounts.h"

namespace zorv {

inline int logOn(const std::string& name, const std::string& password = SAMPLE_PASSWORD) {
    ADObject user = findUserByName(name, defaultOps, ForeignUser::create);
    if (!isUsable(user)) return result::NOT_FOUND;
    return errorCodeOf([&] { getPlainTextUser(name, password, user); });
}

// Calls `lookUp` when the cached user has expired, and `interrupt` before the user's shell is
// decided.
inline void interruptLookUp(const std::function<void()>& lookUp, const std::string& name,
                            ShiftedClock& clock,
                            const std::function<void(const ADObject& user)>& interrupt) {
    const Guid key = cacheKey(findUserByName(name));
    clock.advance(std::chrono::hours(2));
    std::atomic<bool> isDue{true};
    setShellSlot().fill([&](const ADObject& user, CacheOps ops) {
        if (cacheKey(user) == key && isDue.exchange(false)) interrupt(user);
        setShell(user, ops);
    });
    lookUp();
    setShellSlot().fill(setShell);
    EXPECT_FALSE(isDue);
}

inline void onOtherThread(const std::function<void()>& work) {
    std::async(std::launch::async, work).get();
}

// Interrupts `lookUp` by a logon of the user on another thread, which keeps `hash`, as the daemon
// does.
inline void logOnDuring(const std::function<void()>& lookUp, const std::string& name,
                        const std::string& hash, ShiftedClock& clock) {
    const auto logOnAndKeepHash = [&] {
        EXPECT_EQ(logOn(name), 0);
        const ADObject user = dcCache().fetch(cacheKey(findUserByName(name)));
        user["_passwordHash"] = hash;
        dcCache().storeUpdateAttrs(user, {"_passwordHash"}, ZorvCache::Indexes::keep);
    };
    interruptLookUp(lookUp, name, clock, [&](const ADObject&) {
        clock.advance(std::chrono::seconds(2));
        onOtherThread(logOnAndKeepHash);
    });
}

inline int logOnOffline(const std::string& name, const std::string& password = SAMPLE_PASSWORD) {
    return errorCodeOf([&] {
        validateUserServiceTicket(cloneAgentContext(), name, password, findUserByName(name));
    });
}

inline bool keepsKeyOf(const std::string& name) {
    const KerberosContext context;
    return getUserAuthInfo(context, name + "@CORP.TEST", ENCTYPE_AES256_CTS_HMAC_SHA1_96)
        .has_value();
}

// The password in both encodings, its NT hash, and the AES key that it gives the account.
inline Texts secretsOf(const std::string& account, const std::string& password = SAMPLE_PASSWORD) {
    const KerberosContext context;
    const KerberosKeyblock key =
        deriveKey(context, ENCTYPE_AES256_CTS_HMAC_SHA1_96, password, "CORP.TEST" + account);
    return {password, utf8ToUtf16Buffer(password), std::string(ntHash(Shredder(password))),
            std::string(bytesOf(*key))};
}

// Whether the hexadecimal `dump` is a timestamp that the AES key has encrypted for a logon. Whoever
// reads it can try passwords without asking a KDC.
inline bool isTimestampOf(const std::string& key, const std::string& dump) {
    constexpr size_t KEY_SIZE = 32;
    if (key.size() != KEY_SIZE) return false;
    const KerberosContext context;
    const krb5_keyblock block = keyblockOf(ENCTYPE_AES256_CTS_HMAC_SHA1_96, key);
    const std::string bytes = hexToBytes(dump);
    const krb5_enc_data sealed{KV5M_ENC_DATA, block.enctype, 0, dataOf(bytes)};
    std::string opened(bytes.size(), '\0');
    krb5_data clear = dataOf(opened);
    return !krb5_c_decrypt(context, &block, KRB5_KEYUSAGE_AS_REQ_PA_ENC_TS, nullptr, &sealed,
                           &clear);
}

// Fails if the log shows one of the secrets or a key of the host, as it is or in hexadecimal, or a
// timestamp that one of them has encrypted.
inline void expectNoSecretsIn(const CapturedLog& log, Texts secrets) {
    const KerberosContext context;
    for (const KerberosKeytabEntry& entry : readKeytab(context, openKeytab(context)))
        secrets.emplace_back(bytesOf(entry->key));
    const std::string text = log.text();
    std::string digits = lower(text);
    std::erase(digits, ' ');
    // A dump breaks its lines after 16 bytes, so one of two neighbouring pieces stays whole.
    constexpr size_t PIECE = 8;
    constexpr size_t SHORTEST_DUMP = 56;
    Texts dumps = tokenize(text, " \n,:");
    std::erase_if(dumps, [](const std::string& word) {
        return word.size() < SHORTEST_DUMP || word.size() % 2 != 0 ||
               word.find_first_not_of("0123456789ABCDEF") != word.npos;
    });
    for (const std::string& secret : secrets) {
        EXPECT_EQ(text.find(secret), text.npos) << toHex(secret);
        for (const std::string& dump : dumps) EXPECT_FALSE(isTimestampOf(secret, dump)) << dump;
        for (size_t start = 0; start + PIECE <= secret.size(); start += PIECE)
            EXPECT_EQ(digits.find(toHex(secret.substr(start, PIECE))), digits.npos)
                << toHex(secret);
    }
}

}  // namespace zorv
