// btree.h - a B-tree: an ordered set of small records of the same size.
//
// The archive stores its free space in two of them, ordered by offset and by size. The tree copies each record; the
// pointers that it returns are valid until that record is removed. Callers may only change fields that do not affect
// the order. Equal records are allowed. Not thread-safe.
//
// A comparison returns less than 0 if the key comes before the record, 0 if they are equal, and more than 0 if it
// comes after. BTreeFind takes its own comparison, which must be consistent with the tree's order.
#pragma once
#include "base/rtl/mem.h"

using BTreeCompare = i32 (*)(const void * key, const void * record, uptr userData);

struct BTreeNode;

struct BTree {
    BTreeNode * root = nullptr;
    BTreeCompare compare = nullptr;  // `userData` is 0
    MemPool recordPool;
    u32 recordBytes = 0;
    u32 iteratorCount = 0;  // number of active iterators; the tree must not change meanwhile
};

void BTreeInit(BTree * tree, BTreeCompare compare, u32 recordBytes);
void BTreeInsert(BTree * tree, const void * record);  // after any equal records
void BTreeRemove(BTree * tree, const void * key);     // removes one equal record, if there is one
void BTreeClear(BTree * tree);
inline void BTreeDestroy(BTree * tree) { BTreeClear(tree); }
void * BTreeFind(const BTree * tree, const void * key, BTreeCompare compare, uptr userData = 0);
// The first record that does not come before the key; null: none.
void * BTreeLowerBound(const BTree * tree, const void * key);

constexpr u32 BTREE_MAX_DEPTH = 12;  // with at least 8 records per node, enough for any amount of memory

struct BTreeIter {  // iterates in descending order
    BTree * tree = nullptr;
    u32 depth = 0;
    BTreeNode * nodes[BTREE_MAX_DEPTH];
    u32 cursors[BTREE_MAX_DEPTH];  // number of records of each node that have not been visited yet
};

void * BTreeIterLast(BTreeIter * iter, BTree * tree);  // returns null if the tree is empty
void * BTreeIterPrev(BTreeIter * iter);                // null at the end
void BTreeIterRelease(BTreeIter * iter);
