// A copy in memory of all setting files of a directory, from which they can be restored.
#pragma once

#include <sys/types.h>

#include <map>
#include <string>
#include <string_view>

namespace zorv {

struct KSetData {
    std::string data;
    mode_t mode;
};

// An empty `directory` argument stands for the directory given to the constructor. The functions
// throw a ZORVException when a directory can't be listed or a file can't be read or written.
class KSetSnapshot final {
public:
    explicit KSetSnapshot(std::string directory = {}) : m_directory(std::move(directory)) {}

    // Adds the directory's setting files to the snapshot.
    void loadFrom(const std::string& directory = {});
    // Restores the snapshot: writes each of its files atomically, removes the directory's other
    // setting files, and empties the snapshot. After a failure the snapshot is still complete.
    void saveTo(const std::string& directory = {});
    // Removes the directory's setting files, and clears this process's cache of settings.
    void removeAll(const std::string& directory = {});

    // Copies all setting files from the directory `source` to the directory `target`.
    static void copyAll(const std::string& target, const std::string& source);
    // Copies only the lists of domain controllers ("kset.dc.*").
    static void copyDcSettings(const std::string& target, const std::string& source);
    // Copies the setting `name`. Does nothing when `source` doesn't have it.
    static void copyOne(const std::string& target, const std::string& source,
                        std::string_view name);

    static bool isSettingFile(std::string_view fileName);
    static bool isDcSettingFile(std::string_view fileName);

private:
    const std::string& orDefault(const std::string& directory) const {
        return directory.empty() ? m_directory : directory;
    }

    std::string m_directory;
    std::map<std::string, KSetData> m_files;
};

}  // namespace zorv
