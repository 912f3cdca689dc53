// sndfilter.h - how loud a sound is at each moment, so that a speaker's lips can follow it.
//
// The decode thread shows it all samples; it keeps a smoothed level for each millisecond. The owner of the sound
// reads the levels back at the pace of the play.
#pragma once
#include "base/os/system/lock.h"
#include "engine/sound/sndformat.h"
#include <vector>

class SndFilter {
public:
    void Configure(const SndWaveFormat & format, u32 slots);
    void Process(const void * data, u32 bytes);
    void Reset();          // the sound begins anew
    f32 GetLevel(u32 ms);  // 0 to 0.4; ms: since it was last asked

private:
    CritSect m_lock;
    std::vector<f32> m_levels;  // a ring
    u32 m_read = 0;
    u32 m_write = 0;
    u32 m_window = 1;  // samples of a millisecond
    u32 m_seen = 0;
    i32 m_loudest = 0;
    f32 m_level = 0;
    f32 m_velocity = 0;
};
