/*
 * Prints a report on each identity of a card to standard output: names, accounts, validity and
 * issuers, then trial runs of the key. SCDump() drives it. DumpCertificate() joins the validity of
 * the certificate and of the issuers found into one result, which adds a warning but doesn't stop
 * the key tests; those depend only on isForLogon(). A Printer carries nothing but the indentation,
 * so each deeper level gets a new one.
 */
#include "cardrig/dump.h"

#include <cstdio>
#include <span>

#include "base/foundation/text.h"
#include "base/kerberos/fips.h"
#include "cardrig/agent_session.h"
#include "cardrig/name_mapping.h"
#include "cardrig/validation.h"
#include "safe/clock.h"

namespace smartcard {
namespace {

using zorv::VS;

constexpr std::string_view TEST_DATA = "12345";

// Prints lines at one level of indentation. Lines that report a problem begin with "**".
class Printer final {
public:
    explicit Printer(int indentation) : m_indentation(indentation) {}

    void line(bool isGood, const std::string& text) const {
        // Pads the empty text or the "**" to the full indentation, so good and bad lines start in
        // the same column. At 6, a good line begins with six spaces and a bad one with "**" and
        // four spaces.
        printf("%-*s%s\n", m_indentation, isGood ? "" : "**", text.c_str());
    }
    void good(const std::string& text) const { line(true, text); }
    void bad(const std::string& text) const { line(false, text); }
    Printer deeper(int by) const { return Printer(m_indentation + by); }

private:
    int m_indentation;
};

void dumpAccount(const std::string& upn, const Printer& print) {
    const SamAccount account = GetSamAccountName(upn);
    if (account.name.empty()) return print.bad("   Cannot locate NT principal name in AD");
    // An account that was found still counts as a problem when it isn't zoned.
    print.line(account.zoned, VS("   Corresponds to AD account: %s %s zoned", account.name.c_str(),
                                 account.zoned ? "and is" : "but is not"));
}

void dumpMappedUsers(const Certificate& certificate, const Printer& print) {
    const std::vector<std::string> users = getMappedUsers(mappingOf(certificate));
    // The missing name is marked as a problem only when no user is mapped either.
    print.line(!users.empty(), "This certificate has no NT Principal Name");
    if (users.empty()) return print.bad("This certificate has not been mapped to any user");
    print.good(VS("This certificate has been mapped to below %zu user%s:", users.size(),
                  users.size() == 1 ? "" : "s"));
    for (const std::string& user : users) print.good("    " + user);
}

void dumpNames(const Certificate& certificate, DirectoryNames names, const Printer& print) {
    if (!certificate.email().empty()) print.good("Email Address: " + certificate.email());
    // The e-mail address is printed before this return, so it also appears for a certificate
    // without a UPN.
    if (certificate.upn().empty()) return;
    print.good("NT Principal Name: " + certificate.upn());
    if (names == DirectoryNames::lookUp) dumpAccount(certificate.upn(), print);
}

// Returns the time in seconds.
time_t dumpTime(const char* title, tm time, const Printer& print) {
    char text[128];
    // The month appears both as a name and as a number: 4 March 2031 begins "Tue Mar 03 04". The
    // zone at the end comes from the tm_zone that Certificate sets.
    print.good(title +
               std::string(text, strftime(text, sizeof text, "%a %b %m %d %T %Y %Z", &time)));
    // The fields are in UTC; mktime() would read them as local time and shift the result.
    return timegm(&time);
}

// Returns whether the certificate is valid.
bool dumpValidity(const Certificate& certificate, const Printer& print) {
    // Both limits belong to the validity. For a span from 100 to 200, the certificate has begun at
    // 100, hasn't ended at 200 and has ended at 201.
    const bool hasBegun =
        dumpTime("Not valid before: ", certificate.validStartTime(), print) <= wallSeconds();
    if (!hasBegun) print.bad("This certificate is not yet valid");
    const bool hasEnded =
        dumpTime("Not valid after:  ", certificate.validEndTime(), print) < wallSeconds();
    if (hasEnded) print.bad("This certificate has expired.");
    // Runs even when the dates have already failed, so the report also gives the reason that
    // validate() finds.
    const Verdict verdict = validate(certificate);
    if (verdict.isValid)
        print.good("This certificate is valid");
    else
        print.bad("This certificate is not valid" +
                  (verdict.reason.empty() ? "" : ": " + verdict.reason));
    return hasBegun && !hasEnded && verdict.isValid;
}

// Returns whether all the issuers that were found are valid.
bool dumpIssuers(const Certificate& certificate, std::span<const Certificate> issuers,
                 DirectoryNames names, const Printer& print) {
    // The recursion ends at a certificate that names itself as its issuer, or when the list runs
    // out. The latter prints a problem yet returns true, since only issuers that were found count.
    if (certificate.subjectName() == certificate.issuerName()) return true;
    if (issuers.empty()) {
        print.bad("Could not get issuer certificate: " + certificate.issuerName() + " is not in " +
                  CA_DIRECTORY);
        return true;
    }
    // The list must run upwards, each entry being the issuer of the one before. For a chain of A
    // and then the root B, starting at indentation 6, A's heading stands at 6, its details and B's
    // heading at 10, and B's details at 14.
    const Certificate& issuer = issuers.front();
    print.good("Issuer: " + issuer.subjectName());
    const Printer deeper = print.deeper(4);
    dumpNames(issuer, names, deeper);
    const bool isValid = dumpValidity(issuer, deeper);
    // Only printed; the result rests on dumpValidity() alone.
    const bool isTrusted = verify_certificate_trust(issuer).isValid;
    deeper.line(isTrusted,
                VS("This certificate is %strusted by the domain", isTrusted ? "" : "not "));
    // The call stands before `&& isValid` because && would otherwise skip it, and the higher
    // issuers would be missing from the report once one is invalid.
    return dumpIssuers(issuer, issuers.subspan(1), names, deeper) && isValid;
}

// Returns whether the certificate and its issuers are valid.
bool DumpCertificate(const Certificate& certificate, DirectoryNames names, const Printer& print) {
    printf("   Certificate: %s\n", certificate.subjectName().c_str());
    dumpNames(certificate, names, print);
    // Mapped users matter only here, where no UPN leads to an account.
    if (certificate.upn().empty()) dumpMappedUsers(certificate, print);
    const bool isValid = dumpValidity(certificate, print);
    // As in dumpIssuers(), the call comes first so that the issuers of an invalid certificate are
    // printed too.
    return dumpIssuers(certificate, verify_certificate_trust(certificate).issuers, names, print) &&
           isValid;
}

// Runs `step` and tells how it went. Returns its result; nothing when it threw.
template <class Step>
std::optional<std::string> tryStep(const std::string& name, const Printer& print, Step step) {
    // A failed step becomes a line of the report, so the tests after it still run.
    try {
        const std::string result = step();
        print.good(name + " succeeded");
        return result;
    } catch (const std::exception& e) {
        print.bad(name + " failed: " + e.what());
        return std::nullopt;
    }
}

void checkSigning(const Identity& identity, const Printer& print) {
    const auto signature = tryStep("Data signing", print, [&] { return identity.sign(TEST_DATA); });
    try {
        // Runs even when signing failed, then with an empty signature. A signature that doesn't
        // match returns false, while a check that can't be carried out throws, and the two print
        // different lines.
        const bool holds = identity.verifySignature(TEST_DATA, signature.value_or(""));
        print.line(holds,
                   holds ? "Signature verification succeeded" : "Signature verification mismatch");
    } catch (const std::exception& e) {
        print.bad(VS("Signature verification failed: %s", e.what()));
    }
}

void checkRoundTrip(const Identity& identity, Key there, Key back, const Printer& print) {
    const auto nameOf = [](Key key) {
        return std::string(key == Key::privateKey ? "Private" : "Public");
    };
    const auto encrypted = tryStep(nameOf(there) + " key encryption", print,
                                   [&] { return identity.encrypt(TEST_DATA, there); });
    // Stands after the encryption, so FIPS mode still tests encrypting with the private key and
    // leaves out only the way back. The round trip that ends with the private key is never cut
    // short.
    if (back == Key::publicKey && zorv::FIPSHelper::isStarted())
        return print.good("Skipping public key decryption in FIPS mode");
    // After a failed encryption this tries an empty text, so the report has a line for both keys.
    const auto decrypted = tryStep(nameOf(back) + " key decryption", print,
                                   [&] { return identity.decrypt(encrypted.value_or(""), back); });
    // tryStep() has already printed the failure, so there is nothing to compare.
    if (!decrypted) return;
    // Compares only the beginning, so bytes after the test text don't matter: "12345" followed by
    // zero bytes matches, "1234" doesn't.
    const bool isSame = decrypted->starts_with(TEST_DATA);
    print.line(isSame, isSame ? "Decrypted data matched original"
                              : "Decrypted data did not match original");
}

}  // namespace

void SCDump(const SmartCardManager& manager, DirectoryNames names) {
    printf("Smart card: %s\n", manager.cardName().c_str());
    // Lines about the certificate are indented by 6 and those about its key by 9.
    const Printer print(6), ofKey = print.deeper(3);
    for (const Identity& identity : manager.getIdentities()) {
        if (!DumpCertificate(identity.certificate(), names, print))
            puts("** This certificate (or its chain) is not valid");
        if (!identity.certificate().isForLogon()) {
            print.bad("This certificate cannot be used for pkinit");
            continue;
        }
        print.good("This certificate can be used for pkinit, testing:");
        checkSigning(identity, ofKey);
        // Each key encrypts once and decrypts once over the two calls, so a fault in one direction
        // shows up on its own line.
        checkRoundTrip(identity, Key::publicKey, Key::privateKey, ofKey);
        checkRoundTrip(identity, Key::privateKey, Key::publicKey, ofKey);
    }
}

}  // namespace smartcard
