// The parameters and results of file operations, in one form for all dialects.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/smb/file_info.h"

namespace zorv {

// The values of [MS-SMB2] 2.2.13 that the client uses itself.
namespace smb {

// Dispositions
inline constexpr uint32_t FILE_SUPERSEDE = 0;
inline constexpr uint32_t FILE_OPEN = 1;
inline constexpr uint32_t FILE_CREATE = 2;

// Access rights
inline constexpr uint32_t FILE_READ_DATA = 0x1;
inline constexpr uint32_t FILE_READ_ATTRIBUTES = 0x80;
inline constexpr uint32_t DELETE = 0x10000;
// Reading the security descriptor, and reading and writing attributes of all kinds.
inline constexpr uint32_t FILE_CHANGE_ATTRIBUTES = 0x20198;
// FILE_CHANGE_ATTRIBUTES, and reading and writing data.
inline constexpr uint32_t FILE_READ_WRITE = 0x2019F;
inline constexpr uint32_t FILE_GENERIC_WRITE = 0x120116;

// Create options
inline constexpr uint32_t FILE_DIRECTORY_FILE = 0x1;
inline constexpr uint32_t FILE_NON_DIRECTORY_FILE = 0x40;
inline constexpr uint32_t FILE_OPEN_NO_RECALL = 0x400000;

// Share access: what other clients may do while the file is open
inline constexpr uint32_t FILE_SHARE_READ_WRITE = 3;
inline constexpr uint32_t FILE_SHARE_ALL = 7;

inline constexpr uint32_t SECURITY_IMPERSONATION = 2;

}  // namespace smb

struct SmbOpenParams {
    uint32_t disposition = smb::FILE_OPEN;
    uint32_t desiredAccess = 0;
    uint32_t createOptions = 0;
    uint32_t shareAccess = smb::FILE_SHARE_READ_WRITE;
    // The attributes that a newly created file gets.
    uint32_t fileAttrs = 0;
    uint32_t impersonation = smb::SECURITY_IMPERSONATION;
    // Only SMB1 sends `rootFID` and `createFlags`.
    uint32_t rootFID = 0;
    uint32_t createFlags = 0;
    // Starts a print job on a printer's share.
    bool doPrint = false;
};

// The server's name for an open file.
struct SmbFileId {
    enum class Kind { none, smb1, smb2 };

    Kind kind = Kind::none;
    uint16_t fid = 0;
    uint64_t persistentId = 0;
    uint64_t volatileId = 0;
};

struct SmbOpenResult {
    SmbFileId handle{};
    uint8_t oplockLevel = 0;
    uint32_t createAction = 0;
    // Windows file times.
    uint64_t creationTime = 0;
    uint64_t lastAccessTime = 0;
    uint64_t lastWriteTime = 0;
    uint64_t changeTime = 0;
    uint32_t fileAttributes = 0;
    uint64_t allocationSize = 0;
    uint64_t endOfFile = 0;
    // Only SMB1 reports the fields below.
    uint16_t fileType = 0;
    uint16_t deviceState = 0;
    bool isDirectory = false;
};

// The parameters and the progress of a directory search.
struct SmbSearchParams {
    std::string directory{};
    std::string pattern{};
    // For SMB1: the kinds of entries to list beside normal files.
    uint16_t searchAttributes = 0;
    InfoLevel infoLevel = InfoLevel::bothDirectory;

    bool first = true;
    bool endOfSearch = false;
    // For SMB2: the open directory that is searched.
    SmbFileId dirHandle{};
    // For SMB1: the server's id of the search, and the last entry that the client has received.
    uint16_t searchId = 0;
    uint32_t resumeKey = 0;
    std::string resumeName{};
};

}  // namespace zorv
