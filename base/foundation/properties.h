// The agent configuration, /etc/velmorix/velmorix.conf.
#pragma once

#include <strings.h>

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

using ValueList = std::vector<std::string>;
// Never null.
using ValueListPtr = std::shared_ptr<const ValueList>;

// Keys are compared without regard to case. The getters return copies and never throw: what is
// absent, empty or malformed gives the caller's default.
class Properties {
public:
    std::string getProperty(std::string_view key, std::string_view otherwise = {}) const;
    // Anything but "false", "no" and "0" is true.
    bool getBool(std::string_view key, bool otherwise) const;
    int getInt(std::string_view key, int otherwise) const;
    unsigned getUInt(std::string_view key, unsigned otherwise) const;
    // Seconds. A value without unit letter is counted in `defaultUnit` (s, m, h, d, w, M, y).
    int64_t getTime(std::string_view key, char defaultUnit, int64_t otherwise) const;
    // A list, or the list file that the value names with "file:".
    ValueListPtr getValueList(std::string_view key, std::string_view otherwise = {}) const;
    bool keyExists(std::string_view key) const;

    void setProperty(std::string_view key, std::string_view value);

    void load(const std::string& path);

private:
    struct LessIgnoringCase {
        bool operator()(const std::string& a, const std::string& b) const {
            return strcasecmp(a.c_str(), b.c_str()) < 0;
        }
    };

    mutable std::mutex m_mutex;
    std::map<std::string, std::string, LessIgnoringCase> m_values;
};

// The process's one configuration, loaded on first use.
Properties& Props(bool reload = false);

}  // namespace zorv
