/*
 * Formats printf-style diagnostics and sends the text to one of two places: the calling thread's
 * innermost keeper, or the stream that all threads share. Indentation level and keeper are
 * thread-local, so threads don't disturb each other's layout, and both are restored when their
 * scope ends.
 */
#include "preflint/diagnostics.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "base/foundation/text.h"
#include "preflint/visible_text.h"

namespace preflint {
namespace {

thread_local int indentLevel = 0;
// The text of this thread's innermost KeptDiagnostics; null when there is none.
thread_local std::string* kept = nullptr;
// Null when the log can't be written.
FILE* stream = stderr;

void write(const char* format, va_list arguments) {
    tellAgain(visibleText(zorv::formatList(format, arguments)));
}

}  // namespace

void diagLine(const char* format, ...) {
    // Pads an empty string to `indentLevel` columns: level 8 gives eight spaces, level 0 gives
    // nothing.
    diagMore("%*s", indentLevel, "");
    va_list arguments;
    va_start(arguments, format);
    write(format, arguments);
    va_end(arguments);
}

void diagMore(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    write(format, arguments);
    va_end(arguments);
}

Indentation::Indentation(int more) : m_before(indentLevel) { change(more); }
Indentation::~Indentation() { indentLevel = m_before; }
void Indentation::change(int more) { indentLevel = std::max(indentLevel + more, 0); }
int Indentation::current() { return indentLevel; }

// Keepers nest like a stack: the outer one gets no text until this one ends.
KeptDiagnostics::KeptDiagnostics() : m_before(std::exchange(kept, &m_text)) {}
KeptDiagnostics::~KeptDiagnostics() { kept = m_before; }

void tellAgain(const std::string& text) {
    if (kept)
        *kept += text;
    else if (stream)
        fputs(text.c_str(), stream);
}

void openDiagnosticsLog(const std::string& path) { stream = fopen(path.c_str(), "we"); }

}  // namespace preflint
