// A B-tree file of Berkeley DB that survives killed processes and power cuts.
//
// Changes go to a log first, in the directory PATH.log beside the file. Opening the file makes up
// for what it lacks. File and log belong to one process at a time, and there the caller sees to it
// that one thread at a time uses them.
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
    DB* get() const { return m_tree.get(); }
    DB* operator->() const { return m_tree.get(); }

    // Makes all changes safe from a power cut. Returns 0 or the library's code.
    int syncLog() { return m_environment->log_flush(m_environment.get(), nullptr); }
    // The same, and brings the file up to date: the log becomes short, and the next opening fast.
    int checkpoint() { return m_environment->txn_checkpoint(m_environment.get(), 0, 0, 0); }

    // Throws as the constructor does. The text begins with `call` and tells what the code means.
    [[noreturn]] void fail(const std::string& call, int code) const;
    // After some failures nothing works until the file is opened again, which repairs what it can.
    bool isBroken() const { return m_breakdown != 0; }

private:
    struct Close {
        void operator()(DB_ENV* environment) const;
        void operator()(DB* tree) const;
    };

    int openEnvironment(const std::string& directory);
    int openTree(const std::string& name, Mode mode, mode_t permissions);

    // Keeps other processes out. Children that are just being started hold the descriptor too, so
    // closing it would not be enough to let the file go.
    struct LockedDirectory {
        Descriptor descriptor;
        // Makes the directory when it is missing. Throws IOException, whose text begins with
        // `call`.
        void lock(const std::string& path, const std::string& call);
        ~LockedDirectory();
    };

    // The log's.
    LockedDirectory m_log;
    // Why the library gave up. It tells only once.
    int m_breakdown = 0;
    std::unique_ptr<DB_ENV, Close> m_environment;
    std::unique_ptr<DB, Close> m_tree;
};

}  // namespace zorv
