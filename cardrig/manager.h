// The smart card in the reader, reached through its vendor's PKCS#11 module.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cardrig/identity.h"

namespace smartcard {

class SmartCardManager final {
public:
    // Loads the module, which only root may be able to change, and logs in to the first card that
    // the module shows. The PIN is sent to the card once; without `pin`, the user is asked for it.
    // Throws smartcard::Exception "No smartcard present." or "init failed", and logs the cause.
    explicit SmartCardManager(std::string modulePath, std::optional<std::string_view> pin = {});
    SmartCardManager(const SmartCardManager&) = delete;
    SmartCardManager& operator=(const SmartCardManager&) = delete;
    ~SmartCardManager() { cleanup(); }

    // The card's keys with their certificates. The list is never empty.
    const std::vector<Identity>& getIdentities() const { return m_identities; }
    // The label of the card.
    const std::string& cardName() const { return m_cardName; }

private:
    struct Token {
        CK_SLOT_ID slot;
        std::string label;
    };

    void init(std::optional<std::string_view> pin);
    void load_pkcs11();
    void init_pkcs11();
    void noteSlot(CK_SLOT_ID slot);
    void select_token();
    void open_session();
    void login(std::string_view pin);
    void readIdentities();
    void cleanup();

    const std::string m_modulePath;
    void* m_module = nullptr;
    TokenSession m_session;
    std::vector<Token> m_tokens;
    std::string m_cardName;
    std::vector<Identity> m_identities;
};

}  // namespace smartcard
