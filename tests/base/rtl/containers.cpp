// Random operations on the containers, compared with those of the standard library.
#include "base/rtl/bitarray.h"
#include "base/rtl/fifo.h"
#include "base/rtl/hash.h"
#include "base/rtl/list.h"
#include "base/rtl/priq.h"
#include "base/rtl/ring.h"
#include "base/rtl/tilegrid.h"
#include "testlib/test.h"
#include <algorithm>
#include <map>
#include <memory>
#include <queue>
#include <set>
#include <vector>

TEST(Array, GrowsByDoublingThenByChunks) {
    // From 900, a need of 950 adds one chunk and gives 964, while 1000 exceeds that and gives the
    // next multiple of 64, 1024. From 8, doubling to 16 is enough for 10 but not for 100, which is
    // allocated exactly. In the last row the chunk itself doubles, so 1024 grows by 128.
    static constexpr struct {
        u32 required, capacity, chunk, expected, chunkAfter;
    } CASES[] = {
        {5, 0, 64, 5, 64},           {10, 8, 64, 16, 64},       {100, 8, 64, 100, 64},
        {950, 900, 64, 964, 64},     {1000, 900, 64, 1024, 64}, {1100, 1000, 64, 1152, 64},
        {1030, 1024, 64, 1152, 128},
    };
    for (const auto & c : CASES) {
        u32 chunk = c.chunk;
        EXPECT_EQ(ArrayCalcAlloc(c.required, c.capacity, &chunk), c.expected) << c.required;
        EXPECT_EQ(chunk, c.chunkAfter) << c.required;
    }
}

TEST(Array, MatchesVector) {
    TestRandom random;
    TArray<u32> array;
    std::vector<u32> model;
    for (u32 step = 0; step < 200000; ++step) {
        const u32 value = static_cast<u32>(random.Next());
        const u32 size = static_cast<u32>(model.size());
        // Half of the draws reach the default case and add an element, so the array tends to grow
        // through many reallocations despite the deletions.
        switch (random.Below(10)) {
        case 0:
            if (size) {
                const u32 index = random.Below(size);
                array.Delete(index);
                model.erase(model.begin() + index);
            }
            break;
        case 1:
            if (size < 2000) {
                // The range includes size itself, so inserting behind the last element is covered
                // too.
                const u32 index = random.Below(size + 1);
                array.Insert(index, value);
                model.insert(model.begin() + index, value);
            }
            break;
        case 2:
            if (size) {
                EXPECT_EQ(array.Pop(), model.back());
                model.pop_back();
            }
            break;
        case 3:
            if (random.OneIn(500)) {
                // A capacity below the count cuts off the last elements, so the model shrinks to
                // the same length.
                array.SetCapacity(size / 2);
                model.resize(size / 2);
            }
            break;
        case 4:
            if (size) {  // adds one of its own elements while it grows
                array.Add(array[0]);
                model.push_back(model[0]);
            }
            break;
        default: EXPECT_EQ(array.Add(value), size); model.push_back(value);
        }
        ASSERT_EQ(array.Count(), model.size());
        // Comparing all elements in each of 200000 steps would be slow, so the full comparison
        // runs in about one step of a thousand.
        if (random.OneIn(1000)) ASSERT_TRUE(std::equal(model.begin(), model.end(), array.begin()));
    }
    EXPECT_TRUE(std::equal(model.begin(), model.end(), array.begin()));
    EXPECT_ASSERT(array[array.Count()]);
}

TEST(Array, FindsSortedPosition) {
    struct Row {
        u32 key;
        char text;
    };
    TestRandom random;
    TArray<Row> rows;
    TArray<u32> keys;
    std::map<u32, char> model;
    for (u32 i = 0; i < 2000; ++i) {
        const u32 key = random.Below(500);
        const char text = static_cast<char>('a' + random.Below(26));
        u32 at, keyAt;
        // The position is set for missing keys as well, as with lower_bound: among keys 3 and 7,
        // both 5 and 7 give 1. The same search runs on a member of a row and on plain numbers, and
        // both must agree.
        Row * row = ArrayFindSorted(rows, &Row::key, key, &at);
        ASSERT_EQ(row != nullptr, model.count(key));
        ASSERT_EQ(ArrayFindSorted(keys, key, &keyAt) != nullptr, model.count(key));
        ASSERT_EQ(at, keyAt);
        ASSERT_EQ(at, static_cast<u32>(std::distance(model.begin(), model.lower_bound(key))));
        if (row) {
            ASSERT_EQ(row->text, model[key]);
        } else {
            // Inserting at the position found keeps both arrays sorted without duplicates, which
            // the next search relies on.
            rows.Insert(at, {key, text});
            keys.Insert(at, key);
            model[key] = text;
        }
    }
}

