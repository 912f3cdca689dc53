#include "base/os/system/exetime.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/log.h"
#include "base/rtl/random.h"
#include "base/rtl/time.h"
#include "engine/sound/decode/composer.h"
#include "engine/sound/sndint.h"
#include "host/audio/audio.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <unordered_map>
#include <utility>

static constexpr u32 SOUND_KEY = HandleKey("asnd");
static constexpr u32 QUALITY_AT_START = 2;

static constexpr SndQualityRow QUALITY_ROWS[SND_QUALITIES] = {
    {6, 80, 200, 100, 4, 36 * 36, 0.970296f},  //
    {8, 60, 150, 50, 6, 30 * 30, 0.97437f},    //
    {10, 40, 100, 0, 8, 24 * 24, 0.978148f},   //
    {12, 30, 50, 0, 10, 18 * 18, 0.981627f},   //
    {14, 20, 25, 0, 12, 12 * 12, 0.984808f},
};
static constexpr u32 VOICES[SND_QUALITIES] = {28, 36, 44, 60, 92};

struct SndSettings {
    i32 volumes[SND_TYPES];
    u32 quality = QUALITY_AT_START;
    std::atomic<bool> hardware3d = false;  // also asked on the thread that decodes
    bool environment = false;
    bool optimizeStereo = false;
    bool globalFocus = false;
    SndSettings() {
        constexpr f32 VOLUME = 0.8f;
        std::fill(std::begin(volumes), std::end(volumes), SndToLevel(VOLUME));
    }
};
static SndSettings s_settings;
static SndDeviceType s_deviceType;
static SndDevice * s_device = SndDeviceNull();
static bool s_isAppActive = true;
static SndFade s_fades[SND_TYPES];

static struct {
    Coord3f position = {};
    Coord3f forward = {0, 1, 0};
    bool hasMoved = false;
    bool isDirty = false;  // sounds have moved
    u32 committedMs = 0;
} s_listener;

static struct {
    u32 now = 0;
    u32 frameMs = 0;
    u32 fadeMs = 0;  // of the last step
    bool isRunning = false;
    f32 freeVoices = 1;
} s_frame;

static struct {
    f32 mostFactor = 100;
    f32 usualScale = 1080;
} s_range;

struct SndCallbackEntry {
    SndCallback callback;
    void * user;
};
static std::unordered_map<u32, SndCallbackEntry> & Callbacks() {
    static std::unordered_map<u32, SndCallbackEntry> callbacks;
    return callbacks;
}
static SndVars & Vars() {
    static SndVars vars;
    return vars;
}

// --- Levels -------------------------------------------------------------------------------------------

i32 SndToLevel(f32 gain) {
    constexpr f32 HARDLY_AUDIBLE = 0.01f;
    if (!(gain >= HARDLY_AUDIBLE)) return SND_SILENT;
    return std::min(static_cast<i32>(2000 * std::log10(std::min(gain, 1.0f))), 0);
}
f32 SndFromLevel(i32 level) { return std::pow(10.0f, static_cast<f32>(level) / 2000); }

void SndFade::Start(f32 target, u32 ms) {
    m_from = m_value;
    m_target = target;
    m_startMs = ExeTimeGetMs();
    m_durationMs = ms;
    m_isActive = true;
}
void SndFade::SetMaster(f32 master) {
    m_master = master;
    m_level = SndToLevel(m_master * m_value);
    m_isActive = true;  // for the sounds that play already
}
bool SndFade::Step() {
    if (!m_isActive) return false;
    const u32 passed = static_cast<u32>(std::max(ExeTimeDiff(ExeTimeGetMs(), m_startMs), 0));
    m_isActive = passed < m_durationMs;
    const f32 share = m_isActive ? static_cast<f32>(passed) / static_cast<f32>(m_durationMs) : 1;
    m_value = m_from + (m_target - m_from) * share;
    m_level = SndToLevel(m_master * m_value);
    return true;
}

// Of what the program plays while nobody is at it, nothing is heard.
i32 SndEffectiveVolume(const SndRequest & request) {
    if (!s_isAppActive && !s_settings.globalFocus) return SND_SILENT;
    const u32 type = std::min<u32>(request.flags & SND_FLAG_TYPE, SND_TYPES - 1);
    const i32 category = request.flags & SND_FLAG_CATEGORY ? SndCategoryGet(request.category)->volume : 0;
    return std::clamp(s_fades[type].Level() + s_settings.volumes[type] + request.volume +
                          request.volumeOffset + category,
                      SND_SILENT, 0);
}

