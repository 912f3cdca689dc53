// sndint.h - internal interface of the sound engine's modules.
//
//   sndmain.cpp      public functions, settings, and the update of each frame
//   sndcache.cpp     loads files: as samples that voices share, as streams, or as scripts
//   sndsound.cpp     playing sounds: voice allocation, envelopes, end of playback
//   sndscript.cpp    interpreter for scripts that play other files
//   sndmusic.cpp     music, one piece at a time
//   sndcategory.cpp  volume and sound limit of each category
//   sndroom.cpp      room reverb and occlusion
//   decode           the thread that decodes files, fills streams and fades sounds out
//
// The cache creates a CSound for each request. When the file has loaded, the sound plays or runs as a script.
// Starting a sound can delete another one to take its voice. So a loop that starts sounds must not iterate over their
// list, but take them out one by one.
#pragma once
#include "base/os/system/path.h"
#include "base/rtl/hash.h"
#include "base/rtl/priq.h"
#include "engine/sound/decode/snddecode.h"
#include "engine/sound/device/snddevice.h"
#include <memory>
#include <vector>

constexpr u32 SND_TYPE_MASK = 0xF;
constexpr u32 SND_FLAG_VOLUME = 0x80;
constexpr u32 SND_FLAG_NO_INTERRUPT = 0x8000;  // new music waits until this piece has ended
constexpr u32 SND_FLAG_CATEGORY = 0x40000;
constexpr u32 SND_FLAG_VOLUME_ENVELOPE = 0x80000;
constexpr u32 SND_FLAG_PITCH_ENVELOPE = 0x100000;
constexpr u32 SND_FLAG_PAN_ENVELOPE = 0x200000;
constexpr u32 SND_FLAG_NO_PLUGIN = 0x10000000;  // plays the file even if there is a music plug-in
constexpr u32 SND_FLAG_COUNTED = 0x20000000;    // included in SndCategory::playingSounds
constexpr u32 SND_FLAG_HANDLELESS = 0x80000000;
constexpr u32 SND_ENVELOPE_MASK = SND_FLAG_VOLUME_ENVELOPE | SND_FLAG_PITCH_ENVELOPE | SND_FLAG_PAN_ENVELOPE;

i32 SndGainToMillibels(f32 gain);  // gain: 0 to 1; below 0.01 the result is SND_SILENT
f32 SndMillibelsToGain(i32 millibels);

// --- Requests ---------------------------------------------------------------------------------------

struct SndEnvelopeKey {
    f32 value;
    u32 timeMs;
};
struct SndEnvelope {  // linear interpolation between keys
    std::vector<SndEnvelopeKey> keys;
    u32 keyIndex = 0;
    u32 elapsedMs = 0;

    void AddKey(f32 value, u32 timeMs);  // ignored if earlier than the last key
    f32 Advance(u32 deltaMs);            // returns the value after this time
    bool IsAtEnd() const { return keyIndex + 1 >= keys.size(); }
};
enum SndEnvelopeKind : u32 {
    SND_ENVELOPE_VOLUME,
    SND_ENVELOPE_PITCH,
    SND_ENVELOPE_PAN,
    SND_NUM_ENVELOPES,
};

struct SndPlayRequest : SndPlayParams {
    i32 volumeOffset = 0;  // set by scripts and envelopes
    i32 volume = 0;        // set by the caller
    u32 durationMs = 0;
    u32 category = 0;
    SndEnvelope envelopes[SND_NUM_ENVELOPES];
};

struct SndVars {  // variables by key; 0 until set
    std::vector<std::pair<u32, i32>> entries;

    void Set(u32 key, i32 value);
    i32 Get(u32 key) const;
};

HSound SndPlayWithParams(const char16_t * filename, SndPlayRequest * request);  // adjusts the flags
i32 SndEffectiveVolume(const SndPlayRequest & request);

// --- Settings and frame state -----------------------------------------------------------------------

struct SndQualitySettings {
    u32 maxActiveDecodes;            // whole files decoded at the same time
    u32 fadeIntervalMs;              // interval of fade and envelope updates
    u32 listenerIntervalMs;          // interval of listener updates with software mixing
    u32 hardwareListenerIntervalMs;  // ... with hardware mixing
    u32 decodeFramesPerPass;
    f32 moveThresholdSq;   // squared distance; shorter moves are ignored
    f32 turnThresholdCos;  // cosine of an angle; smaller turns are ignored
};
enum SndHardwareMode : u32 {
    SND_HARDWARE_FULL,
    SND_HARDWARE_PARTIAL,
    SND_HARDWARE_NONE,
};

