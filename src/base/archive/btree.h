// btree.h - an ordered set of small records of one size.
//
// The archive keeps its free space in two of these, ordered by offset and by size. The tree copies each
// record into storage of its own; a pointer that it gives stays valid until that record is removed. The
// caller may read records, and change only fields that do not order them. Equal records may stand side by
// side. No lock: the owner serialises its calls.
//
// A comparison gives less than 0 when the key comes before the record, 0 when they are equal, and more than 0
// when it comes after. A look-up may bring one of its own that orders the records alike.
#pragma once
#include "base/rtl/mem.h"

using BTreeCompare = i32 (*)(const void * key, const void * record, uptr user);

struct BTreeNode;

struct BTree {
    BTreeNode * root = nullptr;
    BTreeCompare compare = nullptr;  // called with user 0
    MemPool spares;                  // storage of the records
    u32 recordBytes = 0;
    u32 iterators = 0;  // while any is attached, the tree must not change
};

void BTreeInit(BTree * tree, BTreeCompare compare, u32 recordBytes);
void BTreeInsert(BTree * tree, const void * record);  // behind the records that it equals
void BTreeRemove(BTree * tree, const void * key);     // one equal record, if there is any
void BTreeClear(BTree * tree);
inline void BTreeDestroy(BTree * tree) { BTreeClear(tree); }
void * BTreeFind(const BTree * tree, const void * key, BTreeCompare compare, uptr user = 0);
void * BTreeLowerBound(const BTree * tree, const void * key);  // the first that does not come before the key

constexpr u32 BTREE_DEPTH = 12;  // 8 records a node at least: more than any memory holds

struct BTreeIter {  // walks from the greatest record down
    BTree * tree = nullptr;
    u32 depth = 0;
    BTreeNode * nodes[BTREE_DEPTH];
    u32 cursors[BTREE_DEPTH];  // records of that node that are still to come
};

void * BTreeIterLast(BTreeIter * iter, BTree * tree);  // attaches; null, and detached, for an empty tree
void * BTreeIterPrev(BTreeIter * iter);                // null at the end
void BTreeIterRelease(BTreeIter * iter);
