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

static constexpr u32 SOUND_HANDLE_KEY = HandleKey("asnd");
static constexpr u32 DEFAULT_QUALITY = 2;

static constexpr SndQualitySettings QUALITY_SETTINGS[SND_NUM_QUALITIES] = {
    {6, 80, 200, 100, 4, 36 * 36, 0.970296f},  //
    {8, 60, 150, 50, 6, 30 * 30, 0.97437f},    //
    {10, 40, 100, 0, 8, 24 * 24, 0.978148f},   //
    {12, 30, 50, 0, 10, 18 * 18, 0.981627f},   //
    {14, 20, 25, 0, 12, 12 * 12, 0.984808f},
};
static constexpr u32 VOICE_BUDGETS[SND_NUM_QUALITIES] = {28, 36, 44, 60, 92};

struct SndSettings {
    i32 typeVolumes[SND_NUM_TYPES];
    u32 quality = DEFAULT_QUALITY;
    std::atomic<bool> usesHardware3d = false;  // atomic, because the decode thread reads it
    bool isEnvironmentEnabled = false;
    bool optimizesStereo = false;
    bool hasGlobalFocus = false;
    SndSettings() {
        constexpr f32 DEFAULT_VOLUME = 0.8f;
        std::fill(std::begin(typeVolumes), std::end(typeVolumes), SndGainToMillibels(DEFAULT_VOLUME));
    }
};
static SndSettings s_settings;
static SndDeviceType s_deviceType;
static SndDevice * s_device = SndNullDevice();
static bool s_isAppActive = true;
static SndLevelFade s_typeFades[SND_NUM_TYPES];

static struct {
    Coord3f position = {};
    Coord3f forward = {0, 1, 0};
    bool hasMoved = false;
    bool isDirty = false;  // the device needs an update
    u32 lastUpdateMs = 0;
} s_listener;

static struct {
    u32 nowMs = 0;
    u32 frameMs = 0;
    u32 lastFadeUpdateMs = 0;
    bool isUpdating = false;
    f32 freeVoiceFactor = 1;
} s_frame;

static struct {
    f32 maxDistanceFactor = 100;
    f32 defaultDistanceScale = 1080;
} s_distanceSettings;

struct SndCallbackEntry {
    SndCallback callback;
    void * user;
};
static std::unordered_map<u32, SndCallbackEntry> & GetCallbacks() {
    static std::unordered_map<u32, SndCallbackEntry> callbacks;
    return callbacks;
}
static SndVars & GetGlobalVars() {
    static SndVars vars;
    return vars;
}

// --- Levels -------------------------------------------------------------------------------------------

i32 SndGainToMillibels(f32 gain) {
    constexpr f32 MIN_AUDIBLE_GAIN = 0.01f;
    if (!(gain >= MIN_AUDIBLE_GAIN)) return SND_SILENT;
    return std::min(static_cast<i32>(2000 * std::log10(std::min(gain, 1.0f))), 0);
}
f32 SndMillibelsToGain(i32 millibels) { return std::pow(10.0f, static_cast<f32>(millibels) / 2000); }

void SndLevelFade::FadeTo(f32 gain, u32 ms) {
    m_startGain = m_gain;
    m_targetGain = gain;
    m_startMs = ExeTimeGetMs();
    m_durationMs = ms;
    m_isActive = true;
}
void SndLevelFade::SetMasterGain(f32 gain) {
    m_masterGain = gain;
    m_millibels = SndGainToMillibels(m_masterGain * m_gain);
    m_isActive = true;  // the next update reaches the sounds that are already playing
}
bool SndLevelFade::Update() {
    if (!m_isActive) return false;
    const u32 elapsedMs = static_cast<u32>(std::max(ExeTimeDiff(ExeTimeGetMs(), m_startMs), 0));
    m_isActive = elapsedMs < m_durationMs;
    const f32 fraction = m_isActive ? static_cast<f32>(elapsedMs) / static_cast<f32>(m_durationMs) : 1;
    m_gain = m_startGain + (m_targetGain - m_startGain) * fraction;
    m_millibels = SndGainToMillibels(m_masterGain * m_gain);
    return true;
}

