// The holder of a secret: a password, a key, a hash. Its bytes are overwritten before their memory
// is given back, also when it grows, is assigned to or moved from. Hand it on as a view.
#pragma once

#include <string.h>

#include <string>
#include <string_view>
#include <utility>

class Shredder final {
public:
    Shredder() = default;
    explicit Shredder(std::string_view secret) : m_secret(secret) {}
    Shredder(size_t size, char fill) : m_secret(size, fill) {}
    Shredder(const Shredder&) = default;
    Shredder(Shredder&& other) noexcept { swap(other); }
    Shredder& operator=(const Shredder& other) {
        if (this != &other) Shredder(other).swap(*this);
        return *this;
    }
    Shredder& operator=(Shredder&& other) noexcept {
        Shredder(std::move(other)).swap(*this);
        return *this;
    }
    ~Shredder() { shred(); }

    operator std::string_view() const { return m_secret; }
    std::string_view view() const { return m_secret; }
    const char* c_str() const { return m_secret.c_str(); }
    char* data() { return m_secret.data(); }
    size_t size() const { return m_secret.size(); }
    bool empty() const { return m_secret.empty(); }

    void append(std::string_view more) {
        Shredder grown;
        grown.m_secret.reserve(size() + more.size());
        grown.m_secret.append(m_secret).append(more);
        swap(grown);
    }

    // Overwrites the secret and empties it.
    void shred() {
        explicit_bzero(m_secret.data(), m_secret.capacity());
        m_secret.clear();
    }

    void swap(Shredder& other) noexcept {
        // A short text lives inside the object, so a plain swap would leave copies behind.
        m_secret.swap(other.m_secret);
        if (other.m_secret.empty()) other.shred();
        if (m_secret.empty()) shred();
    }

    friend bool operator==(const Shredder& a, const Shredder& b) {
        return a.m_secret == b.m_secret;
    }

private:
    std::string m_secret;
};

namespace zorv {
using SecureString = Shredder;
}
