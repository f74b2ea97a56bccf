#include "base/system/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>

#include "safe/descriptor.h"

namespace zorv {
namespace {

TEST(Process, OpensFilesWithTheRightsOfAnother) {
    close(creat("/srv/private", 0600));
    EXPECT_EQ(setFsgid(1000), 0u);
    EXPECT_EQ(setFsuid(1000), 0u);
    EXPECT_EQ(currentFsuid(), 1000u);
    EXPECT_EQ(currentFsgid(), 1000u);
    EXPECT_LT(Descriptor(open("/srv/private", O_RDONLY)), 0);
    EXPECT_EQ(errno, EACCES);
    EXPECT_EQ(setFsuid(0), 1000u);
    EXPECT_EQ(setFsgid(0), 1000u);
    EXPECT_GE(Descriptor(open("/srv/private", O_RDONLY)), 0);
}

TEST(Process, ChangesSignalHandlers) {
    EXPECT_EQ(setSignalHandler(SIGUSR1, SIG_IGN), SIG_DFL);
    raise(SIGUSR1);
    EXPECT_EQ(setSignalHandler(SIGUSR1, SIG_DFL), SIG_IGN);
    EXPECT_EQ(setSignalHandler(SIGKILL, SIG_IGN), SIG_ERR);
}

}  // namespace
}  // namespace zorv
