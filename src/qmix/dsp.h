// dsp.h - the graph that all software mixing runs in.
//
// A unit gives blocks of samples, 32-bit floats with the channels side by side. It reads its inputs, mixes them
// by the levels of their connections, and may then work on the result: effects, voices, groups of channels and
// the device's end are all units. The output pulls the one at the head, once for each block.
//
// The mixer's thread reads; everybody else asks for changes, which wait in a queue until the next block
// begins. So a block never sees half a change. Levels and volumes are written at once and slide for 64 frames.
//
//     mixed block = DspGraph::Mix -> head unit -> group -> voice's head -> (lowpass) -> wave table
#pragma once
#include "base/os/system/lock.h"
#include "base/rtl/list.h"
#include "qmix/qmix.h"

namespace qmix {

class DSPI;
class DspGraph;

constexpr u32 MAX_CHANNELS = 16;  // of a block
constexpr u32 RAMP_FRAMES = 64;

struct DSPParameter {
    f32          min;
    f32          max;
    f32          initial;
    const char * name;
    const char * label;  // its unit
    const char * text;
};

enum DSPType : u32 {
    DSP_MIXER = 1,
    DSP_OSCILLATOR,
    DSP_LOWPASS,
    DSP_IT_LOWPASS,
    DSP_HIGHPASS,
    DSP_ECHO,
    DSP_FLANGE,
    DSP_DISTORTION,
    DSP_NORMALIZE,
    DSP_PARAM_EQ,
    DSP_PITCH_SHIFTER,
    DSP_CHORUS,
    DSP_REVERB,
    DSP_IT_ECHO = 16,
    DSP_COMPRESSOR,
    DSP_SFX_REVERB,
    DSP_LOWPASS_SIMPLE,
};

struct DSPDescription {  // of a kind of effect; lives as long as the program
    const char *         name;
    DSPType              type;
    u32                  channels;  // that it gives; 0: as many as it gets
    const DSPParameter * parameters;
    u32                  parameterCount;
    DSPI * (*create)();
};

struct DSPBlock {
    f32 * samples;
    u32   frames;
    u32   channels;
};

// An edge of the graph. `levels[r][c]`: how much of the source's channel c goes to the reader's channel r.
struct DSPConnection {
    TLink  inputLink;   // of the reader
    TLink  outputLink;  // of the source
    DSPI * source = nullptr;
    DSPI * reader = nullptr;

    void        Reset();
    void        CopyLevels(const DSPConnection & from);
    AudioResult SetLevels(const f32 * levels, u32 columns);  // a row for each channel of the reader
    AudioResult GetLevels(f32 * levels, u32 columns) const;
    void        SetMix(f32 mix);  // -1 to 1
    f32         GetMix() const { return m_mix; }
    AudioResult SetPan(f32 pan, u32 rows, u32 columns, AudioSpeakerMode speakers);
    bool        IsIdentity(u32 rows, u32 columns) const;
    void        Mix(const DSPBlock & to, const DSPBlock & from);  // adds

private:
    friend class DspGraph;
    void StartRamp();

    f32  m_target[MAX_CHANNELS][MAX_CHANNELS] = {};
    f32  m_current[MAX_CHANNELS][MAX_CHANNELS] = {};  // mix included
    f32  m_step[MAX_CHANNELS][MAX_CHANNELS] = {};
    f32  m_mix = 1;
    u32  m_rampLeft = 0;
    bool m_hasLevels = false;
};

class DSPI {
public:
    explicit DSPI(const DSPDescription * description) : m_description(description) {}
    virtual ~DSPI() {}

    // The mixer's thread. *block: where the reader wants the samples; the unit may point it to its own.
    virtual AudioResult Read(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) = 0;

    // What kinds of effects do; `out` is never `in`.
    virtual bool        HasProcess() const { return false; }
    virtual AudioResult Process(const DSPBlock & in, const DSPBlock & out) { return RESULT_NO_CALLBACK; }
    virtual AudioResult Reset() { return RESULT_NO_CALLBACK; }  // forgets what it heard
    virtual AudioResult OnSetPosition(u32 position) { return RESULT_OK; }
    virtual AudioResult OnSetParameter(u32 index, f32 value) { return RESULT_NO_CALLBACK; }
    virtual AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) { return RESULT_NO_CALLBACK; }

    AudioResult SetPosition(u32 position, bool inputsToo);
    AudioResult SetParameter(u32 index, f32 value);  // clamps
    AudioResult GetParameter(u32 index, f32 * value, char * text, u32 textBytes);

    // Changes of the graph, which wait for the next block. The connection can be set at once.
    AudioResult AddInput(DSPI * source, DSPConnection ** connection = nullptr,
                         const DSPConnection * levels = nullptr);
    void        Disconnect(DSPI * source);  // null: from everything
    void        DisconnectAll(bool inputs, bool outputs);
    void        Insert(DSPI * unit, u32 inputIndex);  // between this and that input
    AudioResult Remove();                             // what it stood between is connected
    void        Release();                            // stops the channels that play it, and deletes it
    AudioResult GetInput(u32 index, DSPI ** unit, DSPConnection ** connection);
    u32         GetInputCount();

    void SetActive(bool active);  // else nobody reads it
    void SetBypass(bool bypass);  // passes on what it gets
    // A voice that has ended is idle. `now`: also in the middle of a block.
    void SetIdle(bool idle, bool now);
    bool IsIdle() const;

    const DSPDescription * GetDescription() const { return m_description; }
    SystemI *              GetSystem() const { return m_system; }

protected:
    friend class DspGraph;
    const DSPDescription *                           m_description;
    SystemI *                                        m_system = nullptr;
    TLink                                            m_link;  // all units of the system
    TList<DSPConnection, &DSPConnection::inputLink>  m_inputs;
    TList<DSPConnection, &DSPConnection::outputLink> m_outputs;
    std::atomic<u32>                                 m_flags{0};
    i32                                              m_depth = -1;  // below the head
    f32 *                                            m_buffer = nullptr;
    u32                                              m_channels = 0;  // of the last block
};

// Mixes its inputs, then works on them if its kind does. Keeps what it gave last for whoever asks.
class DSPFilter : public DSPI {
public:
    using DSPI::DSPI;
    ~DSPFilter() override;
    AudioResult Read(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) override;
    AudioResult GetHistory(f32 * samples, u32 count,
                           u32 channel);  // the last ones of a channel, 16384 at most

private:
    f32 * m_history = nullptr;
    u32   m_historyAt = 0;
};

// One a system: the locks, the queue of changes, and the buffers that units share.
class DspGraph {
public:
    AudioResult Init(SystemI * system, u32 voices);
    void        Close();
    // Called by outputs, on whichever thread they have. samples: in the format of the system.
    AudioResult Mix(void * samples, u32 frames);
    void        ApplyChanges();                       // now, for who looks at the graph
    u64         GetClock() const { return m_clock; }  // frames mixed so far

    void LockDsp();  // while an effect changes its memory
    void UnlockDsp();

    DSPI * head = nullptr;    // converts to the format of the output
    DSPI * groups = nullptr;  // what all groups of channels play into

private:
    struct Change;
    SystemI *        m_system = nullptr;
    CritSect         m_dspLock;    // first
    CritSect         m_graphLock;  // the queue and the connections
    CritSect         m_mixLock;    // last
    Change *         m_changes = nullptr;
    std::atomic<u64> m_clock{0};
};

}  // namespace qmix
