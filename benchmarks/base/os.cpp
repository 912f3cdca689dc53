/*
 * Times clock reads, timers, file requests and loopback sockets against clock_gettime, libuv,
 * pread and raw sockets. The file benchmarks share one temporary file, which is open both as an
 * IoFile and as a plain descriptor. RoundTrip shows what waking another thread and waiting for its
 * reply costs at least. For sockets, MeasureSocket and MeasureRaw each start a BenchPeer and
 * connect one client to it. They must end this connection before the peer is destroyed, since its
 * destructor waits for the server thread.
 */
#include "base/os/exe/ops.h"
#include "base/os/exe/timerqueue.h"
#include "base/os/system/exetime.h"
#include "bench.h"
#include "host/system/file.h"
#include <algorithm>
#include <arpa/inet.h>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <uv.h>
#include <vector>

BENCH(Clock) {
    BenchCompare(
        "ExeTimeGetMs", 0.9, [] { DoNotOptimize(ExeTimeGetMs()); },
        [] {
            timespec now;
            clock_gettime(CLOCK_MONOTONIC, &now);
            DoNotOptimize(now.tv_nsec);
        });
}

// Sets 10,000 timers that are due immediately, and runs them.
BENCH(Timers) {
    static constexpr u32 TIMERS = 10000;
    // Static, because the callbacks of both sides are plain functions and cannot capture a
    // counter.
    static u32 s_runs;
    CTimerQueue queue;
    std::vector<std::unique_ptr<ExeTimer>> timers;
    const ExeTimerProc proc = [](void *) {
        ++s_runs;
        return TIMER_NEVER;
    };
    uv_loop_t loop;
    // Has its full size from the start, since libuv keeps pointers to the timers and they must not
    // move. The ExeTimers are allocated one by one for a stable address while their vector grows.
    std::vector<uv_timer_t> others(TIMERS);
    uv_loop_init(&loop);
    for (u32 i = 0; i < TIMERS; ++i) {
        timers.push_back(std::make_unique<ExeTimer>(ExeTimer{{}, proc, nullptr, nullptr, false, false}));
        uv_timer_init(&loop, &others[i]);
    }
    BenchCompare(
        "timers_10000", 1.0,
        [&] {
            for (const auto & timer : timers) queue.Set(timer.get(), 0, 0);
            queue.RunDueTimers();
        },
        [&] {
            // With a timeout and a repeat of 0, each timer fires once, and UV_RUN_NOWAIT makes a
            // single pass without sleeping.
            for (uv_timer_t & timer : others) uv_timer_start(&timer, [](uv_timer_t *) { ++s_runs; }, 0, 0);
            uv_run(&loop, UV_RUN_NOWAIT);
        });
    uv_loop_close(&loop);
}

// --- files ---

static void Ignore(IoFile *, u32, IoFileRequest *, void **) {}

struct BenchFile {
    static constexpr u32 BYTES = 16 << 20;
    char path[64] = "/tmp/thalvenar-bench-XXXXXX";
    // mkstemp writes the final name into path, so path must be declared before fd.
    int fd = mkstemp(path);
    IoFile * file = nullptr;
    std::vector<u8> buffer = std::vector<u8>(BYTES, 7);

    BenchFile() {
        char16_t wide[HOST_PATH_CHARS];
        u32 error;
        // The data was just written, so later reads normally come from the page cache and show the
        // cost of the calls more than that of the disk.
        if (write(fd, buffer.data(), BYTES) != BYTES) std::abort();
        HostPathFromSystem(wide, HOST_PATH_CHARS, path);
        file = IoFileOpen(wide, Ignore, &error, 0, nullptr, nullptr, nullptr);
    }
    ~BenchFile() {
        IoFileClose(file);
        close(fd);
        unlink(path);
    }
};

struct RoundTrip {  // a thread wakes another, and sleeps until it replies
    std::mutex mutex;
    std::condition_variable changed;
    u32 turn = 0;
    bool isEnding = false;
    // Must stay the last member: the thread starts during construction and uses all members above
    // it.
    std::thread thread{[this] {
        std::unique_lock lock(mutex);
        while (!isEnding) {
            // Checked before the first wait, so a Run that starts before this thread holds the
            // lock is not missed.
            if (turn == 1) {
                turn = 0;
                changed.notify_all();
            }
            changed.wait(lock);
        }
    }};
    ~RoundTrip() {
        {
            // The flag changes under the lock. Otherwise the thread could check it, miss the
            // notification before it starts to wait, and never end.
            std::lock_guard lock(mutex);
            isEnding = true;
        }
        changed.notify_all();
        thread.join();
    }
    // Returns after the other thread has set turn back to 0. The loop is needed because a
    // condition variable can wake without a reason.
    void Run() {
        std::unique_lock lock(mutex);
        turn = 1;
        changed.notify_all();
        while (turn) changed.wait(lock);
    }
};

