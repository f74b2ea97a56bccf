#include "preflint/diagnostics.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "base/foundation/text.h"
#include "preflint/visible_text.h"

namespace preflint {
namespace {

int indentLevel = 0;
// Null when the log can't be written.
FILE* stream = stderr;

void write(const char* format, va_list arguments) {
    if (stream) fputs(visibleText(zorv::formatList(format, arguments)).c_str(), stream);
}

}  // namespace

void diagLine(const char* format, ...) {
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

void openDiagnosticsLog(const std::string& path) { stream = fopen(path.c_str(), "we"); }

}  // namespace preflint
