#include "base/archive/btree.h"

constexpr u32 NODE_RECORDS = 16;
constexpr u32 NODE_RECORDS_MIN = NODE_RECORDS / 2;  // but for the root

struct BTreeNode {
    u32 count;
    void * records[NODE_RECORDS + 1];        // one more than fits, for the moment before a split
    BTreeNode * children[NODE_RECORDS + 2];  // child i holds what comes before record i; all null in a leaf

    bool IsLeaf() const { return !children[0]; }
    void Insert(u32 at, void * record, BTreeNode * right);
    void Delete(u32 at);  // the record, and the child to its right
};

void BTreeNode::Insert(u32 at, void * record, BTreeNode * right) {
    MemMove(records + at + 1, records + at, (count - at) * sizeof(*records));
    MemMove(children + at + 2, children + at + 1, (count - at) * sizeof(*children));
    records[at] = record;
    children[at + 1] = right;
    ++count;
}

void BTreeNode::Delete(u32 at) {
    --count;
    MemMove(records + at, records + at + 1, (count - at) * sizeof(*records));
    MemMove(children + at + 1, children + at + 2, (count - at) * sizeof(*children));
}

static BTreeNode * NodeCreate() {
    return static_cast<BTreeNode *>(MemAlloc(sizeof(BTreeNode), MEM_FLAG_ZERO));
}

// How many records of the node come before the key; with `equalToo` also those that equal it.
static u32 NodeSearch(const BTreeNode * node, const void * key, BTreeCompare compare, uptr user,
                      bool equalToo) {
    u32 low = 0;
    for (u32 high = node->count; low < high;) {
        const u32 middle = (low + high) / 2;
        const i32 order = compare(key, node->records[middle], user);
        if (order > 0 || (equalToo && order == 0))
            low = middle + 1;
        else
            high = middle;
    }
    return low;
}

// --- inserting ---

// Cuts a node that holds one record too many in two equal halves around the record that goes up.
static BTreeNode * NodeSplit(BTreeNode * node, void ** up) {
    BTreeNode * right = NodeCreate();
    *up = node->records[NODE_RECORDS_MIN];
    right->count = NODE_RECORDS_MIN;
    MemCopy(right->records, node->records + NODE_RECORDS_MIN + 1, NODE_RECORDS_MIN * sizeof(*right->records));
    MemCopy(right->children, node->children + NODE_RECORDS_MIN + 1,
            (NODE_RECORDS_MIN + 1) * sizeof(*right->children));
    node->count = NODE_RECORDS_MIN;
    return right;
}

// Gives the new right half when the node was split, and the record that stands between the two.
static BTreeNode * NodeInsert(const BTree * tree, BTreeNode * node, void * record, void ** up) {
    const u32 at = NodeSearch(node, record, tree->compare, 0, true);
    BTreeNode * right = nullptr;
    if (node->IsLeaf()) {
        node->Insert(at, record, nullptr);
    } else {
        right = NodeInsert(tree, node->children[at], record, up);
        if (!right) return nullptr;
        node->Insert(at, *up, right);
    }
    return node->count > NODE_RECORDS ? NodeSplit(node, up) : nullptr;
}

void BTreeInsert(BTree * tree, const void * record) {
    ASSERT(!tree->iterators);
    void * copy = MemPoolAlloc(&tree->spares, tree->recordBytes, "BTreeSpare");
    MemCopy(copy, record, tree->recordBytes);
    if (!tree->root) tree->root = NodeCreate();
    void * up;
    BTreeNode * right = NodeInsert(tree, tree->root, copy, &up);
    if (!right) return;
    BTreeNode * root = NodeCreate();
    root->count = 1;
    root->records[0] = up;
    root->children[0] = tree->root;
    root->children[1] = right;
    tree->root = root;
}

// --- removing ---

static void BorrowFromLeft(BTreeNode * parent, u32 at) {
    BTreeNode * left = parent->children[at - 1];
    BTreeNode * child = parent->children[at];
    MemMove(child->children + 1, child->children, (child->count + 1) * sizeof(*child->children));
    MemMove(child->records + 1, child->records, child->count * sizeof(*child->records));
    ++child->count;
    child->records[0] = parent->records[at - 1];
    child->children[0] = left->children[left->count];
    parent->records[at - 1] = left->records[--left->count];
}