// Everything is silent while another program has the focus, unless the player has turned this off.
i32 SndEffectiveVolume(const SndPlayRequest & request) {
    if (!s_isAppActive && !s_settings.hasGlobalFocus) return SND_SILENT;
    const u32 type = std::min<u32>(request.flags & SND_TYPE_MASK, SND_NUM_TYPES - 1);
    const i32 categoryVolume =
        request.flags & SND_FLAG_CATEGORY ? SndCategoryGet(request.category)->volume : 0;
    return std::clamp(s_typeFades[type].GetMillibels() + s_settings.typeVolumes[type] + request.volume +
                          request.volumeOffset + categoryVolume,
                      SND_SILENT, 0);
}

// --- Interface for the other modules ------------------------------------------------------------------

SndDevice * SndGetDevice() { return s_device; }
const SndQualitySettings & SndGetQualitySettings() { return QUALITY_SETTINGS[s_settings.quality]; }
u32 SndGetNow() { return s_frame.nowMs; }
u32 SndGetFrameMs() { return s_frame.frameMs; }
f32 SndGetFreeVoiceFactor() { return s_frame.freeVoiceFactor; }
const Coord3f & SndGetListenerPos() { return s_listener.position; }
void SndMarkListenerDirty() { s_listener.isDirty = true; }

f32 SndGetAudibleRangeSq(f32 distanceScale) {
    const f32 range = s_distanceSettings.maxDistanceFactor *
                      (distanceScale > 0 ? distanceScale : s_distanceSettings.defaultDistanceScale);
    return range * range;
}

SndHardwareMode SndGetHardwareMode() {
    constexpr u32 MIN_2D_CHANNELS = 28;
    if (!s_settings.usesHardware3d) return SND_HARDWARE_NONE;
    return s_device->Get2dChannelCount() >= MIN_2D_CHANNELS ? SND_HARDWARE_FULL : SND_HARDWARE_PARTIAL;
}

static u32 GetVoiceBudget() {
    const u32 softwareBudget = VOICE_BUDGETS[s_settings.quality];
    switch (SndGetHardwareMode()) {
    case SND_HARDWARE_FULL: return std::clamp(s_device->Get3dChannelCount(), 1u, softwareBudget);
    case SND_HARDWARE_PARTIAL: return VOICE_BUDGETS[0];  // as for the lowest quality
    case SND_HARDWARE_NONE: break;
    }
    return softwareBudget;
}

// --- Lifecycle ----------------------------------------------------------------------------------------

void SndSetDeviceType(SndDeviceType type) { s_deviceType = type; }
void SndLoadEnvironments(const char16_t * path) { SndEnvLoadFile(path); }

static SndDevice * SelectDevice() {
    switch (s_deviceType) {
    case SND_DEVICE_AUTO: return s_settings.usesHardware3d ? SndDirectSoundDevice() : SndMixerDevice();
    case SND_DEVICE_MIXER: return SndMixerDevice();
    case SND_DEVICE_DSOUND: return SndDirectSoundDevice();
    case SND_DEVICE_MUTE: return SndMuteDevice();
    case SND_DEVICE_NONE: break;
    }
    return SndNullDevice();
}

static bool InitDevice(SndDevice * device) {
    device->SetForceStereo(s_settings.optimizesStereo);
    return device->Init();
}

static void ActivateDevice(SndDevice * device) {
    constexpr f32 ROLLOFF = 1, MIN_DISTANCE_FACTOR = 0.3f, MAX_DISTANCE_FACTOR = 100,
                  DEFAULT_DISTANCE_SCALE = 1080;
    s_device = device;
    SndDecodeSetFramesPerPass(SndGetQualitySettings().decodeFramesPerPass);
    SndDecodeThreadStart();
    SndSet3dSettings(ROLLOFF, MIN_DISTANCE_FACTOR, MAX_DISTANCE_FACTOR, DEFAULT_DISTANCE_SCALE);
    s_listener.position = {};
    s_listener.forward = {0, 1, 0};
    s_listener.isDirty = true;
    SndSetEnvironmentEnabled(s_settings.isEnvironmentEnabled && s_settings.usesHardware3d);
}

