/*
 * Gives each thread its own flags, so they need no lock.
 */
#include "base/directory/thread_work.h"

namespace zorv {

ThreadWork& threadWork() {
    thread_local ThreadWork work;
    return work;
}

}  // namespace zorv
