// Small text functions that never run past their buffers and are the same in every locale.
#pragma once

#include <cstddef>
#include <string_view>

// Position of the first `character` among the first `size` - 1 ones, the terminator included; -1.
int SafeStrnChr(const char* text, size_t size, int character);
// A null text is an empty one.
int SafeStrnCmp(const char* a, const char* b, size_t length);
// Copies what fits and always terminates.
char* SafeStrnCpy(char* destination, const char* source, size_t size);
// Released with `free`; null when there is no memory.
char* SafeStrDup(const char* text);
char* strupr(char* text);
char* strlwr(char* text);
// `destination` must hold the whole source.
char* strcpy_nowhitespaces(char* destination, const char* source);

// 1 or 0; 0 for every value that is no character of the C locale.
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
int IsDigitStr(const char* text);
bool SafeEqualNoCase(std::string_view a, std::string_view b);