// --- For the other parts ------------------------------------------------------------------------------

SndDevice * SndGetDevice() { return s_device; }
const SndQualityRow & SndGetQualityRow() { return QUALITY_ROWS[s_settings.quality]; }
u32 SndGetNow() { return s_frame.now; }
u32 SndGetFrameMs() { return s_frame.frameMs; }
f32 SndGetFreeVoices() { return s_frame.freeVoices; }
const Coord3f & SndGetListener() { return s_listener.position; }
void SndMarkListener() { s_listener.isDirty = true; }

f32 SndGetRangeSq(f32 distanceScale) {
    const f32 range = s_range.mostFactor * (distanceScale > 0 ? distanceScale : s_range.usualScale);
    return range * range;
}

SndHardwareMode SndGetHardwareMode() {
    constexpr u32 MANY_CHANNELS = 28;
    if (!s_settings.hardware3d) return SND_HARDWARE_NONE;
    return s_device->Get2dChannelCount() >= MANY_CHANNELS ? SND_HARDWARE_FULL : SND_HARDWARE_PARTIAL;
}

static u32 VoiceBudget() {
    const u32 usual = VOICES[s_settings.quality];
    switch (SndGetHardwareMode()) {
    case SND_HARDWARE_FULL: return std::clamp(s_device->Get3dChannelCount(), 1u, usual);
    case SND_HARDWARE_PARTIAL: return VOICES[0];
    case SND_HARDWARE_NONE: break;
    }
    return usual;
}

// --- Life ---------------------------------------------------------------------------------------------

void SndSetDeviceType(SndDeviceType type) { s_deviceType = type; }
void SndLoadEnvironments(const char16_t * path) { SndRoomsLoad(path); }

static SndDevice * ChooseDevice() {
    switch (s_deviceType) {
    case SND_DEVICE_AUTO: return s_settings.hardware3d ? SndDeviceDirect() : SndDeviceMixer();
    case SND_DEVICE_MIXER: return SndDeviceMixer();
    case SND_DEVICE_DSOUND: return SndDeviceDirect();
    case SND_DEVICE_MUTE: return SndDeviceMute();
    case SND_DEVICE_NONE: break;
    }
    return SndDeviceNull();
}

static bool OpenDevice(SndDevice * device) {
    device->SetForceStereo(s_settings.optimizeStereo);
    return device->Init();
}

static void UseDevice(SndDevice * device) {
    constexpr f32 ROLLOFF = 1, LEAST = 0.3f, MOST = 100, SCALE = 1080;
    s_device = device;
    SndDecodeSetSteps(SndGetQualityRow().decodeSteps);
    SndDecodeStart();
    SndSet3dSettings(ROLLOFF, LEAST, MOST, SCALE);
    s_listener.position = {};
    s_listener.forward = {0, 1, 0};
    s_listener.isDirty = true;
    SndSetEnvironmentEnabled(s_settings.environment && s_settings.hardware3d);
}

void SndInit(u32 seed) {
    s_frame.now = ExeTimeGetMs();
    SndScriptsSeed(seed ? seed : RandomUnsigned());
    SndCacheInit();
    for (SndFade & fade : s_fades) fade.Start(1, 0);
    SndDevice * const device = ChooseDevice();
    if (device == SndDeviceNull()) return;
    if (!OpenDevice(device)) {
        LogMsg(LOG_ERROR, "Sound failed to init");
        SndDestroy();
        return;
    }
    UseDevice(device);
    OsSetSoundDeviceInfo(s_device->GetDeviceName(), s_device->GetVendorName(), s_device->Get2dChannelCount(),
                         s_device->Get3dChannelCount(), s_device->GetEaxVersion());
    SndSetMusic(0, 0);
    SndSetMusicState(0);
}

static void StopDevice() {
    SndMusicDestroyAll();
    s_device->ClearDeviceLost();
    SndDecodeStop();
}

void SndDestroy() {
    Callbacks().clear();
    Vars() = {};
    SndSoundsDestroyAll();
    StopDevice();
    SndCacheDestroy();
    s_device->Shutdown();
    s_device = SndDeviceNull();
    SndRoomsFree();
    SndCategoriesDestroy();
}

// Another device, or the same in another way. Scripts begin again on it, so that ambience and music return. While it
// cannot be had, the mute one stands in for it.
static void Reinit(SndDevice * opened = nullptr) {
    if (SndIsDisabled()) return;
    SndSoundsReleaseVoices();
    StopDevice();
    SndCacheFlush();
    s_device->Shutdown();
    SndDevice * device = opened ? opened : ChooseDevice();
    if (!opened && !OpenDevice(device)) {
        LogMsg(LOG_ERROR, "Sound failed to re-initialize");
        device = SndDeviceMute();
        device->Init();
    }
    UseDevice(device);
}

