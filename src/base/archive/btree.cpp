/*
 * Keeps an ordered set of fixed-size records in a B-tree whose nodes hold pointers to pooled
 * copies. Because only pointers move when nodes split, borrow or merge, a record keeps its address
 * until it is removed. Inserting and removing descend recursively to a leaf and repair nodes that
 * became too full or too small on the way back, so all leaves stay at the same depth. Searches
 * descend in a loop. An iterator keeps its path in a stack of nodes, so the tree must not change
 * before the iterator is released.
 */
#include "base/archive/btree.h"
#include <algorithm>

// Splitting and merging fit these limits exactly: 17 records split into 8 + 1 + 8, and a node with
// 7 merges with one of 8 and the parent's record between them into 16.
constexpr u32 MAX_NODE_RECORDS = 16;
constexpr u32 MIN_NODE_RECORDS = MAX_NODE_RECORDS / 2;  // except in the root

// A node with children has count + 1 of them, and slots beyond that may hold stale pointers.
// Records belong to the tree's pool, so freeing a node does not free them.
struct BTreeNode {
    u32 count;
    void * records[MAX_NODE_RECORDS + 1];  // temporarily one more than the maximum, until the node is split
    // Child i contains the records before record i; null in leaves.
    BTreeNode * children[MAX_NODE_RECORDS + 2];

    bool IsLeaf() const { return !children[0]; }
    void Insert(u32 index, void * record, BTreeNode * right = nullptr);
    void Delete(u32 index);  // removes the record and the child to its right
};

void BTreeNode::Insert(u32 index, void * record, BTreeNode * right) {
    MemMove(records + index + 1, records + index, (count - index) * sizeof(*records));
    // The child at `index` stays in place, because it still contains the records before the new
    // one.
    MemMove(children + index + 2, children + index + 1, (count - index) * sizeof(*children));
    records[index] = record;
    children[index + 1] = right;
    ++count;
}

void BTreeNode::Delete(u32 index) {
    --count;
    MemMove(records + index, records + index + 1, (count - index) * sizeof(*records));
    // Only the pointer is dropped, so the caller must have moved or merged that child's content
    // first.
    MemMove(children + index + 1, children + index + 2, (count - index) * sizeof(*children));
}

static BTreeNode * NodeCreate() {
    return static_cast<BTreeNode *>(MemAlloc(sizeof(BTreeNode), MEM_FLAG_ZERO));
}

// Returns the index of the first record that does not come before the key.
static u32 NodeLowerBound(const BTreeNode * node, const void * key, BTreeCompare compare) {
    const auto isBeforeKey = [&](const void * record) { return compare(key, record, 0) > 0; };
    const auto * end = node->records + node->count;
    return static_cast<u32>(std::partition_point(node->records, end, isBeforeKey) - node->records);
}

// Returns the index of the first record that comes after the key.
static u32 NodeUpperBound(const BTreeNode * node, const void * key, BTreeCompare compare, uptr userData = 0) {
    // Equal records count as not after the key. With records 3, 5, 5, 8 and key 5 this gives index
    // 3, whereas NodeLowerBound gives 1.
    const auto isNotAfterKey = [&](const void * record) { return compare(key, record, userData) >= 0; };
    const auto * end = node->records + node->count;
    return static_cast<u32>(std::partition_point(node->records, end, isNotAfterKey) - node->records);
}

// --- inserting ---

// Splits an overfull node into two equal halves. `median` receives the record between them, which moves to the
// parent.
static BTreeNode * NodeSplit(BTreeNode * node, void ** median) {
    BTreeNode * right = NodeCreate();
    *median = node->records[MIN_NODE_RECORDS];
    right->count = MIN_NODE_RECORDS;
    MemCopy(right->records, node->records + MIN_NODE_RECORDS + 1, MIN_NODE_RECORDS * sizeof(*right->records));
    // There is one more child than records: children 9 to 17 go to the right half, and 0 to 8
    // stay. In a leaf this copies nulls.
    MemCopy(right->children, node->children + MIN_NODE_RECORDS + 1,
            (MIN_NODE_RECORDS + 1) * sizeof(*right->children));
    node->count = MIN_NODE_RECORDS;
    return right;
}

