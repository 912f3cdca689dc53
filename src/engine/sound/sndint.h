// sndint.h - what the parts of the sound engine know of each other.
//
//   sndmain.cpp      the calls from outside, settings, the frame
//   sndcache.cpp     files -> samples that many voices play, streams, or scripts
//   sndsound.cpp     what plays: who gets a voice, who is silenced, when it ends
//   sndscript.cpp    files that play others
//   sndmusic.cpp     one piece at a time, the next when it has faded
//   sndcategory.cpp  how many of a kind play, and how loud
//   sndroom.cpp      what is around the listener, and what between him and a sound
//   decode           the thread that decodes, fills streams, and fades
//
// A request goes to the cache, which makes a CSound for it. Once the file is there the sound starts, or runs as a
// script. Any sound can end while another starts, because the better one takes its voice: who walks a list of sounds
// takes them out of it one by one.
#pragma once
#include "base/os/system/path.h"
#include "base/rtl/hash.h"
#include "base/rtl/priq.h"
#include "engine/sound/decode/snddecode.h"
#include "engine/sound/device/snddevice.h"
#include <memory>
#include <vector>

constexpr u32 SND_FLAG_TYPE = 0xF;
constexpr u32 SND_FLAG_VOLUME = 0x80;
constexpr u32 SND_FLAG_PATIENT = 0x8000;  // music that is not driven out by the next
constexpr u32 SND_FLAG_CATEGORY = 0x40000;
constexpr u32 SND_FLAG_VOLUME_ENVELOPE = 0x80000;
constexpr u32 SND_FLAG_PITCH_ENVELOPE = 0x100000;
constexpr u32 SND_FLAG_PAN_ENVELOPE = 0x200000;
constexpr u32 SND_FLAG_OWN_MUSIC = 0x10000000;  // the plug-in is not asked
constexpr u32 SND_FLAG_COUNTED = 0x20000000;    // in its category
constexpr u32 SND_FLAG_HANDLELESS = 0x80000000;
constexpr u32 SND_FLAGS_ENVELOPES =
    SND_FLAG_VOLUME_ENVELOPE | SND_FLAG_PITCH_ENVELOPE | SND_FLAG_PAN_ENVELOPE;

i32 SndToLevel(f32 gain);  // 0 to 1; hardly audible ones are silent
f32 SndFromLevel(i32 level);

// --- What is asked for ------------------------------------------------------------------------------

struct SndKey {
    f32 value;
    u32 ms;
};
struct SndEnvelope {  // values over time, in straight lines from key to key
    std::vector<SndKey> keys;
    u32 cursor = 0;
    u32 elapsed = 0;

    void Add(f32 value, u32 ms);  // not before the last key
    f32 Advance(u32 ms);          // the value then
    bool IsAtEnd() const { return cursor + 1 >= keys.size(); }
};
enum SndEnvelopeKind : u32 {
    SND_ENVELOPE_VOLUME,
    SND_ENVELOPE_PITCH,
    SND_ENVELOPE_PAN,
    SND_ENVELOPES,
};

struct SndRequest : SndPlayParams {
    i32 volumeOffset = 0;  // of a script or an envelope
    i32 volume = 0;        // of the caller
    u32 durationMs = 0;
    u32 category = 0;
    SndEnvelope envelopes[SND_ENVELOPES];
};

struct SndVars {  // named numbers; one that was never set is 0
    std::vector<std::pair<u32, i32>> all;

    void Set(u32 key, i32 value);
    i32 Get(u32 key) const;
};

HSound SndPlayRequest(const char16_t * filename, SndRequest * request);  // changes the request's flags
i32 SndEffectiveVolume(const SndRequest & request);

// --- Settings and the frame -------------------------------------------------------------------------

struct SndQualityRow {
    u32 decodes;  // whole files at once
    u32 stepMs;   // of fades and envelopes
    u32 listenerMs;
    u32 listenerMsHardware;
    u32 decodeSteps;
    f32 moveSq;   // a shorter way is none
    f32 turnCos;  // nor is a smaller turn
};
enum SndHardwareMode : u32 {
    SND_HARDWARE_FULL,
    SND_HARDWARE_PARTIAL,
    SND_HARDWARE_NONE,
};

