#include "base/object/dump.h"

#include <sys/stat.h>

#include <algorithm>
#include <ostream>
#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/guid.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/object/object.h"

namespace zorv {

static LogCategory logger("util.dbstore");

namespace {

constexpr char RULE[] = "--------------------------------------------------------------";

bool isIndex(const DBStore& store) { return store.path().find(".idx") != std::string::npos; }

void writeTitle(std::ostream& out, const DBStore& store) {
    out << RULE << "\nDumping " << store.path() << '\n' << RULE << '\n';
}

// Writes a refusal and returns true when the store's objects are encrypted.
bool refuseEncrypted(std::ostream& out, const DBStore& store) {
    if (isIndex(store) || !store.hasEncryptionMarker()) return false;
    out << "Cannot run stowmir on an encrypted cache " << store.path() << '\n';
    return true;
}

void writeGuid(std::ostream& out, std::string_view value) {
    out << "   Value: " << Guid::fromRawString(value).toDN() << '\n';
}

void writeObject(std::ostream& out, const ADObject& object) {
    object.dump(out);
    out << RULE << '\n';
}

// The most entries that a file of the store's size can hold.
int mostEntries(DBStore store) {
    store.sync();
    const std::string path = store.path();
    struct stat status;
    if (stat(path.c_str(), &status) != 0) {
        const int error = errno;
        throw IOException(VS("stat(%s) failed: ", path.c_str()) + safeStrerror(error), error);
    }
    return static_cast<int>(std::max<off_t>(status.st_size / 16, 10));
}

void dumpEntries(std::ostream& out, const DBStore& store, bool quiet) {
    const bool index = isIndex(store);
    const int limit = mostEntries(store);
    int number = 0;
    for (DBIterator entry = store.iterator(); entry.isValid();) {
        const std::string key = entry.key();
        std::string value = entry.next();
        ++number;
        if (!quiet)
            out << "Key[" << number << "]: " << (index ? key : Guid::fromRawString(key).toDN())
                << '\n';
        if (index) {
            if (!quiet) writeGuid(out, value);
        } else {
            const ADObject object = ADObject::fromSerialized(std::move(value));
            object.deSerialize();
            if (!quiet) writeObject(out, object);
        }
        if (number > limit)
            throw IOException(
                VS("Iterated %d times, assuming %s is corrupt", number, store.path().c_str()));
    }
}

}  // namespace

void dumpOneDB(std::ostream& out, const DBStore& store, bool quiet) {
    LOG(logger, DEBUG, "Dumping all cache in DB %s.", store.path().c_str());
    try {
        if (!quiet) writeTitle(out, store);
        if (refuseEncrypted(out, store)) return;
        dumpEntries(out, store, quiet);
        if (!quiet) out << "\n\n\n";
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Error(rc=%d) while dumping cache db: %s", error.rc(), error.what());
        out << "Error while dumping cache db: " << error.what() << "\n\n";
        throw BadDataException(error.what(), error.rc());
    }
}

void dumpKeyOneDB(std::ostream& out, const DBStore& store, std::string_view keyText) {
    LOG(logger, DEBUG, "Dumping cache item with key value (%s) in DB %s.",
        std::string(keyText).c_str(), store.path().c_str());
    const bool isGuid = keyText.starts_with('<') && keyText.find(';') != keyText.npos;
    const auto value = store.fetch(isGuid ? Guid(keyText).bytes() : keyText);
    if (!value) return;
    writeTitle(out, store);
    if (isIndex(store)) {
        writeGuid(out, *value);
        const std::string objectKey = Guid::fromRawString(*value).toDN() + ";";
        for (const char* cache : {"/var/velmorix/dc.cache", "/var/velmorix/gc.cache"})
            dumpKeyOneDB(out, std::string(cache), objectKey);
    } else if (!refuseEncrypted(out, store)) {
        writeObject(out, ADObject::fromSerialized(*value));
    }
    out << '\n';
}

static std::vector<DBStore> chosenStores(const std::string& path) {
    if (path.empty()) return DBStore::getAll();
    const auto store = DBStore::getDB(path);
    return store ? std::vector{*store} : std::vector<DBStore>();
}

void dumpOneDB(std::ostream& out, const std::string& path, bool quiet) {
    for (const DBStore& store : chosenStores(path)) dumpOneDB(out, store, quiet);
}

void dumpKeyOneDB(std::ostream& out, const std::string& path, std::string_view keyText) {
    for (const DBStore& store : chosenStores(path)) dumpKeyOneDB(out, store, keyText);
}

}  // namespace zorv
