// benchgame.h - runs the complete game on a device that draws nothing.
//
// Measurements use the CPU time of the client's thread, because the machine may be busy. Without a GPU, software rendering would
// outweigh everything else.
#pragma once
#include "testlib/devicerecord.h"
#include "testlib/player/town.h"
#include <ctime>
#include <malloc.h>

inline void UseNoDrawDevice() {  // before there is a player
    DeviceRecordStart();
    DeviceRecordKeep(false, false);
    // Otherwise the program warns about an unknown GPU.
    DeviceRecordGetAdapter().identifier.VendorId = 0;
}

inline f64 ThreadSeconds() {
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<f64>(time.tv_sec) + 1e-9 * static_cast<f64>(time.tv_nsec);
}

inline f64 WallSeconds() {
    timespec time = {};
    clock_gettime(CLOCK_MONOTONIC, &time);
    return static_cast<f64>(time.tv_sec) + 1e-9 * static_cast<f64>(time.tv_nsec);
}

inline f64 HeapBytes() {
    const struct mallinfo2 info = mallinfo2();
    return static_cast<f64>(info.uordblks + info.hblkhd);  // hblkhd: large blocks such as maps and images
}

template <class Proc>
inline f64 MeasureSeconds(const Proc & proc) {
    const f64 start = ThreadSeconds();
    proc();
    return ThreadSeconds() - start;
}

u64 HeapCalls();  // heap allocations of this thread so far
