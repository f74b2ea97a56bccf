// The agent configuration, /etc/velmorix/velmorix.conf.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <ostream>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/property_syntax.h"
#include "base/foundation/text.h"

namespace zorv {

// Keys are compared without regard to case; the map keeps the spelling that came first.
using PropertyMap = std::map<std::string, std::string, StringCaseLessThan>;
using ValueList = std::vector<std::string>;
// Never null.
using ValueListPtr = std::shared_ptr<const ValueList>;

// The items of a list file: one a line, without empty lines and comments.
ValueList readValueListFile(std::string_view text);

// The getters return copies. What is absent or malformed gives the caller's default; only
// `getTrustedValueList` throws.
class Properties final {
public:
    std::string getProperty(std::string_view key, std::string_view otherwise = {}) const;
    // "true", "yes" and "1" or "false", "no" and "0".
    bool getBool(std::string_view key, bool otherwise) const;
    int getInt(std::string_view key, int otherwise) const;
    // Hexadecimal after "0x", octal after another leading zero.
    unsigned getUInt(std::string_view key, unsigned otherwise) const;
    // Seconds, -1 when that is the value, a hundred years at most. A value without unit letter is
    // counted in `defaultUnit` (s, m, h, d, w, M, y), and so is `otherwise`.
    int64_t getTime(std::string_view key, char defaultUnit, int64_t otherwise) const;
    // A limit on a wait, in seconds unless the value has a unit. -1 is no limit: a hundred years.
    std::chrono::seconds getTimeout(std::string_view key, int64_t otherwise) const;
    // A list, or the lines of the file that the value names with "file:". That file must be root's.
    // While it is refused, the result is the default, and each call tries the file again.
    ValueListPtr getValueList(std::string_view key, std::string_view otherwise = {}) const;
    // The same for a list that keeps somebody out, where a lost list must not pass for an empty
    // one. Throws ConfFileException while the list's file is refused, unreadable or missing; only
    // the file that `otherwise` names need not exist.
    ValueListPtr getTrustedValueList(std::string_view key, std::string_view otherwise = {}) const;
    bool keyExists(std::string_view key) const;
    // The entries whose keys begin with `prefix`.
    PropertyMap getMap(std::string_view prefix) const;

    // Prefix ("quorad" when empty), name and suffix (when there is one), with dots between them.
    static std::string makeKey(std::string_view prefix, std::string_view name,
                               std::string_view suffix = {});
    static bool isFileReference(std::string_view value);
    static std::string getFileNameFromFileReference(std::string_view value);

    // Changes hold for this process, until the next reload. `saveProperty` takes them to a file.
    // A value set as text is no list: `getValueList` then gives its default.
    void setProperty(std::string_view key, std::string_view value);
    void deleteProperty(std::string_view key);
    void setValueList(std::string_view key, const ValueList& items);
    // These two return false when there was nothing to change, and throw as `getTrustedValueList`.
    bool addValueList(std::string_view key, const ValueList& items);
    bool delValueList(std::string_view key, const ValueList& items);

    // Adds what the file says to the entries. False when it can't be read, and nothing has changed.
    bool load(const std::string& path, References references = References::expand);
    void loadText(std::string_view text, References references = References::expand);
    // Replaces all entries by those of the configuration file. The old ones stay when it can't be
    // read; the result is false then.
    bool reload();

    // Writes the changed entries into the file, each in the place of its line or of its commented
    // example; all other lines stay as they are. Returns 0, or -1 when the file could not be saved
    // and is as it was.
    int saveProperty(const std::string& path);

    // Writes the entries as they are, for people to read: no file that loads again.
    void store(std::ostream& stream, std::string_view header = {}) const;
    // The same to standard error.
    void dump() const;
    // Makes every later load in this process list the entries in the log at DEBUG instead of TRACE.
    static void setDumpDebug(bool atDebug);

private:
    struct Value {
        std::string text;
        // With quotes and escapes, as in the file. Lists are split from it.
        std::string fileForm;
    };
    using Values = std::map<std::string, Value, StringCaseLessThan>;
    struct List {
        ValueListPtr items;
        // The default that the list was made from.
        std::optional<std::string> lastDefault;
        // Why the list's file could not be used; empty when it could.
        std::string problem{};
    };

    List findList(std::string_view key, std::string_view otherwise) const;

    bool load(const std::string& path, References references, bool replace);
    void readEntries(std::string_view text, References references, bool replace);
    void set(std::string_view key, Value value);
    References references() const;
    // With the lock held. The new line of a deleted key is empty.
    void markChanged(std::string_view key);
    PropertyMap changedLines() const;

    // Held while a file is read or written, so that loads and saves take effect in their order.
    std::mutex m_fileMutex;
    // Held from reading a list to putting it back, so that two threads can change the same one.
    std::mutex m_listChange;
    // Guards what follows. Nothing waits under it.
    mutable std::mutex m_propProtect;
    Values m_values;
    std::set<std::string, StringCaseLessThan> m_changed;
    References m_references = References::expand;
    bool m_loaded = false;
    mutable std::map<std::string, List, StringCaseLessThan> m_stringListCache;
    // Counts the changes, so that a list made from old values doesn't enter the cache.
    uint64_t m_version = 0;
};

// The process's one configuration, loaded on first use.
Properties& Props(bool reload = false);

}  // namespace zorv