// Another device takes the place of one that has gone, or the same when it is back.
static void ReplaceLostDevice() {
    constexpr u32 PAUSE_MS = 3000;
    static u32 s_triedMs;
    SndDevice * const wanted = ChooseDevice();
    const bool isMissing = s_device != wanted;
    if (!(isMissing || s_device->IsDeviceLost()) || s_frame.now - s_triedMs < PAUSE_MS) return;
    s_triedMs = s_frame.now;
    if (!HostAudioGetCount(HOST_AUDIO_PLAYBACK)) return;
    if (isMissing && !OpenDevice(wanted)) return;  // what plays unheard goes on
    LogMsg(LOG_NOTICE, "The sound device has gone: the next one is used");
    Reinit(isMissing ? wanted : nullptr);
}

// --- The frame ----------------------------------------------------------------------------------------

static bool IsListenerDue() {
    const SndQualityRow & row = SndGetQualityRow();
    const u32 elapsed = s_frame.now - s_listener.committedMs;
    const bool isHardware = s_settings.hardware3d;
    if (s_device == SndDeviceMixer()) return true;
    if (elapsed >= (isHardware ? row.listenerMsHardware : row.listenerMs)) s_listener.isDirty = true;
    return s_listener.isDirty && s_listener.hasMoved;
}

static void CommitListener() {
    s_device->UpdateListener(s_listener.position, s_listener.forward);
    s_listener.hasMoved = s_listener.isDirty = false;
    s_listener.committedMs = s_frame.now;
    SndRoomsUpdate();
    SndSoundsAssignVoices();
}

static void StepFades() {
    if (s_frame.now - s_frame.fadeMs < SndGetQualityRow().stepMs) return;
    s_frame.fadeMs = s_frame.now;
    for (u32 type = 0; type < SND_TYPES; ++type) {
        if (!s_fades[type].Step()) continue;
        SndSoundsApplyType(static_cast<SndType>(type));
        if (type == SND_TYPE_MUSIC) SndMusicApplyVolume();
    }
}

// Moves slowly to the share of voices that nobody needs.
static void UpdateFreeVoices() {
    constexpr f32 NEAR = 0.1f, RISE = 0.03f, FALL = 0.5f;
    const f32 used = static_cast<f32>(SndSoundCount(SND_STAT_SOUNDS)) / static_cast<f32>(VoiceBudget());
    const f32 target = 1 - std::min(used, 1.0f), seconds = static_cast<f32>(s_frame.frameMs) / 1000;
    f32 & free = s_frame.freeVoices;
    if (free + NEAR < target)
        free += seconds * std::min(target - free, RISE);
    else if (free - NEAR > target)
        free -= seconds * std::min(free - target, FALL);
    free = std::clamp(free, 0.0f, 1.0f);
}

void SndUpdate() {
    constexpr u32 LONGEST_FRAME = 200;
    if (SndIsDisabled() || std::exchange(s_frame.isRunning, true)) return;
    const u32 former = std::exchange(s_frame.now, ExeTimeGetMs());
    s_frame.frameMs = std::min(s_frame.now - former, LONGEST_FRAME);
    SndSoundsCheckEnds();
    SndCacheUpdate();
    SndScriptsRun();
    if (IsListenerDue()) CommitListener();
    SndSoundsTick();
    SndMusicUpdate();
    StepFades();
    SndCacheEvict();
    UpdateFreeVoices();
    SndCategoriesUpdateLimits();
    s_device->Update();
    ReplaceLostDevice();
    s_frame.isRunning = false;
}

// --- Playing ------------------------------------------------------------------------------------------

static CSound * GetSound(HSound handle) {
    const CSoundHandle * const object = HandleGetObject<CSoundHandle>(handle, SOUND_KEY);
    return VERIFY(object) ? object->sound : nullptr;
}

HSound SndPlayRequest(const char16_t * filename, SndRequest * request) {
    CSoundHandle * object = nullptr;
    HSound handle = nullptr;
    if (!VERIFY(filename)) return nullptr;
    if (request->flags & SND_FLAG_NO_HANDLE) {
        VERIFY(!(request->flags & SND_FLAG_LOOPING));
        request->flags = (request->flags & ~SND_FLAG_LOOPING) | SND_FLAG_HANDLELESS;
    } else {
        handle = HandleCreate<HSound>(object = new CSoundHandle, SOUND_KEY);
    }
    if (SndIsDisabled()) return handle;
    if (!(request->distanceScale > 0)) request->flags &= ~SND_FLAG_SCALE;
    if (request->flags & SND_FLAG_PAN) request->flags &= ~SND_FLAG_3D;
    SndCachePlay(filename, object, *request);
    return handle;
}

