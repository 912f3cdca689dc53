// system.h - the root object of the library: owns the output, the channels, the DSP graph and the threads.
//
// Order of locks: streamUpdateLock, a sound's own lock, DspGraph::lock, all others. DspGraph::lock is held while a
// block is mixed: do nothing slow under it.
#pragma once
#include "qmix/channel.h"
#include "qmix/channel/geometry.h"
#include "qmix/dsp.h"
#include "qmix/mix/resample.h"
#include "qmix/output.h"
#include "qmix/plugins.h"
#include "qmix/profile.h"
#include "qmix/sound.h"
#include "qmix/thread.h"

namespace qmix {

class SoundLoader;

constexpr u32 MAX_LISTENERS = 4, MAX_SPEAKERS = 8, MAX_SUBSOUNDS = 65536;
constexpr u32 SUBWOOFER = 3;  // Speaker::index

struct Listener {
    Coord3f position = {};
    Coord3f velocity = {};
    Coord3f forward = {0, 0, 1};
    Coord3f up = {0, 1, 0};
    Coord3f right = {1, 0, 0};
    bool moved = false;  // since the last update
    bool turned = false;
};

struct Speaker {
    u32 index = 0;
    f32 x = 0;  // positive: to the right
    f32 y = 0;  // positive: to the front
    bool active = false;
    u32 angle = 0;  // degrees, clockwise from the front
};

struct SystemSettings {  // cannot change after Init
    AudioOutputType outputType = AUDIO_OUTPUT_AUTO;
    u32 driver = 0;
    u32 rate = 48000;
    AudioFormat format = AUDIO_FORMAT_PCM16;
    u32 outputChannels = 2;
    u32 maxInputChannels = 6;
    ResampleMethod resample = RESAMPLE_LINEAR;
    u32 blockSamples = 1024;
    u32 blocks = 4;
    u32 softwareVoices = 64;
    AudioSpeakerMode speakers = AUDIO_SPEAKERS_STEREO;
    u32 minHardware2d = 0, maxHardware2d = 1000;
    u32 minHardware3d = 0, maxHardware3d = 1000;
    u32 decodeMs = 400;
    u32 streamBufferSize = 16384;
    AudioUnit streamBufferUnit = AUDIO_UNIT_RAW_BYTES;
    u32 profilerPort = 9264;
    HttpProxy proxy;
    AudioFileCallbacks file = {};  // default for sounds without their own callbacks
    f32 silenceThreshold = 0;      // gain up to which AUDIO_INIT_SILENT_IS_VIRTUAL applies
    f32 rearInsideAngle = 180, rearOutsideAngle = 360, rearCutoff = 4000;

    u32 FrameBytes() const { return FormatBits(format) / 8 * outputChannels; }
    u32 MixBufferChannels() const {
        return outputChannels > maxInputChannels ? outputChannels : maxInputChannels;
    }
};

class SystemI {
public:
    SystemI();
    ~SystemI();
    AudioResult Init(u32 maxChannels, u32 flags, void * driverData);
    AudioResult Close();
    AudioResult Update();

    AudioResult SelectOutput(AudioOutputType type);
    AudioResult SetSpeakerMode(AudioSpeakerMode mode);
    AudioResult SetSpeakerPosition(u32 speaker, f32 x, f32 y, bool active = true);
    AudioResult Set3DSettings(f32 doppler, f32 unitsPerMetre, f32 rolloff);
    AudioResult Set3DListener(u32 index, const Coord3f * position, const Coord3f * velocity,
                              const Coord3f * forward, const Coord3f * up);

    AudioResult CreateSound(const void * nameOrData, u32 mode, const AudioExtraInfo * info, SoundI ** sound);
    SampleSound * NewSample(u32 mode);  // empty; null: no voice could play it
    AudioResult LoadSound(SoundI * sound, const void * name, u32 mode, const AudioExtraInfo * info,
                          SoundLoader * currentLoader = nullptr);
    void StopLoading(SoundI * sound);
    AudioResult PlaySound(i32 channelIndex, SoundI * sound, bool paused, AudioChannel * channel);
    // A unit plays on one channel at a time.
    AudioResult PlayDsp(i32 channelIndex, DSPI * unit, bool paused, AudioChannel * channel);
    AudioResult StopSound(SoundI * sound);  // on all channels
    AudioResult StopDsp(DSPI * unit);       // also removes it as an effect: it may be deleted then
    AudioResult CreateChannelGroup(const char * name, ChannelGroupI ** group);
    AudioResult CreateSoundGroup(const char * name, SoundGroupI ** group);
    void ReleaseSoundGroup(SoundGroupI * group);
    AudioResult CreateDsp(DSPType type, DSPI ** unit);
    AudioResult CreateDspByDescription(const DSPDescription * description, DSPI ** unit);
    AudioResult CreateDspShort(const DSPCallbacks * callbacks, DSPI ** unit);

    AudioResult SetReverbProperties(const ReverbProperties & properties);
    // Reverb for positions outside of all zones.
    AudioResult Set3DAmbientProperties(const ReverbProperties & properties);
    AudioResult CreateReverbZone(ReverbZoneKind kind, ReverbI ** zone);
    void ReleaseReverbZone(ReverbI * zone);
    void GetOcclusion(const Coord3f & listener, const Coord3f & source, f32 * direct, f32 * reverb);

