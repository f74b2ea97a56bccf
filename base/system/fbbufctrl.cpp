#include "base/system/fbbufctrl.h"

#include <cerrno>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <utility>

#include "base/foundation/exception.h"

// How far the address is above a multiple of the alignment.
static size_t excess(const char* address, size_t alignment) {
    return alignment == 0 ? 0 : reinterpret_cast<uintptr_t>(address) & (alignment - 1);
}

[[noreturn]] static void full() {
    throw zorv::BufferFullException("FBBufCtrl - Insufficient space", ENOSPC);
}

static char* copyTo(void* place, std::string_view bytes) {
    auto* start = static_cast<char*>(place);
    bytes.copy(start, bytes.size());
    return start;
}

static char* copyText(void* place, std::string_view text) {
    char* start = copyTo(place, text);
    start[text.size()] = '\0';
    return start;
}

FBBufCtrl::FBBufCtrl(void* buffer, size_t size, size_t alignment)
    : m_front(static_cast<char*>(buffer)),
      m_back(buffer ? m_front + size : nullptr),
      m_frontAlign(alignment),
      m_backAlign(alignment) {}

void FBBufCtrl::checkValid() const {
    if (!m_front) throw zorv::BadDataException("FBBufCtrl - Buffer is NULL.", 0);
    if (m_frontAlign & (m_frontAlign - 1))
        throw zorv::BadDataException("FBBufCtrl - Front align size must be power of 2.", 0);
    if (m_backAlign & (m_backAlign - 1))
        throw zorv::BadDataException("FBBufCtrl - Back align size must be power of 2.", 0);
}

void* FBBufCtrl::fAlloc(size_t size) {
    checkValid();
    const size_t free = static_cast<size_t>(m_back - m_front);
    const size_t padding =
        excess(m_front, m_frontAlign) == 0 ? 0 : m_frontAlign - excess(m_front, m_frontAlign);
    if (padding > free || size > free - padding) full();
    char* start = m_front + padding;
    m_front = start + size;
    return start;
}

void* FBBufCtrl::bAlloc(size_t size) {
    checkValid();
    const size_t free = static_cast<size_t>(m_back - m_front);
    if (size > free) full();
    const size_t padding = excess(m_back - size, m_backAlign);
    if (padding > free - size) full();
    m_back -= size + padding;
    return m_back;
}

void* FBBufCtrl::fCopy(std::string_view bytes) { return copyTo(fAlloc(bytes.size()), bytes); }
void* FBBufCtrl::bCopy(std::string_view bytes) { return copyTo(bAlloc(bytes.size()), bytes); }
char* FBBufCtrl::fStrdup(std::string_view text) { return copyText(fAlloc(text.size() + 1), text); }
char* FBBufCtrl::bStrdup(std::string_view text) { return copyText(bAlloc(text.size() + 1), text); }

char* FBBufCtrl::fsprintf(const char* format, ...) {
    checkValid();
    const auto free = m_back - m_front;
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(m_front, static_cast<size_t>(free), format, arguments);
    va_end(arguments);
    if (length < 0 || length >= free)
        throw zorv::BufferFullException("FBBufCtrl - buffer overflow", ENOSPC);
    return std::exchange(m_front, m_front + length + 1);
}
