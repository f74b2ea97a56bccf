#include "base/foundation/selinux.h"

#include <fcntl.h>
#include <selinux/context.h>
#include <selinux/label.h>
#include <selinux/selinux.h>
#include <sys/stat.h>

#include <cerrno>
#include <memory>
#include <mutex>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "safe/descriptor.h"

namespace zorv {

namespace {

LogCategory logger("util.selinux");

struct ContextDeleter {
    void operator()(char* context) const { freecon(context); }
};
using Context = std::unique_ptr<char, ContextDeleter>;

// Reading the policy takes long, so it stays open. Null when there is none.
selabel_handle* policy() {
    static selabel_handle* const handle = selabel_open(SELABEL_CTX_FILE, nullptr, 0);
    return handle;
}

// Null with ENOENT when the policy has nothing to say about the path.
Context wantedContext(const std::string& path, mode_t mode) {
    static std::mutex& mutex = *new std::mutex;
    const std::lock_guard hold(mutex);
    char* context = nullptr;
    return Context(selabel_lookup(policy(), &context, path.c_str(), mode) == 0 ? context : nullptr);
}

void restoreLabel(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0)
        throwSystemError("Failed to get stat for (" + path + "). Skip SELinux check.");
    char* found = nullptr;
    if (getfilecon(path.c_str(), &found) < 0)
        throwSystemError("Failed to get the original security context for " + path + ".");
    const Context current(found);
    if (!policy()) throwSystemError("Failed to open the SELinux policy");
    const Context wanted = wantedContext(path, status.st_mode);
    if (!wanted && errno == ENOENT) return;
    if (!wanted) throwSystemError("Failed to get the default security context for " + path + ".");
    if (std::string_view(current.get()) == wanted.get()) return;
    if (setfilecon(path.c_str(), wanted.get()) != 0)
        throwSystemError("Failed to change the security context for " + path + " to " +
                         wanted.get());
    LOG(logger, DEBUG, "Success to change the security context for '%s' from %s to %s. ",
        path.c_str(), current.get(), wanted.get());
}

void adjustType(const std::string& path, const std::string& type) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (file < 0) throwSystemError("Open " + path + " failed. Skip SELinux check.");
    char* found = nullptr;
    if (fgetfilecon(file, &found) < 0)
        throwSystemError("Failed to get the original security context: " + path + ".");
    const Context current(found);
    const std::unique_ptr<context_s_t, decltype(&context_free)> parts(context_new(found),
                                                                      context_free);
    if (!parts || context_type_set(parts.get(), type.c_str()) != 0)
        throwSystemError("Failed to set security type: " + path + ".");
    const char* wanted = context_str(parts.get());
    if (wanted && std::string_view(found) == wanted) return;
    if (!wanted || fsetfilecon(file, wanted) != 0)
        throwSystemError("Failed to change the security type of " + path + " to " + type);
    LOG(logger, DEBUG, "Success to change the file[%s] security context from %s to %s. ",
        path.c_str(), found, wanted);
}

}  // namespace

void RestoreFileSELinuxLabel(const std::string& path) {
    if (is_selinux_enabled() <= 0) return;
    try {
        restoreLabel(path);
    } catch (const SystemException& exception) {
        LOG(logger, WARN, "%s. Please run 'restorecon' on '%s'", exception.what(), path.c_str());
    }
}

void AdjustSELinuxLabelType(const std::string& path, const std::string& type) {
    if (is_selinux_enabled() <= 0) return;
    try {
        adjustType(path, type);
    } catch (const SystemException& exception) {
        LOG(logger, WARN, "%s. Please run 'restorecon' on the file '%s'", exception.what(),
            path.c_str());
    }
}

}  // namespace zorv
