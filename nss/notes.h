// Log records of a time when there is no log yet: while the module is loaded.
#pragma once

#include <string>
#include <vector>

#include "client/clog.h"

class Notes final {
public:
    struct Note {
        CLogLevel level;
        const char* unit;
        const char* function;
        std::string text;
    };

    // From now on, what is below the level is dropped.
    void setLevel(CLogLevel level) { m_level = level; }
    void add(CLogLevel level, const char* unit, const char* function, const char* format, ...)
        __attribute__((format(printf, 5, 6)));

    auto begin() const { return m_notes.begin(); }
    auto end() const { return m_notes.end(); }

private:
    CLogLevel m_level = CLOG_LEVEL_TRACE;
    std::vector<Note> m_notes;
};