TEST(Fifo, MatchesQueue) {
    TestRandom random;
    TFifo<u32> fifo;
    std::queue<u32> model;
    for (u32 i = 0; i < 20000; ++i) {
        // Removes with a chance of 2/5 in even steps and 3/5 in odd ones. On average that balances
        // the additions, so the queue stays short and often runs empty.
        if (random.Below(5) < 2 + i % 2 && !model.empty()) {
            ASSERT_EQ(fifo.Pop(), model.front());
            model.pop();
        } else {
            fifo.Add(i);
            model.push(i);
        }
        ASSERT_EQ(fifo.Count(), model.size());
    }
    fifo.Clear();
    EXPECT_ASSERT(fifo.Pop());
}

TEST(TileGrid, IteratesRectanglesAcrossPages) {
    constexpr u32 SIDE = TILE_GRID_PAGE_SIDE, WIDTH = 3 * SIDE, HEIGHT = 2 * SIDE;
    // Cells are appended row by row, so within a page they lie in row order. Pages are numbered
    // the same way, three to a row: the cell at x = 2 * SIDE, y = SIDE belongs to page 1 * 3 + 2 =
    // 5.
    std::vector<Coord2u> pages[6];  // each cell contains its own coordinates
    Coord2u * table[6];
    for (u32 y = 0; y < HEIGHT; ++y)
        for (u32 x = 0; x < WIDTH; ++x) pages[y / SIDE * 3 + x / SIDE].push_back({x, y});
    // Taken after the pages are complete, because push_back may move a vector's elements and leave
    // an earlier pointer dangling.
    for (u32 i = 0; i < 6; ++i) table[i] = pages[i].data();

    TestRandom random;
    for (u32 round = 0; round < 300; ++round) {
        const Coord2u from = {random.Below(WIDTH), random.Below(HEIGHT)};
        // The end is exclusive and at least one greater than the start in both directions, so
        // these rectangles have at least one cell and may reach the edge of the map.
        const Coord2u to = {WIDTH - random.Below(WIDTH - from.x), HEIGHT - random.Below(HEIGHT - from.y)};
        TTileGridIter<Coord2u> cell({table, 3, 6}, from, to);
        // The iterator is advanced by ++ alone, also from the end of one row to the start of the
        // next, so it must find the right page by itself.
        for (u32 y = from.y; y < to.y; ++y)
            for (u32 x = from.x; x < to.x; ++x, ++cell)
                ASSERT_TRUE(*cell == (Coord2u{x, y}) && cell.Position() == *cell) << x << ", " << y;
        // After the last cell the iterator stands at the left side of the row below the rectangle.
        // Below the bottom row there is no such cell, and it must show cell 0, 0 instead of
        // reading past the table.
        ASSERT_EQ(*cell, (to.y < HEIGHT ? Coord2u{from.x, to.y} : Coord2u{0, 0})) << "behind the last row";
    }

    // Empty rectangles, as result from shapes outside the map.
    using Iter = TTileGridIter<Coord2u>;
    // Two of these corners lie outside the cells, so building the iterator must not look up a page
    // for them.
    for (const Coord2u corner : {Coord2u{0, 0}, Coord2u{WIDTH, 0}, Coord2u{WIDTH, HEIGHT}})
        EXPECT_NO_THROW(Iter({table, 3, 6}, corner, corner));
    EXPECT_ASSERT(Iter({table, 3, 6}, {1, 0}, {0, 1}));
}

TEST(BitArray, SetBytesReplacesContent) {
    BitArray bits;
    bits.Set(200);
    // The last byte sets bit 4 * 8 + 7 = 39. Bit 200 from before must be gone, or the search from
    // 40 would find it.
    const u8 five[] = {1, 0, 0, 0, 0x80};
    bits.SetBytes(five, sizeof(five));
    EXPECT_EQ(bits.FindSet(1), 39u);
    EXPECT_EQ(bits.FindSet(40), BIT_NONE);
    bits.SetBytes(five, 2);
    EXPECT_EQ(bits.FindSet(1), BIT_NONE);
    EXPECT_EQ(bits.WordCount(), 1u);

    BitArray otherBits;
    // Bit 70 lies in the third word while the target has one, so Or has to extend it. Testing a
    // bit behind the last word gives false.
    otherBits.Set(70);
    bits.Or(otherBits);
    EXPECT_TRUE(bits.Test(0) && bits.Test(70) && !bits.Test(39) && !bits.Test(1000));
    EXPECT_ASSERT(bits.SetBits(0, 2, 5));
}