void SndInit(u32 seed) {
    s_frame.nowMs = ExeTimeGetMs();
    SndScriptsSeedRandom(seed ? seed : RandomUnsigned());
    SndCacheInit();
    for (SndLevelFade & fade : s_typeFades) fade.FadeTo(1, 0);  // full volume, without a fade
    SndDevice * const device = SelectDevice();
    if (device == SndNullDevice()) return;
    if (!InitDevice(device)) {
        LogMsg(LOG_ERROR, "Sound failed to init");
        SndDestroy();
        return;
    }
    ActivateDevice(device);
    OsSetSoundDeviceInfo(s_device->GetDeviceName(), s_device->GetVendorName(), s_device->Get2dChannelCount(),
                         s_device->Get3dChannelCount(), s_device->GetEaxVersion());
    SndSetMusic(0);  // initial mode and track
    SndSetMusicState(0);
}

static void StopMusicAndDecoding() {
    SndMusicDestroyAll();
    s_device->ClearDeviceLost();
    SndDecodeThreadStop();
}

void SndDestroy() {
    GetCallbacks().clear();
    GetGlobalVars() = {};
    SndSoundsDestroyAll();
    StopMusicAndDecoding();
    SndCacheDestroy();
    s_device->Shutdown();
    s_device = SndNullDevice();
    SndEnvFree();
    SndCategoriesDestroy();
}

// Switches to this open device, or opens the one that the settings require. Scripts start again, so that ambience and
// music return. If the device cannot be opened, the mute device takes its place until it can.
static void ReinitDevice(SndDevice * initializedDevice = nullptr) {
    if (SndIsDisabled()) return;
    SndSoundsReleaseForReinit();
    StopMusicAndDecoding();
    SndCacheFlush();
    s_device->Shutdown();
    SndDevice * device = initializedDevice ? initializedDevice : SelectDevice();
    if (!initializedDevice && !InitDevice(device)) {
        LogMsg(LOG_ERROR, "Sound failed to re-initialize");
        device = SndMuteDevice();
        device->Init();
    }
    ActivateDevice(device);
}

// Opens the sound device again after it was lost, and replaces the mute device when the real one is available.
static void RestoreDeviceIfLost() {
    constexpr u32 RETRY_INTERVAL_MS = 3000;
    static u32 s_lastAttemptMs;
    SndDevice * const preferredDevice = SelectDevice();
    const bool usesFallback = s_device != preferredDevice;
    if (!(usesFallback || s_device->IsDeviceLost()) || s_frame.nowMs - s_lastAttemptMs < RETRY_INTERVAL_MS)
        return;
    s_lastAttemptMs = s_frame.nowMs;
    if (!HostAudioGetDeviceCount(HOST_AUDIO_PLAYBACK)) return;
    if (usesFallback && !InitDevice(preferredDevice)) return;  // keep the current device
    LogMsg(LOG_NOTICE, "Reopening the sound device");
    ReinitDevice(usesFallback ? preferredDevice : nullptr);
}

// --- Update -------------------------------------------------------------------------------------------

static bool CheckListenerUpdateDue() {
    const SndQualitySettings & quality = SndGetQualitySettings();
    const u32 elapsedMs = s_frame.nowMs - s_listener.lastUpdateMs;
    const bool usesHardware = s_settings.usesHardware3d;
    if (s_device == SndMixerDevice()) return true;
    if (elapsedMs >= (usesHardware ? quality.hardwareListenerIntervalMs : quality.listenerIntervalMs))
        s_listener.isDirty = true;
    return s_listener.isDirty && s_listener.hasMoved;
}

static void UpdateListener() {
    s_device->UpdateListener(s_listener.position, s_listener.forward);
    s_listener.hasMoved = s_listener.isDirty = false;
    s_listener.lastUpdateMs = s_frame.nowMs;
    SndEnvUpdate();
    SndSoundsAssignVoices();
}

static void UpdateTypeFades() {
    if (s_frame.nowMs - s_frame.lastFadeUpdateMs < SndGetQualitySettings().fadeIntervalMs) return;
    s_frame.lastFadeUpdateMs = s_frame.nowMs;
    for (u32 type = 0; type < SND_NUM_TYPES; ++type) {
        if (!s_typeFades[type].Update()) continue;
        SndSoundsUpdateTypeVolume(static_cast<SndType>(type));
        if (type == SND_TYPE_MUSIC) SndMusicUpdateVolume();
    }
}

