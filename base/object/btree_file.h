// A B-tree file of Berkeley DB that survives killed processes and power cuts.
//
// Changes go to a log first, in the directory PATH.log beside the file. Opening the file makes up
// for what it lacks. File and log belong to one process at a time, and there the caller sees to it
// that one thread at a time uses them.
//
// Reading never needs room on the disk. Room for the file's pages is taken before a change is made,
// and when the disk is too full to open the file, a copy in memory is read until there is room
// again.
#pragma once

#include <db.h>
#include <sys/types.h>

#include <memory>
#include <string>

#include "base/object/dbstore.h"
#include "safe/descriptor.h"

namespace zorv {

class BTreeFile final {
public:
    using Mode = DBStore::OpenMode;

    // Throws BadDataException when the file or its log is damaged, IOException for all else.
    BTreeFile(const std::string& path, Mode mode, mode_t permissions);
    BTreeFile(const BTreeFile&) = delete;
    BTreeFile& operator=(const BTreeFile&) = delete;

    // Removes the file and its log. Returns whether the file was there; throws IOException.
    static bool remove(const std::string& path);

    // For the library's own calls. Each change is a transaction and, when the call returns, safe
    // from the end of the process.
    DB* get() const { return m_copy ? m_copy.get() : m_tree.get(); }
    DB* operator->() const { return get(); }

    // Comes before each change, which adds about `size` bytes. Returns 0 or the library's code;
    // throws as the constructor does.
    int prepareChange(size_t size);

    // Makes all changes safe from a power cut. Returns 0 or the library's code.
    int syncLog() { return m_environment->log_flush(m_environment.get(), nullptr); }
    // The same, and brings the file up to date: the log becomes short, and the next opening fast.
    int checkpoint();
    // The bytes that the log has grown by since then. A change logs far more than its key and
    // value.
    uint64_t logGrowth() const;

    // Throws as the constructor does. The text begins with `call` and tells what the code means.
    [[noreturn]] void fail(const std::string& call, int code) const;
    // After some failures nothing works until the file is opened again, which repairs what it can.
    bool isBroken() const { return m_breakdown != 0; }

private:
    struct Close {
        void operator()(DB_ENV* environment) const;
        void operator()(DB* tree) const;
    };

    // Recovers the file from its log and opens it.
    void open();
    // The same with a copy of both.
    void openCopy();
    int openEnvironment(const std::string& directory);
    int openTree(const std::string& name, Mode mode);
    int reservePages(size_t size);
    void check(int code) const;
    void close();

    // Keeps other processes out. Children that are just being started hold the descriptor too, so
    // closing it would not be enough to let the file go.
    struct LockedDirectory {
        Descriptor descriptor;
        // Makes the directory when it is missing. Throws IOException, whose text begins with
        // `call`.
        void lock(const std::string& path, const std::string& call);
        ~LockedDirectory();
    };

    const std::string m_path;
    const Mode m_mode;
    const mode_t m_permissions;
    // How the texts of failures to open begin.
    const std::string m_call;
    // The log's.
    LockedDirectory m_log;
    // Why the library gave up. It tells only once.
    int m_breakdown = 0;
    std::unique_ptr<DB_ENV, Close> m_environment;
    std::unique_ptr<DB, Close> m_tree;
    // In place of both while the disk is full.
    std::unique_ptr<DB, Close> m_copy;
    // So many bytes of the file have their room on the disk.
    off_t m_reserved = 0;
};

}  // namespace zorv