class SndFade {  // a gain that moves to another
public:
    void Start(f32 target, u32 ms);
    void SetMaster(f32 master);
    bool Step();  // false: nothing has moved
    i32 Level() const { return m_level; }

private:
    f32 m_master = 1;
    f32 m_value = 1;
    f32 m_from = 1;
    f32 m_target = 1;
    u32 m_startMs = 0;
    u32 m_durationMs = 0;
    i32 m_level = 0;
    bool m_isActive = false;
};

SndDevice * SndGetDevice();
const SndQualityRow & SndGetQualityRow();
SndHardwareMode SndGetHardwareMode();
u32 SndGetNow();  // milliseconds, of this frame
u32 SndGetFrameMs();
f32 SndGetFreeVoices();  // 0 to 1
const Coord3f & SndGetListener();
f32 SndGetRangeSq(f32 distanceScale);  // 0: the usual scale
void SndMarkListener();                // places have changed: the device is told soon
void SndCallbackInvoke(u32 id);

// --- Categories -------------------------------------------------------------------------------------

constexpr u32 SND_CATEGORY_DEFAULT = 0xD2FA8D3F;  // "default", packed
constexpr u32 SND_CATEGORY_MUSIC = 0x300A2B5B;    // "music"

struct SndCategory {
    u32 id = 0;
    THashLink link;
    i32 volume = 0;
    i32 effects = 0;  // how much of its sounds the room gives back
    i32 playing = 0;
    i32 minSounds = 0;
    i32 maxSounds = 0;
    i32 limit = 0;  // between the two; the more voices are free, the higher
    SndType type = SND_TYPE_BACKGROUND;
    u32 flags3d = 0;
    bool isSolo = false;
    bool isMuted = false;
};

SndCategory * SndCategoryGet(u32 id);  // or the default one
void SndCategoriesUpdateLimits();
void SndCategoriesDestroy();

// --- Sounds -----------------------------------------------------------------------------------------

class CSound;
struct SndEntry;
class SndScript;
struct SndScriptCode;

class CSoundHandle : public CHandleObject {
public:
    ~CSoundHandle() override;  // what would never end by itself ends now
    CSound * sound = nullptr;
};

class CSound {
public:
    CSound(SndEntry * entry, CSoundHandle * handle, const SndRequest & request);
    ~CSound();

    bool IsWaiting() const { return !voice && !script && !isSilenced; }
    bool IsAlive() const;
    bool Start();  // false: it cannot play now, and its caller destroys it
    void RunScript(std::shared_ptr<const SndScriptCode> code);
    bool PrepareStream();   // true when the first samples are there
    void Stop(u32 fadeMs);  // and destroys it
    void Detach();
    void SetPosition(const Coord3f & position);
    void SetVolume(f32 volume);
    void SendVolume();  // when it has changed
    f32 GetAmplitude() const;
    void Silence();  // it is too far away, or too many of its kind are nearer
    void Unsilence();
    void StepEnvelopes();
    void UpdateEnvironment();
    bool IsAudible();  // also notes how far it is

    TLink inEntry;
    TLink inOneShots;
    TLink inTicks;
    TLink inLoops;     // those that stand somewhere
    TLink inEmitters;  // of rooms
    PriQLink inVoices;
    PriQLink inScripts;

    SndRequest request;
    f32 distanceSq = 0;
    CSoundHandle * handle;
    SndDeviceSound * voice = nullptr;
    std::unique_ptr<SndScript> script;
    SndEntry * entry;
    SndCategory * category;
    SndTaskRef stream;
    SndSoundEnvironment environment;
    bool isSilenced = false;
    bool isStarted = false;
    bool isDropped = false;  // its owner has closed the handle
    SndVars scriptVars;      // set before the script was there
    u32 depth = 0;           // of scripts that started each other within one frame

    u32 startMs = 0;
    u32 envelopeMs = 0;
    u32 tickMs = 0;
    u32 nextCheckMs = 0;  // of what lies between it and the listener
    bool isChecked = false;
    f32 occlusion = 1;  // a gain that moves to its target; the environment has its level
    f32 occlusionTarget = 1;

private:
    void Play();
    bool TakeVoice();
};