TEST(BitArray, MatchesSet) {
    TestRandom random;
    BitArray bits;
    std::set<u32> model;
    for (u32 step = 0; step < 50000; ++step) {
        const u32 index = random.Below(300);
        if (random.OneIn(2)) {
            const u32 count = 1 + random.Below(32);
            // With count from 1 to 32 the shift is 32 to 63, so it stays below the undefined 64
            // and the value fits in count bits.
            const u32 value = static_cast<u32>(random.Next() >> (64 - count));
            bits.SetBits(index, count, value);
            // SetBits also clears bits where the value has zeros, and may cross words: index 30
            // with count 5 covers bits 30 to 34.
            for (u32 i = 0; i < count; ++i)
                if (value >> i & 1)
                    model.insert(index + i);
                else
                    model.erase(index + i);
        } else {
            bits.Set(index, false);
            model.erase(index);
        }
        const auto next = model.lower_bound(index);
        ASSERT_EQ(bits.FindSet(index), next == model.end() ? BIT_NONE : *next);
        u32 clear = index;
        while (model.count(clear)) ++clear;
        // A clear bit counts only inside the stored words. With just bits 0 to 31 set there is one
        // word, the first clear bit would be 32, and the result is BIT_NONE.
        ASSERT_EQ(bits.FindClear(index), clear < bits.WordCount() * 32 ? clear : BIT_NONE);
        // The array drops empty words at its end: a highest bit of 70 leaves 70 / 32 + 1 = 3
        // words, and no set bit leaves none.
        ASSERT_EQ(bits.WordCount(), model.empty() ? 0 : *model.rbegin() / 32 + 1);
    }
}

namespace {
// Carries one link for each kind of container, as these store their links inside the elements.
struct Node {
    u32 value = 0;
    TLink link;
    THashLink hash;
    PriQLink priority;
};
}  // namespace

TEST(List, MatchesVector) {
    TestRandom random;
    std::vector<Node> nodes(64);
    TList<Node, &Node::link> lists[2];
    std::vector<const Node *> models[2];
    // Searches both models, since a node has a single list link and may currently be in either
    // list or in none.
    const auto forget = [&](const Node * node) {
        for (auto & model : models) std::erase(model, node);
    };
    for (u32 step = 0; step < 50000; ++step) {
        const u32 listIndex = random.Below(2);
        auto & list = lists[listIndex];
        auto & model = models[listIndex];
        Node * node = &nodes[random.Below(64)];
        if (random.OneIn(20)) {  // moves a part of the other list: from nothing to all of it
            auto & source = models[!listIndex];
            const u32 count = static_cast<u32>(source.size());
            const u32 first = random.Below(count + 1), last = first + random.Below(count + 1 - first);
            Node * position = model.empty() ? nullptr : const_cast<Node *>(model[0]);
            // Both bounds stay behind and null means the end of the list. With five nodes, first 1
            // and last 3, the bounds are nodes 0 and 3, and nodes 1 and 2 move.
            list.Splice(lists[!listIndex], first ? const_cast<Node *>(source[first - 1]) : nullptr,
                        last < count ? const_cast<Node *>(source[last]) : nullptr, LIST_LINK_AFTER, position);
            // The part goes behind the first element, or to the front of an empty list. It is
            // copied before the erase below removes it from the source.
            model.insert(model.begin() + !model.empty(), source.begin() + first, source.begin() + last);
            source.erase(source.begin() + first, source.begin() + last);
        } else if (random.OneIn(3)) {
            // The node may be in the other list or in no list, and unlinking must work then too.
            list.Unlink(node);
            forget(node);
        } else {
            // Link must first take the node out of its old place. Forgetting it before choosing
            // the neighbour ensures that a node is not linked beside itself.
            forget(node);
            Node * existing = model.empty() || random.OneIn(4)
                                  ? nullptr
                                  : const_cast<Node *>(model[random.Below(static_cast<u32>(model.size()))]);
            const bool isAfter = random.OneIn(2);
            list.Link(node, isAfter ? LIST_LINK_AFTER : LIST_LINK_BEFORE, existing);
            // Without a neighbour, after means the front of the list and before means its end.
            const auto at = existing  ? std::find(model.begin(), model.end(), existing) + isAfter
                            : isAfter ? model.begin()
                                      : model.end();
            model.insert(at, node);
        }
        std::vector<const Node *> walked;
        for (const Node * at : list) walked.push_back(at);
        ASSERT_EQ(walked, model);
        ASSERT_EQ(list.Tail(), model.empty() ? nullptr : model.back());
    }
}

