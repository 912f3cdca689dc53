// Two mixers. What blends plays at each place in reach at once, as loud as it is near. Of what excludes each other,
// music for example, one hears the best place alone. Between the places, and where there are none, the map has a sound of
// its own for both.
#include "engine/map/sound/mapsound.h"
#include "base/rtl/str.h"
#include "engine/sound/sound.h"
#include <cmath>

namespace {
constexpr u32 NO_SOUND = 0xFFFF;
constexpr u32 DEFAULT = ~0u;  // in the place of an emitter
constexpr u32 MAX_PLAYING = 4;

struct Emitter {
    Coord2f position;
    f32 innerRadiusSq;
    f32 middleRadiusSq;
    f32 outerRadiusSq;
    u32 blended;  // names
    u32 exclusive;
};
struct Request {
    u32 emitter;
    u32 name;
    u32 frame;  // of the last time
    f32 volume;
    HSound sound;  // null until it plays
    u32 nextTry;   // a frame: its file may be on its way
};
struct Mixer {
    bool isOn = true;
    u32 frame = 0;
    TArray<Request> requests;
};
}  // namespace

struct MapSoundLayer {
    TArray<MapFileName> names;
    u32 blended = NO_SOUND;  // of the map
    u32 exclusive = NO_SOUND;
    TArray<Emitter> emitters;
    Mixer blendedMixer;
    Mixer exclusiveMixer;
};

MapSoundLayer * MapSoundCreate() { return new MapSoundLayer; }

static void Stop(const Request & request, u32 fadeMs) {
    if (!request.sound) return;
    SndSoundStop(request.sound, fadeMs);
    SndSoundDetach(request.sound);
    HandleClose(request.sound);
}

void MapSoundDestroy(MapSoundLayer * sound) {
    if (!sound) return;
    for (const Mixer * mixer : {&sound->blendedMixer, &sound->exclusiveMixer})
        for (const Request & each : mixer->requests) HandleCloseSafe(each.sound);
    delete sound;
}

static bool Import(MsReader data, const MapFileNames & names, MapSoundLayer * sound) {
    constexpr u32 MAGIC = 0x6D736E64;
    constexpr f32 FARTHEST = 1e6f;
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != 2 || !MsTagRead(&data, 0)) return false;
    for (u32 i = 0; i < names.Count(); ++i)
        StrCopy(sound->names.AddUninit()->path, names[i], FILE_ID_MAX_PATH);
    const auto readName = [&] {
        const u32 name = data.Get<u16>();
        if (name != NO_SOUND && name >= names.Count()) data.Fail();
        return name;
    };
    sound->blended = readName();
    sound->exclusive = readName();
    if (!MsTagRead(&data, 1)) return false;
    for (u32 left = data.Get<u16>(); left && data.IsGood(); --left) {
        Emitter emitter;
        emitter.blended = readName();
        emitter.exclusive = readName();
        emitter.position.x = data.GetFloat(-FARTHEST, FARTHEST);
        emitter.position.y = data.GetFloat(-FARTHEST, FARTHEST);
        const u32 inner = data.Get<u32>(), outer = data.Get<u32>(), middle = data.Get<u32>();
        if (!inner || inner > middle || middle > outer) continue;
        const auto square = [](u32 radius) { return static_cast<f32>(radius) * static_cast<f32>(radius); };
        emitter.innerRadiusSq = square(inner);
        emitter.middleRadiusSq = square(middle);
        emitter.outerRadiusSq = square(outer);
        sound->emitters.Add(emitter);
    }
    return MsTagRead(&data, MS_TAG_END);
}

MapSoundLayer * MapSoundImport(MsReader data, const MapFileNames & names) {
    MapSoundLayer * sound = MapSoundCreate();
    if (Import(data, names, sound)) return sound;
    MapSoundDestroy(sound);
    return nullptr;
}

// --- What is heard ----------------------------------------------------------------------------------

static void Ask(Mixer * mixer, u32 emitter, u32 name, f32 volume) {
    if (!mixer->isOn || name == NO_SOUND) return;
    for (Request & each : mixer->requests) {
        if (each.emitter != emitter || each.name != name) continue;
        each.volume = volume;
        each.frame = mixer->frame;
        return;
    }
    mixer->requests.Add({emitter, name, mixer->frame, volume, nullptr, 0});
}