static void BorrowFromRight(BTreeNode * parent, u32 at) {
    BTreeNode * child = parent->children[at];
    BTreeNode * right = parent->children[at + 1];
    child->Insert(child->count, parent->records[at], right->children[0]);
    parent->records[at] = right->records[0];
    right->children[0] = right->children[1];
    right->Delete(0);
}

static void MergeWithRight(BTreeNode * parent, u32 at) {
    BTreeNode * child = parent->children[at];
    BTreeNode * right = parent->children[at + 1];
    child->Insert(child->count, parent->records[at], right->children[0]);
    MemCopy(child->records + child->count, right->records, right->count * sizeof(*child->records));
    MemCopy(child->children + child->count + 1, right->children + 1, right->count * sizeof(*child->children));
    child->count += right->count;
    parent->Delete(at);
    MemFree(right);
}

static void MendChild(BTreeNode * parent, u32 at) {
    if (parent->children[at]->count >= NODE_RECORDS_MIN) return;
    if (at && parent->children[at - 1]->count > NODE_RECORDS_MIN)
        BorrowFromLeft(parent, at);
    else if (at < parent->count && parent->children[at + 1]->count > NODE_RECORDS_MIN)
        BorrowFromRight(parent, at);
    else
        MergeWithRight(parent, at ? at - 1 : 0);
}

// Takes out one record that equals the key, or the first of all when the key is null.
static void * NodeRemove(const BTree * tree, BTreeNode * node, const void * key) {
    u32 at = key ? NodeSearch(node, key, tree->compare, 0, false) : 0;
    bool found = at < node->count && (!key || tree->compare(key, node->records[at], 0) == 0);
    if (node->IsLeaf()) {
        if (!found) return nullptr;
        void * record = node->records[at];
        node->Delete(at);
        return record;
    }
    void * record;
    if (key && found) {  // its successor takes its place
        record = node->records[at];
        node->records[at] = NodeRemove(tree, node->children[at + 1], nullptr);
        ++at;
    } else {
        record = NodeRemove(tree, node->children[at], key);
    }
    MendChild(node, at);
    return record;
}

void BTreeRemove(BTree * tree, const void * key) {
    ASSERT(!tree->iterators);
    if (!tree->root) return;
    void * record = NodeRemove(tree, tree->root, key);
    if (!tree->root->count) {
        BTreeNode * previous = tree->root;
        tree->root = previous->children[0];
        MemFree(previous);
    }
    if (record) MemPoolFree(&tree->spares, record);
}

// --- finding ---

void * BTreeFind(const BTree * tree, const void * key, BTreeCompare compare, uptr user) {
    for (const BTreeNode * node = tree->root; node;) {
        const u32 at = NodeSearch(node, key, compare, user, true);
        if (at && compare(key, node->records[at - 1], user) == 0) return node->records[at - 1];
        node = node->children[at];
    }
    return nullptr;
}

void * BTreeLowerBound(const BTree * tree, const void * key) {
    void * best = nullptr;
    for (const BTreeNode * node = tree->root; node;) {
        const u32 at = NodeSearch(node, key, tree->compare, 0, false);
        if (at < node->count) best = node->records[at];
        node = node->children[at];
    }
    return best;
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
    ASSERT(!tree->iterators);
    NodeDestroy(tree->root);
    tree->root = nullptr;
    MemPoolFreeAll(&tree->spares);
}

// --- walking ---

static void PushLastPath(BTreeIter * iter, BTreeNode * node) {
    for (; node; node = node->children[node->count]) {
        ASSERT(iter->depth < BTREE_DEPTH);
        iter->nodes[iter->depth] = node;
        iter->cursors[iter->depth++] = node->count;
    }
}

void * BTreeIterLast(BTreeIter * iter, BTree * tree) {
    BTreeIterRelease(iter);
    if (!tree->root) return nullptr;
    iter->tree = tree;
    ++tree->iterators;
    PushLastPath(iter, tree->root);
    return BTreeIterPrev(iter);
}

void * BTreeIterPrev(BTreeIter * iter) {
    while (iter->depth && !iter->cursors[iter->depth - 1]) --iter->depth;
    if (!iter->depth) return nullptr;
    BTreeNode * node = iter->nodes[iter->depth - 1];
    const u32 at = --iter->cursors[iter->depth - 1];
    PushLastPath(iter, node->children[at]);
    return node->records[at];
}

void BTreeIterRelease(BTreeIter * iter) {
    if (iter->tree) --iter->tree->iterators;
    iter->tree = nullptr;
    iter->depth = 0;
}
