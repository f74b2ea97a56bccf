/*
 * Turns the path of a module into a list of identities ready for use, and takes the connection
 * down again. init runs a fixed sequence in which later steps use what earlier ones left behind:
 * load_pkcs11 gets the function table, init_pkcs11 collects the inserted cards, open_session
 * connects to the first of them, and login comes before readIdentities looks for keys. The state
 * between the steps lives in m_module, m_session and m_tokens. cleanup reads the first two to tell
 * how far the sequence came, so it serves a failed constructor as well as the destructor.
 */
#include "cardrig/manager.h"

#include <dlfcn.h>
#include <openssl/crypto.h>
#include <sys/stat.h>

#include <functional>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/system/password_prompt.h"
#include "cardrig/exceptions.h"

namespace smartcard {
namespace {

using namespace zorv;

LogCategory logger("smartcard.manager");

// PKCS#11 fills its text fields up with blanks.
template <size_t size>
std::string textOf(const unsigned char (&field)[size]) {
    // The field need not end with a zero byte, so its size sets the limit. If there is a zero
    // byte, c_str() makes the text end there.
    return trim(std::string(field, field + size).c_str());
}

// Loading the module runs its code in this process, so this check must come before dlopen. With
// user and group 0, mode 0755 passes and 0775 is refused.
void checkModuleFile(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) throw Exception("stat() failed: " + safeStrerror(errno));
    LOG(logger, INFO, "module permissions: uid = %d, gid = %d, mode = %o", status.st_uid,
        status.st_gid, status.st_mode & 0777);
    if (status.st_uid != 0 || status.st_gid != 0 || (status.st_mode & (S_IWGRP | S_IWOTH)))
        throw Exception(
            "the pkcs #11 module MUST be owned by root and MUST NOT be writeable by the group or "
            "others");
}

void logModuleInformation(const CK_INFO& info) {
    LOG(logger, INFO, "module information:");
    LOG(logger, INFO, "- version: %d.%d", info.cryptokiVersion.major, info.cryptokiVersion.minor);
    LOG(logger, INFO, "- manufacturer: %s", textOf(info.manufacturerID).c_str());
    LOG(logger, INFO, "- flags: %04lx", info.flags);
    LOG(logger, INFO, "- library description: %s", textOf(info.libraryDescription).c_str());
    LOG(logger, INFO, "- library version: %d.%d", info.libraryVersion.major,
        info.libraryVersion.minor);
}

// OpenSSL does this work once per process, so another manager can call it again without harm.
void init_openssl() {
    OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_CIPHERS | OPENSSL_INIT_ADD_ALL_DIGESTS |
                            OPENSSL_INIT_LOAD_CRYPTO_STRINGS,
                        nullptr);
}

}  // namespace

SmartCardManager::SmartCardManager(std::string modulePath, std::optional<std::string_view> pin)
    : m_modulePath(std::move(modulePath)) {
    // The destructor does not run for an object whose constructor throws, so what the finished
    // steps have opened is released here.
    try {
        init(pin);
    } catch (...) {
        cleanup();
        throw;
    }
}

// The PIN step stands after OPEN_PKCS11_SESSION, so nobody is asked for a PIN while there is no
// card to send it to.
void SmartCardManager::init(std::optional<std::string_view> pin) {
    const struct {
        const char* name;
        std::function<void()> run;
        const char* failure = "init failed";
    } steps[] = {
        {"INIT_OPENSSL", init_openssl},
        {"LOAD_PKCS11", [&] { load_pkcs11(); }},
        {"INIT_PKCS11", [&] { init_pkcs11(); }},
        {"SELECT_TOKEN", [&] { select_token(); }, "No smartcard present."},
        {"OPEN_PKCS11_SESSION", [&] { open_session(); }},
        {"PKCS11_LOGIN", [&] { pin ? login(*pin) : login(askOnTerminal("Enter PIN: ")); }},
        {"TEST_GETIDENTITIES", [&] { readIdentities(); }},
    };
    for (size_t state = 0; state < std::size(steps); ++state) {
        LOG(logger, INFO, "Current state [%zu] [%s]", state, steps[state].name);
        // The cause goes to the log and the caller gets the step's general text. With an empty
        // reader, select_token's "No smartcard found" is logged and "No smartcard present." is
        // thrown. Exceptions of other types pass through unchanged.
        try {
            steps[state].run();
        } catch (const Exception& e) {
            LOG(logger, INFO, "%s", e.what());
            LOG(logger, INFO, "SmartCardManager init failed");
            throw Exception(steps[state].failure);
        }
        LOG(logger, INFO, "Succeeded");
        LOG(logger, INFO, "Next state [%zu]", state + 1);
    }
}

void SmartCardManager::load_pkcs11() {
    LOG(logger, INFO, "m_pkcs11ModulePath: %s", m_modulePath.c_str());
    checkModuleFile(m_modulePath);
    LOG(logger, INFO, "loading module %s", m_modulePath.c_str());
    // The handle goes straight into the member, so that cleanup can unload the module if a later
    // line throws. RTLD_NOW makes missing symbols show up here and not in the middle of a card
    // operation.
    m_module = dlopen(m_modulePath.c_str(), RTLD_NOW);
    if (!m_module) throw Exception(VS("dlopen() failed: %s", dlerror()));
    LOG(logger, INFO, "getting function list");
    const auto getFunctions =
        reinterpret_cast<CK_C_GetFunctionList>(dlsym(m_module, "C_GetFunctionList"));
    if (!getFunctions) throw Exception(VS("dlsym() failed: %s", dlerror()));
    CK_FUNCTION_LIST* functions = nullptr;
    checkCardCall(getFunctions(&functions), "C_GetFunctionList");
    if (!functions) throw Exception("C_GetFunctionList() gave no list");
    // Set only after the null check, since cleanup takes a table that is there as the sign that it
    // may call C_Finalize.
    m_session.functions = functions;
}

