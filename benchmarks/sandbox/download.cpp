// The file client's downloads. Reference: a simple loop that receives, hashes and writes.
#include "base/archive/file.h"
#include "base/rtl/owner.h"
#include "bench.h"
#include "host/system/file.h"
#include "net/filecli/fileclient.h"
#include "net/services/netconfig.h"
#include "qv/download/dn.h"
#include "qv/net/cli/gc.h"
#include "sandbox/peer/server/peer.h"
#include <arpa/inet.h>
#include <chrono>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <openssl/evp.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// The ids in the archive run from 1000 to 2999 in the first benchmark. Each file has the same
// size, so the simple loop needs no lengths on the wire.
static constexpr u32 FILES = 2000, FILE_BYTES = 100000, FIRST_ID = 1000;

// Fills a file with xorshift numbers seeded by its id, so each run gets the same bytes and
// different files differ. The added constant keeps the state from being 0, where xorshift would
// stay for good.
static std::vector<u8> Content(u32 id) {
    std::vector<u8> data(FILE_BYTES);
    u64 state = id + 88172645463325252u;
    for (u8 & byte : data) {
        state ^= state << 13, state ^= state >> 7, state ^= state << 17;
        byte = static_cast<u8>(state >> 32);
    }
    return data;
}

// Uses the steady clock, so a change of the system time cannot distort a measurement.
static f64 Seconds(const std::function<void()> & work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
}

// Decimal digits are ASCII, so widening each char gives valid UTF-16.
static std::u16string Number(u32 number) {
    const std::string text = std::to_string(number);
    return {text.begin(), text.end()};
}
static std::u16string ToProgramPath(const std::string & path) {
    char16_t inside[HOST_PATH_CHARS];
    HostPathFromSystem(inside, HOST_PATH_CHARS, path.c_str());
    return inside;
}

