// Writing and copying files without trusting what another user may have put at their paths.
#pragma once

#include <sys/types.h>
#include <ext/stdio_filebuf.h>

#include <cstdio>
#include <memory>
#include <ostream>
#include <string>

#include "safe/secure_open.h"

namespace zorv {

// An output stream on a file that passes the checks of `SecureFOpenForWriting`; the constructor
// throws FileSecurityException otherwise. To detect write errors, flush the stream and test it
// before it is destroyed.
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

// Copies the content and mode of a file that passes the checks of `readSecureFile`, and throws as
// that does. `destination` is replaced atomically; a link there is not followed.
void secureCopyFile(const std::string& source, const std::string& destination);

}  // namespace zorv