void SmartCardManager::init_pkcs11() {
    const CK_FUNCTION_LIST& card = *m_session.functions;
    checkCardCall(card.C_Initialize(nullptr), "C_Initialize");
    CK_INFO info{};
    checkCardCall(card.C_GetInfo(&info), "C_GetInfo");
    logModuleInformation(info);

    CK_ULONG count = 0;
    // Without a buffer the call only counts the slots; the second call fills the list. CK_FALSE
    // includes empty readers, which therefore appear in the log too.
    checkCardCall(card.C_GetSlotList(CK_FALSE, nullptr, &count), "C_GetSlotList");
    LOG(logger, INFO, "number of slots (a): %lu", count);
    if (count == 0) throw Exception("there are no slots available");
    std::vector<CK_SLOT_ID> slots(count);
    checkCardCall(card.C_GetSlotList(CK_FALSE, slots.data(), &count), "C_GetSlotList");
    LOG(logger, INFO, "number of slots (b): %lu", count);
    // The second call may report fewer slots than the first, for example when a reader was
    // unplugged, and only that many entries are filled in.
    for (size_t i = 0; i < std::min<size_t>(count, slots.size()); ++i) {
        LOG(logger, INFO, "slot %zu:", i + 1);
        noteSlot(slots[i]);
    }
}

void SmartCardManager::noteSlot(CK_SLOT_ID slot) {
    CK_SLOT_INFO reader{};
    checkCardCall(m_session.functions->C_GetSlotInfo(slot, &reader), "C_GetSlotInfo");
    LOG(logger, INFO, "- description: %s", textOf(reader.slotDescription).c_str());
    LOG(logger, INFO, "- manufacturer: %s", textOf(reader.manufacturerID).c_str());
    LOG(logger, INFO, "- flags: %04lx", reader.flags);
    // An empty reader is logged but not recorded, so m_tokens holds inserted cards only, in the
    // order of their slots. With cards in the second and third of three slots, select_token takes
    // the one in the second.
    if (!(reader.flags & CKF_TOKEN_PRESENT)) return;

    LOG(logger, INFO, "- token:");
    CK_TOKEN_INFO token{};
    checkCardCall(m_session.functions->C_GetTokenInfo(slot, &token), "C_GetTokenInfo");
    LOG(logger, INFO, "  - label: %s", textOf(token.label).c_str());
    LOG(logger, INFO, "  - manufacturer: %s", textOf(token.manufacturerID).c_str());
    LOG(logger, INFO, "  - model: %s", textOf(token.model).c_str());
    LOG(logger, INFO, "  - serial: %s", textOf(token.serialNumber).c_str());
    LOG(logger, INFO, "  - flags: %04lx", token.flags);
    m_tokens.push_back({slot, textOf(token.label)});
}

void SmartCardManager::select_token() {
    if (m_tokens.empty()) throw Exception("No smartcard found");
    m_cardName = m_tokens.front().label;
}

void SmartCardManager::open_session() {
    // PKCS#11 demands CKF_SERIAL_SESSION for every session. Without CKF_RW_SESSION beside it, the
    // session is read-only.
    checkCardCall(m_session.functions->C_OpenSession(m_tokens.front().slot, CKF_SERIAL_SESSION,
                                                     nullptr, nullptr, &m_session.handle),
                  "C_OpenSession");
}

void SmartCardManager::login(std::string_view pin) {
    // The end of the input reads as an empty PIN, which must not cost one of the card's few tries.
    if (pin.empty()) throw Exception("No PIN was given");
    // C_Login only reads the PIN, though its parameter is not `const`. The length is passed along,
    // so the PIN needs no zero byte at its end.
    auto* bytes = reinterpret_cast<unsigned char*>(const_cast<char*>(pin.data()));
    checkCardCall(m_session.functions->C_Login(m_session.handle, CKU_USER, bytes, pin.size()),
                  "C_Login");
}

void SmartCardManager::readIdentities() {
    // Each identity keeps its own copy of m_session, so this must come after open_session has set
    // the handle. The copy does not keep the session open: an identity is of no use once the
    // manager is gone.
    for (CardKey& key : readCardKeys(m_session))
        m_identities.emplace_back(m_session, std::move(key));
}

// Undoes the steps in reverse order and logs failures instead of throwing, since it runs in the
// destructor and while another exception is being handled. It resets no members, so it must run
// only once for an object.
void SmartCardManager::cleanup() {
    LOG(logger, INFO, "logout user");
    const CK_FUNCTION_LIST* card = m_session.functions;
    if (m_session.handle != CK_INVALID_HANDLE) {
        const CK_RV result = card->C_Logout(m_session.handle);
        // Not being logged in is expected here when the login itself has failed.
        if (result != CKR_OK && result != CKR_USER_NOT_LOGGED_IN)
            LOG(logger, INFO, "C_Logout() failed: %lx", result);
        LOG(logger, INFO, "closing the PKCS #11 session");
        if (const CK_RV closed = card->C_CloseSession(m_session.handle))
            LOG(logger, INFO, "C_CloseSession() failed: %lx", closed);
    }
    // This must come before dlclose, because the function table and the code behind it belong to
    // the module.
    if (card) card->C_Finalize(nullptr);
    if (m_module) dlclose(m_module);
}

}  // namespace smartcard
