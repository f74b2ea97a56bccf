// Allocates pieces of a caller's buffer from its front (the "f" functions) and from its back (the
// "b" functions), as `gethostbyname_r` and its kin need to fill a `hostent`. The pieces live as
// long as the buffer and are never freed. An allocation that doesn't fit throws BufferFullException
// with the code ENOSPC and takes no space.
#pragma once

#include <cstddef>
#include <string_view>

// The pieces live as long as the buffer; nothing is given back. When the two ends would meet, all
// of these throw BufferFullException with ENOSPC and take nothing.
class FBBufCtrl final {
public:
    // `alignment` applies to both ends. It is a power of two; 0 and 1 mean no alignment.
    FBBufCtrl(void* buffer, size_t size, size_t alignment);

    void setFrontAlign(size_t alignment) { m_frontAlign = alignment; }
    void setBackAlign(size_t alignment) { m_backAlign = alignment; }

    // Throws BadDataException when the buffer is null or an alignment is no power of two. Every
    // allocation begins with this check.
    void checkValid() const;

    void* fAlloc(size_t size);
    void* bAlloc(size_t size);

    void* fCopy(std::string_view bytes);
    void* bCopy(std::string_view bytes);
    // Copy the text and add a terminating zero.
    char* fStrdup(std::string_view text);
    char* bStrdup(std::string_view text);
    // Formats like `sprintf` into space at the front, which is not aligned first.
    char* fsprintf(const char* format, ...) __attribute__((format(printf, 2, 3)));

private:
    char* m_front;
    char* m_back;
    size_t m_frontAlign;
    size_t m_backAlign;
};
