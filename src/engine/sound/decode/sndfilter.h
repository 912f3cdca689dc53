// sndfilter.h - measures the amplitude of a sound over time, for lip sync.
//
// The decode thread passes in all samples, and the filter stores a smoothed level for each window of a millisecond.
// The sound's owner reads the levels while the sound plays.
#pragma once
#include "base/os/system/lock.h"
#include "engine/sound/sndformat.h"
#include <vector>

class SndFilter {
public:
    void Configure(const SndWaveFormat & format, u32 levelCount);
    void Process(const void * data, u32 bytes);
    void Reset();                  // playback starts from the beginning
    f32 ReadLevel(u32 elapsedMs);  // 0 to 0.4; elapsedMs: since the last call

private:
    CritSect m_lock;
    std::vector<f32> m_levels;  // ring buffer
    u32 m_readIndex = 0;
    u32 m_writeIndex = 0;
    u32 m_samplesPerWindow = 1;  // a millisecond in mono, half of it in stereo
    u32 m_samplesInWindow = 0;
    i32 m_windowPeak = 0;
    f32 m_level = 0;
    f32 m_levelChange = 0;  // per window
};
