#include "base/system/secure_stream.h"

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "safe/replace_file.h"

namespace zorv {
namespace {

FILE* openChecked(const std::string& path, mode_t mode, WriteMode how) {
    int refused;
    FILE* file = SecureFOpenForWriting(path.c_str(), mode, how, &refused);
    if (!file) throw FileSecurityException(path, refused);
    return file;
}

}  // namespace

secure_ofstream::secure_ofstream(const std::string& path, mode_t mode, WriteMode how)
    : std::ostream(nullptr),
      m_file(openChecked(path, mode, how)),
      m_buffer(m_file.get(), std::ios::out, 8192) {
    rdbuf(&m_buffer);
}

void secureCopyFile(const std::string& source, const std::string& destination) {
    const std::string content = readSecureFile(source);
    const auto original = FileReplacement::attributesOf(source, {});
    const mode_t mode = modeOfCopy(original.mode, original.owner);
    if (const int error = replaceFile(destination, content, {.mode = mode}))
        throwSystemError("Cannot write " + destination, error);
}

}  // namespace zorv
