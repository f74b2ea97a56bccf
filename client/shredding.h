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

// A text of up to 15 bytes stands inside the object itself; `shred` overwrites that as well.
using ShreddedBytes = std::basic_string<char, std::char_traits<char>, ShreddingAllocator<char>>;

inline void shred(ShreddedBytes& bytes) { explicit_bzero(bytes.data(), bytes.size()); }
