// voice.h - voices, which produce the sound of channels.
//
// An output has a pool of voices: those of the mixer or of a device, or emulated ones, which only track the position
// of virtual channels. A channel allocates one or more of them, or has a stream's voice, which controls others. When
// a channel moves to another voice, its settings are transferred.
//
// The default implementations belong to voices without that feature.
#pragma once
#include "qmix/reverb.h"
#include <vector>

namespace qmix {

class ChannelGroupI;
class ChannelPool;
class ChannelSlot;
class DSPI;
class Output;
class SoundI;

constexpr u32 VOICE_ALLOCATED = 0x10;  // assigned to a channel
constexpr u32 VOICE_PAUSED = 0x20;
constexpr u32 VOICE_STARTED = 0x40;
constexpr u32 VOICE_IDLE = 0x80;
constexpr u32 VOICE_NOT_STARTED = 0x100;
constexpr u32 VOICE_RESERVED = 0x1000;  // kept for virtual channels that become audible again

struct SpeakerLevels {
    f32 frontLeft, frontRight, centre, lowFrequency, backLeft, backRight, sideLeft, sideRight;
};

// Whether voices with VOICE_RESERVED may be allocated.
enum ReservedVoices : bool {
    SKIP_RESERVED,
    INCLUDE_RESERVED
};

class Voice {
public:
    virtual ~Voice() {}
    virtual AudioResult Init(u32 index, SystemI * system, Output * output);
    virtual void Close() { Stop(); }

    // Call one of the two, then Start. The channel has set the public members before.
    virtual AudioResult AllocSound(SoundI * sound) = 0;
    virtual AudioResult AllocDsp(DSPI * unit) = 0;
    virtual AudioResult Start() { return RESULT_OK; }
    virtual AudioResult Stop();  // another channel may then allocate the voice
    virtual AudioResult IsPlaying(bool * playing);

    // Called before Update, if the channel or the listener has moved.
    virtual AudioResult Update3D() { return RESULT_OK; }
    virtual AudioResult Update(u32 elapsedMs) { return RESULT_OK; }

    virtual AudioResult SetPaused(bool paused);
    virtual AudioResult SetVolume(f32 volume) { return RESULT_OK; }
    virtual AudioResult SetFrequency(f32 hertz) { return RESULT_OK; }
    virtual AudioResult SetPan(f32 pan) { return RESULT_OK; }
    virtual AudioResult SetDelay(u64 startClock, u64 endClock) { return RESULT_OK; }  // 0: none
    virtual AudioResult SetSpeakerMix(const SpeakerLevels & levels);
    // levels: one per channel of the source.
    virtual AudioResult SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count);
    virtual AudioResult SetPosition(u32 position, AudioUnit unit);
    virtual AudioResult GetPosition(u32 * position, AudioUnit unit);
    virtual AudioResult SetLoopPoints(u32 start, u32 length);
    virtual AudioResult SetLoopCount(i32 count);
    virtual AudioResult SetMode(u32 mode);
    virtual AudioResult SetChannelGroup(ChannelGroupI * from, ChannelGroupI * to) { return RESULT_OK; }

    // For a ring buffer that is being filled: allows the voice to play this many more samples. Once fed, a voice
    // pauses when it runs out. SetPosition discards the rest.
    virtual AudioResult AddAvailableSamples(u32 samples) { return RESULT_OK; }

    virtual AudioResult Apply3DAttributes() { return RESULT_OK; }  // the channel's position and velocity
    virtual AudioResult Apply3DMinMaxDistance() { return RESULT_OK; }
    virtual AudioResult SetOcclusion(f32 direct, f32 reverb);
    virtual AudioResult SetReverbProperties(const ReverbChannelProperties & properties);
    virtual AudioResult GetReverbProperties(ReverbChannelProperties * properties);

