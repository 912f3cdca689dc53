// voice.h - what sounds behind a channel.
//
// An output owns a pool of voices: the mixer's own, those of a device, or silent ones, which only keep the time
// for channels that nobody hears. A channel borrows one, or a stream's voice, which holds others in turn. When
// the system gives the channel another voice, its settings move along.
//
// What a kind of voice cannot do, it answers as this class does.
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

constexpr u32 VOICE_ALLOCATED = 0x10;  // a channel has it
constexpr u32 VOICE_PAUSED = 0x20;
constexpr u32 VOICE_STARTED = 0x40;
constexpr u32 VOICE_IDLE = 0x80;
constexpr u32 VOICE_NOT_STARTED = 0x100;
constexpr u32 VOICE_RESERVED = 0x1000;  // for channels that come back from silence

struct SpeakerLevels {
    f32 frontLeft, frontRight, centre, lowFrequency, backLeft, backRight, sideLeft, sideRight;
};

class Voice {
public:
    virtual ~Voice() {}
    virtual AudioResult Init(u32 index, SystemI * system, Output * output);
    virtual void Close() { Stop(true); }

    // One of the two, then Start. The channel has filled in what is below.
    virtual AudioResult AllocSound(SoundI * sound) = 0;
    virtual AudioResult AllocDsp(DSPI * unit) = 0;
    virtual AudioResult Start() { return RESULT_OK; }
    virtual AudioResult Stop(bool free);  // free: it may be given to another channel
    virtual AudioResult IsPlaying(bool * playing);

    virtual AudioResult Update3D() {
        return RESULT_OK;
    }  // with every update of the system, then the next one
    virtual AudioResult Update(u32 elapsedMs) { return RESULT_OK; }

    virtual AudioResult SetPaused(bool paused);
    virtual AudioResult SetVolume(f32 volume) { return RESULT_OK; }
    virtual AudioResult SetFrequency(f32 hertz) { return RESULT_OK; }
    virtual AudioResult SetPan(f32 pan) { return RESULT_OK; }
    virtual AudioResult SetDelay(u64 startClock, u64 endClock) { return RESULT_OK; }  // 0: none
    virtual AudioResult SetSpeakerMix(const SpeakerLevels & levels);
    // From each channel of the source.
    virtual AudioResult SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count);
    virtual AudioResult SetPosition(u32 position, AudioUnit unit);
    virtual AudioResult GetPosition(u32 * position, AudioUnit unit);
    virtual AudioResult SetLoopPoints(u32 start, u32 length);
    virtual AudioResult SetLoopCount(i32 count);
    virtual AudioResult SetMode(u32 mode);
    virtual AudioResult SetChannelGroup(ChannelGroupI * from, ChannelGroupI * to) { return RESULT_OK; }

    // A ring that somebody fills: so many samples more may be played. A voice that was fed once waits for more when
    // it has none; a new position forgets what it had.
    virtual AudioResult Feed(u32 samples) { return RESULT_OK; }

    virtual AudioResult Apply3DAttributes() { return RESULT_OK; }  // the channel's
    virtual AudioResult Apply3DMinMaxDistance() { return RESULT_OK; }
    virtual AudioResult SetOcclusion(f32 direct, f32 reverb);
    virtual AudioResult SetReverbProperties(const ReverbChannelProperties & properties);
    virtual AudioResult GetReverbProperties(ReverbChannelProperties * properties);

    virtual bool IsEmulated() const { return false; }
    virtual DSPI * GetDspHead() { return nullptr; }
    // Between the head and what it has read until now; until the voice stops.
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
    SoundI * sound = nullptr;  // or
    DSPI * dsp = nullptr;
    u32 index = 0;         // in the pool
    u32 soundChannel = 0;  // that it carries, when the channel has several voices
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
    void BeginPlay();  // counts, until Stop

private:
    bool m_counted = false;
};

// An output's voices. It owns the array; the output owns the voices.
class ChannelPool {
public:
    AudioResult Init(SystemI * system, Output * output, u32 count);
    AudioResult SetVoice(u32 index, Voice * voice);
    Voice * GetVoice(u32 index) const { return index < m_voices.size() ? m_voices[index] : nullptr; }
    u32 GetCount() const { return static_cast<u32>(m_voices.size()); }
    // All of them or none. Reserved ones wait for channels that come back from silence.
    AudioResult Allocate(Voice ** voices, u32 wanted, bool reservedToo, u32 * found);
    void Release();

    u32 playing = 0;  // counted by the voices

private:
    SystemI * m_system = nullptr;
    Output * m_output = nullptr;
    std::vector<Voice *> m_voices;
};

u32 ModeMerge(u32 mode, u32 wanted);  // each wanted bit takes the place of its kind: loops, 2D or 3D, rolloff

// What the mixer and devices share: how loud a channel is where the listener stands, how much of that goes
// through walls, and the matrix for a source's channels and the speakers there are.
f32 VoiceGetGain(const ChannelSlot & channel, f32 volume, bool occlusion, bool distance = true);
// For devices with a rolloff of their own: where they must put it. What has another rolloff stands so near that the device
// leaves it as it is, and its gain has the distance.
bool VoiceHasSoftwareRolloff(const Voice & voice);
struct Voice3DPosition {
    Coord3f position;
    f32 minDistance;
    f32 maxDistance;
};
Voice3DPosition VoiceGet3DPosition(const Voice & voice);
// For devices with rooms of their own, which then keep back what walls do.
ReverbChannelProperties VoiceApplyOcclusion(const ChannelSlot & channel, f32 direct, f32 reverb,
                                            ReverbChannelProperties properties);
// What a pan from -1 to 1 leaves of each side: one channel has the same power everywhere, several are at their full level
// on the near side. order: of the sound's channels.
SpeakerLevels SpeakerLevelsFromPan(f32 pan, u32 channels, u32 order);
u32 SpeakerBuildMatrix(AudioSpeakerMode speakers, const SpeakerLevels & levels, u32 sourceChannels,
                       u32 channelOrder,
                       f32 matrix[8][16]);  // gives how many columns are set; 0: leave all as it is
f32 GainFromMillibels(f32 millibels);
f32 GainToMillibels(f32 level);  // -10000 at least

}  // namespace qmix
