/*
 * Turns an account file into lines whose fields are views into one wiped buffer, and turns records
 * back into lines of the same format. Reading goes from `readWiped` through `split` at line feeds
 * and then at colons. Writing goes from the formatters through `join` to `replaceBy`. Because the
 * lines only point into the buffer, they and any views taken from them must not outlive the
 * `AccountFileText` that holds it.
 */
#include "base/accounts/account_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/foundation/abandoned_files.h"
#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/host/system_file.h"
#include "safe/descriptor.h"

namespace zorv {
namespace {

LogCategory logger("base.lah");

// A line counts as an entry only if it splits into exactly this many fields, empty ones included.
// `userOf` and `groupOf` index fields up to these limits.
constexpr size_t PASSWD_FIELDS = 7;
constexpr size_t SHADOW_FIELDS = 9;
constexpr size_t GROUP_FIELDS = 4;
constexpr size_t GSHADOW_FIELDS = 4;

// Reads straight into the wiped memory, where a growing string would leave copies behind.
Shredder readWiped(const std::string& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (file < 0 || fstat(file, &status) != 0) throwSystemError("Cannot open " + path);

    // The spare byte shows a file that is growing.
    Shredder buffer(status.st_size + 1, '\0');
    size_t size = 0;
    // An interrupted read returns -1, which enters the body, adds nothing and tries again. The
    // loop ends when `read` returns 0, at the end of the file or once the buffer is full. If a
    // file of 100 bytes grows, `size` reaches 101, the next read asks for 0 bytes, and the check
    // below sees 101 instead of 100.
    while (const ssize_t count = read(file, buffer.data() + size, buffer.size() - size)) {
        if (count < 0 && errno != EINTR) throwSystemError("Cannot read " + path);
        size += std::max<ssize_t>(count, 0);
    }
    if (size != static_cast<size_t>(status.st_size))
        throwSystemError(path + " changed while it was read", EAGAIN);
    return Shredder(buffer.view().substr(0, size));
}

// Returns one piece more than there are separators, so empty fields keep their place: "a::b" gives
// "a", "" and "b", and an empty text gives one empty piece.
std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    pieces.reserve(std::ranges::count(text, separator) + 1);
    for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1))
        pieces.push_back(text.substr(0, end));
    pieces.push_back(text);
    return pieces;
}

Shredder join(const std::vector<std::string_view>& pieces, char separator) {
    size_t size = pieces.empty() ? 0 : pieces.size() - 1;
    for (const std::string_view piece : pieces) size += piece.size();
    // The text starts out filled with separators, and the pieces are copied over it with a gap of
    // one. For "ab" and "c" with ':' it is "::::" at first, and copies at positions 0 and 3 make
    // it "ab:c". Sizing it once also avoids growth, which could leave copies of a password behind.
    Shredder text(size, separator);
    size_t position = 0;
    for (const std::string_view piece : pieces)
        position += piece.copy(text.data() + position, piece.size()) + 1;
    return text;
}

// The files of a writer that was killed may hold password hashes.
void replaceAndTidy(const std::string& path, std::string_view content, const std::string& model) {
    removeAbandonedReplacements(path, TEMPORARY_MARK.substr(0, TEMPORARY_MARK.size() - 1));
    replaceSystemFile(path, content, model);
}

}  // namespace

AccountFileText::AccountFileText(std::string path, size_t fieldCount)
    : m_path(std::move(path)), m_content(std::make_unique<const Shredder>(readWiped(m_path))) {
    std::vector<std::string_view> texts = split(*m_content, '\n');
    // The line feed that ends the file yields an empty last piece, which is no line. An empty file
    // thus has no lines, while a blank line before the end is kept.
    if (texts.back().empty()) texts.pop_back();
    m_lines.reserve(texts.size());
    for (const std::string_view text : texts) {
        AccountLine& line = m_lines.emplace_back(text, split(text, ':'));
        // An invalid line loses only its fields. Its text stays, so that a caller can still write
        // the line back unchanged.
        if (line.fields.size() == fieldCount) continue;
        LOG(logger, DEBUG, "%s line is found, skipping it", text.empty() ? "Empty" : "Invalid");
        line.fields.clear();
    }
    LOG(logger, DEBUG, "Finish reading in entries in local file %s", m_path.c_str());
}

void AccountFileText::replaceBy(const std::vector<std::string_view>& lines) const {
    Shredder content = join(lines, '\n');
    if (!lines.empty()) content.append("\n");
    // The file behind a symbolic link is the one to replace, so that the link itself stays in
    // place.
    const std::string target = GetSymLinkPath(m_path).value_or("");
    if (target.empty()) throw SystemException("File does not exist", ENOENT);
    // The backup comes first: if it can't be written, the exception leaves the account file
    // untouched.
    replaceAndTidy(m_path + std::string(BACKUP_SUFFIX), *m_content, target);
    replaceAndTidy(target, content, target);
}

LocalAccountFiles::LocalAccountFiles(Shadow withShadow)
    : passwd(PASSWD_PATH, PASSWD_FIELDS), group(GROUP_PATH, GROUP_FIELDS) {
    if (withShadow == Shadow::yes) shadow.emplace(SHADOW_PATH, SHADOW_FIELDS);
}

std::optional<AccountFileText> readGroupShadow() {
    // Only a missing file gives an empty result. One that exists but can't be opened makes the
    // constructor throw, so it isn't mistaken for a missing one.
    if (access(GSHADOW_PATH, F_OK) != 0) return std::nullopt;
    return AccountFileText(GSHADOW_PATH, GSHADOW_FIELDS);
}

// Leaves out field 1, the password. Call it only for a line whose `isEntry` is true, because `at`
// throws when there are no fields.
LocalUser userOf(const AccountLine& entry) {
    const auto field = [&](size_t index) { return std::string(entry.fields.at(index)); };
    return {.name = field(0),
            .uid = field(2),
            .gid = field(3),
            .gecos = field(4),
            .home = field(5),
            .shell = field(6)};
}

LocalGroup groupOf(const AccountLine& entry) {
    return {.name = std::string(entry.name()),
            .gid = std::string(entry.id()),
            .members = tokenize(entry.fields.at(3), ",")};
}

Shredder passwdLine(const LocalUser& user, std::string_view password) {
    return join({user.name, password, user.uid, user.gid, user.gecos, user.home, user.shell}, ':');
}

Shredder groupLine(const LocalGroup& group, std::string_view password) {
    return join({group.name, password, group.gid, joinStrings(group.members, ",")}, ':');
}

// `ageing` brings its own six colons. With the default, "bob" and "x" become "bob:x:::::::", which
// has eight colons and so the nine fields that the reader expects.
Shredder shadowLine(std::string_view name, std::string_view password, std::string_view ageing) {
    return join({name, password, ageing}, ':');
}

Shredder gshadowLine(const LocalGroup& group, std::string_view password,
                     std::string_view administrators) {
    return join({group.name, password, administrators, joinStrings(group.members, ",")}, ':');
}

}  // namespace zorv