TEST(List, DestroyedElementLeavesList) {
    TList<Node, &Node::link> list;
    Node first;
    {
        Node second;
        list.LinkTail(&first);
        // The second node is destroyed at the end of this block, and its link must take it out of
        // the list, or Tail would point to a dead object.
        list.LinkTail(&second);
    }
    EXPECT_EQ(list.Head(), &first);
    EXPECT_EQ(list.Tail(), &first);
}

namespace {
struct Part : TRing<Part, u32> {};
}  // namespace

TEST(Ring, MembersShareOwner) {
    u32 owner = 0;
    Part parts[4];
    {
        Part destroyedPart;
        // Each part joins directly before parts[0], at the end of a walk that starts there. The
        // destroyed one leaves the ring at the end of the block, which is why the walk gives 123.
        for (Part * part : {&parts[1], &parts[2], &destroyedPart, &parts[3]}) part->Join(&parts[0]);
        // Set through one member but read from the others below.
        parts[2].SetOwner(&owner);
    }
    std::string owners;
    for (Part * part = parts[0].Next(); part != &parts[0]; part = part->Next()) {
        owners += std::to_string(part - parts);
        EXPECT_EQ(part->GetOwner(), &owner);
        EXPECT_EQ(part->Next()->Prev(), part);
    }
    EXPECT_EQ(owners, "123");
    parts[1].Leave();
    EXPECT_EQ(parts[1].GetOwner(), nullptr);
    parts[2].Dissolve();
    for (const Part & part : parts) EXPECT_TRUE(part.IsAlone() && !part.GetOwner());
}

TEST(Hash, MatchesMultimap) {
    TestRandom random;
    std::vector<Node> nodes(3000);
    THash<Node, &Node::hash, &Node::value> hash;
    std::multimap<u32, const Node *> model;
    for (u32 step = 0; step < 100000; ++step) {
        Node * node = &nodes[random.Below(3000)];
        // A node is added if it is outside the table and removed if inside. Its value changes only
        // while it is outside, because the table finds its slot by that value.
        if (node->hash.IsLinked()) {
            hash.Remove(node);
            auto at = model.lower_bound(node->value);
            while (at->second != node) ++at;
            model.erase(at);
        } else {
            node->value = random.Below(2000);
            hash.Add(node);
            model.emplace(node->value, node);
        }
        const u32 key = random.Below(2000);
        auto [expected, end] = model.equal_range(key);  // equal keys in the order they were added
        // Both sequences advance together. The check inside the loop catches surplus elements, the
        // one behind it missing ones.
        for (const Node * at = hash.Find(key); at; at = hash.FindNext(at), ++expected) {
            ASSERT_NE(expected, end);
            ASSERT_EQ(at, expected->second);
        }
        ASSERT_EQ(expected, end);
        ASSERT_EQ(hash.Count(), model.size());
    }
    u32 walked = 0;
    for (Node * node : hash) {
        hash.Remove(node);  // a loop may remove the current element
        ++walked;
    }
    EXPECT_EQ(walked, model.size());
}

