// Bytes that may hold a password: they are overwritten before their memory is given back, also when
// they grow.
#pragma once

#include <string.h>

#include <memory>
#include <string>

template <class T>
struct ShreddingAllocator {
    using value_type = T;

    ShreddingAllocator() = default;
    template <class U>
    ShreddingAllocator(const ShreddingAllocator<U>&) {}

    T* allocate(size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* memory, size_t count) {
        explicit_bzero(memory, count * sizeof(T));
        std::allocator<T>().deallocate(memory, count);
    }

    friend bool operator==(const ShreddingAllocator&, const ShreddingAllocator&) { return true; }
};

class ShreddedBytes final
    : public std::basic_string<char, std::char_traits<char>, ShreddingAllocator<char>> {
public:
    using basic_string::basic_string;
    ShreddedBytes() = default;
    ShreddedBytes(const ShreddedBytes&) = default;
    ShreddedBytes(ShreddedBytes&&) = default;
    ShreddedBytes& operator=(const ShreddedBytes&) = default;
    ShreddedBytes& operator=(ShreddedBytes&&) = default;
    // A few bytes stand inside the object itself, where no allocator sees them go.
    ~ShreddedBytes() { explicit_bzero(data(), capacity()); }
};
