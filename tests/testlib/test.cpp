#include "testlib/test.h"
#include <arpa/inet.h>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <thread>
#include <unistd.h>

static thread_local u32 t_verifyScopes;
static thread_local u32 t_verifyFailures;

[[maybe_unused]] static void AssertThrow(const char * expression, const char *, u32) {
    throw AssertFailure{expression};
}

extern "C" [[gnu::weak]] void __sanitizer_print_stack_trace();  // benchmarks have none

static void VerifyCount(const char * expression, const char * file, u32 line) {
    if (t_verifyScopes) {
        ++t_verifyFailures;
        return;
    }
    ADD_FAILURE_AT(file, static_cast<int>(line)) << "VERIFY(" << expression << ")";
    if (__sanitizer_print_stack_trace) __sanitizer_print_stack_trace();
}

TestVerifyScope::TestVerifyScope() : m_outer(t_verifyFailures) {
    ++t_verifyScopes;
    t_verifyFailures = 0;
}
TestVerifyScope::~TestVerifyScope() {
    --t_verifyScopes;
    t_verifyFailures += m_outer;
}
u32 TestVerifyScope::Count() const { return t_verifyFailures; }

TestFolder::TestFolder() {
    std::string pattern = (std::filesystem::temp_directory_path() / "thalvenar-XXXXXX").string();
    if (!mkdtemp(pattern.data())) std::abort();
    m_path = pattern;
}
TestFolder::~TestFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(m_path, ignored);
}

bool TestUntil(const std::function<bool()> & condition) {
    using namespace std::chrono;
    const auto end = steady_clock::now() + seconds(testing::Test::HasFailure() ? 3 : 240);
    for (; steady_clock::now() < end; std::this_thread::sleep_for(milliseconds(5)))
        if (condition()) return true;
    return condition();
}

// The crash reporter's timers call the two functions below, because the program's definitions take precedence over those of the
// C library.
static u32 s_timeoutFactor = 10;

void TestSetTimeoutFactor(u32 times) { s_timeoutFactor = times; }

extern "C" int setitimer(__itimer_which_t which, const itimerval * timer, itimerval * previous) noexcept {
    const i64 us = (i64{1'000'000} * timer->it_value.tv_sec + timer->it_value.tv_usec) * s_timeoutFactor;
    itimerval longer = *timer;
    longer.it_value = {us / 1'000'000, us % 1'000'000};
    return static_cast<int>(syscall(SYS_setitimer, which, &longer, previous));
}

extern "C" int timer_settime(timer_t id, int flags, const itimerspec * timer,
                             itimerspec * previous) noexcept {
    const i64 ns = (i64{1'000'000'000} * timer->it_value.tv_sec + timer->it_value.tv_nsec) * s_timeoutFactor;
    itimerspec longer = *timer;
    longer.it_value = {ns / 1'000'000'000, ns % 1'000'000'000};
    return static_cast<int>(syscall(SYS_timer_settime, id, flags, &longer, previous));
}

// The socket remains open without listening. So the system assigns its port to no other process, but a server that requests
// the port by number can still listen on it.
u16 TestFreePort() {
    const int yes = 1;
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    const int socketId = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    setsockopt(socketId, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes));
    bind(socketId, reinterpret_cast<sockaddr *>(&address), size);
    getsockname(socketId, reinterpret_cast<sockaddr *>(&address), &size);
    return ntohs(address.sin_port);
}

// Seeds above 1 are hashed, because adjacent seeds would produce similar sequences.
u64 TestSeed() {
    const char * variable = std::getenv("TEST_SEED");
    u64 z = variable ? std::strtoull(variable, nullptr, 0) : 1;
    if (z == 1) return z;
    z = (z ^ (z >> 30)) * 0xBF58476D1CE4E5B9u + 0x1234567;
    z = (z ^ (z >> 27)) * 0x94D049BB133111EBu;
    return z ^ (z >> 31);
}

u64 TestRandom::Next() {  // splitmix64
    u64 z = (state += 0x9E3779B97F4A7C15u);
    z = (z ^ (z >> 30)) * 0xBF58476D1CE4E5B9u;
    z = (z ^ (z >> 27)) * 0x94D049BB133111EBu;
    return z ^ (z >> 31);
}

void TestRandom::Fill(void * data, usize bytes) {
    u8 * out = static_cast<u8 *>(data);
    for (; bytes >= 8; bytes -= 8, out += 8) {
        const u64 word = Next();
        std::memcpy(out, &word, 8);
    }
    if (!bytes) return;
    const u64 word = Next();
    std::memcpy(out, &word, bytes);
}

std::vector<u8> TestReadFile(const std::string & path) {
    // Reads large files in one step. Files in /proc have no size, so the rest is read character by character.
    std::ifstream file(path, std::ios::binary);
    std::error_code error;
    const usize size = std::filesystem::file_size(path, error);
    std::vector<u8> data(error ? 0 : size);
    file.read(reinterpret_cast<char *>(data.data()), static_cast<std::streamsize>(data.size()));
    data.resize(static_cast<usize>(file.gcount()));
    data.insert(data.end(), std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    return data;
}

// "e" closes the file in processes started by other threads. The system would not run a program that is still open for writing.
void TestWriteFile(const std::string & path, const void * data, usize bytes) {
    FILE * const file = std::fopen(path.c_str(), "wbe");
    ASSERT_TRUE(file) << path;
    const bool isWritten = std::fwrite(data, 1, bytes, file) == bytes;
    ASSERT_TRUE(!std::fclose(file) && isWritten) << path;
}

#ifdef FUZZ
// The fuzzer saves an input only if the process aborts.
static void FuzzAbort(const char * expression, const char * file, u32 line) {
    std::fprintf(stderr, "%s(%u): %s\n", file, line, expression);
    std::abort();
}
extern "C" int LLVMFuzzerInitialize(int *, char ***) {
    AssertSetHook(FuzzAbort);
    VerifySetHook([](const char * expression, const char * file,
                     u32 line) { (t_verifyScopes ? VerifyCount : FuzzAbort)(expression, file, line); },
                  true);
    return 0;
}
#else
class SeedPrinter final
    : public testing::EmptyTestEventListener {  // prints the seed that reproduces a failure
    void OnTestEnd(const testing::TestInfo & test) override {
        const char * seed = std::getenv("TEST_SEED");
        if (test.result()->Failed()) std::printf("TEST_SEED=%s\n", seed ? seed : "1");
    }
};

int main(int argc, char ** argv) {
    testing::InitGoogleTest(&argc, argv);
    testing::UnitTest::GetInstance()->listeners().Append(new SeedPrinter);
    AssertSetHook(AssertThrow);
    VerifySetHook(VerifyCount, true);
    return RUN_ALL_TESTS();
}
#endif