BENCH(Files) {
    static constexpr u32 PART = 65536;
    // 16 MB in parts of 64 KB gives 256 parts, so a round of 8 passes makes 2048 requests.
    static constexpr u32 PARTS = BenchFile::BYTES / PART;
    static constexpr u32 PASSES = 8;
    static constexpr u32 BY_WORKERS_MS =
        60000;  // with a time limit, IoWait leaves the work to the worker threads
    BenchFile bench;
    std::vector<u8> other(
        BenchFile::BYTES);  // separate buffers, since the two run on different CPUs with their own caches
    BenchCompare(
        "file_requests_64k", 0.95,
        [&] {
            u32 id = 0;
            for (u32 i = 0; i < PASSES * PARTS; ++i) {
                const u32 at = i % PARTS * PART;
                // Keeps just the id of the newest request, and the round ends with a single wait
                // for that one.
                id = IoFileRead(bench.file, bench.buffer.data() + at, at, PART, 0, nullptr);
            }
            IoWait(bench.file, id, BY_WORKERS_MS);
        },
        [&] {
            for (u32 i = 0; i < PASSES * PARTS; ++i) {
                const u32 at = i % PARTS * PART;
                DoNotOptimize(pread(bench.fd, other.data() + at, PART, at));
            }
        });
    BenchCompare(
        "file_read_and_wait_64k", 0.8,
        [&] {
            IoWait(bench.file, IoFileRead(bench.file, bench.buffer.data(), 0, PART, 0, nullptr), EXE_FOREVER);
        },
        [&] { DoNotOptimize(pread(bench.fd, bench.buffer.data(), PART, 0)); });
    RoundTrip trip;
    BenchCompare(
        "file_marker_round_trip", 0.83,
        [&] { IoWait(bench.file, IoFileNotify(bench.file, false, nullptr), BY_WORKERS_MS); },
        [&] { trip.Run(); });
}

// --- sockets ---

// A server that sends endlessly, or echoes all data.
class BenchPeer {
public:
    // The port is left at 0, so the system picks a free one, and getsockname then stores it in
    // addr. The socket listens before the constructor returns, so a client can connect even if the
    // thread has not reached accept.
    explicit BenchPeer(bool isEcho) {
        m_listener = socket(AF_INET, SOCK_STREAM, 0);
        addr.sin_family = AF_INET;
        addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t bytes = sizeof(addr);
        bind(m_listener, reinterpret_cast<sockaddr *>(&addr), bytes);
        getsockname(m_listener, reinterpret_cast<sockaddr *>(&addr), &bytes);
        listen(m_listener, 1);
        m_thread = std::thread([this, isEcho] {
            std::vector<u8> data(65536);
            const int fd = accept(m_listener, nullptr, nullptr);
            const int on = 1;
            setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
            for (;;) {
                const ssize_t bytes = isEcho ? recv(fd, data.data(), data.size(), 0) : 65536;
                // An echo server ends when the client closes and recv returns 0, an endless sender
                // when send fails. Without MSG_NOSIGNAL, that failed send would raise a signal
                // that ends the program.
                if (bytes <= 0 || send(fd, data.data(), static_cast<usize>(bytes), MSG_NOSIGNAL) < 0) break;
            }
            close(fd);
        });
    }
    ~BenchPeer() {
        // Waits until the one client has come and gone, so a peer without a client would block
        // here forever.
        m_thread.join();
        close(m_listener);
    }
    sockaddr_in addr = {};

private:
    int m_listener;
    std::thread m_thread;
};

static f64 SecondsSince(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
}

static cpu_set_t GetCpuAffinity() {
    cpu_set_t cpus;
    sched_getaffinity(0, sizeof(cpus), &cpus);
    return cpus;
}

static void SetCpuAffinity(const cpu_set_t & cpus) { sched_setaffinity(0, sizeof(cpus), &cpus); }

struct BenchClient {
    // Read in the thread that creates the client. Notify applies it to the thread that it runs in.
    cpu_set_t cpus = GetCpuAffinity();  // for the socket thread, too
    std::atomic<u64> received{0};
    std::atomic<u32> roundTrips{0};
    std::atomic<bool> isEnding{false};
    bool isEcho;

