/*
 * Checks the partition's two queries against slow but simple searches through all entries, and
 * random vectors against their allowed lengths. The partition tests place randomly sized lamps,
 * run a query whose callback turns each entry back into its lamp, and then work out for every lamp
 * whether it should have come. The first test keeps changing the lamps between queries, while the
 * second leaves them in place and varies the eye, the radius and the visibility bits.
 */
#include "engine/services/partition.h"
#include "engine/services/range.h"
#include "testlib/test.h"
#include <cmath>
#include <map>
#include <set>

// An object that can be placed in a partition. The entry is a member, and PartitionOwner finds the
// lamp from the entry's address, so the tests keep lamps behind pointers and never move them.
// `rect` and `isIn` are the test's own record of what the partition should know.
struct Lamp {
    u32 id;
    PartitionEntry entry;
    Rect2f rect = {};
    bool isIn = false;
};

// Lamps are added, moved and removed at random. Each query must return exactly those that share a cell with it, once.
TEST(Partition, QueryFindsEntriesInCells) {
    TestRandom random;
    Partition partition;
    const f32 cell = 2 * PARTITION_TILE_SIZE;
    // The extra 11 units make the last column and row only partly covered by the map, so 38 cells
    // are needed each way.
    const f32 side = cell * 37 + 11;
    ASSERT_TRUE(PartitionCreate(&partition, {-100, 50, side - 100, side + 50}, 2));
    // Rows count down from the largest y: a rectangle just below that edge is in row 0. The upper
    // bounds of a cell rectangle are exclusive.
    EXPECT_EQ(PartitionGetCellRect(partition, {-90, side + 40, -80, side + 45}), (PartitionRect{0, 0, 1, 1}));
    std::vector<std::unique_ptr<Lamp>> lamps(60);
    // Gives values from 10% before the map to 10% past it, so some circles and queries lie partly
    // or wholly outside.
    const auto pickCoordinate = [&] { return random.Unit() * side * 1.2f - side * 0.1f; };
    const auto cells = [&](const Rect2f & rect) {  // whole cells, clipped to the grid
        PartitionRect out = PartitionGetCellRect(partition, rect);
        return out;
    };
    for (u32 i = 0; i < 20000; ++i) {
        auto & lamp = lamps[random.Below(60)];
        // An empty slot gets a new lamp. Of the others, one in five is destroyed, one in five of
        // the rest is removed, and the remainder moves. Only adding and moving go on to a query,
        // which then also checks the removals before it.
        if (!lamp) {
            lamp = std::make_unique<Lamp>();
        } else if (random.OneIn(5)) {
            // The lamp may still be in the partition when it is destroyed. Later queries depend on
            // its entry leaving by itself, or they would return a lamp that is gone.
            lamp.reset();
            continue;
        } else if (random.OneIn(5)) {
            // The lamp may already be out from an earlier turn, so removing twice has to be
            // harmless.
            PartitionRemove(&partition, &lamp->entry);
            lamp->isIn = false;
            continue;
        }
        const Coord2f center = {pickCoordinate() - 100, pickCoordinate() + 50};
        const f32 radius = random.Unit() * 700;
        PartitionUpdateCircle(&partition, &lamp->entry, center, radius);
        // A circle counts as its bounding square, so a lamp is also expected in corner cells that
        // the circle itself does not reach.
        lamp->rect = {center.x - radius, center.y - radius, center.x + radius, center.y + radius};
        lamp->isIn = true;

        const f32 x = pickCoordinate() - 100, y = pickCoordinate() + 50;
        const Rect2f query = {x, y, x + random.Unit() * 1500, y + random.Unit() * 1500};
        const PartitionRect area = cells(query);
        // A multiset keeps repeats, so a lamp that covers several of the queried cells and is
        // returned for each of them would be noticed.
        std::multiset<Lamp *> foundLamps;
        PartitionQueryCells(partition, area, [&](PartitionEntry * entry) {
            foundLamps.insert(PartitionOwner(entry, &Lamp::entry));
        });
        for (const auto & lamp : lamps) {
            if (!lamp) continue;
            const PartitionRect own = cells(lamp->rect);
            // The bounds are half open: cells 2 to 4 and 4 to 6 have none in common.
            const bool touches =
                lamp->isIn && own.x0 < area.x1 && area.x0 < own.x1 && own.y0 < area.y1 && area.y0 < own.y1;
            ASSERT_EQ(foundLamps.count(lamp.get()), touches ? 1u : 0u) << i;
            // Any overlap inside the grid implies a shared cell.
            const Rect2f overlap = {std::max({query.x0, lamp->rect.x0, -100.0f}),
                                    std::max({query.y0, lamp->rect.y0, 50.0f}),
                                    std::min({query.x1, lamp->rect.x1, side - 100}),
                                    std::min({query.y1, lamp->rect.y1, side + 50})};
            // The check before this one takes both cell rectangles from the partition and would
            // miss an error they share. This one starts from world coordinates instead.
            if (lamp->isIn && !MathRectIsEmpty(overlap)) ASSERT_TRUE(touches) << i;
        }
    }
    lamps[0] = std::make_unique<Lamp>();
    PartitionUpdateCircle(&partition, &lamps[0]->entry, {3000, 3000}, -500);  // covers no cell
    // Creating it again while lamps are inside must detach them all, or they would keep pointing
    // into the old grid.
    PartitionCreate(&partition, {0, 0, 1000, 1000}, 4);                       // removes all entries
    for (const auto & lamp : lamps) {
        if (lamp) EXPECT_EQ(lamp->entry.partition, nullptr);
    }
    // A cell of 3 tiles is refused although 2 and 4 are accepted above, and so is a map a million
    // units wide.
    EXPECT_VERIFY(EXPECT_FALSE(PartitionCreate(&partition, {0, 0, 1000, 1000}, 3)));
    EXPECT_VERIFY(EXPECT_FALSE(PartitionCreate(&partition, {0, 0, 1e6f, 1000}, 2)));
}