class Archive {  // a new archive in a folder, with the servers' keys
public:
    Archive(const Peer & peer, const std::string & folder) {
        // The stream is a temporary and closes at the end of this statement, so the configuration
        // is completely written before its path is set.
        std::ofstream(folder + "/Qv.ini") << peer.GetConfig();
        NetConfigSetPath(ToProgramPath(folder + "/Qv.ini").c_str());
        m_archive =
            FileOpenArchive(ToProgramPath(folder + "/Qv.dat").c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
        FileSetDefaultArchive(m_archive);
    }
    // Undoes the constructor in reverse order: the archive stops being the default before its
    // handle is closed.
    ~Archive() {
        FileSetDefaultArchive(nullptr);
        HandleClose(m_archive);
        NetConfigSetPath(u"");
    }
    // A copy would close the same handle a second time.
    Archive(const Archive &) = delete;

private:
    HArchive m_archive;
};

// Downloads all files as the game does, until they are on the disk.
static f64 DownloadWithClient(Peer & peer, const std::string & folder) {
    const Archive archive(peer, folder);
    FileClientParam param = {.addr = peer.GetAddress(), .downloadsAll = true};
    // Comes after the archive, whose constructor sets the path of the configuration.
    NetConfigGetReleaseKey(&param.releaseKey);
    return Seconds([&] {
        {
            // The client lives in a block of its own, so its destruction is part of the measured
            // time and is over before the flush.
            FileClient client(param);
            while (!client.HasIndex() || client.GetProgress().filesLeft) HostSleep(1);
        }
        // The flush counts in the measured time, as the fsync does in the simple loop.
        const HandleOwner<HFile> last(FileOpenId(FIRST_ID, FILE_OPEN_READ | FILE_OPEN_WRITE));
        FileFlush(last);
    });
}

static f64 ByALoop(const std::string & folder, const std::vector<std::vector<u8>> & files) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in addr = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t bytes = sizeof(addr);
    if (bind(listener, reinterpret_cast<sockaddr *>(&addr), bytes) || listen(listener, 1)) std::abort();
    // The port was left at 0, so the system chose a free one. It is read back here for the
    // connection below.
    getsockname(listener, reinterpret_cast<sockaddr *>(&addr), &bytes);
    // Serves one connection and sends the files back to back. The socket already listens, so the
    // client can connect before this thread reaches accept.
    std::thread server([&] {
        const int line = accept(listener, nullptr, nullptr);
        for (const auto & file : files)
            for (usize sent = 0; sent < file.size();)
                sent +=
                    static_cast<usize>(std::max<ssize_t>(0, send(line, &file[sent], file.size() - sent, 0)));
        close(line);
    });
    const f64 seconds = Seconds([&] {
        const int line = socket(AF_INET, SOCK_STREAM, 0);
        const int output = open((folder + "/all").c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
        if (connect(line, reinterpret_cast<sockaddr *>(&addr), sizeof(addr))) std::abort();
        std::vector<u8> file(FILE_BYTES);
        for (u32 i = 0; i < FILES; ++i) {
            u8 digest[32];
            // MSG_WAITALL waits for the full 100000 bytes, where a plain recv may return with part
            // of a file and shift all later ones.
            if (recv(line, file.data(), FILE_BYTES, MSG_WAITALL) != FILE_BYTES) std::abort();
            EVP_Digest(file.data(), FILE_BYTES, digest, nullptr, EVP_sha256(), nullptr);
            // Nothing else reads the digest, so without this the compiler might drop work on it.
            DoNotOptimize(digest);
            if (write(output, file.data(), FILE_BYTES) != FILE_BYTES) std::abort();
        }
        fsync(output);
        close(output);
        close(line);
    });
    // The thread uses the listener and the files by reference, so it must end before they go.
    server.join();
    close(listener);
    return seconds;
}

BENCH(Download) {
    std::string folder = "/var/tmp/bench-download-XXXXXX";  // on a disk: /tmp may be in memory
    // mkdtemp replaces the six X in the string itself, so the folder has its real name from here
    // on.
    if (!mkdtemp(folder.data())) std::abort();
    {
        std::vector<std::vector<u8>> files;
        for (u32 i = 0; i < FILES; ++i) files.push_back(Content(i));
        Peer peer({});
        peer.Run([&] {
            for (u32 i = 0; i < FILES; ++i) peer.Files().Put(FIRST_ID + i, files[i]);
        });
        // The declarations run from left to right, so the two downloads never compete for the CPU
        // or the disk.
        const f64 client = DownloadWithClient(peer, folder), loop = ByALoop(folder, files);
        // 2000 files of 100000 bytes are 200 MB.
        constexpr f64 MB = f64{FILES} * FILE_BYTES / 1e6;
        BenchReport("download_mb_per_s", MB / client, MB / loop, 0.5);
    }
    std::filesystem::remove_all(folder);
}

// The event thread's time per frame during a large download, at most 6 % of the frame.
BENCH(DownloadFrames) {
    constexpr u32 ALL = 100000, SMALL = 200, FRAMES = 300, FRAME_MS = 16;
    // 6 % of 16 ms is 0.00096 s, so about 1042 updates per second are wanted.
    constexpr f64 TARGET_SECONDS = 0.06 * 0.001 * FRAME_MS;
    std::string folder = "/var/tmp/bench-frames-XXXXXX";
    if (!mkdtemp(folder.data())) std::abort();
    {
        Peer peer({});
        std::vector<u32> requested;
        std::vector<u8> data(SMALL);
        peer.Run([&] {
            for (u32 id = FIRST_ID; id < FIRST_ID + ALL; ++id) {
                // The id in the first four bytes makes the content of each file unique. The other
                // 196 bytes stay 0.
                std::memcpy(data.data(), &id, sizeof(id));
                peer.Files().Put(id, data, id == FIRST_ID ? FILE_SET_START : FILE_SET_BASE);
                requested.push_back(id);
            }
        });
        const Archive archive(peer, folder);
        GcSetAuthServer((u"127.0.0.1:" + Number(peer.GetPort())).c_str());
        if (!DnStart(false, false, false, false)) std::abort();
        DnRequestBaseFiles();
        DnRequestManifest(ALL, requested.data(), [](void *, bool) {}, nullptr);
        f64 all = 0;
        u32 frames = 0;
        do {
            DnProgress progress = {};
            // Only these two calls are timed. The sleep below stands for the rest of the frame.
            all += Seconds([&] {
                DnUpdate();
                DnGetProgress(&progress);  // as the progress display does
            });
            HostSleep(FRAME_MS);
        } while (++frames < FRAMES && DnIsBusy());
        // The loop may end before 300 frames when the download is done, so the average uses the
        // frames that ran, at least one.
        BenchReport("download_frames_per_s", frames / all, 1 / TARGET_SECONDS, 1);
        DnShutdown();
    }
    // The block has closed the archive and ended the peer, so nothing of theirs is still open in
    // the folder.
    std::filesystem::remove_all(folder);
}
