#include "base/rtl/handle.h"
#include "testlib/test.h"
#include <set>
#include <thread>
#include <vector>

HANDLE_TYPE(HObject);
static constexpr u32 OBJECT_KEY = HandleKey("thng");

namespace {
struct CThing : CHandleObject {
    explicit CThing(std::atomic<i32> * aliveCount) : m_alive(aliveCount) { ++*m_alive; }
    ~CThing() override { --*m_alive; }
    std::atomic<i32> * m_alive;
};
}  // namespace

TEST(Handle, KeepsObjectUntilLastClose) {
    std::atomic<i32> aliveCount = 0;
    HThing first = HandleCreate<HThing>(new CThing(&aliveCount), THING_KEY);
    HThing second = HandleDuplicate(first);
    EXPECT_EQ(HandleGetObject<CThing>(first, THING_KEY), HandleGetObject<CThing>(second, THING_KEY));
    EXPECT_EQ(HandleGetObject(static_cast<HThing>(nullptr), THING_KEY), nullptr);
    EXPECT_VERIFY(EXPECT_EQ(HandleGetObject(first, HandleKey("file")), nullptr));
    HandleClose(first);
    EXPECT_EQ(aliveCount, 1);
    EXPECT_ASSERT(HandleGetObject(first, THING_KEY));  // stale
    HandleClose(second);
    EXPECT_EQ(aliveCount, 0);
    EXPECT_EQ(HandleCount(), 0u);
}

TEST(Handle, ReusesRecordsLate) {
    std::atomic<i32> aliveCount = 0;
    HThing keep = HandleCreate<HThing>(new CThing(&aliveCount), THING_KEY);
    std::set<HandleRec *> seenRecords;
    for (u32 i = 0; i < 200; ++i) {
        HThing handle = HandleCreate<HThing>(new CThing(&aliveCount), THING_KEY);
        EXPECT_TRUE(seenRecords.insert(handle).second) << i;
        HandleClose(handle);
    }
    HandleClose(keep);
}

static std::vector<std::string> s_seen;
struct HWatchedRec : HandleRec {
    static constexpr const char * TYPE_NAME = "HWatched";
    static void OnClose(HandleRec * handle) { s_seen.push_back(handle->object ? "full" : "closed"); }
    static void OnDuplicate(HandleRec * handle, HandleRec * duplicate) {
        s_seen.push_back(handle->object == duplicate->object ? "duplicated" : "other");
    }
};

TEST(Handle, TypeIsNotifiedOfDuplicatesAndCloses) {
    std::atomic<i32> aliveCount = 0;
    HWatchedRec * first = HandleCreate<HWatchedRec *>(new CThing(&aliveCount), HANDLE_KEY_ANY);
    HandleClose(HandleDuplicate(first));
    HandleClose(first);
    EXPECT_EQ(s_seen, (std::vector<std::string>{"duplicated", "closed", "closed"}));
}

TEST(Handle, ManyThreads) {
    std::atomic<i32> aliveCount = 0;
    HThing shared = HandleCreate<HThing>(new CThing(&aliveCount), THING_KEY);
    std::vector<std::thread> threads;
    std::vector<HThing> remainingThings[8];  // closed by another thread than the one that created them
    for (u32 t = 0; t < 8; ++t)
        threads.emplace_back([&, t] {
            TestRandom random(TestSeed() + t);
            std::vector<HThing> & held = remainingThings[t];
            for (u32 i = 0; i < 20000; ++i) {
                if (random.OneIn(2) && !held.empty()) {
                    ASSERT_TRUE(HandleGetObject<CObject>(held.back(), OBJECT_KEY));
                    HandleClose(held.back());
                    held.pop_back();
                } else {
                    held.push_back(random.OneIn(2)
                                       ? HandleDuplicate(shared)
                                       : HandleCreate<HThing>(new CThing(&aliveCount), THING_KEY));
                }
            }
        });
    for (std::thread & thread : threads) thread.join();
    for (const std::vector<HThing> & handles : remainingThings)
        for (HThing handle : handles) HandleClose(handle);
    EXPECT_EQ(aliveCount, 1);
    EXPECT_EQ(HandleCount(), 1u);
    HandleClose(shared);
    EXPECT_EQ(aliveCount, 0);
}
