// All setting files of a directory, held in memory to bring them back later.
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

// An empty directory stands for the one given to the constructor. All functions throw when a file
// can't be read or written.
class KSetSnapshot final {
public:
    explicit KSetSnapshot(std::string directory = {}) : m_directory(std::move(directory)) {}

    // Adds the directory's files to those held already.
    void loadFrom(const std::string& directory = {});
    // Writes the files, each in one step, then removes the directory's others and lets go of all.
    // After a failure everything is still held.
    void saveTo(const std::string& directory = {});
    // The files of the directory, and what this process remembers of them.
    void removeAll(const std::string& directory = {});

    static void copyAll(const std::string& target, const std::string& source);
    // The lists of domain controllers.
    static void copyDcSettings(const std::string& target, const std::string& source);
    // Does nothing when there is no such setting.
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