    static bool Notify(IoSocket * socket, u32 code, IoSocketBlock * block, uptr * user) {
        // The first call brings the client's address as connect data. It is stored in the socket's
        // user value, from which the later calls take it.
        if (code == SOCKET_CONNECTED) *user = block->connect.userData;
        BenchClient * const client = reinterpret_cast<BenchClient *>(*user);
        if (code == SOCKET_CONNECTED) {
            SetCpuAffinity(client->cpus);
            IoSocketSetNagle(socket, false);
        }
        if (code == SOCKET_RECEIVED) {
            // Marks all bytes as used.
            block->data.consumed = block->data.bytes;
            client->received += block->data.bytes;
            ++client->roundTrips;
            if (client->isEnding) return false;
            if (client->isEcho) IoSocketWrite(socket, "x", 1);
        }
        if (code == SOCKET_DISCONNECTED) {
            IoSocketClose(socket);
            // Must be the last access to the client: MeasureSocket waits for this 0 and then
            // destroys the object.
            client->received = 0;
        }
        return true;
    }
};

// Returns bytes or round trips per second.
static f64 MeasureSocket(bool isEcho, f64 seconds) {
    // Sends one byte along with the connect, which starts the exchange with an echo server. The
    // clock starts after the first data has arrived, so connecting is not measured.
    BenchPeer peer(isEcho);
    BenchClient client;
    u32 id;
    client.isEcho = isEcho;
    IoSocketConnect(&id, {NET_ADDR_IPV4, peer.addr.sin_port, peer.addr.sin_addr.s_addr, {}},
                    BenchClient::Notify, reinterpret_cast<uptr>(&client), "x", 1, 0, 0);
    while (!client.received) std::this_thread::yield();
    const auto start = std::chrono::steady_clock::now();
    // Counts from here, because data has already arrived by now.
    const u64 oldCount = isEcho ? client.roundTrips.load() : client.received.load();
    std::this_thread::sleep_for(std::chrono::duration<f64>(seconds));
    const u64 newCount = isEcho ? client.roundTrips.load() : client.received.load();
    const f64 rate = static_cast<f64>(newCount - oldCount) / SecondsSince(start);
    // Notify sees this at the next received block. The wait that follows keeps client alive until
    // the disconnect was handled.
    client.isEnding = true;
    while (client.received) std::this_thread::yield();
    return rate;
}

static f64 MeasureRaw(bool isEcho, f64 seconds) {
    BenchPeer peer(isEcho);
    std::vector<u8> data(65536);
    const int fd = socket(AF_INET, SOCK_STREAM, 0);
    const int on = 1;
    u64 count = 0;
    connect(fd, reinterpret_cast<const sockaddr *>(&peer.addr), sizeof(peer.addr));
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    const auto start = std::chrono::steady_clock::now();
    while (SecondsSince(start) < seconds) {
        // For an echo server, one byte goes out and recv sleeps until it comes back, so each pass
        // is one round trip. Otherwise the received bytes are counted.
        if (isEcho) DoNotOptimize(send(fd, "x", 1, 0));
        const ssize_t bytes = recv(fd, data.data(), data.size(), 0);
        count += isEcho ? 1 : static_cast<u64>(bytes);
    }
    const f64 rate = static_cast<f64>(count) / SecondsSince(start);
    // Ends the server's loop, so that the peer's destructor can join its thread.
    close(fd);
    return rate;
}

// Alternates as BenchCompare does, and takes the best round of each. Both ends of a round trip share a CPU: that is fastest for raw
// sockets, and the delay of waking another CPU does not hide our own overhead.
static void CompareSockets(const char * name, bool isEcho, f64 target) {
    static constexpr u32 TURNS = 64;
    const cpu_set_t all = GetCpuAffinity();
    f64 ours = 0, raw = 0;
    for (u32 turn = 0; turn < TURNS; ++turn) {
        cpu_set_t one = {};
        CPU_SET(sched_getcpu(), &one);
        // Set before the peer exists, since a new thread inherits the CPUs of its creator. The
        // client reads the same set for the socket thread.
        if (isEcho) SetCpuAffinity(one);
        // Each side gets 1/64 of the time per turn, so a short disturbance spoils a few turns and
        // not the best one.
        ours = std::max(ours, MeasureSocket(isEcho, BenchMaxSeconds() / TURNS));
        raw = std::max(raw, MeasureRaw(isEcho, BenchMaxSeconds() / TURNS));
        // Without this, the next turn would start out bound to the same CPU.
        SetCpuAffinity(all);
    }
    BenchReport(name, ours, raw, target);
}

BENCH(Sockets) {
    CompareSockets("socket_stream", false, 0.6);
    CompareSockets("socket_round_trip", true, 0.83);
}
