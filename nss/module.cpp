#include "nss/module.h"

#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <stdexcept>

#include "client/properties2.h"
#include "nss/file_exists.h"
#include "nss/lookup.h"
#include "nss/quern_library.h"

namespace {

// The configuration of all look-ups. Null when memory ran out while it was read.
std::atomic<const AuditConfiguration*> sharedConfiguration;
std::atomic<int> lookups;

// Counts a running look-up, and keeps its thread from being cancelled meanwhile.
class Stay final {
public:
    Stay() {
        // Unwinding a cancelled thread would go through our frames with the host's runtime.
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_cancelState);
        ++lookups;
    }
    Stay(const Stay&) = delete;
    Stay& operator=(const Stay&) = delete;
    ~Stay() {
        --lookups;
        pthread_setcancelstate(m_cancelState, nullptr);
    }

private:
    int m_cancelState;
};

nss_status lookUp(QueryType type, NssLookupRequest& request) {
    std::unique_ptr<const AuditConfiguration> own;
    const AuditConfiguration* configuration = sharedConfiguration;
    // The configuration file may have been created since the module was loaded.
    if (!configuration || (!configuration->exists && fileExists(AUDIT_CONFIGURATION))) {
        own = readAuditConfiguration();
        configuration = own.get();
    }
    AuditContext context;
    InitAuditLevelContext(context, *configuration);
    request.context = &context;
    return _nss_velmorta_core_r(type, request);
}

nss_status guardedLookUp(QueryType type, NssLookupRequest request, int* error) {
    const Stay stay;
    nss_status status;
    try {
        status = lookUp(type, request);
    } catch (const std::exception&) {
        status = NSS_STATUS_TRYAGAIN;
        request.error = ENOMEM;
    }
    *error = request.error;
    return status;
}

}  // namespace

nss_status _nss_velmorta_getpwnam_r(const char* name, passwd* result, char* buffer, size_t length,
                                    int* error) {
    return guardedLookUp(QueryType::byName,
                         {.name = name, .buffer = buffer, .bufferLength = length, .result = result},
                         error);
}

nss_status _nss_velmorta_getpwuid_r(uid_t uid, passwd* result, char* buffer, size_t length,
                                    int* error) {
    return guardedLookUp(QueryType::byUid,
                         {.uid = uid, .buffer = buffer, .bufferLength = length, .result = result},
                         error);
}

void initializeLib() {
    try {
        sharedConfiguration = readAuditConfiguration().release();
    } catch (const std::exception&) {
        // Each look-up tries again.
    }
}

bool cleanupLib() {
    // Take the configuration away first, so that no look-up that starts now can still get it.
    const AuditConfiguration* configuration = sharedConfiguration.exchange(nullptr);
    if (lookups != 0) {
        sharedConfiguration = configuration;
        return false;
    }
    delete configuration;
    unloadQuernLibrary();
    return true;
}