// Returns the new right half if the node was split, else null. `median` receives the record between the halves.
static BTreeNode * NodeInsert(const BTree * tree, BTreeNode * node, void * record, void ** median) {
    const u32 index = NodeUpperBound(node, record, tree->compare);
    BTreeNode * right = nullptr;
    if (node->IsLeaf()) {
        node->Insert(index, record);
    } else {
        right = NodeInsert(tree, node->children[index], record, median);
        if (!right) return nullptr;
        // `median` is used twice: here it holds the record that came up from the child, and a
        // split of this node then overwrites it with its own.
        node->Insert(index, *median, right);
    }
    return node->count > MAX_NODE_RECORDS ? NodeSplit(node, median) : nullptr;
}

void BTreeInsert(BTree * tree, const void * record) {
    ASSERT(!tree->iteratorCount);
    void * copy = MemPoolAlloc(&tree->recordPool, tree->recordBytes, "BTreeSpare");
    MemCopy(copy, record, tree->recordBytes);
    if (!tree->root) tree->root = NodeCreate();
    void * median;
    BTreeNode * right = NodeInsert(tree, tree->root, copy, &median);
    if (!right) return;
    // The root was split. A new root above both halves is the only way the tree gets deeper, which
    // keeps all leaves at the same depth.
    BTreeNode * root = NodeCreate();
    root->count = 1;
    root->records[0] = median;
    root->children[0] = tree->root;
    root->children[1] = right;
    tree->root = root;
}

// --- removing ---

static void BorrowFromLeft(BTreeNode * parent, u32 index) {
    // Records rotate through the parent to keep the order: the separator moves down to the front
    // of the child, and the last record of the left sibling replaces it. That sibling's last child
    // moves along, and must be read before its count is reduced.
    BTreeNode * left = parent->children[index - 1];
    BTreeNode * child = parent->children[index];
    MemMove(child->children + 1, child->children, (child->count + 1) * sizeof(*child->children));
    MemMove(child->records + 1, child->records, child->count * sizeof(*child->records));
    ++child->count;
    child->records[0] = parent->records[index - 1];
    child->children[0] = left->children[left->count];
    parent->records[index - 1] = left->records[--left->count];
}

static void BorrowFromRight(BTreeNode * parent, u32 index) {
    BTreeNode * child = parent->children[index];
    BTreeNode * right = parent->children[index + 1];
    child->Insert(child->count, parent->records[index], right->children[0]);
    parent->records[index] = right->records[0];
    // Delete removes record 0 and child 1. Child 0 has already moved to the other node, so child 1
    // is first copied to its place.
    right->children[0] = right->children[1];
    right->Delete(0);
}

static void MergeWithRight(BTreeNode * parent, u32 index) {
    BTreeNode * child = parent->children[index];
    BTreeNode * right = parent->children[index + 1];
    child->Insert(child->count, parent->records[index], right->children[0]);
    MemCopy(child->records + child->count, right->records, right->count * sizeof(*child->records));
    MemCopy(child->children + child->count + 1, right->children + 1, right->count * sizeof(*child->children));
    child->count += right->count;
    parent->Delete(index);
    MemFree(right);
}

// Restores the minimum after the child has lost at most one record. Borrowing leaves the parent's
// count unchanged; merging takes one record from the parent, which may then be too small itself
// and is handled one level up.
static void RebalanceChild(BTreeNode * parent, u32 index) {
    if (parent->children[index]->count >= MIN_NODE_RECORDS) return;
    if (index && parent->children[index - 1]->count > MIN_NODE_RECORDS)
        BorrowFromLeft(parent, index);
    else if (index < parent->count && parent->children[index + 1]->count > MIN_NODE_RECORDS)
        BorrowFromRight(parent, index);
    else
        MergeWithRight(parent, index ? index - 1 : 0);
}

static constexpr const void * SMALLEST_RECORD = nullptr;  // instead of a key
// Removes and returns one record that equals the key.
static void * NodeRemove(const BTree * tree, BTreeNode * node, const void * key) {
    // Without a key, index 0 is taken at each level, which leads to the leftmost leaf and its
    // first record.
    u32 index = key ? NodeLowerBound(node, key, tree->compare) : 0;
    bool isMatch = index < node->count && (!key || tree->compare(key, node->records[index], 0) == 0);
    if (node->IsLeaf()) {
        if (!isMatch) return nullptr;
        void * record = node->records[index];
        node->Delete(index);
        return record;
    }
    void * record;
    if (key && isMatch) {  // replaced by its successor
        record = node->records[index];
        // The record cannot simply be deleted here, since it separates two children. The smallest
        // record to its right can replace it without breaking the order, and always comes from a
        // leaf.
        node->records[index] = NodeRemove(tree, node->children[index + 1], SMALLEST_RECORD);
        // The successor came from the child to the right, so that is the one to rebalance.
        ++index;
    } else {
        record = NodeRemove(tree, node->children[index], key);
    }
    RebalanceChild(node, index);
    return record;
}

