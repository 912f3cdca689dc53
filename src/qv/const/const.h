// const.h - the game's constant tables: what the program itself knows of skills, places, items and names.
//
// Each table has a header of its own. Short ones stand beside it in code. The rows of the others stand in a folder
// of the table's name, src/qv/const/skill/*.csv, one file a topic: whoever needs rows brings a file, and changes
// nobody else's. tools/table/main.cpp tells how such a file is written; a row given twice, or one that the record
// cannot hold, stops the build with its file and line.
//
// Rows are records with named fields. What a row does not say is the field's default, and so is all of a row that
// no file has. Ids are checked where they arrive (from servers, files, other players); one that is out of range here
// is a fault of the caller, and reads as such an empty row. Nothing is ever null. Any thread may read.
#pragma once
#include "engine/text/text.h"

template <class Row, usize ROWS>
const Row & ConstRow(const Row (&rows)[ROWS], u32 id) {
    static constexpr Row EMPTY{};
    return VERIFY(id < ROWS) ? rows[id] : EMPTY;
}

struct ConstSpan {  // some ids of a table
    const u32 * ids = nullptr;
    u32 count = 0;
    constexpr explicit operator bool() const { return count != 0; }
    const u32 * begin() const { return ids; }
    const u32 * end() const { return ids + count; }
};

// The rows of a table by what they belong to. `groupOf` gives a row's group, or GROUPS for none.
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
