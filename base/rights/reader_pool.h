// Keeps a few readers of the installed cache open, since making one costs far more than a query.
//
// A reader belongs to one generation of the file. When the file is replaced or removed, by this
// process or another, the readers that are out finish their query on the old file, and no reader of
// that generation is handed out again. So queries and loads never wait for each other.
#pragma once

#include <memory>

#include "base/foundation/file_stamp.h"
#include "base/rights/data_reader.h"

namespace zorv::sam {

struct SamReader {
    const FileStamp generation;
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