TEST(Hash, KeepsOrderSetByOwner) {
    TestRandom random;
    std::vector<Node> nodes(200);
    THash<Node, &Node::hash, &Node::value> hash;
    std::vector<Node *> model;
    for (Node & added : nodes) {  // the slots double several times between the moves
        // Values are unique here, so Find must return exactly this node however the order has
        // changed.
        added.value = static_cast<u32>(model.size());
        hash.Add(&added);
        model.push_back(&added);

        const u32 count = static_cast<u32>(model.size());
        Node * const moved = model[random.Below(count)];
        Node * const beside = model[random.Below(count)];
        Node * const existing = beside != moved && random.Below(4) ? beside : nullptr;
        const ListLinkType type = random.Below(2) ? LIST_LINK_AFTER : LIST_LINK_BEFORE;
        hash.Move(moved, type, existing);
        // Removed before the neighbour is looked up, so that the position is right for the
        // shortened list: moving A behind C in A B C gives B C A.
        std::erase(model, moved);
        const auto at = std::find(model.begin(), model.end(), existing);
        // Without a neighbour, find returns the end, which is right for before, while after means
        // the front.
        model.insert(type == LIST_LINK_BEFORE ? at : existing ? at + 1 : model.begin(), moved);

        std::vector<Node *> forwards, backwards;
        for (Node * node : hash) forwards.push_back(node);
        for (Node * node = hash.Tail(); node; node = hash.Prev(node))
            backwards.insert(backwards.begin(), node);
        ASSERT_EQ(forwards, model);
        ASSERT_EQ(backwards, model);
        // Moving changes the order of the walk, but must not disturb the slots used for the
        // search.
        for (const Node * node : model) ASSERT_EQ(hash.Find(node->value), node);
    }
    Node stranger;
    EXPECT_ASSERT(hash.Move(&stranger, LIST_LINK_AFTER));
}

TEST(Hash, TextKeysIgnoreCase) {
    struct Named {
        char16_t * name;
        THashLink link;
    };
    // Arrays rather than literals, because the name member points to characters that are not
    // const. They also make the pointers differ, so a match must come from comparing the text.
    char16_t first[] = u"Name", second[] = u"NAME", key[] = u"name";
    Named nodes[] = {{first}, {second}};

    THash<Named, &Named::link, &Named::name> hash;
    for (Named & node : nodes) hash.Add(&node);
    EXPECT_EQ(hash.Find(u"nAmE"), &nodes[0]);
    EXPECT_EQ(hash.Find(&key[0]), &nodes[0]);
    EXPECT_EQ(hash.FindNext(&nodes[0]), &nodes[1]);
    EXPECT_EQ(hash.Find(u"names"), nullptr);
}

template <class Order>
static void PriQAgreesWithSort(const std::vector<typename Order::Key> & keys) {
    std::vector<Node> nodes(keys.size());
    PriQ<Node, &Node::priority, Order> queue;
    std::vector<typename Order::Key> expected;
    TestRandom random;
    for (usize i = 0; i < keys.size(); ++i) queue.Insert(&nodes[i], keys[i]);
    for (usize i = 0; i < keys.size(); ++i)  // removes some from the middle, changes the keys of others
        if (random.OneIn(3))
            queue.Remove(&nodes[i]);
        else {
            // The new key may be smaller or larger, so the element has to move in either
            // direction. The expected key is read from the queue after the update.
            if (random.OneIn(3)) queue.Update(&nodes[i], keys[random.Below(static_cast<u32>(keys.size()))]);
            expected.push_back(queue.GetKey(&nodes[i]));
        }
    std::sort(expected.begin(), expected.end(), Order::Before);
    for (const auto key : expected) {
        // Compares keys and not nodes, as sorting does not define which of several equal keys
        // comes first.
        ASSERT_EQ(queue.HeadKey(), key);
        ASSERT_FALSE(queue.PopHead()->priority.IsLinked());
    }
    EXPECT_TRUE(queue.IsEmpty());
}

TEST(PriQ, MatchesSort) {
    TestRandom random;
    std::vector<u32> keys(2000);
    // Adding 256 or more wraps to 0 and above, so about half of the keys are small numbers that
    // must follow 0xFFFFFFFF in time order. The keys span less than 512, as a wrapping order needs
    // them to lie close together.
    for (u32 & key : keys) key = 0xFFFFFF00 + random.Below(512);  // times before and after the wrap
    PriQAgreesWithSort<PriQTime>(keys);
    PriQAgreesWithSort<PriQMaxU32>(keys);
}

// Timers and path searches depend on this order of elements with equal keys, which is the same on all machines.
TEST(PriQ, EqualKeysHaveFixedOrder) {
    Node nodes[4];
    PriQ<Node, &Node::priority, PriQTime> queue;
    for (Node & node : nodes) queue.Insert(&node, 7);
    // The order is neither that of insertion nor its reverse. A change of the queue that affects
    // only ties fails here, although MatchesSort, which compares keys, would still pass.
    for (const u32 expected : {0u, 1u, 3u, 2u}) EXPECT_EQ(queue.PopHead(), &nodes[expected]);
}
