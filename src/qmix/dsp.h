// dsp.h - the graph that all software mixing runs in.
//
// A unit gives blocks of samples, 32-bit floats with the channels side by side. It reads its inputs, mixes them
// by the levels of their connections, and may then work on the result: effects, voices, groups of channels and
// the device's end are all units. The output pulls the one at the head, once for each block.
//
// The mixer's thread reads; everybody else asks for changes, which wait in a queue until the next block
// begins. So a block never sees half a change. Levels and volumes are written at once and slide for 64 frames.
//
//     DspGraph::Mix -> head -> groups -> a group -> a voice's head -> its lowpass -> its samples
#pragma once
#include "base/os/system/lock.h"
#include "base/rtl/list.h"
#include "qmix/qmix.h"
#include <vector>

namespace qmix {

class DSPI;
class DspGraph;

constexpr u32 MAX_CHANNELS = 16;  // of a block
constexpr u32 RAMP_FRAMES = 64;

struct DSPParameter {
    f32 min;
    f32 max;
    f32 initial;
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
    const char * name;
    DSPType type;
    u32 channels;  // that it gives; 0: as many as it gets
    const DSPParameter * parameters;
    u32 parameterCount;
    DSPI * (*create)(SystemI * system);
};

struct DSPBlock {
    f32 * samples;  // null: silence
    u32 frames;
    u32 channels;
};

// A unit for whoever wants to write no class. Each procedure may be null; all get `param` first. The mixer's thread
// reads, into a place of its own; without that, the unit only mixes.
struct DSPCallbacks {
    const char * name = nullptr;
    u32 channels = 0;  // that it gives; 0: as many as it gets
    void * param = nullptr;
    void (*read)(void * param, const DSPBlock & in, const DSPBlock & out) = nullptr;
    void (*reset)(void * param) = nullptr;
    void (*setPosition)(void * param, u32 position) = nullptr;
    void (*release)(void * param) = nullptr;
    const DSPParameter * parameters = nullptr;  // which stay
    u32 parameterCount = 0;
    void (*setParameter)(void * param, u32 index, f32 value) = nullptr;
    void (*getParameter)(void * param, u32 index, f32 * value, char text[32]) = nullptr;
};

// An edge of the graph. Levels say how much of each channel of the source goes to each of the reader's. Any thread
// may set them; the mixer slides to them.
class DSPConnection {
public:
    DSPConnection() = default;
    DSPConnection(const DSPConnection &) = delete;

    void Reset();
    void CopyLevels(DSPConnection * from);
    AudioResult SetLevels(const f32 * levels, u32 rows, u32 columns);  // a row for each channel of the reader
    AudioResult GetLevels(f32 * levels, u32 rows, u32 columns);
    void SetMix(f32 mix);  // -1 to 1
    f32 GetMix();
    void SetPan(f32 pan, u32 rows, u32 columns, AudioSpeakerMode speakers);

    TLink inputLink;   // of the reader
    TLink outputLink;  // of the source
    DSPI * source = nullptr;
    DSPI * reader = nullptr;

private:
    friend class DSPFilter;
    // The mixer's thread.
    bool PassesThrough(u32 sourceChannels, u32 readerChannels, bool always);
    void Mix(const DSPBlock & to, const DSPBlock & from, AudioSpeakerMode speakers);  // adds
    void MixRamp(const DSPBlock & to, const DSPBlock & from, u32 frames);
    void StartRamp();

    CritSect m_lock;
    f32 m_target[MAX_CHANNELS][MAX_CHANNELS] = {};
    f32 m_current[MAX_CHANNELS][MAX_CHANNELS] = {};  // mix included
    f32 m_step[MAX_CHANNELS][MAX_CHANNELS] = {};
    f32 m_mix = 1;
    u32 m_rampFramesLeft = 0;
    u32 m_rows = 0;  // all others are silent
    u32 m_columns = 0;
    bool m_hasLevels = false;  // else the mixer chooses them when it sees the channels
    bool m_heard = false;      // before, there is nothing to slide from
};

class DSPI {
public:
    DSPI(SystemI * system, const DSPDescription * description);
    virtual ~DSPI() {}  // after Detach

    // The mixer's thread. The block comes with a place for the samples and the frames that are wanted; the unit may
    // point it to a place of its own, which holds until its next Read, or say that it is silent.
    virtual AudioResult Read(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) = 0;

    // What kinds of effects do. `out` is never `in`, and has its channels.
    virtual bool HasProcess() const { return false; }
    virtual void Process(const DSPBlock & in, const DSPBlock & out) {}
    virtual AudioResult Reset() { return RESULT_NO_CALLBACK; }  // forgets what it heard
    virtual void OnSetPosition(u32 position) {}
    virtual AudioResult OnSetParameter(u32 index, f32 value) { return RESULT_NO_CALLBACK; }
    virtual AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) { return RESULT_NO_CALLBACK; }

