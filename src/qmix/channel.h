// channel.h - channels, which play one sound or DSP unit each, and the groups that mix them.
//
// A channel stores the settings of its owner, derives the audible gain and pitch from them, and passes them to its
// voices. It is virtual while it has an emulated voice, which only tracks the position. The system has a fixed array
// of channels; a handle contains an index into it and a play counter.
#pragma once
#include "qmix/sound.h"

namespace qmix {

constexpr u32 MAX_CHANNEL_VOICES = 16;
constexpr u32 CHANNEL_PRIORITY_LOWEST = 256;

// A handle contains the index of its system, the index of the channel, and a play counter.
constexpr u32 CHANNEL_SYSTEM_SHIFT = 28, CHANNEL_INDEX_SHIFT = 16;
constexpr u32 CHANNEL_INDEX_MASK = 0xFFF, CHANNEL_PLAY_MASK = 0xFFFF;

struct ChannelStart {
    bool isPaused = false;
    bool keepsSettings = false;  // for a sound that continues on other voices
    bool isSilent = false;       // until its sound group fades it in
};

enum GroupFade : bool {
    WITHOUT_GROUP_FADE,
    WITH_GROUP_FADE
};

enum ChannelSpeakers : u32 {
    CHANNEL_PAN,
    CHANNEL_SPEAKER_MIX,
    CHANNEL_SPEAKER_LEVELS
};

enum ChannelDelay : u32 {
    CHANNEL_DELAY_END_MS,  // playing time after the end of the sound, for effects that ring out
    CHANNEL_DELAY_START,   // graph clock at which the channel starts
    CHANNEL_DELAY_END,     // graph clock at which it stops; 0: when the sound ends
};

class ChannelSlot {
public:
    AudioResult PlaySound(SoundI * newSound, const ChannelStart & start);
    AudioResult PlayDsp(DSPI * unit, const ChannelStart & start);
    AudioResult Stop();  // frees its voices and the channel
    AudioResult IsPlaying(bool * playing);
    void Update(u32 elapsedMs);
    void UpdateAudibility();  // also sorts the channel by importance
    bool CountDownEndDelay(u32 elapsedMs);

    // Continues on other voices, at the same position.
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
    AudioResult SetChannelGroup(ChannelGroupI * newGroup);  // null: the master group
    AudioResult Set3DAttributes(const Coord3f * newPosition, const Coord3f * newVelocity);
    AudioResult Set3DMinMaxDistance(f32 min, f32 max);
    AudioResult Set3DOcclusion(f32 direct, f32 reverb, bool immediately);
    AudioResult SetReverbProperties(const ReverbChannelProperties & properties);
    AudioResult AddDsp(DSPI * unit);  // appends the effect, until the channel stops
    AudioResult RemoveDsp(DSPI * unit);
    AudioResult SetDelay(ChannelDelay kind, u64 value);
    f32 GetAudibility(GroupFade fade) const;
    f32 GetDirectGain() const;  // gain of the direct path, after occlusion
    bool IsVirtual() const { return voiceCount && voices[0]->IsEmulated(); }
    bool IsFromPool(const ChannelPool * pool) const { return voiceCount && voices[0]->GetPool() == pool; }
    bool Is3D() const { return voiceCount && voices[0]->mode & AUDIO_3D; }

    SystemI * system = nullptr;
    u32 index = 0;
    AudioChannel handle = AUDIO_NO_CHANNEL;      // the valid handle; changes with each play and stop
    AudioChannel playHandle = AUDIO_NO_CHANNEL;  // handle of the last play
    TLink link;                                  // in the list of free channels
    TLink sortLink;                              // in the list of channels by importance
    TLink groupLink;
    i32 sortKey = -1;  // a lower key is more important
    ChannelGroupI * group = nullptr;
    Voice * voices[MAX_CHANNEL_VOICES] = {};
    u32 voiceCount = 0;
    SoundI * sound = nullptr;  // its `playingCount` includes this channel; null for a DSP unit

