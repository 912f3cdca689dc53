#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/random.h"
#include "base/rtl/time.h"
#include "base/services/profile.h"
#include "engine/map/map.h"
#include "engine/sound/sndint.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {
struct EnvironmentField {
    const char16_t * key;
    u32 valueIndex;  // in the key's list of values
    bool isInteger;
    f32 defaultValue;
    f32 min;  // also the neutral value that blending starts from
    f32 max;
};
}  // namespace
static constexpr EnvironmentField ENVIRONMENT_FIELDS[SND_NUM_ROOM_FIELDS] = {
    {u"RoomEffect", 0, true, -1000, -10000, 0},
    {u"RoomEffectHF", 0, true, -100, -10000, 0},
    {u"RoomEffectLF", 0, true, 0, -10000, 0},
    {u"RoomRolloffFactor", 0, false, 0, 0, 10},
    {u"DecayTime", 0, false, 1.49f, 0.1f, 20.1f},
    {u"DecayHFRatio", 0, false, 0.83f, 0.1f, 2},
    {u"DecayLFRatio", 0, false, 1, 0.1f, 2},
    {u"Reflections", 0, true, -2602, -10000, 1000},
    {u"ReflectionsDelay", 0, false, 0.007f, 0, 0.3f},
    {u"ReflectionsPan", 0, false, 0, -1, 1},
    {u"ReflectionsPan", 1, false, 0, -1, 1},
    {u"ReflectionsPan", 2, false, 0, -1, 1},
    {u"EchoTime", 0, false, 0.25f, 0.075f, 0.25f},
    {u"EchoDepth", 0, false, 0, 0, 1},
    {u"ModulationTime", 0, false, 0.25f, 0.04f, 4},
    {u"ModulationDepth", 0, false, 0, 0, 1},
    {u"Reverb", 0, true, 200, -10000, 2000},
    {u"ReverbDelay", 0, false, 0.011f, 0, 1},
    {u"ReverbPan", 0, false, 1, -1, 1},
    {u"ReverbPan", 1, false, 0, -1, 1},
    {u"ReverbPan", 2, false, 0, -1, 1},
    {u"EnvironmentDiffusion", 0, false, 0, 0, 1},
    {u"AirAbsorptionHF", 0, false, -5, -100, 0},
};

static SndRoomEnvironment MakeSilentEnvironment() {
    SndRoomEnvironment environment;
    for (u32 i = 0; i < SND_NUM_ROOM_FIELDS; ++i) environment.fields[i] = ENVIRONMENT_FIELDS[i].defaultValue;
    environment.fields[SND_ROOM_LEVEL] = SND_SILENT;
    environment.fields[SND_ROOM_LEVEL_HIGH] = 0;
    return environment;
}

static std::vector<SndRoomEnvironment> s_roomPresets;
static SndRoomEnvironment s_listenerEnvironment = MakeSilentEnvironment();
static TList<CSound, &CSound::emitterLink> s_roomEmitters;
static SndLevelFade s_occlusionLimit;
static u32 s_lineOfSightQueries;  // reset every frame

// --- Rooms --------------------------------------------------------------------------------------------

void SndEnvLoadFile(const char16_t * path) {
    s_occlusionLimit.FadeTo(1, 0);  // no limit, without a fade
    if (!path) return;
    const HandleOwner<HProfile> profile = ProfileCreate();
    if (!ProfileAddFile(profile, path)) {
        char16_t name[MAX_PATH];
        FileRefGetName(path, name, MAX_PATH);
        return LogMsgW(LOG_ERROR, u"Sound: Failed to load eax init file %s", name);
    }
    const HandleOwner<HProfSectionEnum> sections = ProfileEnumSections(profile);
    while (const char16_t * const name = ProfileEnumNext(sections)) {
        SndRoomEnvironment & preset = s_roomPresets.emplace_back();
        for (u32 i = 0; i < SND_NUM_ROOM_FIELDS; ++i) {
            const f32 value =
                ProfileGetFloat(profile, name, ENVIRONMENT_FIELDS[i].key, ENVIRONMENT_FIELDS[i].defaultValue,
                                ENVIRONMENT_FIELDS[i].valueIndex);
            preset.fields[i] = std::isfinite(value) ? value : ENVIRONMENT_FIELDS[i].defaultValue;
        }
    }
}
void SndEnvFree() { s_roomPresets.clear(); }

void SndEnvSendToDevice() { SndGetDevice()->SetEnvironment(s_listenerEnvironment); }
void SndEnvDisable() {
    s_listenerEnvironment = MakeSilentEnvironment();
    SndEnvSendToDevice();
}

void SndEnvEmitterAdd(CSound * sound) { s_roomEmitters.LinkTail(sound); }

