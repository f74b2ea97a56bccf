// A B-tree file of Berkeley DB that survives killed processes and power cuts.
//
// Changes are first written to a log, in the directory PATH.log beside the file. Opening the file
// replays the changes that it lacks. One process at a time has the file and its log open, and the
// caller must let only one thread at a time use this object.
//
// Reading never needs free disk space: space for the file's pages is reserved before each change.
// When the disk is too full to open the file, a copy in memory is read until there is space again.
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

    // Opens the file. Throws BadDataException when the file or its log is damaged, and IOException
    // for any other failure.
    BTreeFile(const std::string& path, Mode mode, mode_t permissions);
    BTreeFile(const BTreeFile&) = delete;
    BTreeFile& operator=(const BTreeFile&) = delete;

    // Removes the file and its log. Returns whether the file was there; throws IOException.
    static bool remove(const std::string& path);

    // The Berkeley DB handle. Each change made through it is a transaction, and survives the end of
    // the process once the call has returned.
    DB* get() const { return m_copy ? m_copy.get() : m_tree.get(); }
    DB* operator->() const { return get(); }

    // Reserves disk space for a change that adds about `size` bytes; call it before each change.
    // Returns 0 or a Berkeley DB error code, and throws as the constructor does.
    int prepareChange(size_t size);

    // Forces the log to disk, so that all changes survive a power cut. Returns 0 or an error code.
    int syncLog() { return m_environment->log_flush(m_environment.get(), nullptr); }
    // Like `syncLog`, and also writes all changes into the file. That shortens the log and speeds
    // up the next opening.
    int checkpoint();
    // How many bytes the log has grown since the last checkpoint. A change logs far more than its
    // key and value.
    uint64_t logGrowth() const;

    // Throws the exception for the error `code`, of the same classes as the constructor. The
    // message begins with `call`.
    [[noreturn]] void fail(const std::string& call, int code) const;
    // Whether Berkeley DB has given up after a failure. Nothing works then until the file is opened
    // again, which repairs what it can.
    bool isBroken() const { return m_breakdown != 0; }

private:
    struct Close {
        void operator()(DB_ENV* environment) const;
        void operator()(DB* tree) const;
    };

    // Recovers the file from its log and opens it.
    void open();
    // Recovers and opens a copy of the file and its log in memory.
    void openCopy();
    int openEnvironment(const std::string& directory);
    int openTree(const std::string& name, Mode mode);
    int reservePages(size_t size);
    void check(int code) const;
    void close();

    // An exclusive lock on a directory, which keeps other processes out. It is released explicitly,
    // because a child that is just being started also holds the descriptor and would keep the lock.
    struct LockedDirectory {
        Descriptor descriptor;
        // Locks the directory, and creates it when it is missing. Throws IOException with a message
        // that begins with `call`.
        void lock(const std::string& path, const std::string& call);
        ~LockedDirectory();
    };

    const std::string m_path;
    const Mode m_mode;
    const mode_t m_permissions;
    // The beginning of the messages about failures to open the file.
    const std::string m_call;
    // The directory of the log.
    LockedDirectory m_log;
    // The error that made Berkeley DB give up, which it reports only once; 0 while all is well.
    int m_breakdown = 0;
    std::unique_ptr<DB_ENV, Close> m_environment;
    std::unique_ptr<DB, Close> m_tree;
    // Takes the place of `m_environment` and `m_tree` while the disk is full.
    std::unique_ptr<DB, Close> m_copy;
    // How many bytes of disk space are reserved for the file.
    off_t m_reserved = 0;
};

}  // namespace zorv
