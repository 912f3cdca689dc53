// samplesoftware.h - samples that the mixer plays, and the unit that reads them.
//
// The samples are never changed for the mixer's sake, nor read beyond their ends: where a loop ends, the reader
// looks up the neighbours itself. So they may also lie in the caller's own memory.
#pragma once
#include "qmix/dsp.h"
#include "qmix/mix/resample.h"
#include "qmix/sound.h"
#include <algorithm>
#include <cstdlib>

namespace qmix {

class SampleMemory {  // there may not be enough: a long sound is refused then
public:
    bool Create(u32 newBytes) {
        m_data.reset(static_cast<u8 *>(std::calloc(std::max(newBytes, 1u), 1)));
        bytes = m_data ? newBytes : 0;
        return m_data != nullptr;
    }
    u8 * Get() const { return m_data.get(); }

    u32 bytes = 0;

private:
    struct Free {
        void operator()(u8 * data) const { std::free(data); }
    };
    std::unique_ptr<u8, Free> m_data;
};

struct PackedPart {                      // of a sound that is kept as its file has it
    std::shared_ptr<SampleMemory> file;  // whole, as its codec reads it
    const CodecDescription * codec;
    u32 length;  // samples of each channel
};

class SampleSoftware : public SampleSound {
public:
    AudioResult Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) override;
    AudioResult Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                     u32 * length2) override;
    AudioResult Unlock(void * data1, void * data2, u32 length1, u32 length2) override;
    const u8 * GetData() const { return m_data; }
    u32 GetFrameBytes() const { return m_frameBytes; }
    const std::vector<PackedPart> & GetPacked() const { return m_packed; }  // under the lock of the graph

protected:
    AudioResult OnSentenceChanged(u32 newLength) override;  // puts its parts together

private:
    struct Locked {  // its owner writes here while the mixer reads on
        u32 offset;
        std::vector<u8> bytes;
    };
    std::vector<Locked> m_locked;
    SampleMemory m_own;
    std::vector<u32> m_heard;  // lengths of a sentence's parts, as they were put together
    u8 * m_data = nullptr;
    u32 m_frameBytes = 0;
    std::vector<PackedPart> m_packed;
};

class DSPWaveTable : public DSPI {
public:
    explicit DSPWaveTable(SystemI * system) : DSPI(system, nullptr) {}
    AudioResult Read(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) override;
    void OnSetPosition(u32 position) override;

    // What plays, and how; under the lock of the graph.
    struct Play {
        const SampleSoftware * sample = nullptr;
        i64 position = 0;  // frames, and parts of one in the lower half
        i64 step = 0;      // never below 0
        bool backwards = false;
        u32 mode = 0;
        i32 loopCount = AUDIO_LOOP_FOREVER;
        u32 loopStart = 0;
        u32 loopLength = 0;
        u64 startClock = 0;
        u64 endClock = 0;  // 0: none
        i64 ready = -1;    // of a ring that somebody fills, as the position; -1: all

        // Which frames of a block are heard, by the clock at its begin.
        u32 GetStart(u64 clock, u32 frames) const {
            return startClock > clock ? static_cast<u32>(std::min<u64>(startClock - clock, frames)) : 0;
        }
        u32 GetEnd(u64 clock, u32 frames) const {
            if (!endClock) return frames;
            return endClock > clock ? static_cast<u32>(std::min<u64>(endClock - clock, frames)) : 0;
        }
    };
    Play play;

private:
    bool IsLooping() const;
    void Render(f32 * to, u32 frames);
    void RenderEdge(f32 * to);
    void PassBoundary();
};

}  // namespace qmix
