// const.h - the game's constant tables: built-in data on skills, maps, items and names.
//
// Each table has a header of its own. Short tables are written in its source file. The rows of the others are in a
// folder with the table's name, for example src/qv/const/skill/*.csv. Rows can be added as a new file, without
// editing the existing ones. tools/table/main.cpp describes the format; a duplicate row, or one that does not fit the
// record, stops the build with its file and line.
//
// Rows are records with named fields. Missing fields have their default value, and so do rows that are in no file.
// Ids from servers, files and other players are checked on arrival; an id out of range here is a fault of the caller,
// and returns an empty row. Functions never return null references. Any thread may read the tables.
#pragma once
#include "engine/text/text.h"

template <class Row, usize ROWS>
const Row & ConstGetRow(const Row (&rows)[ROWS], u32 id) {
    static constexpr Row EMPTY{};
    return VERIFY(id < ROWS) ? rows[id] : EMPTY;
}

struct ConstSpan {  // a list of row ids
    const u32 * ids = nullptr;
    u32 count = 0;
    constexpr explicit operator bool() const { return count != 0; }
    const u32 * begin() const { return ids; }
    const u32 * end() const { return ids + count; }
};

// Groups the rows of a table. `groupOf` returns a row's group, or GROUPS for none.
template <u32 GROUPS, u32 ROWS>
struct ConstGroups {
    u32 ids[ROWS] = {};
    u32 starts[GROUPS + 1] = {};

    template <class T>
    constexpr explicit ConstGroups(T groupOf) {
        u32 count = 0;
        for (u32 group = 0; group < GROUPS; ++group) {
            for (u32 row = 0; row < ROWS; ++row)
                if (groupOf(row) == group) ids[count++] = row;
            starts[group + 1] = count;
        }
    }
    ConstSpan Get(u32 group) const {
        if (!VERIFY(group < GROUPS)) return {};
        return {ids + starts[group], starts[group + 1] - starts[group]};
    }
};
