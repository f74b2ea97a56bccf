// ShreddedBytes is a string for data that may hold a password. Its memory is wiped before it is
// freed, also when the string grows into a new buffer.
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
    // A short string is stored inside the object, where the allocator can't wipe it.
    ~ShreddedBytes() { explicit_bzero(data(), capacity()); }
};
