// samplesoftware.h - samples that the mixer plays, and the unit that reads them.
//
// The mixer neither changes the samples nor reads beyond their ends: at the edges of a loop, the unit fetches the
// neighbouring frames itself. So the samples can also be in the caller's memory.
#pragma once
#include "qmix/dsp.h"
#include "qmix/mix/resample.h"
#include "qmix/sound.h"
#include <algorithm>
#include <cstdlib>

namespace qmix {

class SampleMemory {  // allocation may fail: long sounds are refused then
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

struct CompressedSubsound {              // subsound of a sound that plays compressed
    std::shared_ptr<SampleMemory> file;  // the complete encoded file, for the codec
    const CodecDescription * codec;
    u32 length;  // samples per channel
};

class SampleSoftware : public SampleSound {
public:
    AudioResult Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) override;
    AudioResult Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                     u32 * length2) override;
    AudioResult Unlock(void * data1, void * data2, u32 length1, u32 length2) override;
    const u8 * GetData() const { return m_data; }
    u32 GetFrameBytes() const { return m_frameBytes; }
    // Guarded by DspGraph::lock.
    const std::vector<CompressedSubsound> & GetCompressedSubsounds() const { return m_compressedSubsounds; }

protected:
    AudioResult OnSentenceChanged(u32 newLength) override;  // copies the samples of the subsounds

private:
    struct LockedRange {  // written by the caller, and copied to the samples by Unlock
        u32 offset;
        std::vector<u8> bytes;
    };
    std::vector<LockedRange> m_locked;
    SampleMemory m_ownMemory;
    std::vector<u32> m_entryLengths;  // lengths of the sentence's entries in the samples
    u8 * m_data = nullptr;
    u32 m_frameBytes = 0;
    std::vector<CompressedSubsound> m_compressedSubsounds;
};

class DSPWaveTable : public DSPI {
public:
    explicit DSPWaveTable(SystemI * system) : DSPI(system, nullptr) {}
    AudioResult Read(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) override;
    void OnSetPosition(u32 position) override;

    // What plays, and how. Guarded by DspGraph::lock.
    struct PlayState {
        const SampleSoftware * sample = nullptr;
        i64 position = 0;  // in frames, 32.32 fixed point
        i64 step = 0;      // never negative
        bool backwards = false;
        u32 mode = 0;
        i32 loopCount = AUDIO_LOOP_FOREVER;
        u32 loopStart = 0;
        u32 loopLength = 0;
        u64 startClock = 0;
        u64 endClock = 0;  // 0: never
        // For a ring buffer that is being filled: the length that may be played, as `position`; -1: unlimited.
        i64 available = -1;

        // The range of frames in a block that plays. clock: at the start of the block.
        u32 GetFirstFrame(u64 clock, u32 frames) const {
            return startClock > clock ? static_cast<u32>(std::min<u64>(startClock - clock, frames)) : 0;
        }
        u32 GetEndFrame(u64 clock, u32 frames) const {
            if (!endClock) return frames;
            return endClock > clock ? static_cast<u32>(std::min<u64>(endClock - clock, frames)) : 0;
        }
    };
    PlayState play;

private:
    bool IsLooping() const;
    void Render(f32 * dest, u32 frames);
    void RenderFrameAtEdge(f32 * dest);
    void LoopOrEnd();
};

}  // namespace qmix
