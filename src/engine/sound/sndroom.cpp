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
struct Field {
    const char16_t * key;
    u32 index;  // of the key's values
    bool isWhole;
    f32 usual;
    f32 least;  // also where a mixture of rooms begins
    f32 most;
};
}  // namespace
static constexpr Field FIELDS[SND_ROOM_FIELDS] = {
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

static SndRoomEnvironment OpenAir() {
    SndRoomEnvironment room;
    for (u32 i = 0; i < SND_ROOM_FIELDS; ++i) room.fields[i] = FIELDS[i].usual;
    room.fields[SND_ROOM_LEVEL] = SND_SILENT;
    room.fields[SND_ROOM_LEVEL_HIGH] = 0;
    return room;
}

static std::vector<SndRoomEnvironment> s_rooms;
static SndRoomEnvironment s_current = OpenAir();
static TList<CSound, &CSound::inEmitters> s_emitters;
static SndFade s_occlusionLimit;
static u32 s_checks;  // of the view to a sound, in this frame

// --- Rooms --------------------------------------------------------------------------------------------

void SndRoomsLoad(const char16_t * path) {
    s_occlusionLimit.Start(1, 0);
    if (!path) return;
    const HandleOwner<HProfile> profile = ProfileCreate();
    if (!ProfileAddFile(profile, path)) {
        char16_t name[MAX_PATH];
        FileRefGetName(path, name, MAX_PATH);
        return LogMsgW(LOG_ERROR, u"Sound: Failed to load eax init file %s", name);
    }
    const HandleOwner<HProfSectionEnum> sections = ProfileEnumSections(profile);
    while (const char16_t * const name = ProfileEnumNext(sections)) {
        SndRoomEnvironment & room = s_rooms.emplace_back();
        for (u32 i = 0; i < SND_ROOM_FIELDS; ++i) {
            const f32 value = ProfileGetFloat(profile, name, FIELDS[i].key, FIELDS[i].usual, FIELDS[i].index);
            room.fields[i] = std::isfinite(value) ? value : FIELDS[i].usual;
        }
    }
}
void SndRoomsFree() { s_rooms.clear(); }

void SndRoomsSend() { SndGetDevice()->SetEnvironment(s_current); }
void SndRoomsDisable() {
    s_current = OpenAir();
    SndRoomsSend();
}

void SndRoomsAddEmitter(CSound * sound) { s_emitters.LinkTail(sound); }

// Sounds that bring a room with them are heard in it, the louder the more. It adds up from nothing.
void SndRoomsUpdate() {
    constexpr u32 MOST_ROOMS = 4;
    if (s_rooms.empty() || s_emitters.IsEmpty()) return;
    SndRoomEnvironment mixed;
    for (u32 i = 0; i < SND_ROOM_FIELDS; ++i) mixed.fields[i] = FIELDS[i].least;
    u32 count = 0;
    for (const CSound * const emitter : s_emitters) {
        const u32 room = static_cast<u32>(emitter->script->room);
        if (room >= s_rooms.size()) continue;
        if (count++ == MOST_ROOMS) break;
        const f32 weight = SndFromLevel(emitter->request.volume);
        for (u32 i = 0; i < SND_ROOM_FIELDS; ++i) {
            const f32 part = weight * (s_rooms[room].fields[i] - FIELDS[i].least);
            mixed.fields[i] += FIELDS[i].isWhole ? std::trunc(part) : part;
        }
    }
    for (u32 i = 0; i < SND_ROOM_FIELDS; ++i)
        mixed.fields[i] = std::clamp(mixed.fields[i], FIELDS[i].least, FIELDS[i].most);
    if (count && std::exchange(s_current, mixed) != mixed && SndGetEnvironmentEnabled()) SndRoomsSend();
}

// --- What lies between --------------------------------------------------------------------------------

void SndRoomsSetOcclusionLimit(f32 gain, u32 ms) { s_occlusionLimit.Start(gain, ms); }
void SndRoomsStartFrame() {
    s_occlusionLimit.Step();
    s_checks = 0;
}

// A gain. The line from the listener to a sound is looked at seldom, and for few sounds in a frame.
static void CheckView(CSound * sound) {
    constexpr u32 FINE_QUALITY = 3, MOST_CHECKS = 3, PAUSE_MS = 1500, PAUSE_SPREAD_MS = 500;
    constexpr f32 NEAR_SQ = 240 * 240, FAR_SQ = 35942400, BEFORE_IT = 0.75f, WALL = 0.4f, DISTANCE = 0.2f;
    constexpr u32 WALLS = 0x1C;
    constexpr f32 EAR_HEIGHT = 120;
    if (!sound->isChecked) sound->nextCheckMs = SndGetNow();
    if (TimeIsBefore(SndGetNow(), sound->nextCheckMs)) return;
    Coord3f ear = SndGetListener();
    ear.z -= EAR_HEIGHT;
    const Coord3f way = MathSub3(sound->request.position, ear);
    const f32 distanceSq = MathDot3(way, way);
    sound->occlusionTarget = 1;
    if (!MapIsCreated() || !SndGetEnvironmentEnabled() || !(distanceSq > NEAR_SQ)) return;
    if (SndGetQuality() < FINE_QUALITY || (s_checks >= MOST_CHECKS && sound->isChecked)) return;
    f32 fraction = 1;
    const bool isHit = MapQueryLineOfSight(ear, sound->request.position, WALLS, &fraction);
    if (isHit && fraction < BEFORE_IT)
        sound->occlusionTarget = WALL - DISTANCE * std::min(1.0f, distanceSq / FAR_SQ);
    sound->nextCheckMs = SndGetNow() + PAUSE_MS + RandomRange(0, PAUSE_SPREAD_MS);
    ++s_checks;
}

void SndRoomsOcclude(CSound * sound) {
    constexpr f32 PER_SECOND = 0.5f;
    SndSoundEnvironment & environment = sound->environment;
    environment.room = SndGetEnvironmentEnabled() ? sound->category->effects : SND_SILENT;
    CheckView(sound);
    const f32 step = PER_SECOND * static_cast<f32>(SndGetFrameMs()) / 1000;
    f32 & gain = sound->occlusion;
    gain = sound->isChecked ? std::clamp(sound->occlusionTarget, gain - step, gain + step)
                            : sound->occlusionTarget;
    sound->isChecked = true;
    environment.occlusion = std::min(SndToLevel(gain), s_occlusionLimit.Level());
}
