/*
 * Reads in growing steps until `read` returns 0, using the file's reported size only as a first
 * guess.
 */
#include "safe/read_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

int readAll(int descriptor, std::string* bytes, size_t limit) {
    constexpr size_t SMALLEST_STEP = 4096;
    struct stat status;
    if (fstat(descriptor, &status) != 0) return errno;

    bytes->clear();
    // One byte more than the file has, so that its end shows at once.
    size_t step = std::max<size_t>(SMALLEST_STEP, status.st_size + 1);
    for (;;) {
        const size_t length = bytes->size();
        // Asks for at most one byte beyond the limit, which is enough to prove an excess: with
        // limit 3, a file of 4 bytes yields 4. Comparing the difference avoids overflow at
        // SIZE_MAX.
        const size_t wanted = limit - length < step ? limit - length + 1 : step;
        bytes->resize(length + wanted);
        const ssize_t got = read(descriptor, bytes->data() + length, wanted);
        bytes->resize(length + std::max<ssize_t>(got, 0));
        if (got < 0 && errno != EINTR) return errno;
        if (got == 0) return 0;
        if (bytes->size() > limit) return EFBIG;
        // Doubles the buffer each time, so a file that reports size 0 still takes few reads.
        step = std::max(SMALLEST_STEP, bytes->size());
    }
}
