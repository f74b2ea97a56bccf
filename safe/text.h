// Small functions on C strings and characters. None depends on the locale.
#pragma once

#include <cstddef>
#include <string_view>

// The index of the first `character` among the first `size` - 1 characters of `text`, whose
// terminator can be found too; -1 when it isn't there.
int SafeStrnChr(const char* text, size_t size, int character);
// Like `strncmp`, but a null pointer counts as an empty text.
int SafeStrnCmp(const char* a, const char* b, size_t length);
// Copies as much of `source` as fits into `size` bytes, and terminates the copy unless `size` is 0.
char* SafeStrnCpy(char* destination, const char* source, size_t size);
// Like `strdup`, but a null pointer counts as an empty text. The caller frees the copy, which is
// null when there is no memory.
char* SafeStrDup(const char* text);
// Change the case of the ASCII letters in place, and return `text`.
char* strupr(char* text);
char* strlwr(char* text);
// Copies `source` without its blanks (tabs stay). `destination` must have room for the whole
// source.
char* strcpy_nowhitespaces(char* destination, const char* source);

// The classes and case mappings of <ctype.h> in the C locale, safe for any value of `c`. The tests
// return 1 or 0.
int IsSpaceChar(int c);
int IsAlnumChar(int c);
int IsAlphaChar(int c);
int IsCntrlChar(int c);
int IsDigitChar(int c);
int IsLowerChar(int c);
int IsUpperChar(int c);
int IsGraphChar(int c);
int IsPrintChar(int c);
int IsPunctChar(int c);
int IsXdigitChar(int c);
int SafeToUpper(int c);
int SafeToLower(int c);
// 1 when the text consists of one or more decimal digits, else 0.
int IsDigitStr(const char* text);
bool SafeEqualNoCase(std::string_view a, std::string_view b);
