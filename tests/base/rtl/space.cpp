/*
 * Tests reusable scratch buffers and a set of ids. Freed buffers are kept for later requests until
 * SpaceShutdown, which requires that none is still in use. The thread test looks for a buffer
 * handed to two owners, and IdCache is compared step by step with a std::set.
 */
#include "base/rtl/space.h"
#include "base/rtl/idcache.h"
#include "base/rtl/mem.h"
#include "testlib/test.h"
#include <set>
#include <thread>

TEST(Space, ReusesLargestFreeBuffer) {
    void * small = SpaceAlloc(1000);
    void * large = SpaceAlloc(5000);
    SpaceFree(large);
    SpaceFree(small);
    // The large buffer was freed first, so neither the latest nor the best-fitting one is chosen,
    // but the largest.
    EXPECT_EQ(SpaceAlloc(10), large);
    void * grown = SpaceAlloc(2000, true);
    EXPECT_EQ(MemCmp(grown, std::vector<u8>(2000).data(), 2000), 0);
    SpaceFree(grown);
    // The large buffer is still in use here, so shutting down asserts.
    EXPECT_ASSERT(SpaceShutdown());
    SpaceFree(large);
    EXPECT_ASSERT(SpaceFree(&large));
    EXPECT_ASSERT(SpaceAlloc(0));
    SpaceFree(SpaceAlloc(70000));
    EXPECT_LT(MemSize(CSpace(10).As<void>()), 70000u) << "so large a one is not kept";
    SpaceShutdown();
}

TEST(Space, ManyThreads) {  // no buffer is in use by two threads at once
    std::vector<std::thread> threads;
    for (u32 t = 0; t < 4; ++t)
        threads.emplace_back([t] {
            TestRandom random(TestSeed() + t);
            for (u32 i = 0; i < 5000; ++i) {
                const u32 bytes = 1 + random.Below(random.OneIn(10) ? 100000 : 3000);
                const CSpace space(bytes);
                MemSet(space.As<u8>(), static_cast<u8>(t), bytes);
                std::this_thread::yield();
                // Another thread using the same buffer would leave its own number here. The yield
                // after filling gives it the chance.
                for (u32 offset = 0; offset < bytes; offset += 97) ASSERT_EQ(space.As<u8>()[offset], t);
            }
        });
    for (std::thread & thread : threads) thread.join();
    SpaceShutdown();
}

TEST(IdCache, MatchesSet) {
    TestRandom random;
    IdCache cache;
    std::set<u32> model;
    EXPECT_FALSE(IdCacheContains(&cache, 5));
    IdCacheInit(&cache, 5);
    EXPECT_EQ(cache.slots.Count(), 16u);
    for (u32 round = 0; round < 300; ++round) {
        u32 ids[20];
        const u32 count = random.Below(20);
        for (u32 i = 0; i < count; ++i) ids[i] = 1 + random.Below(5000);
        // Far more than 16 ids go in over the rounds, so this call has to enlarge the table.
        IdCacheAddMany(&cache, count, ids);
        model.insert(ids, ids + count);
        const u32 id = 1 + random.Below(5000);
        ASSERT_EQ(IdCacheContains(&cache, id), model.count(id) == 1);
        ASSERT_EQ(IdCacheInsert(&cache, id), model.insert(id).second);
        ASSERT_EQ(cache.count, model.size());
    }
    IdCacheClear(&cache);
    EXPECT_FALSE(IdCacheContains(&cache, *model.begin()));
    IdCacheInit(&cache, 8);
    EXPECT_EQ(cache.slots.Count(), 16u);
    for (u32 id = 1; id <= 16; ++id) EXPECT_TRUE(IdCacheInsert(&cache, id));
    // With 16 ids in 16 slots no empty slot is left to end the search, yet it must stop.
    // IdCacheInsert does not grow the table, so one more id asserts.
    EXPECT_FALSE(IdCacheContains(&cache, 17));
    EXPECT_ASSERT(IdCacheInsert(&cache, 17));
}