// Smooths the free-voice factor, so that the limits of the categories change slowly.
static void UpdateFreeVoiceFactor() {
    constexpr f32 HYSTERESIS = 0.1f, MAX_RISE_PER_SECOND = 0.03f, MAX_FALL_PER_SECOND = 0.5f;
    const f32 usedFraction =
        static_cast<f32>(SndGetVoiceCount(SND_STAT_SOUNDS)) / static_cast<f32>(GetVoiceBudget());
    const f32 targetFactor = 1 - std::min(usedFraction, 1.0f),
              seconds = static_cast<f32>(s_frame.frameMs) / 1000;
    f32 & factor = s_frame.freeVoiceFactor;
    if (factor + HYSTERESIS < targetFactor)
        factor += seconds * std::min(targetFactor - factor, MAX_RISE_PER_SECOND);
    else if (factor - HYSTERESIS > targetFactor)
        factor -= seconds * std::min(factor - targetFactor, MAX_FALL_PER_SECOND);
    factor = std::clamp(factor, 0.0f, 1.0f);
}

void SndUpdate() {
    constexpr u32 MAX_FRAME_MS = 200;
    if (SndIsDisabled() || std::exchange(s_frame.isUpdating, true)) return;
    const u32 previousMs = std::exchange(s_frame.nowMs, ExeTimeGetMs());
    s_frame.frameMs = std::min(s_frame.nowMs - previousMs, MAX_FRAME_MS);
    SndCheckOneShots();  // deletes those that have ended
    SndCacheUpdate();
    SndScriptsRun();
    if (CheckListenerUpdateDue()) UpdateListener();
    SndSoundsUpdate();
    SndMusicUpdate();
    UpdateTypeFades();
    SndCacheEvict();
    UpdateFreeVoiceFactor();
    SndCategoriesUpdateLimits();
    s_device->Update();
    RestoreDeviceIfLost();
    s_frame.isUpdating = false;
}

// --- Playback -----------------------------------------------------------------------------------------

static CSound * FindSound(HSound handle) {
    const CSoundHandle * const handleObject = HandleGetObject<CSoundHandle>(handle, SOUND_HANDLE_KEY);
    return VERIFY(handleObject) ? handleObject->sound : nullptr;
}

HSound SndPlayWithParams(const char16_t * filename, SndPlayRequest * request) {
    CSoundHandle * handleObject = nullptr;
    HSound handle = nullptr;
    if (!VERIFY(filename)) return nullptr;
    if (request->flags & SND_FLAG_NO_HANDLE) {
        VERIFY(!(request->flags & SND_FLAG_LOOPING));
        request->flags = (request->flags & ~SND_FLAG_LOOPING) | SND_FLAG_HANDLELESS;
    } else {
        handle = HandleCreate<HSound>(handleObject = new CSoundHandle, SOUND_HANDLE_KEY);
    }
    if (SndIsDisabled()) return handle;
    if (!(request->distanceScale > 0)) request->flags &= ~SND_FLAG_SCALE;
    if (request->flags & SND_FLAG_PAN) request->flags &= ~SND_FLAG_3D;
    SndCachePlay(filename, handleObject, *request);
    return handle;
}

HSound SndPlay(const char16_t * filename, u32 flags) {
    constexpr u32 FORBIDDEN_FLAGS = 0xF0001F80;  // internal flags, and those that need other parameters
    SndPlayRequest request;
    if (!VERIFY(!(flags & FORBIDDEN_FLAGS))) return nullptr;
    request.flags = flags;
    return SndPlayWithParams(filename, &request);
}

HSound SndPlay3d(const char16_t * filename, u32 flags, const Coord3f & position, f32 distanceScale) {
    constexpr u32 FORBIDDEN_FLAGS = 0xF0000380;  // internal flags, and those that need other parameters
    SndPlayRequest request;
    if (!VERIFY(!(flags & FORBIDDEN_FLAGS))) return nullptr;
    request.flags = flags | SND_FLAG_3D | SND_FLAG_SCALE;
    request.position = position;
    request.distanceScale = distanceScale;
    return SndPlayWithParams(filename, &request);
}

