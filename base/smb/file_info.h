// What a server knows about a file, one level of information at a time: the classes of [MS-FSCC],
// and the levels of the CIFS UNIX extensions, which only SMB1 has.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zorv {

enum class InfoLevel : uint16_t {
    // An entry of a directory, with its short name.
    bothDirectory = 3,
    basic = 4,
    standard = 5,
    internal = 6,
    access = 8,
    rename = 10,
    // Setting this level makes the server delete the file when it is closed.
    disposition = 13,
    position = 14,
    alignment = 17,
    all = 18,
    alternateName = 21,
    // The sizes of the first stream that the server lists.
    stream = 22,
    // What SMB1 answers for `all`: basic and standard information, the EA size and the name.
    allInSmb1 = 0x107,
    unixBasic = 0x200,
    unixLink = 0x201,
    unixDirectory = 0x202,
    unixHardLink = 0x203,
};

constexpr bool isUnixInfoLevel(InfoLevel level) { return static_cast<int>(level) >> 8 == 2; }

// The information about one file at one level. The members throw SMBClientException
// SMB_UNEXPECTED_FORM.
struct FileInfo {
    // The bits of `populated`.
    enum Field : uint32_t {
        FILE_NAME = 0x1,
        SHORT_NAME = 0x2,
        FILE_INDEX = 0x4,
        CREATION_TIME = 0x8,
        // The times of the last access, the last write and the last change.
        LATER_TIMES = 0x70,
        FILE_ATTRIBUTES = 0x80,
        END_OF_FILE = 0x100,
        ALLOCATION_SIZE = 0x200,
        EA_SIZE = 0x2000,
        ACCESS_FLAGS = 0x4000,
        INDEX_NUMBER = 0x8000,
        CURRENT_BYTE_OFFSET = 0x20000,
        ALIGNMENT_REQUIREMENT = 0x40000,
        DELETE_PENDING = 0x80000,
        IS_DIRECTORY = 0x100000,
        LINK_TARGET = 0x200000,
        NUMBER_OF_LINKS = 0x400000,
        // Owner, group, mode, device and unique id.
        UNIX_FIELDS = 0x1F800000,
    };
    static constexpr uint64_t NO_UNIX_ID = 0xFFFFFFFE;

    explicit FileInfo(InfoLevel level) : infoLevel(level) {}

    // Fills the fields of `infoLevel` from a server's answer. A directory entry begins behind its
    // NextEntryOffset.
    void unmarshal(std::string_view bytes);
    // Encodes the data of a request that sets `infoLevel`. Each dialect has its own form of
    // `rename`. `unixBasic` changes `uid`, `gid` and `mode` only where they were read or given a
    // value.
    std::string marshal() const;
    // Throws unless at least one of `fields` is populated.
    void chkPopulated(uint32_t fields) const;

    // The permissions and the file type in `mode`, coded as in the UNIX extensions. The setters add
    // bits to `mode` and clear none.
    uint32_t getPermissions() const;
    void setPermissions(uint32_t bits);
    uint32_t getUnixFileType() const;
    void setUnixFileType(uint32_t code);

    InfoLevel infoLevel;
    // The fields that the last `unmarshal` has filled.
    uint32_t populated = 0;

    // The file's name; for `rename`, the new name.
    std::string fileName;
    std::string shortName;
    // The key from which a directory search can resume.
    uint32_t fileIndex = 0;
    // Windows file times.
    uint64_t creationTime = 0;
    uint64_t lastAccessTime = 0;
    uint64_t lastWriteTime = 0;
    uint64_t changeTime = 0;
    uint32_t fileAttributes = 0;
    uint64_t endOfFile = 0;
    uint64_t allocationSize = 0;
    uint32_t eaSize = 0;
    uint32_t numberOfLinks = 0;
    bool deletePending = false;
    bool isDirectory = false;
    uint32_t accessFlags = 0;
    uint64_t indexNumber = 0;
    uint64_t currentByteOffset = 0;
    uint32_t alignmentRequirement = 0;
    bool replaceIfExists = false;

    std::string linkTarget;
    // The file type and permissions, coded as `st_mode` of `struct stat`.
    uint32_t mode = 0;
    uint64_t uid = NO_UNIX_ID;
    uint64_t gid = NO_UNIX_ID;
    uint64_t devMajor = 0;
    uint64_t devMinor = 0;
    uint64_t uniqueId = 0;
};

}  // namespace zorv
