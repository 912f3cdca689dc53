// channel.h - one playing of a sound, and the groups that channels are in.
//
// A channel keeps what its owner has set, works out what is heard of it, and tells its voices. It is virtual
// while it has a silent voice. The system has a fixed array of them; handles name a place in it and how often
// that has played.
#pragma once
#include "qmix/sound.h"

namespace qmix {

constexpr u32 MAX_VOICES = 16;  // of a channel
constexpr u32 CHANNEL_PRIORITY_LOWEST = 256;

enum ChannelSpeakers : u32 {
    CHANNEL_PAN,
    CHANNEL_SPEAKER_MIX,
    CHANNEL_SPEAKER_LEVELS
};

enum ChannelDelay : u32 {
    CHANNEL_DELAY_END_MS,  // how long it plays on in silence: an effect may go on
    CHANNEL_DELAY_START,   // when it begins, by the clock of the graph
    CHANNEL_DELAY_END,     // and when it is over; 0: by itself
};

class ChannelSlot {
public:
    AudioResult PlaySound(SoundI * newSound, bool paused, bool reset, bool silent);
    AudioResult PlayDsp(DSPI * unit, bool paused, bool reset);
    AudioResult Stop();  // its voices are free, and so is the channel
    AudioResult IsPlaying(bool * playing);
    void Update(u32 elapsedMs);
    void UpdateAudibility();  // and its place among the others
    bool HasEnded(u32 elapsedMs);

    // It goes on with other voices, where it is. They belong to it from now on.
    AudioResult MoveToVoices(Voice * const * newVoices, u32 count);
    void SetVoices(Voice * const * newVoices, u32 count);

    AudioResult SetPaused(bool newPaused);
    AudioResult SetMute(bool mute);
    AudioResult SetVolume(f32 newVolume);
    AudioResult SetFrequency(f32 hertz);
    AudioResult SetPan(f32 newPan);
    AudioResult SetSpeakerMix(const SpeakerLevels & levels);
    AudioResult SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count);
    AudioResult SetPosition(u32 newPosition, AudioUnit unit);
    AudioResult GetPosition(u32 * out, AudioUnit unit);
    AudioResult SetLoopCount(i32 count);
    AudioResult SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit);
    AudioResult SetMode(u32 mode);
    AudioResult SetChannelGroup(ChannelGroupI * newGroup);  // null: the master
    AudioResult Set3DAttributes(const Coord3f * newPosition, const Coord3f * newVelocity);
    AudioResult Set3DMinMaxDistance(f32 min, f32 max);
    AudioResult Set3DOcclusion(f32 direct, f32 reverb, bool atOnce);
    AudioResult SetReverbProperties(const ReverbChannelProperties & properties);
    AudioResult AddDsp(DSPI * unit);  // an effect behind all that it has; until the channel stops
    AudioResult RemoveDsp(DSPI * unit);
    AudioResult SetDelay(ChannelDelay kind, u64 value);
    f32 GetAudibility(bool withStartGain) const;
    f32 GetDirectGain() const;  // through walls
    bool IsVirtual() const { return voiceCount && voices[0]->IsEmulated(); }
    bool IsFromPool(const ChannelPool * pool) const { return voiceCount && voices[0]->GetPool() == pool; }
    bool Is3D() const { return voiceCount && voices[0]->mode & AUDIO_3D; }

    SystemI * system = nullptr;
    u32 index = 0;
    AudioChannel handle = AUDIO_NO_CHANNEL;      // now
    AudioChannel playHandle = AUDIO_NO_CHANNEL;  // of the last play
    TLink link;                                  // the free ones
    TLink sortLink;                              // by importance
    TLink groupLink;
    i32 sortKey = -1;  // the lowest is the most important
    ChannelGroupI * group = nullptr;
    Voice * voices[MAX_VOICES] = {};
    u32 voiceCount = 0;
    SoundI * sound = nullptr;  // that counts it as playing

    // What voices read. All gains: 0 to 1.
    bool paused = false;
    bool muted = false;  // its own doing, or a group's
    bool ownMute = false;
    bool startPending = false;  // until it is first heard
    u32 priority = 128;
    f32 volume = 1;
    f32 frequency = 44100;
    f32 pan = 0;
    ChannelSpeakers speakers = CHANNEL_PAN;
    SpeakerLevels speakerMix = {1, 1, 1, 1, 1, 1, 1, 1};
    f32 * speakerLevels = nullptr;  // a row a speaker, as wide as the system's inputs
    f32 groupFade = 1;              // by the group of the sound
    f32 level3D = 1;                // 0: flat, 1: all of the next
    f32 distanceGain = 1;
    f32 coneGain = 1;
    f32 directOcclusion = 0;  // by walls
    f32 reverbOcclusion = 0;
    f32 directTarget = 0;  // occlusions that it slides to
    f32 reverbTarget = 0;
    f32 dopplerPitch = 1;
    f32 spread = 0;  // degrees between the channels of a source
    f32 listenerDistance = 0;
    Coord3f position = {};
    Coord3f velocity = {};
    f32 minDistance = 1;
    f32 maxDistance = 10000;
    SoundCone cone;
    Coord3f coneDirection = {0, 0, 1};
    bool attributesChanged = false;
    bool silentVirtual = false;  // has no voice because nobody would hear it
    u32 endDelayMs = 0;          // for how long it plays on in silence
    u64 startClock = 0;
    u64 endClock = 0;

private:
    AudioResult Begin(bool startPaused, bool reset, bool silent);
    void ApplySettings();  // all of them, to new voices
    void ApplySpeakers();
    void Update3D(u32 elapsedMs);
    void UpdateSilence();
    void UpdateOcclusion(u32 elapsedMs);
    template <class Call>
    AudioResult ForEachVoice(const Call & call);  // the first result that is none

    std::vector<f32> m_speakerLevels;
    std::vector<DSPI *> m_effects;  // the last one is heard behind all others
};

// A tree of volumes: each group mixes its channels and the groups below it.
class ChannelGroupI {
public:
    AudioResult AddGroup(ChannelGroupI * child);
    AudioResult Release();  // its channels and groups move to the master
    void SetVolume(f32 volume);
    void SetPitch(f32 pitch);
    void SetPaused(bool paused);
    void SetMute(bool mute);
    bool IsPaused() const;  // or one above it
    bool IsMuted() const;

    TLink link;  // the system's, or the parent's
    TList<ChannelGroupI, &ChannelGroupI::link> children;
    TList<ChannelSlot, &ChannelSlot::groupLink> channels;
    SystemI * system = nullptr;
    ChannelGroupI * parent = nullptr;
    DSPI * unit = nullptr;
    char name[64] = {};
    char unitName[32] = {};
    f32 effectiveVolume = 1;  // with all above
    f32 effectivePitch = 1;
    f32 directGain = 1;
    f32 reverbGain = 1;

private:
    f32 m_volume = 1;
    f32 m_pitch = 1;
    bool m_paused = false;
    bool m_muted = false;
};

enum SoundGroupLimit : u32 {
    SOUND_GROUP_FAIL,
    SOUND_GROUP_MUTE,
    SOUND_GROUP_STEAL
};

struct SoundGroupI {  // how many of its sounds are heard at once
    u32 GetPlayingCount() const;

    TLink link;
    SystemI * system = nullptr;
    char name[64] = {};
    i32 maxAudible = -1;  // no limit
    SoundGroupLimit limit = SOUND_GROUP_FAIL;
    f32 fadeSeconds = 0;
    f32 volume = 1;
};

}  // namespace qmix
