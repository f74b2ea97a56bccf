// Owns a file descriptor and closes it. Converts to a negative number when it holds no descriptor.
#pragma once

#include <unistd.h>

#include <cerrno>
#include <utility>

class Descriptor final {
public:
    explicit Descriptor(int number = -1) : m_number(number) {}
    Descriptor(Descriptor&& other) noexcept : m_number(other.release()) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(m_number, other.m_number);
        return *this;
    }
    // Preserves errno, which often still holds the reason why the function is returning.
    ~Descriptor() {
        const int error = errno;
        if (m_number >= 0) close(m_number);
        errno = error;
    }

    operator int() const { return m_number; }
    int release() { return std::exchange(m_number, -1); }

private:
    int m_number;
};
