#include "safe/text.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

int SafeStrnChr(const char* text, size_t size, int character) {
    if (!text) return -1;
    for (size_t i = 0; i + 1 < size; ++i) {
        if (text[i] == static_cast<char>(character)) return static_cast<int>(i);
        if (text[i] == '\0') break;
    }
    return -1;
}

int SafeStrnCmp(const char* a, const char* b, size_t length) {
    if (a && b) return strncmp(a, b, length);
    const bool emptyA = !a || !*a || length == 0;
    const bool emptyB = !b || !*b || length == 0;
    if (emptyA && emptyB) return 0;
    return emptyA ? -1 : 1;
}

char* SafeStrnCpy(char* destination, const char* source, size_t size) {
    if (!destination || size == 0) return destination;
    const size_t length = source ? strnlen(source, size - 1) : 0;
    if (length > 0) memcpy(destination, source, length);
    destination[length] = '\0';
    return destination;
}

char* SafeStrDup(const char* text) { return strdup(text ? text : ""); }

char* strupr(char* text) {
    for (char* c = text; *c; ++c) *c = static_cast<char>(SafeToUpper(*c));
    return text;
}

char* strlwr(char* text) {
    for (char* c = text; *c; ++c) *c = static_cast<char>(SafeToLower(*c));
    return text;
}

char* strcpy_nowhitespaces(char* destination, const char* source) {
    char* end = destination;
    for (; *source; ++source)
        if (*source != ' ') *end++ = *source;
    *end = '\0';
    return destination;
}

int IsSpaceChar(int c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
int IsAlnumChar(int c) { return IsAlphaChar(c) || IsDigitChar(c); }
int IsAlphaChar(int c) { return IsLowerChar(c) || IsUpperChar(c); }
int IsCntrlChar(int c) { return (c >= 0 && c < 32) || c == 127; }
int IsDigitChar(int c) { return c >= '0' && c <= '9'; }
int IsLowerChar(int c) { return c >= 'a' && c <= 'z'; }
int IsUpperChar(int c) { return c >= 'A' && c <= 'Z'; }
int IsGraphChar(int c) { return c > 32 && c < 127; }
int IsPrintChar(int c) { return c >= 32 && c < 127; }
int IsPunctChar(int c) { return IsGraphChar(c) && !IsAlnumChar(c); }
int IsXdigitChar(int c) {
    return IsDigitChar(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}
int SafeToUpper(int c) { return IsLowerChar(c) ? c - 'a' + 'A' : c; }
int SafeToLower(int c) { return IsUpperChar(c) ? c - 'A' + 'a' : c; }

int IsDigitStr(const char* text) {
    if (!text || !*text) return 0;
    for (; *text; ++text)
        if (!IsDigitChar(*text)) return 0;
    return 1;
}

bool SafeEqualNoCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, SafeToLower, SafeToLower);
}
