// Keeps a few readers of the installed cache open, since opening one costs far more than a query.
//
// Each reader belongs to one generation of the file. When any process replaces or removes the file,
// the readers in use finish their query on the old file, and no reader of that generation is handed
// out again. So queries and loads never wait for each other.
#pragma once

#include <memory>

#include "base/foundation/file_stamp.h"
#include "base/rights/data_reader.h"

namespace zorv::sam {

struct SamReader {
    const FileStamp generation;
    XRDataReader queries;
};

// Returns a reader for the caller's exclusive use, or null when the cache file is missing, damaged
// or of another version.
std::unique_ptr<SamReader> GetReader();
// Returns a reader to the pool. Do not return a reader whose query has thrown.
void ReleaseReader(std::unique_ptr<SamReader> reader);
// Closes the idle readers, so that the disk space of a replaced file is freed at once.
void InternalReload();

size_t idleReaderCount();

}  // namespace zorv::sam
