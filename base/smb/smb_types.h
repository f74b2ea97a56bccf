// What the SMB client asks about files, and what it is told, in the same form for all dialects.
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
// The same, and reading and writing data.
inline constexpr uint32_t FILE_READ_WRITE = 0x2019F;
inline constexpr uint32_t FILE_GENERIC_WRITE = 0x120116;

// Create options
inline constexpr uint32_t FILE_DIRECTORY_FILE = 0x1;
inline constexpr uint32_t FILE_NON_DIRECTORY_FILE = 0x40;
inline constexpr uint32_t FILE_OPEN_NO_RECALL = 0x400000;

// What others may do meanwhile
inline constexpr uint32_t FILE_SHARE_READ_WRITE = 3;
inline constexpr uint32_t FILE_SHARE_ALL = 7;

inline constexpr uint32_t SECURITY_IMPERSONATION = 2;

}  // namespace smb

struct SmbOpenParams {
    uint32_t disposition = smb::FILE_OPEN;
    uint32_t desiredAccess = 0;
    uint32_t createOptions = 0;
    uint32_t shareAccess = smb::FILE_SHARE_READ_WRITE;
    // Of a file that is created.
    uint32_t fileAttrs = 0;
    uint32_t impersonation = smb::SECURITY_IMPERSONATION;
    // Only SMB1 sends these two.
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
    // Only SMB1 tells these three.
    uint16_t fileType = 0;
    uint16_t deviceState = 0;
    bool isDirectory = false;
};

// A search in a directory, and how far it has come.
struct SmbSearchParams {
    std::string directory{};
    std::string pattern{};
    // For SMB1: the kinds of entries to list beside normal files.
    uint16_t searchAttributes = 0;
    InfoLevel infoLevel = InfoLevel::bothDirectory;

    bool first = true;
    bool endOfSearch = false;
    // SMB2 searches in a directory that is open.
    SmbFileId dirHandle{};
    // SMB1 has a number for the search, and is told the last entry that the client has taken.
    uint16_t searchId = 0;
    uint32_t resumeKey = 0;
    std::string resumeName{};
};

}  // namespace zorv