static void Start(Request * request, const MapFileName & name, u32 flags) {
    constexpr u32 RETRY_FRAMES = 200;
    if (request->sound || request->frame < request->nextTry) return;
    request->sound = SndPlay(name.path, flags);
    if (SndSoundIsPlaying(request->sound)) return;
    HandleCloseSafe(std::exchange(request->sound, nullptr));
    request->nextTry = request->frame + RETRY_FRAMES;
}

// The loudest play. Together they are no louder than one.
static void Play(const MapSoundLayer & sound, Mixer * mixer, u32 flags) {
    constexpr u32 FADE_MS = 1000;
    TArray<Request> & all = mixer->requests;
    std::stable_sort(all.begin(), all.end(), [&](const Request & a, const Request & b) {
        if (a.frame != b.frame) return a.frame == mixer->frame;
        return a.volume > b.volume;
    });
    u32 count = 0;
    f32 total = 0;
    while (count < std::min(all.Count(), MAX_PLAYING) && all[count].frame == mixer->frame) {
        Request & each = all[count++];
        total += each.volume;
        Start(&each, sound.names[each.name], flags);
    }
    for (u32 i = count; i < all.Count(); ++i) Stop(all[i], FADE_MS);
    all.SetCount(count);
    for (const Request & each : all)
        if (each.sound) SndSoundSetVolume(each.sound, each.volume / std::max(total, 1.0f));
}

// From 1 at the one radius to 0 at the other.
static f32 Fade(f32 distanceSq, f32 fullSq, f32 noneSq) {
    if (distanceSq <= fullSq || noneSq <= fullSq) return 1;
    return (noneSq - distanceSq) / (noneSq - fullSq);
}

void MapSoundUpdate(MapSoundLayer * sound, const Coord3f & listener) {
    Mixer &blended = sound->blendedMixer, &exclusive = sound->exclusiveMixer;
    ++blended.frame;
    ++exclusive.frame;
    f32 sum = 0, bestDistance = 0;
    u32 best = DEFAULT, bestZone = 0;
    for (u32 i = 0; i < sound->emitters.Count(); ++i) {
        const Emitter & each = sound->emitters[i];
        const f32 x = listener.x - each.position.x, y = listener.y - each.position.y,
                  distance = x * x + y * y;
        if (!(distance <= each.outerRadiusSq)) continue;
        if (each.blended != NO_SOUND) {
            const f32 volume = Fade(distance, each.innerRadiusSq, each.outerRadiusSq);
            Ask(&blended, i, each.blended, volume);
            sum += volume;
        }
        if (each.exclusive == NO_SOUND) continue;
        const u32 zone = distance <= each.innerRadiusSq ? 0 : distance <= each.middleRadiusSq ? 1 : 2;
        if (best != DEFAULT && (zone > bestZone || (zone == bestZone && distance > bestDistance))) continue;
        best = i;
        bestZone = zone;
        bestDistance = distance;
    }
    if (sum < 1) Ask(&blended, DEFAULT, sound->blended, 1 - sum);
    if (best == DEFAULT) {
        Ask(&exclusive, DEFAULT, sound->exclusive, 1);
    } else {
        const Emitter & each = sound->emitters[best];
        if (bestDistance > each.middleRadiusSq)
            Ask(&exclusive, DEFAULT, sound->exclusive,
                1 - Fade(bestDistance, each.middleRadiusSq, each.outerRadiusSq));
        else
            Ask(&exclusive, best, each.exclusive,
                Fade(bestDistance, each.innerRadiusSq, each.middleRadiusSq));
    }
    Play(*sound, &blended, SND_TYPE_BACKGROUND);
    Play(*sound, &exclusive, SND_TYPE_MUSIC);
}

void MapSoundEnable(MapSoundLayer * sound, bool isExclusiveOn, bool isBlendedOn) {
    constexpr u32 FADE_MS = 500;
    const auto enable = [](Mixer * mixer, bool isOn) {
        mixer->isOn = isOn;
        if (isOn) return;
        for (const Request & each : mixer->requests) Stop(each, FADE_MS);
        mixer->requests.Clear();
    };
    enable(&sound->exclusiveMixer, isExclusiveOn);
    enable(&sound->blendedMixer, isBlendedOn);
}