class SndLevelFade {  // a gain that can fade to a new value
public:
    void FadeTo(f32 gain, u32 ms);
    void SetMasterGain(f32 gain);
    bool Update();  // false: unchanged
    i32 GetMillibels() const { return m_millibels; }

private:
    f32 m_masterGain = 1;
    f32 m_gain = 1;
    f32 m_startGain = 1;
    f32 m_targetGain = 1;
    u32 m_startMs = 0;
    u32 m_durationMs = 0;
    i32 m_millibels = 0;
    bool m_isActive = false;
};

SndDevice * SndGetDevice();
const SndQualitySettings & SndGetQualitySettings();
SndHardwareMode SndGetHardwareMode();
u32 SndGetNow();  // start of the current frame in ms
u32 SndGetFrameMs();
f32 SndGetFreeVoiceFactor();  // 0 to 1
const Coord3f & SndGetListenerPos();
f32 SndGetAudibleRangeSq(f32 distanceScale);  // 0: default scale
void SndMarkListenerDirty();                  // sounds have moved: the next listener update is due
void SndCallbackInvoke(u32 id);

// --- Categories -------------------------------------------------------------------------------------

constexpr u32 SND_CATEGORY_DEFAULT = 0xD2FA8D3F;  // "default", packed
constexpr u32 SND_CATEGORY_MUSIC = 0x300A2B5B;    // "music"

struct SndCategory {
    u32 id = 0;
    THashLink link;
    i32 volume = 0;
    i32 reverbLevel = 0;  // level of the room's reverb for the category's sounds
    i32 playingSounds = 0;
    i32 minSounds = 0;
    i32 maxSounds = 0;
    i32 soundLimit = 0;  // current maximum; rises with the number of free voices
    SndType type = SND_TYPE_BACKGROUND;
    u32 flags3d = 0;
    bool isSolo = false;
    bool isMuted = false;
};

SndCategory * SndCategoryGet(u32 id);  // returns the default category if the id is unknown
void SndCategoriesUpdateLimits();
void SndCategoriesDestroy();

// --- Sounds -----------------------------------------------------------------------------------------

class CSound;
struct SndCacheEntry;
class SndScript;
struct SndScriptCode;

class CSoundHandle : public CHandleObject {
public:
    ~CSoundHandle() override;  // also ends loops and scripts
    CSound * sound = nullptr;
};

class CSound {
public:
    CSound(SndCacheEntry * entry, CSoundHandle * handle, const SndPlayRequest & request);
    ~CSound();

    bool IsWaiting() const { return !voice && !script && !isSilenced; }
    bool IsAlive() const;
    bool Start();  // false: it cannot play now, and the caller must delete it
    void RunScript(std::shared_ptr<const SndScriptCode> code);
    bool PrepareStream();   // false: still loading; true without a voice: failed
    void Stop(u32 fadeMs);  // deletes this
    void Detach();
    void SetPosition(const Coord3f & position);
    void SetVolume(f32 volume);
    void UpdateVoiceVolume();  // sends it to the device if it has changed
    f32 GetAmplitude() const;
    void Silence();  // for a loop that is out of range or over its category's limit
    void Unsilence();
    void UpdateEnvelopes();
    void UpdateEnvironment();
    bool CheckAudible();  // also updates listenerDistanceSq

    TLink entryLink;
    TLink oneShotLink;
    TLink updateLink;
    TLink loopLink;     // only loops with a position
    TLink emitterLink;  // only scripts that have selected a room
    PriQLink voiceLink;
    PriQLink scriptLink;

    SndPlayRequest request;
    f32 listenerDistanceSq = 0;
    CSoundHandle * handle;
    SndDeviceSound * voice = nullptr;
    std::unique_ptr<SndScript> script;
    SndCacheEntry * entry;
    SndCategory * category;
    DecodeTaskRef streamTask;
    SndSoundEnvironment environment;
    bool isSilenced = false;
    bool hasStarted = false;
    bool isHandleClosed = false;
    SndVars scriptVars;    // passed to the script when it has loaded
    u32 nestingDepth = 0;  // nesting level of scripts that start each other within one frame

    u32 startMs = 0;
    u32 lastEnvelopeUpdateMs = 0;
    u32 lastAmplitudeUpdateMs = 0;
    u32 nextOcclusionQueryMs = 0;  // time of the next line-of-sight query
    bool isOcclusionInitialized = false;
    f32 occlusionGain = 1;  // moves towards occlusionTargetGain
    f32 occlusionTargetGain = 1;

private:
    void Play();
    bool AcquireVoice();
};

u32 SndGetVoiceCount(SndStat stat);
void SndCheckOneShots();
void SndSoundsAssignVoices();
void SndSoundsUpdate();
void SndSoundsUpdateTypeVolume(SndType type);
void SndSoundsUpdateVolumes();
void SndSoundsFadeAll(u32 ms);
void SndSoundsDestroyAll();
void SndSoundsReleaseForReinit();  // restarts scripts and deletes all other sounds