// Blends the rooms that scripts have selected, weighted by volume. The weights are not normalized.
void SndEnvUpdate() {
    constexpr u32 MAX_BLENDED_ROOMS = 4;
    if (s_roomPresets.empty() || s_roomEmitters.IsEmpty()) return;
    SndRoomEnvironment blended;
    for (u32 i = 0; i < SND_NUM_ROOM_FIELDS; ++i) blended.fields[i] = ENVIRONMENT_FIELDS[i].min;
    u32 blendedRooms = 0;
    for (const CSound * const emitter : s_roomEmitters) {
        const u32 presetIndex = static_cast<u32>(emitter->script->roomPreset);
        if (presetIndex >= s_roomPresets.size()) continue;
        if (blendedRooms++ == MAX_BLENDED_ROOMS) break;
        const f32 weight = SndMillibelsToGain(emitter->request.volume);
        for (u32 i = 0; i < SND_NUM_ROOM_FIELDS; ++i) {
            const f32 contribution =
                weight * (s_roomPresets[presetIndex].fields[i] - ENVIRONMENT_FIELDS[i].min);
            blended.fields[i] += ENVIRONMENT_FIELDS[i].isInteger ? std::trunc(contribution) : contribution;
        }
    }
    for (u32 i = 0; i < SND_NUM_ROOM_FIELDS; ++i)
        blended.fields[i] =
            std::clamp(blended.fields[i], ENVIRONMENT_FIELDS[i].min, ENVIRONMENT_FIELDS[i].max);
    if (blendedRooms && std::exchange(s_listenerEnvironment, blended) != blended &&
        SndGetEnvironmentEnabled())
        SndEnvSendToDevice();
}

// --- Occlusion ----------------------------------------------------------------------------------------

void SndSetOcclusionLimit(f32 gain, u32 ms) { s_occlusionLimit.FadeTo(gain, ms); }
void SndOcclusionFrameStart() {
    s_occlusionLimit.Update();
    s_lineOfSightQueries = 0;
}

// Tests whether the map blocks the line from the listener to the sound. To limit these queries, each sound is tested
// only every 1.5 to 2 seconds, and few sounds per frame.
static void UpdateOcclusionTargetGain(CSound * sound) {
    constexpr u32 MIN_QUALITY = 3, MAX_QUERIES_PER_FRAME = 3, QUERY_INTERVAL_MS = 1500,
                  MAX_RANDOM_DELAY_MS = 500;
    constexpr f32 MIN_DISTANCE_SQ = 240 * 240, FAR_DISTANCE_SQ = 35942400, MAX_HIT_FRACTION = 0.75f,
                  NEAR_GAIN = 0.4f, FAR_GAIN_LOSS = 0.2f;
    constexpr u32 OBSTACLE_MASK = MAP_OBSTACLE_SIGHT | MAP_OBSTACLE_PROJECTILE | MAP_OBSTACLE_TERRAIN;
    constexpr f32 EAR_HEIGHT = 120;
    if (!sound->isOcclusionInitialized) sound->nextOcclusionQueryMs = SndGetNow();
    if (TimeIsBefore(SndGetNow(), sound->nextOcclusionQueryMs)) return;
    Coord3f earPosition = SndGetListenerPos();
    earPosition.z -= EAR_HEIGHT;  // z points down
    const Coord3f delta = MathSub3(sound->request.position, earPosition);
    const f32 distanceSq = MathDot3(delta, delta);
    sound->occlusionTargetGain = 1;
    if (!MapIsCreated() || !SndGetEnvironmentEnabled() || !(distanceSq > MIN_DISTANCE_SQ)) return;
    if (SndGetQuality() < MIN_QUALITY ||
        (s_lineOfSightQueries >= MAX_QUERIES_PER_FRAME && sound->isOcclusionInitialized))
        return;
    f32 hitFraction = 1;
    const bool isBlocked =
        MapQueryLineOfSight(earPosition, sound->request.position, OBSTACLE_MASK, &hitFraction);
    if (isBlocked && hitFraction < MAX_HIT_FRACTION)
        sound->occlusionTargetGain = NEAR_GAIN - FAR_GAIN_LOSS * std::min(1.0f, distanceSq / FAR_DISTANCE_SQ);
    sound->nextOcclusionQueryMs = SndGetNow() + QUERY_INTERVAL_MS + RandomRange(0, MAX_RANDOM_DELAY_MS);
    ++s_lineOfSightQueries;
}

void SndEnvUpdateSound(CSound * sound) {
    constexpr f32 MAX_GAIN_CHANGE_PER_SECOND = 0.5f;
    SndSoundEnvironment & environment = sound->environment;
    environment.reverbLevel = SndGetEnvironmentEnabled() ? sound->category->reverbLevel : SND_SILENT;
    UpdateOcclusionTargetGain(sound);
    const f32 maxChange = MAX_GAIN_CHANGE_PER_SECOND * static_cast<f32>(SndGetFrameMs()) / 1000;
    f32 & gain = sound->occlusionGain;
    gain = sound->isOcclusionInitialized
               ? std::clamp(sound->occlusionTargetGain, gain - maxChange, gain + maxChange)
               : sound->occlusionTargetGain;
    sound->isOcclusionInitialized = true;
    environment.occlusionLevel = std::min(SndGainToMillibels(gain), s_occlusionLimit.GetMillibels());
}
