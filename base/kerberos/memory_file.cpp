#include "base/kerberos/memory_file.h"

#include <sys/mman.h>
#include <sys/sendfile.h>

#include "base/foundation/exception.h"

namespace zorv {

Descriptor makeMemoryFile(const char* name) {
    Descriptor file(memfd_create(name, MFD_CLOEXEC));
    if (file < 0) throwSystemError("Cannot make a file in memory");
    return file;
}

std::string pathOfDescriptor(int descriptor) {
    return "/proc/self/fd/" + std::to_string(descriptor);
}

int copyContent(int from, int to, size_t limit) {
    constexpr size_t STEP = 1 << 20;
    off_t position = 0;
    for (;;) {
        const ssize_t copied = sendfile(to, from, &position, STEP);
        if (copied == 0) return 0;
        if (copied < 0 && errno != EINTR) return errno;
        if (static_cast<size_t>(position) > limit) return EFBIG;
    }
}

}  // namespace zorv
