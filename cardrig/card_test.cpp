// Certificates, their verdicts and mappings, and a software card that holds them.

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <openssl/pem.h>
#include <sys/resource.h>

#include <filesystem>

#include "base/dns/test_daemon.h"
#include "base/foundation/files.h"
#include "base/foundation/text.h"
#include "base/kerberos/context.h"
#include "cardrig/card_callbacks.h"
#include "cardrig/dump.h"
#include "cardrig/exceptions.h"
#include "cardrig/name_mapping.h"
#include "cardrig/reg_policy.h"
#include "cardrig/root_helper.h"
#include "cardrig/validation.h"

namespace smartcard {
namespace {

using namespace zorv;
using testing::HasSubstr;
namespace fs = std::filesystem;

constexpr char MODULE[] = "/usr/lib/softhsm/libsofthsm2.so";
const std::string FOR_LOGON = " extendedKeyUsage=1.3.6.1.4.1.311.20.2.2 ";
// The otherName carries the user principal name. CertificatesTellNamesAndUsage overwrites its X
// with a NUL.
const std::string UPN =
    " 'subjectAltName=email:ann@mail.test,otherName:1.3.6.1.4.1.311.20.2.3;UTF8:annX@corp.test' ";

// Runs the script through the shell, so subjects with blanks or parentheses need quotes. A failed
// ASSERT leaves this function but not the test that called it.
void pki(const std::string& arguments) {
    ASSERT_EQ(system(("$SOURCE/tests/card-pki " + arguments).c_str()), 0) << arguments;
}

Certificate load(const std::string& name) {
    return Certificate::fromDer(
        outputOf("openssl x509 -outform DER -in /var/tmp/pki/" + name + ".pem"));
}

void writePolicy(const std::string& key, const std::string& content) {
    fs::create_directories("/var/velmorix/reg/" + key);
    writeFile("/var/velmorix/reg/" + key + "/Registry.pol", content);
}

// The style Require writes the line CRLStyle;1;12;Require. An empty style writes an empty file, so
// the policy exists without a value.
void setRevocationPolicy(const std::string& style) {
    writePolicy("machine/software/policies/velmora/unixsettings/security/rhelcertrevocationcheck",
                style.empty() ? "" : "CRLStyle;1;12;" + style + "\n");
}

// OpenSSL's allocations fail from number `firstFailure` on, `failures` times.
int allocations = 0, firstFailure = 0, failures = 0;

// Counts the call and tells whether it fails. With firstFailure 3 and failures 2, allocations 3
// and 4 fail and 5 succeeds again; the initial zeros let none fail.
bool isOutOfMemory() {
    ++allocations;
    return allocations >= firstFailure && allocations - firstFailure < failures;
}

// OpenSSL takes these functions only before its first allocation.
const bool areAllocationsHooked = CRYPTO_set_mem_functions(
    [](size_t size, const char*, int) { return isOutOfMemory() ? nullptr : malloc(size); },
    [](void* old, size_t size, const char*, int) {
        return isOutOfMemory() ? nullptr : realloc(old, size);
    },
    [](void* old, const char*, int) { free(old); });

// Issues the certificates once for the suite, and empties the policies and revocation lists before
// each test. The directory of the authorities is not reset here, so a test that changes it must
// restore it.
class Card : public testing::Test {
protected:
    static void SetUpTestSuite() {
        pki("init");
        pki("issue ann sub one /DC=test/CN=ann 40000" + FOR_LOGON + UPN);
        pki("issue bob sub one '/DC=test/CN=bob (*)' 10 extendedKeyUsage=anyExtendedKeyUsage");
        pki("issue expired sub one /CN=expired -1");
        pki("issue forged stranger one /CN=forged 10");
    }
    void SetUp() override {
        fs::remove_all("/var/velmorix/reg");
        fs::remove_all(CRL_DIRECTORY);
        fs::create_directory(CRL_DIRECTORY);
    }
};

TEST_F(Card, CertificatesTellNamesAndUsage) {
    const Certificate ann = load("ann");
    EXPECT_EQ(ann.upn(), "annX@corp.test");
    EXPECT_EQ(ann.email(), "ann@mail.test");
    EXPECT_TRUE(ann.isForLogon());
    EXPECT_GT(ann.validEndTime().tm_year + 1900, 2100);
    EXPECT_FALSE(load("bob").isForLogon());

    std::string bytes = ann.toDer();
    // One byte replaces another, so the DER lengths still hold and the certificate parses. A name
    // with a NUL inside must give no UPN instead of a shortened "ann".
    bytes[bytes.find("annX") + 3] = '\0';
    EXPECT_EQ(Certificate::fromDer(bytes).upn(), "");
    EXPECT_THROW(Certificate::fromDer(bytes.substr(0, 100)), Exception);
    EXPECT_FALSE(validate(Certificate()).isValid);
}

TEST_F(Card, VerdictsAgreeWithOpenSsl) {
    // The field passesLenientPolicy is the verdict of validate when the policy does not insist on
    // revocation lists; passesOffline is that of checkRevokedCert, which refuses neither the
    // expired nor the forged certificate. The reason is the one expected under the strict policy.
    // An outdated list still refuses bob, whom it names, but cannot clear ann.
    const struct {
        const char *list, *name, *reason;
        bool passesLenientPolicy, passesOffline;
    } cases[] = {
        {nullptr, "ann", "CRL check failed", true, true},
        {"sub 5 bob", "ann", "", true, true},
        {"sub 5 bob", "bob", "Revoked by CRL", true, false},
        {"sub -1 bob", "ann", "CRL check failed", true, true},
        {"sub -1 bob", "bob", "Revoked by CRL", true, false},
        {"sub 5", "expired", "certificate has expired", false, true},
        {"stranger 5 forged", "forged", "unable to get local issuer certificate", false, true},
    };
    // Lists of earlier rows stay in place, since SetUp runs once per test, so the row without a
    // list must come first.
    for (const auto& c : cases) {
        SCOPED_TRACE(VS("%s with %s", c.name, c.list ? c.list : "no list"));
        if (c.list) pki(VS("list %s", c.list));
        const Certificate certificate = load(c.name);
        const auto openSslAccepts = [&](const char* options) {
            // Each list becomes a -CRLfile option. When there is none, the shell leaves the
            // pattern *.pem as it is, and grep drops it before openssl can take it for a file
            // name.
            const std::string command =
                VS("openssl verify -CApath %s $(printf ' -CRLfile %%s' %s/*.pem | grep -v '[*]') "
                   "%s /var/tmp/pki/%s.pem >/dev/null 2>&1",
                   CA_DIRECTORY, CRL_DIRECTORY, options, c.name);
            return system(command.c_str()) == 0;
        };
        EXPECT_EQ(c.passesLenientPolicy, openSslAccepts(""));
        for (const std::string style : {"", "None", "BestAttempt"}) {
            setRevocationPolicy(style);
            EXPECT_EQ(validate(certificate).isValid, c.passesLenientPolicy) << style;
            EXPECT_EQ(checkRevokedCert(certificate).isValid, c.passesOffline || style == "None")
                << style;
        }
        // In lower case the word is not taken for None: the verdict must be as strict as that of
        // openssl with -crl_check.
        setRevocationPolicy("none");
        EXPECT_EQ(validate(certificate).isValid, openSslAccepts("-crl_check"));
        EXPECT_EQ(validate(certificate).reason, c.reason);
    }
}

TEST_F(Card, AStrictPolicyHoldsHoweverFewDescriptorsAreLeft) {
#ifdef VELMORA_SANITIZED
    GTEST_SKIP() << "the sanitizers need descriptors of their own";
#endif
    pki("list sub 5 bob");
    setRevocationPolicy("Require");
    const Certificate revoked = load("bob");
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // Each round allows one more descriptor, so that opening files can fail at a different point
    // of the validation.
    for (rlim_t most = 3; most < 30; ++most) {
        const rlimit few{most, before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
        bool isValid = false;
        try {
            isValid = validate(revoked).isValid;
        } catch (const std::exception&) {
        }
        setrlimit(RLIMIT_NOFILE, &before);
        EXPECT_FALSE(isValid) << most;
    }
}

// The path of the first revocation list of the authority `sub`.
std::string pathOfList() {
    const std::string path = trim(outputOf("ls " + std::string(CRL_DIRECTORY) + "/*.r0"));
    EXPECT_TRUE(path.ends_with(".r0")) << path;
    return path;
}

TEST_F(Card, ListsMayBeDerAndStandBesideOthers) {
    pki("list sub 5 bob");
    const std::string path = pathOfList();
    const std::string list = outputOf("openssl crl -outform DER -in " + path);
    fs::remove(path);
    writeFile(path, list);
    EXPECT_EQ(checkRevocation(load("bob")), Revocation::revoked);
    EXPECT_EQ(checkRevocation(load("ann")), Revocation::notRevoked);
    // An authority that has renewed its key publishes two lists.
    pki("list sub 5");
    EXPECT_EQ(checkRevocation(load("bob")), Revocation::notRevoked);
    // Changes the final 0 of the path to 1, so the older list, which revokes bob, stands beside
    // the newer one as .r1. A revocation in either must count.
    writeFile(path.substr(0, path.size() - 1) + "1", list);
    EXPECT_EQ(checkRevocation(load("bob")), Revocation::revoked);
    // From here on the first list is malformed, then a link to nothing; neither may hide the
    // second.
    writeFile(path, "malformed");
    EXPECT_EQ(checkRevocation(load("bob")), Revocation::revoked);
    fs::remove(path);
    fs::create_symlink("removed.pem", path);
    EXPECT_EQ(checkRevocation(load("bob")), Revocation::revoked);
}

TEST_F(Card, AnAuthorityMayCarryTrustSettings) {
    pki("list sub 5 bob");
    const std::string path = std::string(CA_DIRECTORY) + "/sub.pem", usual = readFile(path);
    writeFile(path, outputOf("openssl x509 -trustout -setalias sub -in " + path));
    EXPECT_TRUE(verify_certificate_trust(load("bob")).isValid);
    EXPECT_EQ(checkRevocation(load("bob")), Revocation::revoked);
    // The other tests share this authority, so its file is put back.
    writeFile(path, usual);
}

TEST_F(Card, AListThatFailsToOpenIsNotMissing) {
#ifdef VELMORA_SANITIZED
    GTEST_SKIP() << "the sanitizers need descriptors of their own";
#endif
    pki("list sub 5 bob");
    const Certificate revoked = load("bob");
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // A limit of 3 allows no new descriptor above 0 to 2, so with those in use a list cannot be
    // opened. That must throw instead of giving Revocation::unknown, as if there were no list.
    const rlimit none{3, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_THROW(checkRevocation(revoked), SystemException);
    setrlimit(RLIMIT_NOFILE, &before);

    const std::string path = pathOfList();
    fs::remove(path);
    // A directory under the list's name makes reading fail even for root, whom file permissions
    // would not stop.
    fs::create_directory(path);
    for (const std::string style : {"", "BestAttempt", "Require"}) {
        setRevocationPolicy(style);
        const Verdict verdict = checkRevokedCert(revoked);
        EXPECT_EQ(verdict.isValid, style == "BestAttempt");
        EXPECT_THAT(verdict.reason, HasSubstr("Error while performing CRL check - "));
    }

    // The caller chooses the limits, so no policy lets a card in for lack of memory.
    constexpr uint64_t GIGABYTE = 1 << 30;
    fs::remove(path);
    writeFile(path, "");
    // The file becomes as large as the whole address space allowed below, 4 * 2^30 = 4294967296
    // bytes, so it cannot fit into memory beside the program.
    fs::resize_file(path, 4 * GIGABYTE);
    getrlimit(RLIMIT_AS, &before);
    const rlimit little{4 * GIGABYTE, before.rlim_max};
    setrlimit(RLIMIT_AS, &little);
    for (const std::string style : {"", "BestAttempt", "Require"}) {
        setRevocationPolicy(style);
        EXPECT_FALSE(checkRevokedCert(revoked).isValid) << style;
    }
    setrlimit(RLIMIT_AS, &before);
}

TEST_F(Card, ARevokedCardIsRefusedWhenOpenSslRunsOutOfMemory) {
    ASSERT_TRUE(areAllocationsHooked);
    pki("list sub 5 bob");
    setRevocationPolicy("BestAttempt");
    const Certificate revoked = load("bob");
    EXPECT_TRUE(validate(revoked).isValid);
    // Restarts the count, so the first failure is relative to this check. The arguments 3 and 1
    // fail the third allocation alone; 3 and 1'000'000 fail a million in a row from the third on.
    // A refusal is false, which ends the child process with exit code 0.
    const auto isAccepted = [&](int first, int count) {
        allocations = 0;
        firstFailure = first;
        failures = count;
        return checkRevokedCert(revoked).isValid;
    };
    // In a process of its own, since OpenSSL may not recover. These allocations are those of
    // finding and reading the files.
    for (const int count : {1, 1'000'000})
        for (int first = 1; first <= 40; ++first)
            EXPECT_EXIT(_exit(isAccepted(first, count)), testing::ExitedWithCode(0), "")
                << count << " from " << first;
}

TEST_F(Card, ADeltaListAloneProvesNothing) {
    pki("list sub 5");
    const std::string path = pathOfList();
    const std::string options = " -cert sub.pem -keyfile sub.key -gencrl -crldays 5 -out " + path;
    writeFile("/var/tmp/pki/delta.conf",
              "[ca]\ndefault_ca = d\n[d]\ndatabase = index\ndefault_md = sha256\n"
              "crl_extensions = e\n[e]\n2.5.29.27 = critical,ASN1:INTEGER:7\n");
    outputOf("cd /var/tmp/pki && openssl ca -config delta.conf" + options + " 2>&1");
    // The list does not name bob, but he might be in its base list, so the answer stays open. Once
    // the delta list names him, that is enough.
    EXPECT_EQ(checkRevocation(load("bob")), Revocation::unknown);
    outputOf(
        "cd /var/tmp/pki && openssl ca -config delta.conf -cert sub.pem -keyfile sub.key "
        "-revoke bob.pem 2>&1 && openssl ca -config delta.conf" +
        options + " 2>&1");
    EXPECT_EQ(checkRevocation(load("bob")), Revocation::revoked);
}

TEST_F(Card, AListInTheIssuersNameCountsOnlyWithItsSignature) {
    // The impostor's subject equals that of sub, but its key is another, so its list matches by
    // name and fails by signature. It must neither refuse bob nor clear ann.
    pki("issue impostor impostor two /DC=test/CN=sub 10");
    fs::copy("/var/tmp/pki/two.key", "/var/tmp/pki/impostor.key");
    pki("list impostor 5 bob");
    EXPECT_EQ(checkRevocation(load("ann")), Revocation::unknown);
    EXPECT_EQ(checkRevocation(load("bob")), Revocation::unknown);
}

TEST_F(Card, MappingsAreComparedAttributeByAttribute) {
    // Issuer and subject are each compared whole and in order, but without regard to letter case,
    // as the first row shows. The second row fails because the certificate is issued by ca and not
    // by sub. Commas inside quotes or after a backslash belong to the value, and a doubled quote
    // inside quotes stands for one. A blank can also separate attributes.
    const struct {
        const char *subject, *mapping;
        bool matches;
    } cases[] = {
        {"/DC=a/CN=Ann Archer", "X509:<I>DC=test,CN=ca<S>dc=A,CN=ann archer", true},
        {"/DC=a/CN=Ann Archer", "X509:<I>DC=test,CN=sub<S>DC=a,CN=Ann Archer", false},
        {"/DC=a/CN=Ann Archer", "X509:<S>CN=Ann Archer,DC=a", false},
        {"/DC=a/CN=Ann Archer", "X509:<S>DC=a", false},
        {"/DC=a/CN=Ann Archer", "X509:<S>", false},
        {"/DC=a/CN=Ann Archer", "/DC=a/CN=Ann Archer", true},
        {"/DC=a\\/CN=ann", "X509:<S>DC=a,CN=ann", false},
        {"/DC=a,CN=ann", "X509:<S>DC=a,CN=ann", false},
        {"/O=A, Inc./CN=b", "X509:<S>O=\"A, Inc.\",CN=b", true},
        {"/O=A, Inc./CN=b", "X509:<S>O=A\\, Inc.,CN=b", true},
        {"/O=A/CN=b", "X509:<S>O=\"A,CN=b\"", false},
        {"/CN=a \"b\"", "X509:<S>CN=\"a \"\"b\"\"\"", true},
        {"/ST=x/emailAddress=a@b", "X509:<S>S=x,E=a@b", true},
        {"/CN=a b/UID=u", "X509:<S>CN=a b OID.0.9.2342.19200300.100.1.1=u", true},
        {"/UID=u/CN=a b", "X509:<S>OID.0.9.2342.19200300.100.1.1=u CN=a b", true},
        {"/CN=a b/serialNumber=42/O=x", "X509:<S>CN=a b SERIALNUMBER=42 O=x", true},
        {"/organizationIdentifier=a/CN=b", "X509:<S>OID.2.5.4.97=a,CN=b", true},
        {"/organizationIdentifier=a/CN=b", "X509:<S>OID.1.2.3.4=a,CN=b", false},
    };
    for (const auto& c : cases) {
        pki(VS("issue mapped ca one '%s' 10", c.subject));
        EXPECT_EQ(mappingMatches(c.mapping, load("mapped")), c.matches)
            << c.subject << " " << c.mapping;
    }
}

TEST_F(Card, PolicyFilesGiveTheirGoodLines) {
    EXPECT_THROW(RegPolicy(), RegNotFoundException);
    writePolicy("users/ann", "top;1;1;x");
    // Leading blanks are dropped and the value reaches to the end of the line, so the first line
    // gives x;y. The first of two equal names wins in getValue, while getValueSet keeps both. The
    // lines bad and short are skipped without spoiling the others.
    writePolicy("users/ann/a/b", "  n;0x4;2;x;y\n\nn;1;1;second\nbad;8;1;x\nshort;1;1\n");
    writePolicy("users/ann/c", "n;1;1;c");
    // The second argument limits the policy to the keys below a, so c is found only without it.
    const RegPolicy policy("ann", "a");
    EXPECT_EQ(policy.getValue("a/b", "n"), "x;y");
    EXPECT_EQ(policy.getValueSet("a/b").size(), 2u);
    EXPECT_THROW(policy.getValue("A/b", "n"), RegNotFoundException);
    EXPECT_THROW(policy.getValue("c", "n"), RegNotFoundException);
    EXPECT_EQ(RegPolicy("ann").getValue("c", "n"), "c");
}

TEST_F(Card, TheBridgeDecryptsWithTheCard) {
    pki("card one:ann");
    fs::create_directories(fs::path(BRIDGE_PATH).parent_path());
    fs::copy(getenv("BUILD") + std::string("/cardrig/libcardrig_bridge.so"), BRIDGE_PATH,
             fs::copy_options::overwrite_existing);
    const SmartCardManager manager(MODULE, "123456");
    const Identity& identity = manager.getIdentities().at(0);
    const BridgedIdentity bridged(identity);
    CK_FUNCTION_LIST* bridge = nullptr;
    // This dlopen returns the module that the bridged identity has loaded already, with its
    // callbacks set, so the function list works on the same card.
    reinterpret_cast<CK_C_GetFunctionList>(
        dlsym(dlopen(BRIDGE_PATH, RTLD_NOW), "C_GetFunctionList"))(&bridge);
    const Identity throughBridge({bridge, 1}, readCardKeys({bridge, 1}).at(0));
    EXPECT_EQ(throughBridge.decrypt(identity.encrypt("secret", Key::publicKey), Key::privateKey),
              "secret");
    EXPECT_TRUE(throughBridge.provesPrivateKey());
    EXPECT_THROW(throughBridge.decrypt("nonsense", Key::privateKey), Exception);
}

// Plays a card's module that has taken over the process of the user 4711.
[[noreturn]] void askHelperToStoreIn(const std::string& cacheName) {
    // The real user is 4711 while the effective and saved ones are root. Exit code 2 keeps a
    // failure here apart from a refusal by the helper, which gives 1.
    if (setresuid(4711, 0, 0) != 0) _exit(2);
    RootHelper helper;
    const KerberosContext context;
    krb5_creds creds{};
    krb5_parse_name(context, "ann@CORP.TEST", &creds.client);
    creds.server = creds.client;
    try {
        helper.storeCredentials(context, "ann", cacheName, creds);
    } catch (const PkinitException&) {
        _exit(1);
    }
    _exit(0);
}

TEST_F(Card, TheHelperWritesNoFileOfAnotherUserThatTheCallerNames) {
    fs::create_directories("/var/velmorix");
    const std::string ann = "category=Person;sAMAccountName=ann;_UnixName=ann;_Gid=1;_Uid=";
    writeFile("/var/velmorix/standin_directory", ann + "10001\n");
    // The directory gives ann the UID 10001, but the caller is 4711, so the helper must refuse.
    EXPECT_EXIT(askHelperToStoreIn("/tmp/chosen"), testing::ExitedWithCode(1), "");
    EXPECT_FALSE(fs::remove("/tmp/chosen"));
    // Now the UIDs agree, and the same request must succeed.
    writeFile("/var/velmorix/standin_directory", ann + "4711\n");
    EXPECT_EXIT(askHelperToStoreIn("/tmp/chosen"), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(fs::exists("/tmp/chosen"));
}

TEST_F(Card, TheDumpTellsWhatWorks) {
    pki("issue impostor ca one /CN=impostor 10" + FOR_LOGON);
    // The impostor's certificate was issued for key one but lies beside key two, which gives the
    // signature mismatch expected below.
    pki("card one:ann one:bob one:forged two:impostor one:");
    fs::create_directories("/var/velmorix");
    // The record of ann matches her principal name and has no Unix name, hence "not zoned"; that
    // of bob is found by his mapping, whose (*) must be taken literally.
    writeFile(
        "/var/velmorix/standin_directory",
        "category=Person;sAMAccountName=ann;userPrincipalName=annX@corp.test\n"
        "_dn=CN=bob,DC=corp;altSecurityIdentities=X509:<I>DC=test,CN=sub<S>DC=test,CN=bob (*)\n");
    testing::internal::CaptureStdout();
    SCDump(SmartCardManager(MODULE, "123456"), DirectoryNames::lookUp);
    const std::string report = testing::internal::GetCapturedStdout();
    for (const char* passage :
         {"Smart card: card\n",
          "   Certificate: /DC=test/CN=ann\n      Email Address: ann@mail.test\n"
          "      NT Principal Name: annX@corp.test\n**       Corresponds to AD account: ann but is "
          "not zoned\n",
          "          This certificate is trusted by the domain\n          Issuer: /DC=test/CN=ca\n",
          "pkinit, testing:\n         Data signing succeeded\n         Signature verification "
          "succeeded\n"
          "         Public key encryption succeeded\n         Private key decryption succeeded\n"
          "         Decrypted data matched original\n         Private key encryption succeeded\n"
          "         Public key decryption succeeded\n         Decrypted data matched original\n",
          "mapped to below 1 user:\n          CN=bob,DC=corp\n",
          "**    Could not get issuer certificate: ",
          "** This certificate (or its chain) is not valid\n**    This certificate cannot be used "
          "for pkinit\n",
          "**       Signature verification mismatch\n"})
        EXPECT_THAT(report, HasSubstr(passage));
}

}  // namespace
}  // namespace smartcard
