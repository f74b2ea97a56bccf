// A string for a secret, such as a password, a key or a hash. Its bytes are overwritten before
// their memory is freed, also when it grows, is assigned to or is moved from. Pass it on as a
// `std::string_view`; a copy in a `std::string` would not be wiped.
#pragma once

#include <string.h>

#include <string>
#include <string_view>
#include <utility>

class Shredder final {
public:
    Shredder() = default;
    explicit Shredder(std::string_view secret) { makeRoom(secret.size()).append(secret); }
    Shredder(size_t size, char fill) { makeRoom(size).append(size, fill); }
    Shredder(const Shredder& other) : Shredder(other.view()) {}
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
        grown.makeRoom(size() + more.size()).append(m_secret).append(more);
        swap(grown);
    }

    // Overwrites the secret and empties it.
    void shred() {
        explicit_bzero(m_secret.data(), m_secret.capacity());
        m_secret.clear();
    }

    void swap(Shredder& other) noexcept { m_secret.swap(other.m_secret); }

    friend bool operator==(const Shredder& a, const Shredder& b) {
        return a.m_secret == b.m_secret;
    }

private:
    // Forces even a short secret onto the heap. In the small-string buffer, every swap would leave
    // a copy of it behind.
    std::string& makeRoom(size_t size) {
        if (size > 0) m_secret.reserve(size + sizeof m_secret);
        return m_secret;
    }

    std::string m_secret;
};

namespace zorv {
using SecureString = Shredder;
}