// A lamp is returned when a visibility bit is set for one of its cells near the eye, once per view. The eye may be
// outside the map.
TEST(Partition, QueryFindsEntriesInVisibleCells) {
    TestRandom random;
    for (u32 tiles = 2; tiles < 64; tiles *= 2) {
        Partition partition;
        const Rect2f rect = {-3072, 1536, 12 * 3072, 15 * 3072 + 1536};
        ASSERT_TRUE(PartitionCreate(&partition, rect, tiles));
        const f32 cell = PARTITION_TILE_SIZE * static_cast<f32>(tiles);
        // Each row of visibility bits begins at a new word. With 2 tiles per cell there are 400
        // columns in 13 words, with 32 tiles 25 columns in one.
        const u32 side = 800 / tiles, rowWords = (side + 31) / 32;

        std::vector<std::unique_ptr<Lamp>> lamps;
        for (u32 i = 0; i < 200; ++i) {
            Lamp & lamp = *lamps.emplace_back(std::make_unique<Lamp>());
            PartitionUpdateCircle(&partition, &lamp.entry,
                                  {rect.x0 + random.Unit() * (rect.x1 - rect.x0),
                                   rect.y0 + random.Unit() * (rect.y1 - rect.y0)},
                                  random.Unit() * 2 * cell);
        }
        // The same lamps are queried in all rounds, so nothing that one query leaves behind may
        // hide a lamp from the next.
        for (u32 round = 0; round < 50; ++round) {
            std::vector<u32> bits[PARTITION_VIEWS];
            for (auto & view : bits) {
                view.resize(side * rowWords);
                // Combining three random words leaves about one bit in eight set. With more,
                // nearly every large lamp would be visible and a missed cell would seldom show.
                for (u32 & word : view)
                    word = static_cast<u32>(random.Next() & random.Next() & random.Next());
            }
            const auto along = [&](f32 from, f32 to) {
                return from + (1.1f * random.Unit() - 0.05f) * (to - from);
            };
            const Coord2f eye = {along(rect.x0, rect.x1), along(rect.y0, rect.y1)};
            const Coord2i first = {static_cast<i32>(random.Below(30)) - 14,
                                   static_cast<i32>(random.Below(30)) - 14};
            // The radius may be 0, in which case no cell is near enough and no lamp may be
            // returned.
            const i32 radius = static_cast<i32>(random.Below(40));
            std::map<Lamp *, u32> foundLamps;
            PartitionQueryVisibleCells(&partition, eye, static_cast<u32>(radius),
                                       {{bits[0].data(), bits[1].data()}, first},
                                       [&](PartitionEntry * entry, u32 views) {
                                           // A lamp may be reported more than once, but only with
                                           // views it has not had yet. The map starts a new lamp
                                           // at 0.
                                           u32 & all = foundLamps[PartitionOwner(entry, &Lamp::entry)];
                                           EXPECT_FALSE(all & views);
                                           all |= views;
                                       });
            // The corner of the visibility grid in world units.
            const f32 left = rect.x0 + static_cast<f32>(first.x) * 3072,
                      top = rect.y1 - static_cast<f32>(first.y) * 3072;
            // An eye outside the map counts as being in the nearest cell at the edge. Rows count
            // down from y1, so the clamp keeps 1 unit away from x1 but from y0, where the index
            // could otherwise be one too large.
            const i32 eyeX = static_cast<i32>((std::clamp(eye.x, rect.x0, rect.x1 - 1) - rect.x0) / cell);
            const i32 eyeY = static_cast<i32>((rect.y1 - std::clamp(eye.y, rect.y0 + 1, rect.y1)) / cell);
            for (const auto & lamp : lamps) {
                // The cells are those the partition stored, so this test is about looking up
                // visibility; the test before it covers how cells are chosen.
                const PartitionRect & cells = lamp->entry.cells;
                u32 views = 0;
                for (u32 y = cells.y0; y < cells.y1; ++y) {
                    for (u32 x = cells.x0; x < cells.x1; ++x) {
                        const i32 dx = static_cast<i32>(x) - eyeX, dy = static_cast<i32>(y) - eyeY;
                        // Converts the cell to a column of the visibility grid by way of its
                        // centre, which keeps rounding away from the borders. Cell 5 with the grid
                        // starting 2 cells to the right gives 5.5 - 2 = 3.5, so column 3. Rows
                        // work the same way downwards.
                        const f32 c = (rect.x0 + (static_cast<f32>(x) + 0.5f) * cell - left) / cell;
                        const f32 r = (top - rect.y1 + (static_cast<f32>(y) + 0.5f) * cell) / cell;
                        const f32 end = static_cast<f32>(side);
                        // The near area is half open: radius 3 covers the offsets -3 to 2, six
                        // cells each way.
                        if (dx < -radius || dx >= radius || dy < -radius || dy >= radius) continue;
                        // This must come before the casts below, because a negative float has no
                        // defined value as an unsigned number.
                        if (c < 0 || c >= end || r < 0 || r >= end) continue;
                        // With 13 words per row, row 3 and column 70 give word 3 * 13 + 2 = 41 and
                        // bit 6.
                        const u32 column = static_cast<u32>(c),
                                  word = static_cast<u32>(r) * rowWords + column / 32;
                        for (u32 view = 0; view < PARTITION_VIEWS; ++view)
                            views |= (bits[view][word] >> column % 32 & 1) << view;
                    }
                }
                // A lamp that was not returned counts as seen in no view, so one comparison
                // catches missing lamps and wrong views alike.
                const auto at = foundLamps.find(lamp.get());
                ASSERT_EQ(at == foundLamps.end() ? 0 : at->second, views) << tiles << " " << round;
            }
        }
    }
}

