// Keeps the log records that arise while the module is loaded, before there is a log to write them
// to.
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

    // Makes `add` drop records below `level` from now on.
    void setLevel(CLogLevel level) { m_level = level; }
    void add(CLogLevel level, const char* unit, const char* function, const char* format, ...)
        __attribute__((format(printf, 5, 6)));

    auto begin() const { return m_notes.begin(); }
    auto end() const { return m_notes.end(); }

private:
    CLogLevel m_level = CLOG_LEVEL_TRACE;
    std::vector<Note> m_notes;
};
