/*
 * Exercises handles that share one object: a duplicate is a record of its own, and the object dies
 * when its last handle is closed. CObject raises an atomic counter when built and lowers it when
 * destroyed, so the tests can tell when that happens. Late reuse of records, callbacks of a handle
 * type and use from eight threads are covered as well. HandleCount spans the whole process, so a
 * handle left open by one test would spoil the counts of another.
 */
#include "base/rtl/handle.h"
#include "testlib/test.h"
#include <set>
#include <thread>
#include <vector>

HANDLE_TYPE(HObject);
static constexpr u32 OBJECT_KEY = HandleKey("thng");

namespace {
// The counter must outlive the object, because the destructor writes to it. The tests keep it as a
// local and close their handles before it goes out of scope.
struct CObject : CHandleObject {
    explicit CObject(std::atomic<i32> * alive) : m_alive(alive) { ++*m_alive; }
    ~CObject() override { --*m_alive; }
    std::atomic<i32> * m_alive;
};
}  // namespace

TEST(Handle, KeepsObjectUntilLastClose) {
    std::atomic<i32> alive = 0;
    HObject first = HandleCreate<HObject>(new CObject(&alive), OBJECT_KEY);
    HObject second = HandleDuplicate(first);
    EXPECT_EQ(HandleGetObject<CObject>(first, OBJECT_KEY), HandleGetObject<CObject>(second, OBJECT_KEY));
    EXPECT_EQ(HandleGetObject(static_cast<HObject>(nullptr), OBJECT_KEY), nullptr);
    // A wrong key yields nullptr and also fails a VERIFY, whereas the null handle above yields
    // nullptr quietly.
    EXPECT_VERIFY(EXPECT_EQ(HandleGetObject(first, HandleKey("file")), nullptr));
    HandleClose(first);
    EXPECT_EQ(alive, 1);
    EXPECT_ASSERT(HandleGetObject(first, OBJECT_KEY));  // stale
    HandleClose(second);
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(HandleCount(), 0u);
}

TEST(Handle, ReusesRecordsLate) {
    std::atomic<i32> alive = 0;
    HObject keep = HandleCreate<HObject>(new CObject(&alive), OBJECT_KEY);
    std::set<HandleRec *> usedRecords;
    for (u32 i = 0; i < 200; ++i) {
        HObject handle = HandleCreate<HObject>(new CObject(&alive), OBJECT_KEY);
        // The set refuses a record it has seen, so 200 closes in a row must give 200 different
        // records. Quick reuse would let a stale handle reach a new object.
        EXPECT_TRUE(usedRecords.insert(handle).second) << i;
        HandleClose(handle);
    }
    HandleClose(keep);
}

static std::vector<std::string> s_seen;
struct HWatchedRec : HandleRec {
    static constexpr const char * TYPE_NAME = "HWatched";
    // The record has already let go of its object when this runs, so "closed" is expected even
    // while a second handle keeps the object alive.
    static void OnClose(HandleRec * handle) { s_seen.push_back(handle->object ? "full" : "closed"); }
    static void OnDuplicate(HandleRec * handle, HandleRec * duplicate) {
        s_seen.push_back(handle->object == duplicate->object ? "duplicated" : "other");
    }
};

TEST(Handle, TypeIsNotifiedOfDuplicatesAndCloses) {
    std::atomic<i32> alive = 0;
    HWatchedRec * first = HandleCreate<HWatchedRec *>(new CObject(&alive), HANDLE_KEY_ANY);
    HandleClose(HandleDuplicate(first));
    HandleClose(first);
    EXPECT_EQ(s_seen, (std::vector<std::string>{"duplicated", "closed", "closed"}));
}

TEST(Handle, ManyThreads) {
    std::atomic<i32> alive = 0;
    HObject shared = HandleCreate<HObject>(new CObject(&alive), OBJECT_KEY);
    std::vector<std::thread> threads;
    std::vector<HObject> left[8];  // closed by another thread than the one that created them
    for (u32 t = 0; t < 8; ++t)
        threads.emplace_back([&, t] {
            TestRandom random(TestSeed() + t);
            std::vector<HObject> & held = left[t];
            for (u32 i = 0; i < 20000; ++i) {
                if (random.OneIn(2) && !held.empty()) {
                    ASSERT_TRUE(HandleGetObject<CObject>(held.back(), OBJECT_KEY));
                    HandleClose(held.back());
                    held.pop_back();
                } else {
                    held.push_back(random.OneIn(2) ? HandleDuplicate(shared)
                                                   : HandleCreate<HObject>(new CObject(&alive), OBJECT_KEY));
                }
            }
        });
    for (std::thread & thread : threads) thread.join();
    for (const std::vector<HObject> & handles : left)
        for (HObject handle : handles) HandleClose(handle);
    // The handles left over by the threads are closed by now, so just the object behind shared
    // remains, however often it was duplicated.
    EXPECT_EQ(alive, 1);
    EXPECT_EQ(HandleCount(), 1u);
    HandleClose(shared);
    EXPECT_EQ(alive, 0);
}
