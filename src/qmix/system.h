// system.h - the root of the library: owns the output, the channels, the graph and the threads.
//
// Locks, in the order in which they are taken: streamUpdateLock, a sound's own, the graph's (dsp.h), the others.
// Whoever mixes holds the graph's for a whole block, so nothing slow happens under it.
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
    f32 x = 0;  // to the right
    f32 y = 0;  // to the front
    bool active = false;
    u32 angle = 0;  // degrees, clockwise from the front
};

struct SystemSettings {  // fixed by the start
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
    AudioFileCallbacks file = {};  // of sounds that bring none of their own
    f32 silence = 0;               // with AUDIO_INIT_SILENT_IS_VIRTUAL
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
    AudioResult SetSpeakerPosition(u32 speaker, f32 x, f32 y, bool active);
    AudioResult Set3DSettings(f32 doppler, f32 unitsPerMetre, f32 rolloff);
    AudioResult Set3DListener(u32 listener, const Coord3f * position, const Coord3f * velocity,
                              const Coord3f * forward, const Coord3f * up);

    AudioResult CreateSound(const void * nameOrData, u32 mode, const AudioExtraInfo * info, SoundI ** sound);
    SampleSound * NewSample(u32 mode);  // empty; null: nobody could play it
    AudioResult LoadSound(SoundI * sound, const void * name, u32 mode, const AudioExtraInfo * info,
                          SoundLoader * by = nullptr);
    void StopLoading(SoundI * sound);
    AudioResult PlaySound(i32 channelIndex, SoundI * sound, bool paused, AudioChannel * channel);
    // A unit is on one channel at a time.
    AudioResult PlayDsp(i32 channelIndex, DSPI * unit, bool paused, AudioChannel * channel);
    AudioResult StopSound(SoundI * sound);  // on every channel
    AudioResult StopDsp(DSPI * unit);       // nobody plays it, or is heard through it: it may be deleted
    AudioResult CreateChannelGroup(const char * name, ChannelGroupI ** group);
    AudioResult CreateSoundGroup(const char * name, SoundGroupI ** group);
    void ReleaseSoundGroup(SoundGroupI * group);
    AudioResult CreateDsp(DSPType type, DSPI ** unit);
    AudioResult CreateDspByDescription(const DSPDescription * description, DSPI ** unit);
    AudioResult CreateDspShort(const DSPCallbacks * callbacks, DSPI ** unit);

    AudioResult SetReverbProperties(const ReverbProperties & properties);
    AudioResult Set3DAmbientProperties(const ReverbProperties & properties);  // away from every zone
    AudioResult CreateReverbZone(ReverbZoneKind kind, ReverbI ** zone);
    void ReleaseReverbZone(ReverbI * zone);
    void GetOcclusion(const Coord3f & listener, const Coord3f & source, f32 * direct, f32 * reverb);

    AudioResult StartRecording(u32 driver, SoundI * sound, bool loop);
    AudioResult StopRecording();
    void PullRecordedSamples();  // the graph's, before each block

    AudioResult GetDriverCount(u32 * count);
    AudioResult GetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid);
    AudioResult GetDriverCaps(u32 driver, OutputCaps * caps);

    u32 index = 0;  // 1 to 15, in the handles of its channels
    bool initialised = false;
    u32 flags = 0;  // AUDIO_INIT_...
    SystemSettings settings;
    DspGraph graph;
    Output * output = nullptr;
    Output * software = nullptr;  // the mixer's voices
    Output * emulated = nullptr;  // silent ones

    std::vector<ChannelSlot> channels;
    u32 channelCount = 0;
    TList<ChannelSlot, &ChannelSlot::link> freeChannels;
    TList<ChannelSlot, &ChannelSlot::sortLink> channelsByImportance;
    ChannelGroupI * masterGroup = nullptr;
    TList<ChannelGroupI, &ChannelGroupI::link> groups;   // all others that lie in none
    TList<SoundGroupI, &SoundGroupI::link> soundGroups;  // a sound of none has no limit

    Listener listeners[MAX_LISTENERS];
    u32 listenerCount = 1;
    f32 doppler = 1;
    f32 unitsPerMetre = 1;
    f32 rolloff = 1;
    Speaker speakers[MAX_SPEAKERS];
    const Speaker * ring[MAX_SPEAKERS] = {};  // by angle, without the one for low frequencies
    u32 ringCount = 0;

    ReverbI reverb;    // of all sounds
    ReverbI reverb3d;  // the blend of the zones
    TList<ReverbI, &ReverbI::link> zones;
    ReverbProperties ambient;
    bool zonesActive = false;  // sounds in the room are heard in the blend
    GeometryWorld geometry;

    ProfileTimer mixTimer;
    ProfileTimer streamTimer;
    ProfileTimer updateTimer;
    std::shared_ptr<Profiler> profiler;  // where tools may ask

    PluginList<OutputDescription> outputs;
    PluginList<CodecDescription> codecs;
    PluginList<DSPDescription> effects;

    CritSect streamUpdateLock;  // a stream goes on, or is changed
    CritSect sampleLock;        // from a lock of samples to its end
    CritSect soundListLock;     // sounds and their groups

    std::vector<StreamVoice *> streamVoices;  // that play; under streamUpdateLock
    std::unique_ptr<SoundLoader> loader;      // since somebody did not want to wait

private:
    AudioResult OpenSound(SoundI * sound, std::unique_ptr<File> * file, const void * name, u32 mode,
                          const AudioExtraInfo * info);
    AudioResult LoadSample(SampleSound * sample, u32 mode, const AudioExtraInfo * info);
    AudioResult LoadStream(StreamSound * stream, u32 mode, const AudioExtraInfo * info);
    u32 GetTimeMs() const;
    void UpdateStreams();
    void UpdateZonesActive();
    void UpdateZones();
    AudioResult ActivateReverb(ReverbI * room, u32 instance);
    void WriteRecordedSamples(const std::vector<f32> & piece);
    template <class Bind>
    AudioResult Play(i32 channelIndex, SoundI * sound, u32 mode, AudioChannel * handle, const Bind & bind);
    AudioResult CheckSoundGroup(const SoundGroupI * group, bool * silent, i32 * channelIndex);
    void UpdateSoundGroups(u32 elapsedMs);
    ChannelPool * GetVoicePool(SoundI * sound, u32 mode);
    AudioResult AllocateVoices(SoundI * sound, u32 mode, Voice ** voices, u32 * count, bool reservedToo);
    AudioResult AllocateChannel(i32 channelIndex, ChannelSlot ** channel);
    void UpdateVirtualChannels();
    void SortSpeakers();

    OutputFormat m_format = {};
    ThreadObj m_mixer;  // fills the ring of a polled output
    u32 m_nextBlock = 0;
    u32 m_lastUpdate = 0;
    static void FillRing(void * system);
    ThreadObj m_streamer;  // keeps streams going

    struct Record {  // under the lock of the graph
        bool loops = false;
        bool begun = false;
        u32 read = 0;     // frames of the device's ring
        u32 written = 0;  // of the sound
        u64 at = 0;       // between the last frame that was read and those behind it
        i64 step = 0;
        std::vector<f32> last;
    };
    Record m_record;

public:
    TList<SoundI, &SoundI::link> sounds;
};

// The library's own plug-ins, in their order. Each list ends with null.
extern const OutputDescription * const OUTPUTS[];
extern const CodecDescription * const CODECS[];
extern const DSPDescription * const EFFECTS[];

AudioResult ChannelFromHandle(AudioChannel handle, ChannelSlot ** channel);

}  // namespace qmix