    // State that the voices read. Gains are 0 to 1.
    bool paused = false;
    bool muted = false;  // by ownMute or by a group
    bool ownMute = false;
    bool startPending = false;  // has not been unpaused since the play began
    u32 priority = 128;
    f32 volume = 1;
    f32 frequency = 44100;
    f32 pan = 0;
    ChannelSpeakers speakerControl = CHANNEL_PAN;
    SpeakerLevels speakerMix = {1, 1, 1, 1, 1, 1, 1, 1};
    f32 * speakerLevels = nullptr;  // one row per speaker, with maxInputChannels columns
    f32 groupFade = 1;              // set by the sound group
    f32 level3D = 1;                // 0: 2D, 1: distance and cone apply fully
    f32 distanceGain = 1;
    f32 coneGain = 1;
    f32 directOcclusion = 0;  // 0: none, 1: inaudible
    f32 reverbOcclusion = 0;
    f32 targetDirectOcclusion = 0;
    f32 targetReverbOcclusion = 0;
    f32 dopplerPitch = 1;
    f32 spread = 0;  // angle between the channels of a source, in degrees
    f32 listenerDistance = 0;
    Coord3f position = {};
    Coord3f velocity = {};
    f32 minDistance = 1;
    f32 maxDistance = 10000;
    SoundCone cone;
    Coord3f coneDirection = {0, 0, 1};
    bool attributesChanged = false;
    bool silentVirtual = false;  // virtual because it is inaudible, not for lack of voices
    u32 endDelayMs = 0;          // playing time after the end of the sound
    u64 startClock = 0;
    u64 endClock = 0;

private:
    AudioResult StartPlaying(const ChannelStart & start);
    void ApplySettings();  // sends all settings to the voices
    void ApplySpeakers();
    void Update3D(u32 elapsedMs = 0);
    void MakeVirtualIfSilent();
    void UpdateOcclusion(u32 elapsedMs);
    template <class Call>
    AudioResult ForEachVoice(const Call & call);  // returns the first error

    std::vector<f32> m_speakerLevels;
    std::vector<DSPI *> m_effects;  // in processing order
};

// Channel groups form a tree: each mixes its channels and its child groups.
class ChannelGroupI {
public:
    AudioResult AddGroup(ChannelGroupI * child);
    AudioResult Release();  // its channels and child groups move to the master group
    void SetVolume(f32 volume);
    void SetPitch(f32 pitch);
    void SetPaused(bool paused);
    void SetMute(bool mute);
    bool IsPaused() const;  // also true if an ancestor is paused
    bool IsMuted() const;

    TLink link;  // in the system's list, or in the parent's
    TList<ChannelGroupI, &ChannelGroupI::link> children;
    TList<ChannelSlot, &ChannelSlot::groupLink> channels;
    SystemI * system = nullptr;
    ChannelGroupI * parent = nullptr;
    DSPI * unit = nullptr;
    char name[64] = {};
    char unitName[32] = {};
    f32 effectiveVolume = 1;  // product with those of all ancestors
    f32 effectivePitch = 1;
    f32 directGain = 1;
    f32 reverbGain = 1;

private:
    f32 m_volume = 1;
    f32 m_pitch = 1;
    bool m_paused = false;
    bool m_muted = false;
};

// What happens to a sound that exceeds the limit of its group.
enum SoundGroupLimit : u32 {
    SOUND_GROUP_FAIL,
    SOUND_GROUP_MUTE,
    SOUND_GROUP_STEAL
};

struct SoundGroupI {  // limits how many of its sounds are audible at once
    u32 GetPlayingCount() const;

    TLink link;
    SystemI * system = nullptr;
    char name[64] = {};
    i32 maxAudible = -1;  // -1: no limit
    SoundGroupLimit limitAction = SOUND_GROUP_FAIL;
    f32 fadeSeconds = 0;
    f32 volume = 1;
};

}  // namespace qmix
