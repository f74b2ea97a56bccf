#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <thread>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"

namespace zorv {
namespace {

TEST(PropertiesThreads, ReadWhileOthersChangeAndReload) {
    const std::string path = "/etc/velmorix/velmorix.conf";
    std::filesystem::create_directories("/etc/velmorix");
    const auto configure = [&](const std::string& n) {
        writeFile(path, "a: " + n + "\nlist: x" + n + " y\nb: $SITE\nc: " + n + "\n");
    };
    configure("0");

    std::atomic<bool> stop{false};
    std::vector<std::thread> threads;
    const auto repeat = [&](std::function<void(int)> work) {
        threads.emplace_back([&stop, work] {
            for (int i = 0; !stop; ++i) work(i);
        });
    };
    // Also the first load is left to whoever comes first.
    for (int i = 0; i < 2; ++i)
        repeat([](int) {
            // A reload is seen as a whole.
            const PropertyMap all = Props().getMap("");
            ASSERT_EQ(all.at("a"), all.at("c"));
            ASSERT_EQ(Props().getValueList("list")->size(), 2u);
            loadSettingWithDefault("site", "none");
        });
    repeat([&](int i) {
        configure(std::to_string(i));
        ASSERT_TRUE(Props().reload());
        ASSERT_EQ(Props().getValueList("list")->front(), "x" + std::to_string(i));
    });
    repeat([](int i) {
        Props().setProperty("d", std::to_string(i));
        saveSetting("site", std::to_string(i), SettingAccess::open);
        ASSERT_EQ(loadSetting("site"), std::to_string(i));
    });
    std::this_thread::sleep_for(std::chrono::seconds(1));
    stop = true;
    for (auto& thread : threads) thread.join();
}

TEST(PropertiesThreads, AddToTheSameListAtOnce) {
    constexpr size_t THREADS = 4, ITEMS = 100;
    Properties properties;
    std::vector<std::thread> threads;
    for (size_t thread = 0; thread < THREADS; ++thread)
        threads.emplace_back([&, thread] {
            for (size_t i = 0; i < ITEMS; ++i)
                properties.addValueList("list", {std::to_string(thread * ITEMS + i)});
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(properties.getValueList("list")->size(), THREADS * ITEMS);
}

}  // namespace
}  // namespace zorv
