#include "base/smb/file_info.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/smb/smb_errors.h"
#include "base/system/netbuf.h"

namespace zorv {

namespace {

using enum FileInfo::Field;

LogCategory logger("com.velmora.smb.fileinfo");

// The file types, indexed by their codes in the UNIX extensions.
constexpr uint32_t UNIX_FILE_TYPES[] = {S_IFREG, S_IFDIR, S_IFLNK, S_IFCHR,
                                        S_IFBLK, S_IFIFO, S_IFSOCK};
constexpr uint32_t UNKNOWN_FILE_TYPE = 0xFFFFFFFF;
// As the owner, group or permissions in a request, this value makes the server keep the current
// value.
constexpr uint32_t NO_CHANGE = 0xFFFFFFFF;
constexpr size_t SHORT_NAME_FIELD = 24;

[[noreturn]] void fail(const std::string& text) {
    throw SMBClientException(text, SMB_UNEXPECTED_FORM);
}

std::string getCountedName(NetBuf& in) { return in.getUnicode(in.getUint32() / 2); }

// A name without a length ends with a zero unit, or else with the data.
std::string getLastName(NetBuf& in) {
    size_t end = in.cursor();
    while (end + 2 <= in.length() && in.getUint16At(end) != 0) end += 2;
    return in.getUnicode((end - in.cursor()) / 2);
}

// Each reader returns the fields that it has filled.

uint32_t readTimes(FileInfo& info, NetBuf& in) {
    info.creationTime = in.getUint64();
    info.lastAccessTime = in.getUint64();
    info.lastWriteTime = in.getUint64();
    info.changeTime = in.getUint64();
    return CREATION_TIME | LATER_TIMES;
}

uint32_t readBothDirectory(FileInfo& info, NetBuf& in) {
    info.fileIndex = in.getUint32();
    const uint32_t times = readTimes(info, in);
    info.endOfFile = in.getUint64();
    info.allocationSize = in.getUint64();
    info.fileAttributes = in.getUint32();
    const uint32_t nameSize = in.getUint32();
    in.getUint32();  // EaSize
    const uint8_t shortNameSize = in.getUint8();
    in.getUint8();  // Reserved
    info.shortName = NetBuf(in.getBytes(SHORT_NAME_FIELD)).getUnicode(shortNameSize / 2);
    info.fileName = in.getUnicode(nameSize / 2);
    return FILE_INDEX | times | END_OF_FILE | ALLOCATION_SIZE | FILE_ATTRIBUTES | SHORT_NAME |
           FILE_NAME;
}

uint32_t readBasic(FileInfo& info, NetBuf& in) {
    const uint32_t times = readTimes(info, in);
    info.fileAttributes = in.getUint32();
    return times | FILE_ATTRIBUTES;
}

uint32_t readStandard(FileInfo& info, NetBuf& in) {
    info.allocationSize = in.getUint64();
    info.endOfFile = in.getUint64();
    info.numberOfLinks = in.getUint32();
    info.deletePending = in.getUint8();
    info.isDirectory = in.getUint8();
    return ALLOCATION_SIZE | END_OF_FILE | NUMBER_OF_LINKS | DELETE_PENDING | IS_DIRECTORY;
}

uint32_t readInternal(FileInfo& info, NetBuf& in) {
    info.indexNumber = in.getUint64();
    return INDEX_NUMBER;
}

uint32_t readAccess(FileInfo& info, NetBuf& in) {
    info.accessFlags = in.getUint32();
    return ACCESS_FLAGS;
}

uint32_t readPosition(FileInfo& info, NetBuf& in) {
    info.currentByteOffset = in.getUint64();
    return CURRENT_BYTE_OFFSET;
}

uint32_t readAlignment(FileInfo& info, NetBuf& in) {
    info.alignmentRequirement = in.getUint32();
    return ALIGNMENT_REQUIREMENT;
}

uint32_t readBasicAndStandard(FileInfo& info, NetBuf& in) {
    uint32_t fields = readBasic(info, in);
    in.getUint32();  // Reserved
    fields |= readStandard(info, in);
    in.getUint16();  // Reserved
    return fields;
}

uint32_t readAllInSmb1(FileInfo& info, NetBuf& in) {
    const uint32_t fields = readBasicAndStandard(info, in);
    info.eaSize = in.getUint32();
    info.fileName = getCountedName(in);
    return fields | EA_SIZE | FILE_NAME;
}

uint32_t readAll(FileInfo& info, NetBuf& in) {
    uint32_t fields = readBasicAndStandard(info, in);
    fields |= readInternal(info, in);
    info.eaSize = in.getUint32();
    fields |= readAccess(info, in);
    fields |= readPosition(info, in);
    in.getUint32();  // Mode
    fields |= readAlignment(info, in);
    info.fileName = getCountedName(in);
    return fields | EA_SIZE | FILE_NAME;
}

uint32_t readAlternateName(FileInfo& info, NetBuf& in) {
    info.shortName = getCountedName(in);
    return SHORT_NAME;
}

uint32_t readStream(FileInfo& info, NetBuf& in) {
    in.getUint64();  // NextEntryOffset, StreamNameLength
    info.endOfFile = in.getUint64();
    info.allocationSize = in.getUint64();
    return END_OF_FILE | ALLOCATION_SIZE;
}

// The fields of UNIX basic information that stand before the file's type, and those behind it.
constexpr uint64_t FileInfo::*UNIX_HEAD[] = {&FileInfo::endOfFile,
                                             &FileInfo::allocationSize,
                                             &FileInfo::changeTime,
                                             &FileInfo::lastAccessTime,
                                             &FileInfo::lastWriteTime,
                                             &FileInfo::uid,
                                             &FileInfo::gid};
constexpr uint64_t FileInfo::*UNIX_TAIL[] = {&FileInfo::devMajor, &FileInfo::devMinor,
                                             &FileInfo::uniqueId};

uint32_t readUnixBasic(FileInfo& info, NetBuf& in) {
    info.mode = 0;
    for (const auto field : UNIX_HEAD) info.*field = in.getUint64();
    info.setUnixFileType(in.getUint32());
    for (const auto field : UNIX_TAIL) info.*field = in.getUint64();
    info.setPermissions(static_cast<uint32_t>(in.getUint64()));
    info.numberOfLinks = static_cast<uint32_t>(in.getUint64());
    return END_OF_FILE | ALLOCATION_SIZE | LATER_TIMES | UNIX_FIELDS | NUMBER_OF_LINKS;
}

void writeUnixBasic(const FileInfo& info, NetBuf& out) {
    const bool wasRead = info.populated & UNIX_FIELDS;
    FileInfo sent = info;
    for (uint64_t* id : {&sent.uid, &sent.gid})
        if (!wasRead && *id == FileInfo::NO_UNIX_ID) *id = NO_CHANGE;
    for (const auto field : UNIX_HEAD) out.putUint64(sent.*field);
    out.putUint32(info.getUnixFileType());
    for (const auto field : UNIX_TAIL) out.putUint64(info.*field);
    out.putUint64(wasRead || info.mode != 0 ? info.getPermissions() : NO_CHANGE);
    out.putUint64(info.numberOfLinks);
}

uint32_t readUnixDirectory(FileInfo& info, NetBuf& in) {
    info.fileIndex = in.getUint32();
    const uint32_t fields = readUnixBasic(info, in);
    info.fileName = getLastName(in);
    return fields | FILE_INDEX | FILE_NAME;
}

uint32_t readLink(FileInfo& info, NetBuf& in) {
    info.linkTarget = getLastName(in);
    return LINK_TARGET;
}

void writeBasic(const FileInfo& info, NetBuf& out) {
    for (const uint64_t time :
         {info.creationTime, info.lastAccessTime, info.lastWriteTime, info.changeTime})
        out.putUint64(time);
    out.putUint32(info.fileAttributes);
    out.putUint32(0);  // Reserved
}

void writeDisposition(const FileInfo&, NetBuf& out) { out.putUint8(true); }
void writeLink(const FileInfo& info, NetBuf& out) { out.putUnicode(info.linkTarget, true); }

struct Layout {
    InfoLevel level;
    // Null for a level that can't be queried, or can't be set.
    uint32_t (*read)(FileInfo&, NetBuf&) = nullptr;
    void (*write)(const FileInfo&, NetBuf&) = nullptr;
};

constexpr Layout LAYOUTS[] = {
    {InfoLevel::bothDirectory, readBothDirectory},
    {InfoLevel::basic, readBasic, writeBasic},
    {InfoLevel::standard, readStandard},
    {InfoLevel::internal, readInternal},
    {InfoLevel::access, readAccess},
    {InfoLevel::disposition, nullptr, writeDisposition},
    {InfoLevel::position, readPosition},
    {InfoLevel::alignment, readAlignment},
    {InfoLevel::all, readAll},
    {InfoLevel::alternateName, readAlternateName},
    {InfoLevel::stream, readStream},
    {InfoLevel::allInSmb1, readAllInSmb1},
    {InfoLevel::unixBasic, readUnixBasic, writeUnixBasic},
    {InfoLevel::unixLink, readLink, writeLink},
    {InfoLevel::unixDirectory, readUnixDirectory},
    {InfoLevel::unixHardLink, readLink, writeLink},
};

Layout layoutOf(InfoLevel level) {
    const auto found = std::ranges::find(LAYOUTS, level, &Layout::level);
    return found == std::end(LAYOUTS) ? Layout{level} : *found;
}

}  // namespace

void FileInfo::unmarshal(std::string_view bytes) {
    const int level = static_cast<int>(infoLevel);
    const auto read = layoutOf(infoLevel).read;
    if (!read) fail(VS("SMB unmarshalFileInfo: Unknown Info Level : %d", level));
    try {
        NetBuf in(bytes);
        populated = read(*this, in);
    } catch (const ZORVException&) {
        fail(
            VS("SMB unmarshalFileInfo(info level: %d), the info level fields are either incomplete "
               "or malformed.",
               level));
    }
}

std::string FileInfo::marshal() const {
    const auto write = layoutOf(infoLevel).write;
    if (!write) fail(VS("SMB setFileInfo: Unknown Info Level : %d", static_cast<int>(infoLevel)));
    NetBuf out;
    write(*this, out);
    return std::string(out.data());
}

void FileInfo::chkPopulated(uint32_t fields) const {
    if (!(populated & fields))
        fail(VS("SMB chkPopulated: Tried to access an unpopulated field (0x%x)", fields));
}

uint32_t FileInfo::getPermissions() const { return mode & ALLPERMS; }
void FileInfo::setPermissions(uint32_t bits) { mode |= bits & ALLPERMS; }

uint32_t FileInfo::getUnixFileType() const {
    const auto found = std::ranges::find(UNIX_FILE_TYPES, mode & S_IFMT);
    if (found == std::end(UNIX_FILE_TYPES)) return UNKNOWN_FILE_TYPE;
    return static_cast<uint32_t>(found - UNIX_FILE_TYPES);
}

void FileInfo::setUnixFileType(uint32_t code) {
    if (code < std::size(UNIX_FILE_TYPES))
        mode |= UNIX_FILE_TYPES[code];
    else
        LOG(logger, DEBUG, "setUnixFileType: Unknown file type ");
}

}  // namespace zorv
