// What holds for the calling thread alone.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace zorv {

struct NetThreadContext {
    // The controller that gives this thread its tickets, by the domain's name in upper case.
    std::map<std::string, std::string> forcedKdcs;
    // Tickets come from writable controllers only.
    bool locatorMode = false;

    // Marks that the directory's code sets and reads.
    bool bulkFillInProgress = false;
    bool groupFillInProgress = false;
    bool setShellInProgress = false;
    bool backgroundRefresh = false;
    bool isBackgroundThread = false;
    int disconnectCount = 0;
};

NetThreadContext& getCacheAccess();

void setForcedKdc(std::string_view domain, std::string_view kdc);
// Empty when there is none.
std::string getForcedKdc(std::string_view domain);
void clearForcedKdc(std::string_view domain);

}  // namespace zorv