void SndSoundStop(HSound handle, u32 fadeMs) {
    if (CSound * const sound = FindSound(handle)) sound->Stop(fadeMs);
}
void SndSoundSetVolume(HSound handle, f32 volume) {
    if (CSound * const sound = FindSound(handle); sound && VERIFY(volume >= 0 && volume <= 1))
        sound->SetVolume(volume);
}
bool SndSoundSetPosition(HSound handle, const Coord3f & position) {
    CSound * const sound = FindSound(handle);
    if (sound) sound->SetPosition(position);
    return sound;
}
void SndSoundSetScriptVar(HSound handle, u32 key, i32 value) {
    CSound * const sound = FindSound(handle);
    if (!sound) return;
    if (sound->script)
        sound->script->SetVar(key, value);
    else
        sound->scriptVars.Set(key, value);
}
bool SndSoundIsPlaying(HSound handle) { return FindSound(handle); }
f32 SndSoundGetAmplitude(HSound handle) {
    const CSound * const sound = FindSound(handle);
    return sound ? sound->GetAmplitude() : 0;
}
void SndSoundDetach(HSound handle) {
    if (CSound * const sound = FindSound(handle)) sound->Detach();
}

void SndStopAll(u32 fadeMs) {
    SndSoundsFadeAll(fadeMs);
    SndMusicStopAll();
    SndSoundsDestroyAll();
    SndMusicDestroyAll();
}

// Ignores small moves and turns, and also a turn by 180 degrees, which is a camera cut.
void SndSetListener(const Coord3f & position, const Coord3f & forward) {
    const Coord3f delta = MathSub3(position, s_listener.position);
    const f32 turnCos = MathDot3(forward, s_listener.forward);
    s_listener.hasMoved = true;
    if (MathDot3(delta, delta) <= SndGetQualitySettings().moveThresholdSq &&
        std::abs(turnCos) >= SndGetQualitySettings().turnThresholdCos)
        return;
    s_listener.position = position;
    s_listener.forward = forward;
}
void SndListenerInvalidate() { s_listener.isDirty = s_listener.hasMoved = true; }

// --- Volumes and settings -----------------------------------------------------------------------------

static void UpdateTypeVolume(SndType type) {
    SndSoundsUpdateTypeVolume(type);
    if (type == SND_TYPE_MUSIC) SndMusicUpdateVolume();
}

void SndSetVolume(SndType type, f32 volume) {
    if (!VERIFY(type < SND_NUM_TYPES)) return;
    const i32 millibels = SndGainToMillibels(volume);
    if (std::exchange(s_settings.typeVolumes[type], millibels) != millibels) UpdateTypeVolume(type);
}
f32 SndGetVolume(SndType type) {
    return VERIFY(type < SND_NUM_TYPES) ? SndMillibelsToGain(s_settings.typeVolumes[type]) : 0;
}
void SndSetMasterVolume(f32 volume) {
    for (SndLevelFade & fade : s_typeFades) fade.SetMasterGain(std::clamp(volume, 0.0f, 1.0f));
}
void SndFadeType(SndType type, f32 gain, u32 ms) {
    if (VERIFY(type < SND_NUM_TYPES && gain >= 0 && gain <= 1)) s_typeFades[type].FadeTo(gain, ms);
}

void SndSetQuality(u32 level) {
    s_settings.quality = std::min(level, SND_NUM_QUALITIES - 1);
    SndDecodeSetFramesPerPass(SndGetQualitySettings().decodeFramesPerPass);
}
u32 SndGetQuality() { return s_settings.quality; }

void SndSetHardware3d(bool isOn) {
    if (!isOn) SndSetEnvironmentEnabled(false);
    if (s_settings.usesHardware3d.exchange(isOn) != isOn) ReinitDevice();
}
bool SndGetHardware3d() { return s_settings.usesHardware3d; }

void SndSetEnvironmentEnabled(bool isOn) {
    s_settings.isEnvironmentEnabled = isOn;
    if (isOn)
        SndEnvSendToDevice();
    else
        SndEnvDisable();
}
bool SndGetEnvironmentEnabled() { return s_settings.isEnvironmentEnabled; }

void SndSetOptimizeStereo(bool isOn) {
    if (std::exchange(s_settings.optimizesStereo, isOn) != isOn) ReinitDevice();
}
bool SndGetOptimizeStereo() { return s_settings.optimizesStereo; }
void SndSetGlobalFocus(bool isOn) { s_settings.hasGlobalFocus = isOn; }
bool SndGetGlobalFocus() { return s_settings.hasGlobalFocus; }

