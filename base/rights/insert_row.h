#pragma once

#include <concepts>
#include <string_view>

#include "base/system/sqlite.h"

namespace zorv::sam {

// Binds `values`, which are texts and integers, to an "insert" statement and executes it.
template <class... Values>
void insertRow(Sqlite::Statement& statement, const Values&... values) {
    int index = 0;
    const auto bind = [&]<class Value>(const Value& value) {
        if constexpr (std::integral<Value>)
            statement.bindInt64(++index, value);
        else
            statement.bindText(++index, value);
    };
    (bind(values), ...);
    statement.execute();
}

}  // namespace zorv::sam
