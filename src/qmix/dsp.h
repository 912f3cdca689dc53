// dsp.h - the DSP graph, in which all software mixing takes place.
//
// A unit produces blocks of interleaved 32-bit float samples. It reads its inputs, mixes them by the levels of their
// connections, and may then process the result. Effects, voices, channel groups and the sound card are all units. The
// output reads the head unit once per block, which pulls the data through the graph.
//
// Only the mixer thread reads units. Changes of the graph by other threads are queued and applied before the next
// block, so a block never sees half a change. Levels and volumes are set immediately, and ramp over 64 frames.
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

constexpr u32 MAX_BLOCK_CHANNELS = 16;
constexpr u32 RAMP_FRAMES = 64;

struct DSPParameter {
    f32 min;
    f32 max;
    f32 initial;
    const char * name;
    const char * label;  // unit of the value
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

struct DSPDescription {  // describes a kind of effect; must outlive its units
    const char * name;
    DSPType type;
    u32 channels;  // output channels; 0: as many as the input has
    const DSPParameter * parameters;
    u32 parameterCount;
    DSPI * (*create)(SystemI * system);
};

struct DSPBlock {
    f32 * samples;  // null: silence
    u32 frames;
    u32 channels;
};

// A unit made of callbacks. Each callback may be null, and receives `param`. The mixer thread calls `read` with
// separate buffers; without it, the unit only mixes.
struct DSPCallbacks {
    const char * name = nullptr;
    u32 channels = 0;  // output channels; 0: as many as the input has
    void * param = nullptr;
    void (*read)(void * param, const DSPBlock & in, const DSPBlock & out) = nullptr;
    void (*reset)(void * param) = nullptr;
    void (*setPosition)(void * param, u32 position) = nullptr;
    void (*release)(void * param) = nullptr;
    const DSPParameter * parameters = nullptr;  // must outlive the unit
    u32 parameterCount = 0;
    void (*setParameter)(void * param, u32 index, f32 value) = nullptr;
    void (*getParameter)(void * param, u32 index, f32 * value, char text[32]) = nullptr;
};

// An edge of the graph. Its levels are a matrix from the channels of the source to those of the reader. Any thread
// may set them; the mixer ramps to the new values.
class DSPConnection {
public:
    DSPConnection() = default;
    DSPConnection(const DSPConnection &) = delete;

    void Reset();
    void CopyLevels(DSPConnection * other);
    AudioResult SetLevels(const f32 * levels, u32 rows, u32 columns);  // one row per channel of the reader
    AudioResult GetLevels(f32 * levels, u32 rows, u32 columns);
    void SetMix(f32 mix);  // -1 to 1
    f32 GetMix();
    void SetPan(f32 pan, u32 rows, u32 columns, AudioSpeakerMode speakers);

    TLink inputLink;   // in the reader's list of inputs
    TLink outputLink;  // in the source's list of outputs
    DSPI * source = nullptr;
    DSPI * reader = nullptr;

private:
    friend class DSPFilter;
    // Called by the mixer thread.
    bool PassesThrough(u32 sourceChannels, u32 readerChannels, bool acceptsAnyChannels);
    // Adds to the destination.
    void Mix(const DSPBlock & destBlock, const DSPBlock & sourceBlock, AudioSpeakerMode speakers);
    void MixRamp(const DSPBlock & destBlock, const DSPBlock & sourceBlock, u32 frames);
    void StartRamp();

    CritSect m_lock;
    f32 m_targetLevels[MAX_BLOCK_CHANNELS][MAX_BLOCK_CHANNELS] = {};
    f32 m_currentLevels[MAX_BLOCK_CHANNELS][MAX_BLOCK_CHANNELS] = {};  // includes the mix volume
    f32 m_levelSteps[MAX_BLOCK_CHANNELS][MAX_BLOCK_CHANNELS] = {};
    f32 m_mixGain = 1;
    u32 m_rampFramesLeft = 0;
    u32 m_rows = 0;  // levels outside of these rows and columns are 0
    u32 m_columns = 0;
    bool m_hasLevels = false;  // false: the first Mix derives them from the channel counts
    bool m_hasPlayed = false;  // false: the source may start at full volume without a ramp
};

class DSPI {
public:
    DSPI(SystemI * system, const DSPDescription * description);
    virtual ~DSPI() {}  // call Detach first

    // Called by the mixer thread. The block comes with a buffer and the number of frames to produce. The unit may
    // replace the buffer by its own, valid until the next Read, or by null for silence.
    virtual AudioResult Read(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) = 0;

    // For effects. `out` never is `in`, and has the channels of the description or else of `in`.
    virtual bool HasProcess() const { return false; }
    virtual void Process(const DSPBlock & in, const DSPBlock & out) {}
    virtual AudioResult Reset() { return RESULT_NO_CALLBACK; }  // clears the history of the effect
    virtual void OnSetPosition(u32 position) {}
    virtual AudioResult OnSetParameter(u32 index, f32 value) { return RESULT_NO_CALLBACK; }
    virtual AudioResult OnGetParameter(u32 index, f32 * value, char text[32]) { return RESULT_NO_CALLBACK; }

