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

// Keys are compared without regard to case. The map keeps the spelling of a key's first insertion.
using PropertyMap = std::map<std::string, std::string, StringCaseLessThan>;
using ValueList = std::vector<std::string>;
// A shared, immutable list. The getters never return a null pointer.
using ValueListPtr = std::shared_ptr<const ValueList>;

// Parses the text of a list file: one item per line. Empty lines and comments are skipped.
ValueList readValueListFile(std::string_view text);

// The keys and values of a configuration file. All members are thread-safe. The getters return
// copies, and `otherwise` for a key that is absent; of the getters only `getTrustedValueList`
// throws.
class Properties final {
public:
    std::string getProperty(std::string_view key, std::string_view otherwise = {}) const;
    // True for "true", "yes" and "1", false for "false", "no" and "0", in any case. Any other value
    // gives `otherwise`.
    bool getBool(std::string_view key, bool otherwise) const;
    // The decimal number that the value begins with, or 0 when it begins with none. An empty value
    // gives `otherwise`.
    int getInt(std::string_view key, int otherwise) const;
    // Like `getInt`, but the number is hexadecimal after "0x", and octal after another leading
    // zero.
    unsigned getUInt(std::string_view key, unsigned otherwise) const;
    // A time in seconds, at most a hundred years. The value is a number with an optional unit
    // letter (s, m, h, d, w, M, y). `defaultUnit` is the unit of a value without a letter, and of
    // `otherwise`. A value of -1 is returned as -1; a malformed value gives `otherwise`.
    int64_t getTime(std::string_view key, char defaultUnit, int64_t otherwise) const;
    // A time-out: like `getTime` with seconds as the default unit, but -1 means "no limit" and
    // gives a hundred years.
    std::chrono::seconds getTimeout(std::string_view key, int64_t otherwise) const;
    // The items of a list value or, when the value is "file:PATH", the lines of that file. The file
    // must pass the checks of `readSecureFile`. As long as it doesn't, the result is the list that
    // `otherwise` describes, and each call tries the file again.
    ValueListPtr getValueList(std::string_view key, std::string_view otherwise = {}) const;
    // Like `getValueList`, for allow and deny lists, where a lost list must not pass for an empty
    // list. Throws ConfFileException while the list's file is refused, unreadable or missing. Only
    // a file that `otherwise` names may be missing.
    ValueListPtr getTrustedValueList(std::string_view key, std::string_view otherwise = {}) const;
    bool keyExists(std::string_view key) const;
    // The entries whose keys begin with `prefix`.
    PropertyMap getMap(std::string_view prefix) const;

    // Builds the key "PREFIX.NAME.SUFFIX". An empty prefix stands for "quorad"; an empty suffix is
    // left out with its dot.
    static std::string makeKey(std::string_view prefix, std::string_view name,
                               std::string_view suffix = {});
    // Whether a value has the form "file:PATH", and the PATH of such a value (empty for any other).
    static bool isFileReference(std::string_view value);
    static std::string getFileNameFromFileReference(std::string_view value);

    // These change the entries in memory only, until the next reload; `saveProperty` writes the
    // changes to a file. Set lists with `setValueList`: after `setProperty`, `getValueList` returns
    // its default.
    void setProperty(std::string_view key, std::string_view value);
    // Like `setProperty`, but leaves a key that has a non-empty value as it is.
    void setDefaultValue(std::string_view key, std::string_view value);
    void deleteProperty(std::string_view key);
    void setValueList(std::string_view key, const ValueList& items);
    // Add items to a list, which is then sorted and free of duplicates, or remove items from it.
    // Both return false when nothing changed, and throw as `getTrustedValueList` does.
    bool addValueList(std::string_view key, const ValueList& items);
    bool delValueList(std::string_view key, const ValueList& items);

    // Reads the entries of a file, or of a text, on top of the present entries. `load` returns
    // false, and changes nothing, when the file can't be read.
    bool load(const std::string& path, References references = References::expand);
    void loadText(std::string_view text, References references = References::expand);
    // Replaces all entries by those of the configuration file, and reconfigures the log. Returns
    // false, and keeps the old entries, when the file can't be read.
    bool reload();

    // Writes the changed entries into the file at `path`. Each replaces the line of its key, or a
    // commented-out line of that key, or else is appended; all other lines stay as they are.
    // Returns 0, or -1 when the file could not be saved and is unchanged.
    int saveProperty(const std::string& path);

    // Writes all entries as "key=value" lines for people to read. Nothing is escaped, so the output
    // can't be loaded again.
    void store(std::ostream& stream, std::string_view header = {}) const;
    // Like `store`, to standard error.
    void dump() const;
    // Makes every later load in this process list the entries in the log at DEBUG instead of TRACE.
    static void setDumpDebug(bool atDebug);

private:
    struct Value {
        std::string text;
        // The value with its quotes and escapes, as in the file. Lists are split from this form.
        std::string fileForm;
    };
    using Values = std::map<std::string, Value, StringCaseLessThan>;
    struct List {
        ValueListPtr items;
        // The caller's default, when the list was made from that.
        std::optional<std::string> lastDefault;
        // Why the list's file could not be used; empty when it could.
        std::string problem{};
    };

    List findList(std::string_view key, std::string_view otherwise) const;

    bool load(const std::string& path, References references, bool replace);
    void readEntries(std::string_view text, References references, bool replace);
    void set(std::string_view key, Value value);
    References references() const;
    // Both need `m_propProtect` held. `changedLines` gives an empty line for a deleted key.
    void markChanged(std::string_view key);
    PropertyMap changedLines() const;

    // Held while a file is read or written, so that loads and saves take effect in their order.
    std::mutex m_fileMutex;
    // Held from reading a list to storing it again, so that concurrent changes to a list are not
    // lost.
    std::mutex m_listChange;
    // Guards the members below. It is never held across a wait.
    mutable std::mutex m_propProtect;
    Values m_values;
    std::set<std::string, StringCaseLessThan> m_changed;
    References m_references = References::expand;
    bool m_loaded = false;
    mutable std::map<std::string, List, StringCaseLessThan> m_stringListCache;
    // Counts the changes, so that a list made from old values doesn't enter the cache.
    uint64_t m_version = 0;
};

// The configuration of this process, loaded on first use. With `reload`, the file is read again
// first.
Properties& Props(bool reload = false);

}  // namespace zorv
