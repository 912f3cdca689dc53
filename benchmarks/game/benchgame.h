// benchgame.h - the whole game, played by code on a device that draws nothing.
//
// What counts is the processor's time of the thread that plays: the machine may be busy, and without a graphics card
// the pictures would hide all else.
#pragma once
#include "testlib/devicerecord.h"
#include "testlib/player/town.h"
#include <ctime>
#include <malloc.h>

inline void DrawNothing() {  // before there is a player
    DeviceRecordStart();
    DeviceRecordKeep(false, false);
    // Else the program warns of a card that it does not know.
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
    return static_cast<f64>(info.uordblks + info.hblkhd);  // maps and pictures lie in the second
}

template <class Proc>
inline f64 SecondsOf(const Proc & proc) {
    const f64 start = ThreadSeconds();
    proc();
    return ThreadSeconds() - start;
}

u64 HeapCalls();  // of this thread