    void SetPosition(u32 position);
    void SetPositionWithInputs(u32 position);        // also of all units that it reads from
    AudioResult SetParameter(u32 index, f32 value);  // clamps the value to the parameter's range
    AudioResult GetParameter(u32 index, f32 * value, char * text, u32 textBytes);

    // Changes of the graph are applied before the next block. The levels of the returned connection can be set
    // immediately.
    AudioResult AddInput(DSPI * source, DSPConnection ** connection = nullptr,
                         DSPConnection * levelSource = nullptr);
    void Disconnect(DSPI * source);
    void DisconnectAll();
    void DisconnectOutputs();
    void Detach();  // disconnects immediately: the mixer no longer uses the unit
    // For tools. Pending changes are applied first.
    u32 GetInputCount();
    AudioResult GetInput(u32 index, DSPI ** unit);

    void SetActive(bool active) { m_active = active; }  // inactive units are not read
    void SetBypass(bool bypass) { m_bypass = bypass; }  // passes its input on unchanged
    // One bit per channel to process; the others pass.
    void SetChannelMask(u32 mask) { m_channelMask = mask; }
    void SetIdle(bool idle) { m_idle = idle; }  // the source has ended
    bool IsIdle() const { return m_idle; }

    bool IsActive() const { return m_active; }

    // For tools.
    u32 GetId() const { return m_id; }
    const char * GetName() const { return m_name; }
    void SetName(const char * name) { m_name = name; }  // not copied

    const DSPDescription * GetDescription() const { return m_description; }
    SystemI * GetSystem() const { return m_system; }

protected:
    friend class DspGraph;
    friend class DSPFilter;
    SystemI * m_system;
    const DSPDescription * m_description;  // null: an internal unit of the mixer
    TList<DSPConnection, &DSPConnection::inputLink> m_inputs;
    TList<DSPConnection, &DSPConnection::outputLink> m_outputs;
    const u32 m_id;
    const char * m_name;
    std::atomic<bool> m_active{false};
    std::atomic<bool> m_bypass{false};
    std::atomic<u32> m_channelMask{~0u};
    std::atomic<bool> m_idle{false};
};

// Mixes its inputs, and processes the result if it is an effect. Can record its output for visualisation.
class DSPFilter : public DSPI {
public:
    using DSPI::DSPI;
    ~DSPFilter() override;
    AudioResult Read(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) override;
    // The last `count` output samples of a channel, at most HISTORY_FRAMES. The first call starts the recording.
    AudioResult GetHistory(f32 * samples, u32 count, u32 channel);

    static constexpr u32 HISTORY_FRAMES = 16384;

private:
    AudioResult MixInputs(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers);
    void RecordHistory(const DSPBlock & block);

    std::vector<f32> m_sharedSamples;  // output of the current pass, if there are several readers
    DSPBlock m_sharedBlock = {};
    u64 m_sharedPass = 0;
    std::vector<f32> m_history;  // empty: not recorded
    u32 m_historyFrame = 0;
};

// The graph of a system: its queue of changes, and a stack of temporary buffers for units.
class DspGraph {
public:
    ~DspGraph() { Close(); }
    void Init(SystemI * system);  // later changes of its settings have no effect
    void Close();                 // after all other units have been deleted
    bool IsOpen() const { return m_system != nullptr; }

    // Called by outputs, on any thread. samples: in the output format of the system.
    AudioResult Mix(void * samples, u32 frames);
    void ApplyChanges();
    u64 GetClock() const { return m_clock; }  // frames mixed so far

    CritSect lock;  // held while a block is mixed, and for changes of data that the mixer reads

    DSPI * head = nullptr;    // its output goes to the device
    DSPI * groups = nullptr;  // input of all channel groups

private:
    friend class DSPI;
    friend class DSPFilter;
    enum ChangeKind : u32 {
        CONNECT,
        DISCONNECT,
        DISCONNECT_OUTPUTS,
        DISCONNECT_ALL
    };
    struct Change {
        ChangeKind kind;
        DSPI * reader;
        DSPI * source = nullptr;
        DSPConnection * connection = nullptr;
    };
    void ApplyChange(const Change & change);
    void FreeConnection(DSPConnection * connection);
    f32 * BorrowBuffer();  // a buffer for one block, until ReturnBuffer
    void ReturnBuffer() { --m_buffersInUse; }

    SystemI * m_system = nullptr;
    CritSect m_queueLock;  // taken after all other locks
    std::vector<Change> m_changes;
    TList<DSPConnection, &DSPConnection::inputLink> m_freeConnections;
    std::vector<std::vector<f32>> m_buffers;
    u32 m_buffersInUse = 0;
    std::vector<f32> m_mixBuffer;
    u64 m_pass = 0;
    std::atomic<u64> m_clock{0};
};

}  // namespace qmix