    AudioResult StartRecording(u32 driver, SoundI * sound, bool loop);
    AudioResult StopRecording();
    void PullRecordedSamples();  // called by the graph before each block

    AudioResult GetDriverCount(u32 * count);
    AudioResult GetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid);
    AudioResult GetDriverCaps(u32 driver, OutputCaps * caps);

    u32 index = 0;  // 1 to 15; part of the handles of its channels
    bool initialised = false;
    u32 flags = 0;  // AUDIO_INIT_...
    SystemSettings settings;
    DspGraph graph;
    Output * output = nullptr;
    Output * software = nullptr;  // has the voices of the mixer
    Output * emulated = nullptr;  // has silent voices for virtual channels

    std::vector<ChannelSlot> channels;
    u32 channelCount = 0;
    TList<ChannelSlot, &ChannelSlot::link> freeChannels;
    TList<ChannelSlot, &ChannelSlot::sortLink> channelsByImportance;
    ChannelGroupI * masterGroup = nullptr;
    TList<ChannelGroupI, &ChannelGroupI::link> groups;  // groups without a parent, except the master group
    TList<SoundGroupI, &SoundGroupI::link> soundGroups;

    Listener listeners[MAX_LISTENERS];
    u32 listenerCount = 1;
    f32 doppler = 1;
    f32 unitsPerMetre = 1;
    f32 rolloff = 1;
    Speaker speakers[MAX_SPEAKERS];
    const Speaker * speakerRing[MAX_SPEAKERS] = {};  // active speakers by angle, without the subwoofer
    u32 speakerRingCount = 0;

    ReverbI reverb;    // for all sounds
    ReverbI reverb3d;  // for 3D sounds: the blend of the zones
    TList<ReverbI, &ReverbI::link> zones;
    ReverbProperties ambient;
    bool zonesActive = false;  // 3D sounds send to reverb3d instead of reverb
    GeometryWorld geometry;

    ProfileTimer mixTimer;
    ProfileTimer streamTimer;
    ProfileTimer updateTimer;
    std::shared_ptr<Profiler> profiler;  // null without AUDIO_INIT_PROFILER

    PluginList<OutputDescription> outputs;
    PluginList<CodecDescription> codecs;
    PluginList<DSPDescription> effects;

    CritSect streamUpdateLock;  // held while streams are decoded or changed
    CritSect sampleLock;
    CritSect soundListLock;  // guards `sounds` and `soundGroups`

    std::vector<StreamVoice *> streamVoices;  // playing; guarded by streamUpdateLock
    std::unique_ptr<SoundLoader> loader;      // created with the first AUDIO_NONBLOCKING sound

private:
    AudioResult OpenSound(SoundI * sound, std::unique_ptr<File> * file, const void * name, u32 mode,
                          const AudioExtraInfo * info);
    AudioResult LoadSample(SampleSound * sample, u32 mode, const AudioExtraInfo * info);
    AudioResult LoadStream(StreamSound * stream, u32 mode, const AudioExtraInfo * info);
    u32 GetTimeMs() const;
    void UpdateStreams();
    void UpdateZonesActive();
    void UpdateZones();
    AudioResult ActivateReverb(ReverbI * target, u32 instance);
    void WriteRecordedSamples(const std::vector<f32> & samples);
    template <class Start>
    AudioResult Play(i32 channelIndex, SoundI * sound, u32 mode, AudioChannel * handle, const Start & start);
    AudioResult ApplySoundGroupLimit(const SoundGroupI * group, bool * silent, i32 * channelIndex);
    void UpdateSoundGroups(u32 elapsedMs);
    ChannelPool * GetVoicePool(SoundI * sound, u32 mode);
    AudioResult AllocateVoices(SoundI * sound, u32 mode, Voice ** voices, u32 * count,
                               ReservedVoices reserved);
    AudioResult AllocateChannel(i32 channelIndex, ChannelSlot ** channel);
    void UpdateVirtualChannels();
    void SortSpeakers();

    OutputFormat m_format = {};
    ThreadObj m_mixerThread;  // fills the ring buffer of a polled output
    u32 m_nextBlock = 0;      // ring block to fill next
    u32 m_lastUpdateMs = 0;
    static void FillRing(void * system);
    ThreadObj m_streamThread;  // decodes streams ahead

    struct Recording {  // guarded by DspGraph::lock
        bool loops = false;
        bool hasStarted = false;
        u32 nextRingFrame = 0;  // next frame to read from the device's ring buffer
        u32 soundFrame = 0;     // next frame to write to the sound
        u64 position = 0;       // between lastFrame and the next one, 32.32 fixed point
        i64 step = 0;
        std::vector<f32> lastFrame;
    };
    Recording m_recording;

public:
    TList<SoundI, &SoundI::link> sounds;
};

// The built-in plug-ins in list order. Each array ends with null.
extern const OutputDescription * const OUTPUTS[];
extern const CodecDescription * const CODECS[];
extern const DSPDescription * const EFFECTS[];

AudioResult ChannelFromHandle(AudioChannel handle, ChannelSlot ** channel);

}  // namespace qmix
