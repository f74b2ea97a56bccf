// Shares out a caller's buffer from both ends, as the functions that fill a `hostent` need it.
#pragma once

#include <cstddef>
#include <string_view>

// The pieces live as long as the buffer; nothing is given back. When the two ends would meet, all
// of these throw BufferFullException with ENOSPC and take nothing.
class FBBufCtrl final {
public:
    // Alignments are powers of two; 0 and 1 are none.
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
    // With a terminator.
    char* fStrdup(std::string_view text);
    char* bStrdup(std::string_view text);
    // Formats at the front, without alignment.
    char* fsprintf(const char* format, ...) __attribute__((format(printf, 2, 3)));

private:
    char* m_front;
    char* m_back;
    size_t m_frontAlign;
    size_t m_backAlign;
};
