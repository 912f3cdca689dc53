// roomreverb.h - how a room answers: first echoes from its walls, then a tail that dies away.
//
// All channels become one signal, which goes into a long delay line. Seven taps behind two diffusers are the first
// echoes; eight lines that feed each other through a rotation are the tail. Changes slide over a block.
#pragma once
#include "qmix/reverb.h"

namespace qmix {

enum RoomValue : u32 {  // in the order of the effect's parameters. Levels: hundredths of a decibel
    ROOM_DRY,
    ROOM_LEVEL,
    ROOM_HF,
    ROOM_ROLLOFF,  // kept for whoever asks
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

void ToRoomValues(const ReverbProperties & properties,
                  f32 values[ROOM_VALUE_COUNT]);  // without the dry level

f32 LowpassPole(f32 gain, f32 hertz, f32 rate);  // of one pole that lets so much through at a pitch

class RoomReverb {
public:
    explicit RoomReverb(u32 rate);
    void Set(const f32 values[ROOM_VALUE_COUNT]);
    void Clear();
    // The echoes of all channels, with the dry level of each. The places are not the same.
    void Process(const f32 * in, f32 * out, u32 frames, u32 channels);

private:
    static constexpr u32 LINES = 8, TAPS = 7;

    struct Line {  // runs backwards: what was written n frames ago lies n places ahead
        std::vector<f32> data;
        u32 mask = 0;
        u32 at = 0;
        void Create(u32 frames);
        void Push(f32 value) { data[at = (at - 1) & mask] = value; }
        f32 Get(u32 ago) const { return data[(at + ago) & mask]; }
    };
    struct Settings {   // what slides
        f32 input = 1;  // share of the new in the input's lowpass
        f32 reflections = 0;
        f32 late = 0;
        f32 rotation = 0;
        f32 normal = 1;
        f32 feedback[LINES] = {};
        f32 damping[LINES] = {};
        u32 reflectionsTap = 0;
        u32 lateTaps[LINES] = {};
        u32 lengths[LINES] = {};
        f32 dry = 1;
    };
    template <bool SLIDES>
    void Run(const f32 * in, f32 * out, u32 frames, u32 channels);
    void SetShelf(f32 decibels, f32 hertz);
    void SetLines(const f32 values[ROOM_VALUE_COUNT], Settings * to) const;
    f32 GetPole(f32 gain, f32 hertz) const { return LowpassPole(gain, hertz, m_rate); }

    const f32 m_rate;
    Settings m_settings;
    Settings m_previous;  // as the last block ended
    bool m_changed = false;
    Line m_main;
    Line m_diffusers[2];
    u32 m_diffuserLengths[2];
    Line m_early;
    u32 m_earlyTaps[TAPS];
    Line m_lines[LINES];
    u32 m_outputTaps[LINES];
    f32 m_damped[LINES] = {};
    f32 m_inputs[2] = {};
    bool m_hasShelf = false;
    f32 m_shelf[5] = {};
    f32 m_shelfMemory[2] = {};
};

}  // namespace qmix
