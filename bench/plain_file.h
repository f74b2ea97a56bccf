// A file of Berkeley DB that is read with the library's own calls: the yardstick of the cache.
#pragma once

#include <cstdlib>
#include <string>
#include <string_view>

#include "base/object/btree_file.h"

namespace zorv {

class PlainFile final {
public:
    explicit PlainFile(const std::string& path) : m_file(path, BTreeFile::Mode::truncate, 0600) {}

    void put(std::string_view key, std::string_view value) {
        DBT keyItem = lend(key), valueItem = lend(value);
        if (m_file->put(m_file.get(), nullptr, &keyItem, &valueItem, 0) != 0) abort();
    }
    std::string get(std::string_view key) {
        DBT keyItem = lend(key), valueItem{};
        if (m_file->get(m_file.get(), nullptr, &keyItem, &valueItem, 0) != 0) abort();
        return {static_cast<const char*>(valueItem.data), valueItem.size};
    }
    // In the order of the keys.
    template <class Visit>
    void forEachValue(const Visit& visit) {
        DBC* cursor = nullptr;
        if (m_file->cursor(m_file.get(), nullptr, &cursor, 0) != 0) abort();
        for (DBT key{}, value{}; cursor->get(cursor, &key, &value, DB_NEXT) == 0;)
            visit(std::string_view(static_cast<const char*>(value.data), value.size));
        cursor->close(cursor);
    }

private:
    static DBT lend(std::string_view bytes) {
        DBT item{};
        item.data = const_cast<char*>(bytes.data());
        item.size = bytes.size();
        return item;
    }

    BTreeFile m_file;
};

}  // namespace zorv