TEST(Range, RandomVectorsCoverRange) {
    struct Case {
        f32 range[2];
        f32 shortest, longest;
    };
    // The last two numbers are the accepted lengths. Ranges that begin at 3 get 0.02 to spare at
    // both ends for rounding.
    static constexpr Case cases[] = {{{0, 5}, 0, 5}, {{3, 3}, 2.98f, 3.02f}, {{3, 5}, 2.98f, 5.02f}};
    for (const Case & testCase : cases) {
        const GrRange range(testCase.range);
        Coord3f sum = {};
        f32 longest = 0;
        for (u32 i = 0; i < 20000; ++i) {
            const Coord3f v = GrRangeRandomVector(range);
            const f32 length = std::sqrt(MathDot3(v, v));
            ASSERT_TRUE(length >= testCase.shortest && length <= testCase.longest) << length;
            longest = std::max(longest, length);
            sum = {sum.x + v.x, sum.y + v.y, sum.z + v.z};
            // With the normal along z, every vector of the hemisphere must have a z of at least 0.
            ASSERT_GE(GrRangeRandomVectorHemisphere(range, {0, 0, 1}).z, 0);
        }
        // Staying within the limits is not enough: some vector must also come close to the upper
        // one, or a generator that returns only short vectors would pass.
        EXPECT_GT(longest, testCase.longest * 0.98f);
        EXPECT_LT(std::sqrt(MathDot3(sum, sum)) / 20000, 0.1f);  // no direction is preferred
    }
    // The first number after seeding serves as a reference. After seeding again, the zero range
    // must leave it as the next number; had the call drawn one, the second would follow instead.
    EffectRandomSeed(7);
    const u32 first = EffectRandom();
    EffectRandomSeed(7);
    const f32 outsidePoint[2] = {0, 0};
    GrRangeRandomVector(GrRange(outsidePoint));  // uses no random number
    EXPECT_EQ(EffectRandom(), first);
}
