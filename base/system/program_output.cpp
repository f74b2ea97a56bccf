#include "base/system/program_output.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>

#include "base/foundation/exception.h"
#include "safe/descriptor.h"

namespace zorv {
namespace {

// Files in memory take the place of pipes: neither side can block the other, nobody gets SIGPIPE,
// and a child that the program leaves behind holds nothing up. The seal makes a program that writes
// without end fail instead of filling the memory.
constexpr rlim_t MOST_OUTPUT = 64 << 20;

Descriptor memoryFile() {
    Descriptor file(memfd_create("program", MFD_CLOEXEC | MFD_ALLOW_SEALING));
    if (file < 0) throwSystemError("Cannot make a file in memory");
    return file;
}

Descriptor inputFile(std::string_view input) {
    Descriptor file = memoryFile();
    if (pwrite(file, input.data(), input.size(), 0) != static_cast<ssize_t>(input.size()))
        throwSystemError("Cannot keep a program's input");
    return file;
}

Descriptor outputFile() {
    Descriptor file = memoryFile();
    // A file beyond the process's limit would end the process with SIGXFSZ.
    rlimit limit{MOST_OUTPUT, MOST_OUTPUT};
    getrlimit(RLIMIT_FSIZE, &limit);
    const auto room = static_cast<off_t>(std::min(MOST_OUTPUT, limit.rlim_cur));
    if (ftruncate(file, room) != 0 || fcntl(file, F_ADD_SEALS, F_SEAL_GROW) != 0)
        throwSystemError("Cannot make room for a program's output");
    return file;
}

// The program shares the file position, which therefore tells how much it wrote.
std::string writtenTo(int file) {
    const off_t size = lseek(file, 0, SEEK_CUR);
    std::string output(static_cast<size_t>(std::max<off_t>(size, 0)), '\0');
    if (pread(file, output.data(), output.size(), 0) != size)
        throwSystemError("Cannot read a program's output");
    return output;
}

}  // namespace

ProgramResult runProgram(const std::string& path, const std::vector<std::string>& arguments,
                         std::string_view input, SpawnOptions options, ErrorOutput errors) {
    const Descriptor in = inputFile(input), out = outputFile();
    const Descriptor nowhere(open("/dev/null", O_WRONLY | O_CLOEXEC));
    options.descriptors = {in, out, errors == ErrorOutput::collected ? out : nowhere};
    options.killOnTimeout = true;
    const int status = spawnfve(SpawnMode::wait, path, arguments, options);
    if (status == -1 && errno == ETIMEDOUT)
        throw TimeoutException(path + " did not end in time", ETIMEDOUT);
    if (status == -1) {
        const int error = errno;
        throwSystemError("Cannot start " + path, error);
    }
    return {status, writtenTo(out)};
}

}  // namespace zorv
