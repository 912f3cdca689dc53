/*
 * Tests the memory layer: single blocks, the out-of-memory report, pools of equal nodes, the
 * system's memory figures and the report that lists blocks. Most checks run in the test process,
 * but the out-of-memory path ends its process and therefore runs in a child that answers with an
 * exit code. The block report is written to a temporary folder and read back once the report
 * object is gone.
 */
#include "base/rtl/mem.h"
#include "base/rtl/memreport.h"
#include "host/system/file.h"
#include "testlib/path.h"
#include "testlib/test.h"
#include <atomic>
#include <filesystem>
#include <set>
#include <thread>
#include <unistd.h>

TEST(Mem, AllocatesAndReallocates) {
    u8 * block = static_cast<u8 *>(MemAlloc(5000, MEM_FLAG_ZERO));
    for (u32 i = 0; i < 5000; ++i) ASSERT_EQ(block[i], 0);
    EXPECT_GE(MemSize(block), 5000u);
    block[4999] = 7;
    // Growing in place to 100 MB is expected to fail. The block must stay valid then, because the
    // next call reallocates it.
    EXPECT_EQ(MemRealloc(block, 100u << 20, MEM_FLAG_IN_PLACE), nullptr);
    block = static_cast<u8 *>(MemRealloc(block, 1 << 20));
    EXPECT_EQ(block[4999], 7);
    MemFree(block);
    MemFree(nullptr);
    MemFree(MemAlloc(0));
    EXPECT_ASSERT(MemAlloc(MAX_ALLOC));
    // Bytes compare as unsigned, so 0x80 is above 0x7F, and the result is exactly 1, -1 or 0.
    EXPECT_EQ(MemCmp("\x80", "\x7F", 1), 1);
    EXPECT_EQ(MemCmp("abcde", "abcdf", 5), -1);
    EXPECT_EQ(MemCmp("a", "b", 0), 0);
}

TEST(Mem, OutOfMemoryIsReportedOnceAtCaller) {
    static std::string s_reports;
    const AssertHook report = [](const char * expression, const char * file, u32 line) {
        s_reports += std::string(expression) + " " + file + ":" + std::to_string(line);
        // A second failure during the report only ends its thread. It exits without cleanup, so it cannot be joined.
        static std::atomic<pid_t> s_second;
        std::thread([] { s_second = gettid(), MemOutOfMemory(); }).detach();
        while (!s_second || std::filesystem::exists("/proc/self/task/" + std::to_string(s_second)))
            std::this_thread::yield();
        // Code 0 needs exactly one report naming the caller; a report from the second thread would
        // have lengthened the string.
        std::_Exit(s_reports == "Out of memory asker.cpp:7" ? 0 : 2);
    };
    EXPECT_EXIT((AssertSetHook(report), MemOutOfMemory("asker.cpp", 7)), testing::ExitedWithCode(0), "");
}

TEST(MemPool, BlockSizesDoubleWithinLimits) {
    // Doubling 10 gives 1280 and then 2560, so for 24-byte nodes the last step is cut to 1365.
    static constexpr struct {
        u32 nodeBytes, firstNodes, maxNodes;
    } CASES[] = {{16, 16, 2048}, {24, 10, 1365}, {1024, 1, 512}};
    for (const auto & c : CASES) {
        MemPool pool;
        std::set<void *> nodes;
        // Enough nodes to get past the smaller blocks: with 24 bytes those hold 10 + 20 + ... +
        // 1280 = 2550, and 5460 are taken.
        for (u32 i = 0; i < 4 * c.maxNodes; ++i) {
            void * node = MemPoolAlloc(&pool, c.nodeBytes);
            std::memset(node, 0xAB, c.nodeBytes);
            ASSERT_TRUE(nodes.insert(node).second);
            if (!i) EXPECT_EQ(pool.nodesPerBlock, c.firstNodes);
        }
        EXPECT_EQ(pool.nodesPerBlock, c.maxNodes);
        void * last = *nodes.begin();
        MemPoolFree(&pool, last);
        EXPECT_EQ(MemPoolAlloc(&pool, c.nodeBytes), last);
        MemPoolFreeAll(&pool);
        EXPECT_EQ(pool.free, nullptr);
    }
}

TEST(Mem, ReportsSystemMemory) {
    MemSystemStatus status;
    MemGetSystemStatus(&status);
    EXPECT_GT(status.totalPhysical, 100u);
    EXPECT_GE(status.totalPhysical, status.availPhysical);
    EXPECT_LE(status.load, 100u);
}

TEST(MemReport, ListsEveryBlock) {
    const TestFolder folder;
    const std::u16string path = ToProgramPath(folder.File("blocks.log"));
    static std::string s_shown;
    {
        // Returning false cancels the callback after its first line, but the file still receives
        // both. The inner scope destroys the report before the file is read.
        MemReport report(path.c_str(), [](const char * line) { return s_shown += line, false; });
        for (const u32 line : {7u, 8u})
            MemReportBlock(&report, line, "piece.cpp", 100 * line, reinterpret_cast<void *>(uptr{line} << 4));
    }
    const std::vector<u8> text = TestReadFile(folder.File("blocks.log"));
    EXPECT_EQ(std::string(text.begin(), text.end()), "offset 0000000000000070 size 700 piece.cpp:7\r\n"
                                                     "offset 0000000000000080 size 800 piece.cpp:8\r\n");
    EXPECT_EQ(s_shown, "offset 0000000000000070 size 700 piece.cpp:7\r\n") << "the first was cancelled";
}
