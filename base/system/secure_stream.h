// Writing files for which it matters who else could have prepared them.
#pragma once

#include <sys/types.h>
#include <ext/stdio_filebuf.h>

#include <cstdio>
#include <memory>
#include <ostream>
#include <string>

#include "safe/secure_open.h"

namespace zorv {

// An output stream on a file that passed the checks of `SecureFOpenForWriting`. The constructor
// throws FileSecurityException when it didn't. Test the stream after `flush`, before it ends.
class secure_ofstream final : public std::ostream {
public:
    secure_ofstream(const std::string& path, mode_t mode, WriteMode how);

private:
    struct Close {
        void operator()(FILE* file) const { fclose(file); }
    };

    std::unique_ptr<FILE, Close> m_file;
    __gnu_cxx::stdio_filebuf<char> m_buffer;
};

// Copies content and mode of a file that only administrators may have written. What stands at
// `destination` is replaced in one step; a link there is not followed.
void secureCopyFile(const std::string& source, const std::string& destination);

}  // namespace zorv