u32 SndSoundCount(SndStat stat);
void SndSoundsCheckEnds();
void SndSoundsAssignVoices();
void SndSoundsTick();
void SndSoundsApplyType(SndType type);
void SndSoundsApplyVolumes();
void SndSoundsFadeAll(u32 ms);
void SndSoundsDestroyAll();
void SndSoundsReleaseVoices();  // scripts begin again, all others end

// --- The cache --------------------------------------------------------------------------------------

void SndCacheInit();
void SndCachePlay(const char16_t * filename, CSoundHandle * handle, const SndRequest & request);
void SndCacheUpdate();  // starts what has come
void SndCacheEvict();
void SndCacheFlush();  // what belongs to the device
void SndCacheDestroy();
u32 SndCacheGetBytes();

void SndEntryAddSound(SndEntry * entry, CSound * sound);
void SndEntryRemoveSound(SndEntry * entry, CSound * sound);
SndDeviceSound * SndEntryCreateVoice(SndEntry * entry);
SndTaskRef SndEntryCreateStream(const SndEntry * entry);
void SndEntrySetFormat(SndEntry * entry, const SndWaveFormat & format);
const SndWaveFormat & SndEntryGetFormat(const SndEntry * entry);
void SndEntryRewindFilter(SndEntry * entry);
void SndEntryTickFilter(SndEntry * entry, u32 ms);
f32 SndEntryGetAmplitude(const SndEntry * entry);

// --- Scripts ----------------------------------------------------------------------------------------

std::shared_ptr<const SndScriptCode> SndScriptCompile(const char16_t * filename, const void * data,
                                                      u32 bytes);
void SndScriptsRun();  // those whose time has come
void SndScriptsSeed(u32 seed);
void SndScriptsAdd(CSound * sound);  // runs it soon
void SndScriptsRemove(CSound * sound);
u32 SndScriptsCount();
u32 SndScriptsDepth();  // of what is played now
CSound * SndScriptsHead();
void SndScriptsRestart();  // their sounds are gone

class SndScript {
public:
    SndScript(std::shared_ptr<const SndScriptCode> code, const SndRequest & owner);
    ~SndScript();
    u32 Run();  // milliseconds until it wants to run again; 0: it has ended
    void Stop(u32 fadeMs);
    void Restart();  // its sounds are gone
    void SetPosition(const Coord3f & position);
    void SetVolume(f32 volume);
    void SetVar(u32 key, i32 value);
    f32 GetAmplitude() const;

    i32 room = -1;
    bool hasNewRoom = false;
    u32 restartRound = 0;  // of SndScriptsRestart

private:
    friend void SndScriptsRemove(CSound * sound);
    friend struct SndInterpreter;
    bool IsBusy() const { return !m_children.empty() || m_music; }
    void CloseEnded();
    void Close();

    bool m_isDropped = false;  // its sound has ended while it ran
    std::shared_ptr<const SndScriptCode> m_code;
    SndRequest m_request;  // of the next sound
    u32 m_baseFlags;
    std::vector<HSound> m_children;
    u32 m_music = 0;
    i32 m_counter = 0;  // the next instruction; -1 at the end
    u32 m_stackCount = 0;
    i32 m_stack[32] = {};
    i32 m_vars[32] = {};
    SndVars m_namedVars;
};

// --- Music ------------------------------------------------------------------------------------------

u32 SndMusicOpen(const char16_t * filename, const SndRequest & request);  // 0: none
void SndMusicClose(u32 music);                                            // it fades
bool SndMusicIsAlive(u32 music);
void SndMusicSetVolume(u32 music, f32 volume);
void SndMusicUpdate();
void SndMusicApplyVolume();
void SndMusicFadeAll(u32 ms);
void SndMusicStopAll();
void SndMusicDestroyAll();
void SndMusicSetPluginValues(i32 first, i32 second, i32 third);
void SndMusicOnVar(u32 key, i32 value);

// --- Rooms ------------------------------------------------------------------------------------------

void SndRoomsLoad(const char16_t * path);
void SndRoomsFree();
void SndRoomsDisable();  // the listener stands in the open
void SndRoomsSend();
void SndRoomsUpdate();
void SndRoomsAddEmitter(CSound * sound);
void SndRoomsStartFrame();
void SndRoomsSetOcclusionLimit(f32 gain, u32 ms);
void SndRoomsOcclude(CSound * sound);