void BTreeRemove(BTree * tree, const void * key) {
    ASSERT(!tree->iteratorCount);
    if (!tree->root) return;
    void * record = NodeRemove(tree, tree->root, key);
    // The root has no minimum, but it can become empty: after its last two children merge, the
    // merged node becomes the root. An empty leaf has no child, so the root becomes null.
    if (!tree->root->count) {
        BTreeNode * oldRoot = tree->root;
        tree->root = oldRoot->children[0];
        MemFree(oldRoot);
    }
    // Freed only after the last comparison, so `key` may point into the record that is being
    // removed.
    if (record) MemPoolFree(&tree->recordPool, record);
}

// --- finding ---

void * BTreeFind(const BTree * tree, const void * key, BTreeCompare compare, uptr userData) {
    for (const BTreeNode * node = tree->root; node;) {
        const u32 index = NodeUpperBound(node, key, compare, userData);
        // If a record in this node matches, the last match is directly before the upper bound.
        // Otherwise any match can only be in the child at `index`.
        if (index && compare(key, node->records[index - 1], userData) == 0) return node->records[index - 1];
        node = node->children[index];
    }
    return nullptr;
}

void * BTreeLowerBound(const BTree * tree, const void * key) {
    void * lowerBound = nullptr;
    for (const BTreeNode * node = tree->root; node;) {
        const u32 index = NodeLowerBound(node, key, tree->compare);
        // Only a candidate: the child to its left may contain an earlier record that also
        // qualifies, so the search continues down to a leaf even after an equal record.
        if (index < node->count) lowerBound = node->records[index];
        node = node->children[index];
    }
    return lowerBound;
}

// --- the whole tree ---

void BTreeInit(BTree * tree, BTreeCompare compare, u32 recordBytes) {
    *tree = {};
    tree->compare = compare;
    tree->recordBytes = recordBytes;
}

static void NodeDestroy(BTreeNode * node) {
    if (!node) return;
    for (u32 i = 0; i <= node->count; ++i) NodeDestroy(node->children[i]);
    MemFree(node);
}

void BTreeClear(BTree * tree) {
    ASSERT(!tree->iteratorCount);
    NodeDestroy(tree->root);
    tree->root = nullptr;
    // Frees the records of all nodes at once, which is why NodeDestroy ignores them.
    MemPoolFreeAll(&tree->recordPool);
}

// --- iterating ---

static void PushRightmostPath(BTreeIter * iter, BTreeNode * node) {
    // Stacks the node and its last descendants, with all their records still unvisited. The leaf
    // ends up on top, so its records come first.
    for (; node; node = node->children[node->count]) {
        ASSERT(iter->depth < BTREE_MAX_DEPTH);
        iter->nodes[iter->depth] = node;
        iter->cursors[iter->depth++] = node->count;
    }
}

void * BTreeIterLast(BTreeIter * iter, BTree * tree) {
    // Allows reusing an active iterator without counting it twice. It must have been initialized,
    // because its `tree` is read.
    BTreeIterRelease(iter);
    if (!tree->root) return nullptr;
    iter->tree = tree;
    ++tree->iteratorCount;
    PushRightmostPath(iter, tree->root);
    return BTreeIterPrev(iter);
}

void * BTreeIterPrev(BTreeIter * iter) {
    while (iter->depth && !iter->cursors[iter->depth - 1]) --iter->depth;
    // Reaching the end does not release the iterator; the tree stays locked against changes until
    // BTreeIterRelease.
    if (!iter->depth) return nullptr;
    BTreeNode * node = iter->nodes[iter->depth - 1];
    const u32 index = --iter->cursors[iter->depth - 1];
    // The records in the child before this record come next in descending order, so its path is
    // stacked now. This node stays below it and continues when the child is done.
    PushRightmostPath(iter, node->children[index]);
    return node->records[index];
}

void BTreeIterRelease(BTreeIter * iter) {
    if (iter->tree) --iter->tree->iteratorCount;
    iter->tree = nullptr;
    iter->depth = 0;
}
