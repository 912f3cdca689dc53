// Settings and numbers are kept; a machine without a sound device plays nothing.
#include "engine/sound/sound.h"
#include <algorithm>
#include <unordered_map>

static constexpr f32 VOLUME_AT_START = 0.8f;
static constexpr u32 QUALITY_AT_START = 2;

struct SndSettings {
    f32  volumes[SND_TYPES] = {VOLUME_AT_START, VOLUME_AT_START, VOLUME_AT_START, VOLUME_AT_START,
                               VOLUME_AT_START};
    u32  quality = QUALITY_AT_START;
    bool hardware3d = false;
    bool environment = false;
    bool optimizeStereo = false;
    bool globalFocus = false;
};
static SndSettings s_settings;

static std::unordered_map<u32, i32> & Vars() {
    static std::unordered_map<u32, i32> vars;
    return vars;
}

// --- life

void SndSetDeviceType(SndDeviceType) {}
void SndInit(u32) {}
void SndDestroy() {}
void SndUpdate() {}
void SndLoadCategories(const char16_t *) {}
void SndLoadEnvironments(const char16_t *) {}

// --- playing

HSound SndPlay(const char16_t *, u32) { return nullptr; }
HSound SndPlay3d(const char16_t *, u32, const Coord3f &, f32) { return nullptr; }
void   SndSoundStop(HSound, u32) {}
void   SndSoundSetVolume(HSound, f32) {}
bool   SndSoundSetPosition(HSound, const Coord3f &) { return false; }
void   SndSoundSetScriptVar(HSound, u32, i32) {}
bool   SndSoundIsPlaying(HSound) { return false; }
f32    SndSoundGetAmplitude(HSound) { return 0; }
void   SndSoundDetach(HSound) {}
void   SndStopAll(u32) {}
void   SndSetListener(const Coord3f &, const Coord3f &) {}
void   SndListenerInvalidate() {}

// --- volumes and settings

void SndSetVolume(SndType type, f32 volume) {
    if (VERIFY(type < SND_TYPES)) s_settings.volumes[type] = std::clamp(volume, 0.0f, 1.0f);
}
f32  SndGetVolume(SndType type) { return VERIFY(type < SND_TYPES) ? s_settings.volumes[type] : 0; }
void SndSetMasterVolume(f32) {}
void SndFadeType(SndType, f32, u32) {}

void SndSetQuality(u32 level) { s_settings.quality = std::min(level, SND_QUALITIES - 1); }
u32  SndGetQuality() { return s_settings.quality; }
void SndSetHardware3d(bool isOn) { s_settings.hardware3d = isOn; }
bool SndGetHardware3d() { return s_settings.hardware3d; }
void SndSetEnvironmentEnabled(bool isOn) { s_settings.environment = isOn; }
bool SndGetEnvironmentEnabled() { return s_settings.environment; }
void SndSetOptimizeStereo(bool isOn) { s_settings.optimizeStereo = isOn; }
bool SndGetOptimizeStereo() { return s_settings.optimizeStereo; }
void SndSetGlobalFocus(bool isOn) { s_settings.globalFocus = isOn; }
bool SndGetGlobalFocus() { return s_settings.globalFocus; }
void SndSetAppActive(bool) {}
void SndSetWindow(HWindow) {}
void SndResetOptions() { s_settings = {}; }

bool SndIsDisabled() { return true; }
bool SndIsEnvironmentSupported() { return false; }
bool SndIsHardware3dSupported() { return false; }
u32  SndGetSpeakerMode() { return 0; }
u32  SndGetPluginState() { return 0; }
void SndSet3dSettings(f32, f32, f32, f32) {}
u32  SndGetStat(SndStat) { return 0; }

// --- what scripts ask

i32 SndSetGlobalVar(u32 key, i32 value) { return Vars()[key] = value; }

i32 SndGetGlobalVar(u32 key) {
    const auto found = Vars().find(key);
    return found == Vars().end() ? 0 : found->second;
}

void SndSetMusic(i32 mode, i32 track) {
    SndSetGlobalVar(SND_VAR_MUSIC_MODE, mode);
    SndSetGlobalVar(SND_VAR_MUSIC_TRACK, track);
}
i32  SndGetMusicMode() { return SndGetGlobalVar(SND_VAR_MUSIC_MODE); }
void SndSetMusicState(i32 state) { SndSetGlobalVar(SND_VAR_MUSIC_STATE, state); }
void SndCallbackRegister(SndCallback, u32, void *) {}
void SndCallbackUnregister(u32) {}
