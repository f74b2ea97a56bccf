/*
 * Decompresses through zlib into a `FileReplacement`, which is committed only after reading,
 * writing and closing have all succeeded.
 */
#include "base/system/gunzip.h"

#include <fcntl.h>
#include <zlib.h>

#include <cerrno>

#include "safe/descriptor.h"
#include "safe/replace_file.h"

namespace zorv {
namespace {

int unpack(gzFile input, FileReplacement& output) {
    char block[16384];
    int size;
    while ((size = gzread(input, block, sizeof block)) > 0)
        if (const int error = output.write({block, static_cast<size_t>(size)})) return error;
    if (size == 0) return 0;
    int error;
    // Z_ERRNO means that a system call failed and errno has the cause; other zlib errors are
    // reported as damaged data.
    gzerror(input, &error);
    return error == Z_ERRNO ? errno : EBADMSG;
}

}  // namespace

int gunzipFile(const std::string& source, const std::string& target) {
    Descriptor file(open(source.c_str(), O_RDONLY | O_CLOEXEC));
    if (file < 0) return errno;
    FileReplacement replacement;
    int error = replacement.open(target, FileReplacement::attributesOf(source, {}));
    if (error) return error;
    const gzFile input = gzdopen(file, "r");
    if (!input) return ENOMEM;
    // From here on `gzclose` closes the descriptor; keeping it in `file` too would close it twice.
    file.release();
    error = unpack(input, replacement);
    // Tells of a file that ends too early.
    if (gzclose(input) != Z_OK && !error) error = EBADMSG;
    return error ? error : replacement.commit();
}

}  // namespace zorv
