/*
 * Checks a B-tree of fixed-size records against a std::multimap, then the order of equal keys and
 * the refusal of changes during iteration. The key alone decides the order of records, while the
 * serial tells equal keys apart. Tests read a tree back through Walk, which has to release its
 * iterator before the tree can change again.
 */
#include "base/archive/btree.h"
#include "testlib/test.h"
#include <map>

struct Record {
    u32 key;
    u32 serial;
};

static i32 CompareKeys(const void * key, const void * record, uptr) {
    const u32 a = static_cast<const Record *>(key)->key, b = static_cast<const Record *>(record)->key;
    // Yields -1, 0 or 1. A plain difference would wrap: 1 - 4294967295 is 2 in u32, which would
    // put 1 after the largest key.
    return (a > b) - (a < b);
}

static std::vector<Record> Walk(BTree * tree) {  // in ascending order
    std::vector<Record> records;
    BTreeIter iter;
    for (auto * record = static_cast<Record *>(BTreeIterLast(&iter, tree)); record;
         record = static_cast<Record *>(BTreeIterPrev(&iter)))
        records.insert(records.begin(), *record);
    BTreeIterRelease(&iter);
    return records;
}

// Compared with a multimap, which also keeps equal keys in insertion order.
TEST(BTree, MatchesMultimap) {
    TestRandom random;
    // With 20 keys there are many duplicates, with 3000 far fewer.
    for (const u32 keys : {20u, 3000u}) {
        BTree tree;
        std::multimap<u32, u32> model;
        BTreeInit(&tree, CompareKeys, sizeof(Record));
        for (u32 i = 0; i < 12000; ++i) {
            // In each cycle of 4000 steps the tree grows with 70% insertions for 2500 steps, then
            // shrinks with 30%, so that nodes are both filled and emptied.
            const bool growing = i % 4000 < 2500;
            const Record record = {random.Below(keys), i};
            if (random.Below(10) < (growing ? 7u : 3u)) {
                BTreeInsert(&tree, &record);
                model.emplace(record.key, record.serial);
            } else {
                BTreeRemove(&tree, &record);
                // The multimap may return any of several equal records, so the full comparison
                // below checks keys and not serials.
                if (const auto existing = model.find(record.key); existing != model.end())
                    model.erase(existing);
            }
            const auto atLeast = model.lower_bound(record.key);
            const auto * bound = static_cast<const Record *>(BTreeLowerBound(&tree, &record));
            ASSERT_EQ(bound != nullptr, atLeast != model.end());
            if (bound) ASSERT_EQ(bound->key, atLeast->first);
            ASSERT_EQ(BTreeFind(&tree, &record, CompareKeys) != nullptr, model.contains(record.key));
            // Walk takes quadratic time because it inserts at the front, so the full comparison is
            // made only on every 500th step.
            if (i % 500) continue;
            const std::vector<Record> records = Walk(&tree);
            ASSERT_EQ(records.size(), model.size());
            u32 index = 0;
            for (const auto & [key, serial] : model) ASSERT_EQ(records[index++].key, key);
        }
        BTreeClear(&tree);
        EXPECT_TRUE(Walk(&tree).empty());
    }
}

TEST(BTree, EqualRecordsKeepInsertionOrder) {
    BTree tree;
    BTreeInit(&tree, CompareKeys, sizeof(Record));
    for (u32 i = 0; i < 300; ++i) {
        const Record record = {i % 3, i};
        BTreeInsert(&tree, &record);
    }
    const std::vector<Record> records = Walk(&tree);
    ASSERT_EQ(records.size(), 300u);
    // Walk returns sorted keys, so equal ones are neighbours. Key 0 must show serials 0, 3, 6 and
    // so on.
    for (u32 i = 1; i < records.size(); ++i)
        if (records[i].key == records[i - 1].key) ASSERT_LT(records[i - 1].serial, records[i].serial);
    BTreeClear(&tree);
}

TEST(BTree, RejectsChangesDuringIteration) {
    BTree tree;
    const Record record = {1, 1};
    BTreeInit(&tree, CompareKeys, sizeof(Record));
    BTreeInsert(&tree, &record);
    BTreeIter iter;
    BTreeIterLast(&iter, &tree);
    EXPECT_ASSERT(BTreeInsert(&tree, &record));
    EXPECT_ASSERT(BTreeRemove(&tree, &record));
    EXPECT_ASSERT(BTreeClear(&tree));
    // Without this release the final clear would assert like the one above.
    BTreeIterRelease(&iter);
    BTreeClear(&tree);
}
