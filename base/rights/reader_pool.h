// Keeps a few readers of the installed cache open, since making one costs far more than a query.
//
// A reader belongs to one generation of the file. When the file is replaced or removed, by this
// process or another, the readers that are out finish their query on the old file, and no reader of
// that generation is handed out again. So queries and loads never wait for each other.
#pragma once

#include <sys/types.h>

#include <memory>
#include <optional>

#include "base/rights/data_reader.h"

namespace zorv::sam {

// Tells one installed file from the next. The inode alone would not: file systems reuse it.
struct Generation {
    ino_t inode = 0;
    off_t size = 0;
    int64_t changedAtNanoseconds = 0;

    friend bool operator==(const Generation&, const Generation&) = default;
};

// Nothing when there is no file.
std::optional<Generation> installedGeneration();

struct SamReader {
    const Generation generation;
    XRDataReader queries;
};

// A reader for the caller alone. Null when the cache is missing, damaged or of another version.
std::unique_ptr<SamReader> GetReader();
// Takes back a reader whose queries have all succeeded.
void ReleaseReader(std::unique_ptr<SamReader> reader);
// Closes the idle readers, so that a replaced file gives back its space at once.
void InternalReload();

size_t idleReaderCount();

}  // namespace zorv::sam