// --- The cache --------------------------------------------------------------------------------------

void SndCacheInit();
void SndCachePlay(const char16_t * filename, CSoundHandle * handle, const SndPlayRequest & request);
void SndCacheUpdate();  // starts sounds whose files have loaded
void SndCacheEvict();   // deletes unused entries while the cache is full
void SndCacheFlush();   // deletes all entries except scripts, because their samples belong to the device
void SndCacheDestroy();
u32 SndCacheGetBytes();

void SndCacheAddSound(SndCacheEntry * entry, CSound * sound);
void SndCacheRemoveSound(SndCacheEntry * entry, CSound * sound);
SndDeviceSound * SndCacheCreateVoice(SndCacheEntry * entry);
DecodeTaskRef SndCacheCreateStream(const SndCacheEntry * entry);
void SndCacheSetFormat(SndCacheEntry * entry, const SndWaveFormat & format);
const SndWaveFormat & SndCacheGetFormat(const SndCacheEntry * entry);
void SndCacheResetAmplitude(SndCacheEntry * entry);
void SndCacheUpdateAmplitude(SndCacheEntry * entry, u32 ms);
f32 SndCacheGetAmplitude(const SndCacheEntry * entry);

// --- Scripts ----------------------------------------------------------------------------------------

std::shared_ptr<const SndScriptCode> SndScriptLoad(const char16_t * filename, const void * data, u32 bytes);
void SndScriptsRun();  // runs all scripts that are due
void SndScriptsSeedRandom(u32 seed);
void SndScriptsAdd(CSound * sound);  // the script is due immediately
void SndScriptsRemove(CSound * sound);
u32 SndScriptsGetCount();
u32 SndScriptsGetNestingDepth();  // CSound::nestingDepth for new sounds
CSound * SndScriptsGetFirst();
void SndScriptsRestart();  // ends their sounds and runs them from the beginning

class SndScript {
public:
    SndScript(std::shared_ptr<const SndScriptCode> code, const SndPlayRequest & ownerRequest);
    ~SndScript();
    u32 Run();  // returns the delay until the next run in ms, or 0 when the script has ended
    void Stop(u32 fadeMs);
    void Restart();  // ends its sounds and goes back to the first instruction
    void SetPosition(const Coord3f & position);
    void SetVolume(f32 volume);
    void SetVar(u32 key, i32 value);
    f32 GetAmplitude() const;

    i32 roomPreset = -1;  // index of the selected reverb preset, -1: none
    bool hasRoomChanged = false;
    u32 lastRestartId = 0;  // the last call of SndScriptsRestart that restarted it

private:
    friend void SndScriptsRemove(CSound * sound);
    friend struct SndInterpreter;
    bool HasActiveSounds() const { return !m_childSounds.empty() || m_musicId; }
    void CloseEndedSounds();
    void CloseSounds();

    bool m_isSoundDeleted = false;  // set when the running script deletes its own sound
    std::shared_ptr<const SndScriptCode> m_code;
    SndPlayRequest m_nextSound;  // settings for the next sound
    u32 m_baseFlags;             // initial flags of each sound
    std::vector<HSound> m_childSounds;
    u32 m_musicId = 0;
    i32 m_programCounter = 0;  // offset of the next instruction, -1: ended
    u32 m_stackSize = 0;
    i32 m_stack[32] = {};
    i32 m_localVars[32] = {};
    SndVars m_namedVars;
};

// --- Music ------------------------------------------------------------------------------------------

u32 SndMusicOpen(const char16_t * filename,
                 const SndPlayRequest & request);  // returns an id; 0 without a device
void SndMusicClose(u32 music);                     // fades out
bool SndMusicIsAlive(u32 music);
void SndMusicSetVolume(u32 music, f32 volume);
void SndMusicUpdate();
void SndMusicUpdateVolume();
void SndMusicFadeOutAll(u32 ms);
void SndMusicStopAll();
void SndMusicDestroyAll();
void SndMusicSetPluginValues(i32 first, i32 second, i32 third);
void SndMusicOnGlobalVar(u32 key, i32 value);

// --- Rooms ------------------------------------------------------------------------------------------

void SndEnvLoadFile(const char16_t * path);
void SndEnvFree();
void SndEnvDisable();       // removes the room's reverb
void SndEnvSendToDevice();  // sends the listener's environment to the device
void SndEnvUpdate();
void SndEnvEmitterAdd(CSound * sound);
void SndOcclusionFrameStart();
void SndSetOcclusionLimit(f32 gain, u32 ms);
void SndEnvUpdateSound(CSound * sound);
