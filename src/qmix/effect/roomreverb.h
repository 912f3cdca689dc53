// roomreverb.h - reverb of a room: early reflections from its walls, then a decaying tail.
//
// All channels are mixed into a long delay line. Seven taps after two all-pass diffusers are the early reflections.
// Eight delay lines, which feed each other through a rotation matrix, are the tail. Changed settings ramp over one
// block.
#pragma once
#include "qmix/reverb.h"

namespace qmix {

enum RoomValue : u32 {  // parameters of the effect, in their order; levels in millibels
    ROOM_DRY,
    ROOM_LEVEL,
    ROOM_HF,
    ROOM_ROLLOFF,  // stored, but not used
    ROOM_DECAY_TIME,
    ROOM_DECAY_HF_RATIO,
    ROOM_REFLECTIONS,
    ROOM_REFLECTIONS_DELAY,
    ROOM_REVERB,
    ROOM_REVERB_DELAY,
    ROOM_DIFFUSION,
    ROOM_DENSITY,
    ROOM_HF_REFERENCE,
    ROOM_LF,
    ROOM_LF_REFERENCE,
    ROOM_VALUE_COUNT
};

void ToRoomValues(const ReverbProperties & properties,  // all except ROOM_DRY
                  f32 values[ROOM_VALUE_COUNT]);        // without the dry level

// Coefficient of a one-pole lowpass with this gain at a frequency.
f32 LowpassPole(f32 gain, f32 referenceHz, f32 rate);

class RoomReverb {
public:
    explicit RoomReverb(u32 rate);
    void SetParameters(const f32 values[ROOM_VALUE_COUNT]);
    void Clear();
    // Writes the reverb of all channels, plus the dry signal of each. in and out: different buffers.
    void Process(const f32 * in, f32 * out, u32 frames, u32 channels);

private:
    static constexpr u32 LINES = 8, TAPS = 7;

    struct DelayLine {  // filled backwards: the sample of n frames ago is n elements after the newest
        std::vector<f32> data;
        u32 mask = 0;
        u32 newest = 0;
        void Create(u32 frames);
        void Push(f32 value) { data[newest = (newest - 1) & mask] = value; }
        f32 Get(u32 framesAgo) const { return data[(newest + framesAgo) & mask]; }
    };
    struct Settings {         // values that ramp to new settings
        f32 inputWeight = 1;  // weight of new samples in the input's lowpass
        f32 reflectionsGain = 0;
        f32 tailGain = 0;
        f32 rotation = 0;
        f32 normalization = 1;
        f32 feedback[LINES] = {};
        f32 damping[LINES] = {};
        u32 reflectionsTap = 0;
        u32 tailTaps[LINES] = {};
        u32 lengths[LINES] = {};
        f32 dryGain = 1;
    };
    template <bool IS_RAMPING>
    void ProcessBlock(const f32 * in, f32 * out, u32 frames, u32 channels);
    f32 ApplyShelf(f32 input);
    f32 Diffuse(f32 reflection);
    static void Rotate(f32 (&outputs)[LINES], f32 rotation);
    void SetShelf(f32 decibels, f32 referenceHz);
    void SetTailLines(const f32 values[ROOM_VALUE_COUNT], Settings * settings) const;
    f32 GetPole(f32 gain, f32 referenceHz) const { return LowpassPole(gain, referenceHz, m_rate); }

    const f32 m_rate;
    Settings m_settings;
    Settings m_previousSettings;  // at the end of the last block
    bool m_changed = false;
    DelayLine m_inputLine;
    DelayLine m_diffusers[2];
    u32 m_diffuserLengths[2];
    DelayLine m_early;
    u32 m_earlyTaps[TAPS];
    DelayLine m_tailLines[LINES];
    u32 m_outputTaps[LINES];
    f32 m_dampedOutputs[LINES] = {};  // outputs of the tail's lowpasses
    f32 m_inputLowpass[2] = {};
    bool m_hasShelf = false;
    f32 m_shelf[5] = {};
    f32 m_shelfState[2] = {};
};

}  // namespace qmix