HSound SndPlay(const char16_t * filename, u32 flags) {
    constexpr u32 NOT_ALLOWED = 0xF0001F80;
    SndRequest request;
    if (!VERIFY(!(flags & NOT_ALLOWED))) return nullptr;
    request.flags = flags;
    return SndPlayRequest(filename, &request);
}

HSound SndPlay3d(const char16_t * filename, u32 flags, const Coord3f & position, f32 distanceScale) {
    constexpr u32 NOT_ALLOWED = 0xF0000380;
    SndRequest request;
    if (!VERIFY(!(flags & NOT_ALLOWED))) return nullptr;
    request.flags = flags | SND_FLAG_3D | SND_FLAG_SCALE;
    request.position = position;
    request.distanceScale = distanceScale;
    return SndPlayRequest(filename, &request);
}

void SndSoundStop(HSound handle, u32 fadeMs) {
    if (CSound * const sound = GetSound(handle)) sound->Stop(fadeMs);
}
void SndSoundSetVolume(HSound handle, f32 volume) {
    if (CSound * const sound = GetSound(handle); sound && VERIFY(volume >= 0 && volume <= 1))
        sound->SetVolume(volume);
}
bool SndSoundSetPosition(HSound handle, const Coord3f & position) {
    CSound * const sound = GetSound(handle);
    if (sound) sound->SetPosition(position);
    return sound;
}
void SndSoundSetScriptVar(HSound handle, u32 key, i32 value) {
    CSound * const sound = GetSound(handle);
    if (!sound) return;
    if (sound->script)
        sound->script->SetVar(key, value);
    else
        sound->scriptVars.Set(key, value);
}
bool SndSoundIsPlaying(HSound handle) { return GetSound(handle); }
f32 SndSoundGetAmplitude(HSound handle) {
    const CSound * const sound = GetSound(handle);
    return sound ? sound->GetAmplitude() : 0;
}
void SndSoundDetach(HSound handle) {
    if (CSound * const sound = GetSound(handle)) sound->Detach();
}

void SndStopAll(u32 fadeMs) {
    SndSoundsFadeAll(fadeMs);
    SndMusicStopAll();
    SndSoundsDestroyAll();
    SndMusicDestroyAll();
}

// A reversed view turns nothing: left is then right, but it was a camera that jumped.
void SndSetListener(const Coord3f & position, const Coord3f & forward) {
    const Coord3f way = MathSub3(position, s_listener.position);
    const f32 turn = MathDot3(forward, s_listener.forward);
    s_listener.hasMoved = true;
    if (MathDot3(way, way) <= SndGetQualityRow().moveSq && std::abs(turn) >= SndGetQualityRow().turnCos)
        return;
    s_listener.position = position;
    s_listener.forward = forward;
}
void SndListenerInvalidate() { s_listener.isDirty = s_listener.hasMoved = true; }

// --- Volumes and settings -----------------------------------------------------------------------------

static void ApplyType(SndType type) {
    SndSoundsApplyType(type);
    if (type == SND_TYPE_MUSIC) SndMusicApplyVolume();
}

void SndSetVolume(SndType type, f32 volume) {
    if (!VERIFY(type < SND_TYPES)) return;
    const i32 level = SndToLevel(volume);
    if (std::exchange(s_settings.volumes[type], level) != level) ApplyType(type);
}
f32 SndGetVolume(SndType type) {
    return VERIFY(type < SND_TYPES) ? SndFromLevel(s_settings.volumes[type]) : 0;
}
void SndSetMasterVolume(f32 volume) {
    for (SndFade & fade : s_fades) fade.SetMaster(std::clamp(volume, 0.0f, 1.0f));
}
void SndFadeType(SndType type, f32 scale, u32 ms) {
    if (VERIFY(type < SND_TYPES && scale >= 0 && scale <= 1)) s_fades[type].Start(scale, ms);
}

void SndSetQuality(u32 level) {
    s_settings.quality = std::min(level, SND_QUALITIES - 1);
    SndDecodeSetSteps(SndGetQualityRow().decodeSteps);
}
u32 SndGetQuality() { return s_settings.quality; }