    void SetPosition(u32 position, bool inputsToo);
    AudioResult SetParameter(u32 index, f32 value);  // clamps
    AudioResult GetParameter(u32 index, f32 * value, char * text, u32 textBytes);

    // Changes of the graph wait for the next block. The connection can be set at once.
    AudioResult AddInput(DSPI * source, DSPConnection ** connection = nullptr,
                         DSPConnection * levels = nullptr);
    void Disconnect(DSPI * source);
    void DisconnectAll(bool inputs, bool outputs);
    void Detach();  // now: the mixer does not know it any more
    // For who looks: what waits is done first.
    u32 GetInputCount();
    AudioResult GetInput(u32 index, DSPI ** unit);

    void SetActive(bool active) { m_active = active; }       // else nobody reads it
    void SetBypass(bool bypass) { m_bypass = bypass; }       // passes on what it gets
    void SetChannelMask(u32 mask) { m_channelMask = mask; }  // a bit for each that it works on; others pass
    void SetIdle(bool idle) { m_idle = idle; }               // a source that has ended
    bool IsIdle() const { return m_idle; }

    bool IsActive() const { return m_active; }

    // For tools. Parts of the mixer have names of their own.
    u32 GetId() const { return m_id; }
    const char * GetName() const { return m_name; }
    void SetName(const char * name) { m_name = name; }  // which stays

    const DSPDescription * GetDescription() const { return m_description; }
    SystemI * GetSystem() const { return m_system; }

protected:
    friend class DspGraph;
    friend class DSPFilter;
    SystemI * m_system;
    const DSPDescription * m_description;  // null: a part of the mixer
    TList<DSPConnection, &DSPConnection::inputLink> m_inputs;
    TList<DSPConnection, &DSPConnection::outputLink> m_outputs;
    const u32 m_id;
    const char * m_name;
    std::atomic<bool> m_active{false};
    std::atomic<bool> m_bypass{false};
    std::atomic<u32> m_channelMask{~0u};
    std::atomic<bool> m_idle{false};
};

// Mixes its inputs, then works on them if its kind does. Keeps what it gave last for whoever asks.
class DSPFilter : public DSPI {
public:
    using DSPI::DSPI;
    ~DSPFilter() override;
    AudioResult Read(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) override;
    // Of a channel, up to now; HISTORY_FRAMES at most.
    AudioResult GetHistory(f32 * samples, u32 count, u32 channel);

    static constexpr u32 HISTORY_FRAMES = 16384;

private:
    AudioResult MixInputs(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers);
    void Keep(const DSPBlock & block);

    std::vector<f32> m_sharedSamples;  // for its second reader in a block
    DSPBlock m_sharedBlock = {};
    u64 m_sharedPass = 0;
    std::vector<f32> m_history;  // since somebody asked
    u32 m_historyAt = 0;
};

// One a system: the queue of changes, and the buffers that units lend from each other.
class DspGraph {
public:
    ~DspGraph() { Close(); }
    void Init(SystemI * system);  // whose settings stay from now on
    void Close();                 // no other unit is left
    bool IsOpen() const { return m_system != nullptr; }

    // Called by outputs, on whichever thread they have. samples: in the format of the system.
    AudioResult Mix(void * samples, u32 frames);
    void ApplyChanges();
    u64 GetClock() const { return m_clock; }  // frames mixed so far

    CritSect lock;  // held while a block is mixed, and by whoever changes what the mixer reads

    DSPI * head = nullptr;    // all sound ends here
    DSPI * groups = nullptr;  // what all groups of channels play into

private:
    friend class DSPI;
    friend class DSPFilter;
    enum ChangeKind : u32 {
        CONNECT,
        DISCONNECT,
        DISCONNECT_ALL
    };
    struct Change {
        ChangeKind kind;
        DSPI * reader;
        DSPI * source;
        DSPConnection * connection;
        bool inputs;
        bool outputs;
    };
    void Apply(const Change & change);
    void Free(DSPConnection * connection);
    f32 * BorrowBuffer();  // a buffer for a block, until GiveBack
    void GiveBack() { --m_buffersInUse; }

    SystemI * m_system = nullptr;
    CritSect m_queueLock;  // taken last
    std::vector<Change> m_changes;
    TList<DSPConnection, &DSPConnection::inputLink> m_free;
    std::vector<std::vector<f32>> m_buffers;
    u32 m_buffersInUse = 0;
    std::vector<f32> m_mixBuffer;
    u64 m_pass = 0;
    std::atomic<u64> m_clock{0};
};

}  // namespace qmix
