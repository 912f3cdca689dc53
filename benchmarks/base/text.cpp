/*
 * Times text formatting, log messages, path handling and a lock against their counterparts in the
 * C and C++ standard libraries. Each benchmark prepares both inputs outside the timed lambdas and
 * hands the pair to BenchCompare, which alternates between them. Buffers are shared by all rounds,
 * so neither side pays for setting them up.
 */
#include "base/os/system/lock.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "bench.h"
#include <cstdio>
#include <filesystem>
#include <mutex>
#include <thread>

BENCH(StrPrintf) {
    char narrow[128];
    char16_t wide[128];
    const char * name = "Keeper of the Gate";
    u32 value = 1234567;
    // The target of 0.8 lets ours take up to 1.25 times as long: 100 ns against 80 ns gives
    // exactly 0.8.
    BenchCompare(
        "StrPrintfA", 0.8,
        [&] { DoNotOptimize(StrPrintfA(narrow, 128, "%s has %u of %d (%08x)", name, value, -42, value)); },
        [&] {
            DoNotOptimize(std::snprintf(narrow, 128, "%s has %u of %d (%08x)", name, value, -42, value));
        });
    // Ours writes 16-bit characters here, while the reference stays with the narrow snprintf.
    BenchCompare(
        "StrPrintf", 0.8,
        [&] {
            DoNotOptimize(
                StrPrintf(wide, 128, u"%s has %u of %d (%08x)", u"Keeper of the Gate", value, -42, value));
        },
        [&] {
            DoNotOptimize(std::snprintf(narrow, 128, "%s has %u of %d (%08x)", name, value, -42, value));
        });
    f32 number = 1234.5678f;
    BenchCompare(
        "StrPrintf_floats", 0.8, [&] { DoNotOptimize(StrPrintf(wide, 128, u"%.2f and %g", number, number)); },
        [&] { DoNotOptimize(std::snprintf(narrow, 128, "%.2f and %g", f64{number}, f64{number})); });
}

BENCH(LogMsg) {
    char narrow[1024];
    u32 socket = 17;
    // The reader stays open through all rounds, so each timed LogMsg runs with this queue open.
    // The benchmark itself reads nothing from it.
    LogReader * reader = LogQueueOpen(0);
    BenchCompare(
        "LogMsg", 0.8,
        [&] { LogMsg(LOG_INFO, "Socket %u closed by its peer after %u ms", socket, socket * 1000); },
        [&] {
            DoNotOptimize(std::snprintf(narrow, 1024, "Socket %u closed by its peer after %u ms", socket,
                                        socket * 1000));
        });
    LogQueueClose(reader);
}

BENCH(Path) {
    const char16_t * source = u"C:\\games\\thalvenar\\..\\data/./textures/armour.dat";
    char16_t path[MAX_PATH];
    char16_t drive[MAX_PATH], dir[MAX_PATH], name[MAX_PATH], ext[MAX_PATH];
    // The counterpart of source without a drive. Its normal form is
    // /games/data/textures/armour.dat, since ".." removes "thalvenar" and "." disappears.
    const char * posix = "/games/thalvenar/../data/./textures/armour.dat";
    BenchCompare(
        "PathFromString", 3, [&] { DoNotOptimize(PathFromString(path, source, MAX_PATH)); },
        [&] { DoNotOptimize(std::filesystem::path(posix).lexically_normal().native().size()); });
    BenchCompare(
        "PathSplit_PathMake", 3,
        [&] {
            PathSplit(source, drive, dir, name, ext);
            PathMake(path, MAX_PATH, drive, dir, name, ext);
            // Reading one character is enough, because the memory clobber in DoNotOptimize makes
            // the compiler assume that the whole array is read.
            DoNotOptimize(path[5]);
        },
        [&] {
            const std::filesystem::path fullPath(posix);
            DoNotOptimize((fullPath.parent_path() / fullPath.stem())
                              .replace_extension(fullPath.extension())
                              .native()
                              .size());
        });
}

BENCH(CritSect) {
    static CritSect s_section;
    // The thread that holds a recursive_mutex may lock it again, so the reference also has to
    // track owner and depth. Just one thread uses each lock, so waiting is not measured.
    std::recursive_mutex mutex;
    std::thread([] {
    }).join();  // in a process with a single thread, the C library's mutex skips its atomic operations
    // 1 / 1.1 is about 0.91, so ours may take a tenth longer than the reference.
    BenchCompare(
        "CritSectEnter_Leave", 1 / 1.1,
        [&] {
            CritSectEnter(&s_section);
            CritSectLeave(&s_section);
        },
        [&] {
            mutex.lock();
            mutex.unlock();
        });
}