    virtual bool IsEmulated() const { return false; }
    virtual DSPI * GetDspHead() { return nullptr; }
    // Inserts an effect after the existing ones, until the voice stops.
    virtual AudioResult AddDsp(DSPI * unit) { return RESULT_NO_SOFTWARE_MIXER; }
    virtual AudioResult RemoveDsp(DSPI * unit) { return RESULT_NO_SOFTWARE_MIXER; }
    virtual const ChannelPool * GetPool() const { return pool; }
    virtual AudioResult GetSpectrum(f32 * values, u32 count, u32 channel, u32 window) {
        return RESULT_NO_SOFTWARE_MIXER;
    }
    virtual AudioResult GetWaveData(f32 * values, u32 count, u32 channel) { return RESULT_NO_SOFTWARE_MIXER; }

    SystemI * system = nullptr;
    ChannelPool * pool = nullptr;
    ChannelSlot * channel = nullptr;
    SoundI * sound = nullptr;  // null if it plays a unit
    DSPI * dsp = nullptr;      // null if it plays a sound
    u32 index = 0;             // index in the pool
    u32 soundChannel = 0;      // channel of the sound that this voice plays, if it has several voices
    u32 mode = 0;
    u32 flags = 0;
    u32 position = 0;
    i32 loopCount = AUDIO_LOOP_FOREVER;
    u32 loopStart = 0;
    u32 loopLength = 0;
    u32 length = 0;
    f32 minFrequency = 100;
    f32 maxFrequency = 1000000;
    u32 sentenceEntry = 0;

protected:
    void BeginPlay();  // counts the voice as playing, until Stop

private:
    bool m_isCountedAsPlaying = false;
};

// The voices of an output. The pool owns the array, the output owns the voices.
class ChannelPool {
public:
    AudioResult Init(SystemI * system, Output * output, u32 count);
    AudioResult SetVoice(u32 index, Voice * voice);
    Voice * GetVoice(u32 index) const { return index < m_voices.size() ? m_voices[index] : nullptr; }
    u32 GetCount() const { return static_cast<u32>(m_voices.size()); }
    // Allocates all requested voices or none. Reserved ones are for virtual channels that become audible again.
    AudioResult Allocate(Voice ** voices, u32 count, ReservedVoices reserved, u32 * allocated);
    void Release();

    u32 playingCount = 0;  // number of playing voices; maintained by Voice

private:
    SystemI * m_system = nullptr;
    Output * m_output = nullptr;
    std::vector<Voice *> m_voices;
};

// Each new flag replaces those of its group: loops, 2D or 3D, rolloff.
u32 ModeMerge(u32 mode, u32 newFlags);

// Shared by the mixer and devices: the gain of a channel at the listener, the effect of occlusion, and the matrix
// from the channels of a source to the speakers.
f32 VoiceGetGain(const ChannelSlot & channel, f32 volume, bool includeOcclusion, bool includeDistance = true);
// Devices attenuate by distance, but only with the inverse rolloff. For other curves, VoiceGetGain includes the
// distance, and VoiceGet3DPosition returns a point so near that the device does not attenuate.
bool VoiceHasSoftwareRolloff(const Voice & voice);
struct Voice3DPosition {
    Coord3f position;
    f32 minDistance;
    f32 maxDistance;
};
Voice3DPosition VoiceGet3DPosition(const Voice & voice);
// Adds a channel's occlusion to its reverb properties, for devices that apply it themselves.
ReverbChannelProperties VoiceApplyOcclusion(const ChannelSlot & channel, f32 directOcclusion,
                                            f32 reverbOcclusion, ReverbChannelProperties properties);
// Levels for a pan from -1 to 1. A mono sound has constant power; others keep their full level on the near side.
// channelOrder: as in AudioExtraInfo.
SpeakerLevels SpeakerLevelsFromPan(f32 pan, u32 channels, u32 channelOrder = 0);
// Returns the number of matrix columns; 0: leave the levels unchanged.
u32 SpeakerBuildMatrix(AudioSpeakerMode speakers, const SpeakerLevels & levels, u32 sourceChannels,
                       f32 matrix[8][16], u32 channelOrder = 0);
f32 GainFromMillibels(f32 millibels);
f32 GainToMillibels(f32 level);  // at least -10000

}  // namespace qmix