void SndSetAppActive(bool isActive) {
    s_isAppActive = isActive;
    SndSoundsUpdateVolumes();
    SndMusicUpdateVolume();
}

void SndResetOptions() {
    const SndSettings defaults;
    SndSetMasterVolume(1);
    SndSetGlobalFocus(defaults.hasGlobalFocus);
    SndSetQuality(defaults.quality);
    SndSetHardware3d(defaults.usesHardware3d);
    SndSetEnvironmentEnabled(defaults.isEnvironmentEnabled);
    SndSetOptimizeStereo(defaults.optimizesStereo);
    for (u32 type = 0; type < SND_NUM_TYPES; ++type)
        SndSetVolume(static_cast<SndType>(type), SndMillibelsToGain(defaults.typeVolumes[type]));
}

bool SndIsDisabled() { return s_device == SndNullDevice(); }
bool SndIsEnvironmentSupported() { return s_device->GetEaxVersion(); }
bool SndIsHardware3dSupported() {
    constexpr u32 MIN_3D_CHANNELS = 16;
    return s_device->Get3dChannelCount() >= MIN_3D_CHANNELS;
}
u32 SndGetSpeakerMode() { return s_device->GetSpeakerMode(); }
u32 SndGetPluginState() { return SndPluginGetState(); }

void SndSet3dSettings(f32 rolloff, f32 minDistanceFactor, f32 maxDistanceFactor, f32 defaultDistanceScale) {
    constexpr f32 MAX_ROLLOFF = 10;
    if (!VERIFY(rolloff >= 0 && rolloff <= MAX_ROLLOFF)) return;
    s_distanceSettings = {maxDistanceFactor, defaultDistanceScale};
    s_listener.isDirty = true;
    s_device->Set3dSettings(rolloff, minDistanceFactor, maxDistanceFactor, defaultDistanceScale);
}

u32 SndGetStat(SndStat stat) {
    switch (stat) {
    case SND_STAT_SOUNDS:
    case SND_STAT_STREAMS: return SndGetVoiceCount(stat);
    case SND_STAT_SCRIPTS: return SndScriptsGetCount();
    case SND_STAT_CACHE_BYTES: return SndCacheGetBytes();
    case SND_STAT_DECODES: return SndGetActiveDecodeCount();
    }
    return 0;
}

// --- Script variables and callbacks -------------------------------------------------------------------

void SndVars::Set(u32 key, i32 value) {
    constexpr usize MAX_VARS = 1024;
    for (auto & [entryKey, entryValue] : entries)
        if (entryKey == key) {
            entryValue = value;
            return;
        }
    if (entries.size() < MAX_VARS) entries.emplace_back(key, value);
}
i32 SndVars::Get(u32 key) const {
    for (const auto & [entryKey, value] : entries)
        if (entryKey == key) return value;
    return 0;
}

i32 SndSetGlobalVar(u32 key, i32 value) {
    GetGlobalVars().Set(key, value);
    SndMusicOnGlobalVar(key, value);
    return value;
}
i32 SndGetGlobalVar(u32 key) { return GetGlobalVars().Get(key); }

void SndSetMusic(i32 mode, i32 track) {
    SndSetGlobalVar(SND_VAR_MUSIC_MODE, mode);
    SndSetGlobalVar(SND_VAR_MUSIC_TRACK, track);
}
i32 SndGetMusicMode() { return SndGetGlobalVar(SND_VAR_MUSIC_MODE); }
void SndSetMusicState(i32 state) { SndSetGlobalVar(SND_VAR_MUSIC_STATE, state); }

void SndCallbackRegister(SndCallback callback, u32 id, void * user) {
    if (VERIFY(callback)) GetCallbacks()[id] = {callback, user};
}
void SndCallbackUnregister(u32 id) { GetCallbacks().erase(id); }
void SndCallbackInvoke(u32 id) {
    const auto match = GetCallbacks().find(id);
    if (match == GetCallbacks().end()) return;
    const SndCallbackEntry entry = match->second;
    entry.callback(entry.user);
}