void SndSetHardware3d(bool isOn) {
    if (!isOn) SndSetEnvironmentEnabled(false);
    if (s_settings.hardware3d.exchange(isOn) != isOn) Reinit();
}
bool SndGetHardware3d() { return s_settings.hardware3d; }

void SndSetEnvironmentEnabled(bool isOn) {
    s_settings.environment = isOn;
    if (isOn)
        SndRoomsSend();
    else
        SndRoomsDisable();
}
bool SndGetEnvironmentEnabled() { return s_settings.environment; }

void SndSetOptimizeStereo(bool isOn) {
    if (std::exchange(s_settings.optimizeStereo, isOn) != isOn) Reinit();
}
bool SndGetOptimizeStereo() { return s_settings.optimizeStereo; }
void SndSetGlobalFocus(bool isOn) { s_settings.globalFocus = isOn; }
bool SndGetGlobalFocus() { return s_settings.globalFocus; }

void SndSetAppActive(bool isActive) {
    s_isAppActive = isActive;
    SndSoundsApplyVolumes();
    SndMusicApplyVolume();
}

void SndResetOptions() {
    const SndSettings usual;
    SndSetMasterVolume(1);
    SndSetGlobalFocus(usual.globalFocus);
    SndSetQuality(usual.quality);
    SndSetHardware3d(usual.hardware3d);
    SndSetEnvironmentEnabled(usual.environment);
    SndSetOptimizeStereo(usual.optimizeStereo);
    for (u32 type = 0; type < SND_TYPES; ++type)
        SndSetVolume(static_cast<SndType>(type), SndFromLevel(usual.volumes[type]));
}

bool SndIsDisabled() { return s_device == SndDeviceNull(); }
bool SndIsEnvironmentSupported() { return s_device->GetEaxVersion(); }
bool SndIsHardware3dSupported() {
    constexpr u32 ENOUGH_CHANNELS = 16;
    return s_device->Get3dChannelCount() >= ENOUGH_CHANNELS;
}
u32 SndGetSpeakerMode() { return s_device->GetSpeakerMode(); }
u32 SndGetPluginState() { return ComposerGetState(); }

void SndSet3dSettings(f32 rolloff, f32 minFactor, f32 maxFactor, f32 defaultScale) {
    constexpr f32 MOST_ROLLOFF = 10;
    if (!VERIFY(rolloff >= 0 && rolloff <= MOST_ROLLOFF)) return;
    s_range = {maxFactor, defaultScale};
    s_listener.isDirty = true;
    s_device->Set3dSettings(rolloff, minFactor, maxFactor, defaultScale);
}

u32 SndGetStat(SndStat stat) {
    switch (stat) {
    case SND_STAT_SOUNDS:
    case SND_STAT_STREAMS: return SndSoundCount(stat);
    case SND_STAT_SCRIPTS: return SndScriptsCount();
    case SND_STAT_CACHE_BYTES: return SndCacheGetBytes();
    case SND_STAT_DECODES: return SndDecodesRunning();
    }
    return 0;
}

// --- What scripts ask ---------------------------------------------------------------------------------

void SndVars::Set(u32 key, i32 value) {
    constexpr usize MOST_VARS = 1024;
    for (auto & [known, its] : all)
        if (known == key) {
            its = value;
            return;
        }
    if (all.size() < MOST_VARS) all.emplace_back(key, value);
}
i32 SndVars::Get(u32 key) const {
    for (const auto & [known, value] : all)
        if (known == key) return value;
    return 0;
}

i32 SndSetGlobalVar(u32 key, i32 value) {
    Vars().Set(key, value);
    SndMusicOnVar(key, value);
    return value;
}
i32 SndGetGlobalVar(u32 key) { return Vars().Get(key); }

void SndSetMusic(i32 mode, i32 track) {
    SndSetGlobalVar(SND_VAR_MUSIC_MODE, mode);
    SndSetGlobalVar(SND_VAR_MUSIC_TRACK, track);
}
i32 SndGetMusicMode() { return SndGetGlobalVar(SND_VAR_MUSIC_MODE); }
void SndSetMusicState(i32 state) { SndSetGlobalVar(SND_VAR_MUSIC_STATE, state); }

void SndCallbackRegister(SndCallback callback, u32 id, void * user) {
    if (VERIFY(callback)) Callbacks()[id] = {callback, user};
}
void SndCallbackUnregister(u32 id) { Callbacks().erase(id); }
void SndCallbackInvoke(u32 id) {
    const auto found = Callbacks().find(id);
    if (found == Callbacks().end()) return;
    const SndCallbackEntry entry = found->second;
    entry.callback(entry.user);
}
