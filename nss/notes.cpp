#include "nss/notes.h"

void Notes::add(CLogLevel level, const char* unit, const char* function, const char* format, ...) {
    if (level < m_level) return;
    va_list arguments;
    va_start(arguments, format);
    m_notes.push_back({level, unit, function, formatText(format, arguments)});
    va_end(arguments);
}
