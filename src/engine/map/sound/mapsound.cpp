// Ambient sound. The blended mixer plays the loudest emitters in range together. The exclusive mixer, for music,
// plays only the best emitter. Away from emitters, both fade to the map's default sounds.
#include "engine/map/sound/mapsound.h"
#include "base/rtl/str.h"
#include "engine/sound/sound.h"
#include <cmath>

namespace {
// The largest value of the 16-bit field that holds a name index in the file.
constexpr u32 NO_SOUND = 0xFFFF;
constexpr u32 DEFAULT_EMITTER = ~0u;  // used as an emitter index for the map's default sound
constexpr u32 MAX_PLAYING = 4;

// Radii are squared so that distances can be compared without a square root. Import ensures that
// inner <= middle <= outer and that inner is above 0.
struct Emitter {
    Coord2f position;
    f32 innerRadiusSq;
    f32 middleRadiusSq;
    f32 outerRadiusSq;
    u32 blendedNameIndex;  // index in MapSoundLayer::names; NO_SOUND
    u32 exclusiveNameIndex;
};
// The emitter and the name together identify a request. It lives on from frame to frame as long as
// it is requested again and is among the loudest, which keeps its sound playing without a restart.
struct Request {
    u32 emitterIndex;
    u32 nameIndex;
    u32 frame;  // last frame in which it was requested
    f32 volume;
    HSound sound;      // null: not started
    u32 nextTryFrame;  // delay after a failure, because the file may still be downloading
};
struct Mixer {
    bool isEnabled = true;
    u32 frame = 0;
    TArray<Request> requests;
};
}  // namespace

struct MapSoundLayer {
    TArray<MapFileName> names;
    u32 defaultBlendedNameIndex = NO_SOUND;
    u32 defaultExclusiveNameIndex = NO_SOUND;
    TArray<Emitter> emitters;
    Mixer blendedMixer;
    Mixer exclusiveMixer;
};

MapSoundLayer * MapSoundCreate() { return new MapSoundLayer; }

// The request keeps its handle, which is closed afterwards, so callers must remove the request
// from the list.
static void StopAndCloseSound(const Request & request, u32 fadeMs) {
    if (!request.sound) return;
    SndSoundStop(request.sound, fadeMs);
    SndSoundDetach(request.sound);
    HandleClose(request.sound);
}

// Also used by MapSoundImport to discard a partly filled layer. Sounds are not faded here; their
// handles are just closed.
void MapSoundDestroy(MapSoundLayer * layer) {
    if (!layer) return;
    for (const Mixer * mixer : {&layer->blendedMixer, &layer->exclusiveMixer})
        for (const Request & request : mixer->requests) HandleCloseSafe(request.sound);
    delete layer;
}

static bool Import(MsReader data, const MapFileNames & names, MapSoundLayer * layer) {
    constexpr u32 MAGIC = 0x6D736E64, VERSION = 2, TAG_DEFAULTS = 0, TAG_EMITTERS = 1;
    constexpr f32 MAX_COORD = 1e6f;
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION || !MsTagRead(&data, TAG_DEFAULTS))
        return false;
    // The names are copied, so the layer does not depend on the caller's list after the import.
    for (u32 i = 0; i < names.Count(); ++i)
        StrCopy(layer->names.AddUninit()->path, names[i], FILE_ID_MAX_PATH);
    // UpdatePlayback uses these indices without a check, so they must be in range here. A bad one
    // marks the reader as failed, which also ends the loop over the emitters.
    const auto readNameIndex = [&] {
        const u32 nameIndex = data.Get<u16>();
        if (nameIndex != NO_SOUND && nameIndex >= names.Count()) data.Fail();
        return nameIndex;
    };
    layer->defaultBlendedNameIndex = readNameIndex();
    layer->defaultExclusiveNameIndex = readNameIndex();
    if (!MsTagRead(&data, TAG_EMITTERS)) return false;
    for (u32 remaining = data.Get<u16>(); remaining && data.IsGood(); --remaining) {
        Emitter emitter;
        emitter.blendedNameIndex = readNameIndex();
        emitter.exclusiveNameIndex = readNameIndex();
        emitter.position.x = data.GetFloat(-MAX_COORD, MAX_COORD);
        emitter.position.y = data.GetFloat(-MAX_COORD, MAX_COORD);
        // The file stores the outer radius before the middle one.
        const u32 inner = data.Get<u32>(), outer = data.Get<u32>(), middle = data.Get<u32>();
        // Emitters with an inner radius of 0 or with radii out of order are left out, but do not
        // make the import fail.
        if (!inner || inner > middle || middle > outer) continue;
        // Converts before multiplying, as the square of a radius such as 70000 would not fit into
        // 32 bits.
        const auto square = [](u32 radius) { return static_cast<f32>(radius) * static_cast<f32>(radius); };
        emitter.innerRadiusSq = square(inner);
        emitter.middleRadiusSq = square(middle);
        emitter.outerRadiusSq = square(outer);
        layer->emitters.Add(emitter);
    }
    return MsTagRead(&data, MS_TAG_END);
}

MapSoundLayer * MapSoundImport(MsReader data, const MapFileNames & names) {
    MapSoundLayer * layer = MapSoundCreate();
    if (Import(data, names, layer)) return layer;
    MapSoundDestroy(layer);
    return nullptr;
}

// --- Playback ---------------------------------------------------------------------------------------

static void RequestSound(Mixer * mixer, u32 emitterIndex, u32 nameIndex, f32 volume) {
    // A disabled mixer gets no requests, so it stays silent until it is enabled again.
    if (!mixer->isEnabled || nameIndex == NO_SOUND) return;
    // Renewing the request keeps its sound and its retry delay. A request that is not renewed
    // still has an older frame number, by which UpdatePlayback recognises it.
    for (Request & request : mixer->requests) {
        if (request.emitterIndex != emitterIndex || request.nameIndex != nameIndex) continue;
        request.volume = volume;
        request.frame = mixer->frame;
        return;
    }
    mixer->requests.Add({.emitterIndex = emitterIndex,
                         .nameIndex = nameIndex,
                         .frame = mixer->frame,
                         .volume = volume,
                         .sound = nullptr,
                         .nextTryFrame = 0});
}

static void StartSound(Request * request, const MapFileName & name, u32 flags) {
    constexpr u32 RETRY_FRAMES = 200;
    // The first attempt is made at once, as nextTryFrame starts at 0. After a failure in frame 50,
    // the next one is in frame 250, provided the request is still in the list.
    if (request->sound || request->frame < request->nextTryFrame) return;
    request->sound = SndPlay(name.path, flags);
    if (SndSoundIsPlaying(request->sound)) return;
    HandleCloseSafe(std::exchange(request->sound, nullptr));
    request->nextTryFrame = request->frame + RETRY_FRAMES;
}

// Plays the loudest requests. Their total volume is limited to 1.
static void UpdatePlayback(const MapSoundLayer & layer, Mixer * mixer, u32 flags) {
    constexpr u32 FADE_MS = 1000;
    TArray<Request> & requests = mixer->requests;
    // Requests of this frame come first, the loudest at the front. All others are from the
    // previous frame, since older ones were removed then, so comparing with the current frame is
    // enough for a consistent order. The sort is stable so that sounds of equal volume do not take
    // turns in displacing each other.
    std::stable_sort(requests.begin(), requests.end(), [&](const Request & a, const Request & b) {
        if (a.frame != b.frame) return a.frame == mixer->frame;
        return a.volume > b.volume;
    });
    u32 playingCount = 0;
    f32 totalVolume = 0;
    while (playingCount < std::min(requests.Count(), MAX_PLAYING) &&
           requests[playingCount].frame == mixer->frame) {
        Request & request = requests[playingCount++];
        totalVolume += request.volume;
        StartSound(&request, layer.names[request.nameIndex], flags);
    }
    // Fades out sounds no longer requested as well as those beyond the limit. If one of the latter
    // is requested again in the next frame, it starts as a new request at the end of the list.
    for (u32 i = playingCount; i < requests.Count(); ++i) StopAndCloseSound(requests[i], FADE_MS);
    requests.SetCount(playingCount);
    // Volumes of 1 and 0.6 become 0.625 and 0.375. A total below 1 is left as it is, so a single
    // distant sound stays quiet.
    for (const Request & request : requests)
        if (request.sound) SndSoundSetVolume(request.sound, request.volume / std::max(totalVolume, 1.0f));
}

// 1 up to loudSq, then decreasing to 0 at silentSq; both are squared distances.
static f32 GetFadeVolume(f32 distanceSq, f32 loudSq, f32 silentSq) {
    // The second condition avoids a division by zero when both radii are equal. The decrease is
    // linear in the squared distance: with radii of 10 and 20, the volume at 15 is (400 - 225) /
    // 300, about 0.58. Callers must not pass distances beyond silentSq, which would give a
    // negative volume.
    if (distanceSq <= loudSq || silentSq <= loudSq) return 1;
    return (silentSq - distanceSq) / (silentSq - loudSq);
}

void MapSoundUpdate(MapSoundLayer * layer, const Coord3f & listener) {
    Mixer &blended = layer->blendedMixer, &exclusive = layer->exclusiveMixer;
    // The frame numbers must advance before any request is made; otherwise those of the last frame
    // would still count as current.
    ++blended.frame;
    ++exclusive.frame;
    f32 blendedVolume = 0, bestDistanceSq = 0;
    u32 bestEmitter = DEFAULT_EMITTER, bestZone = 0;
    for (u32 i = 0; i < layer->emitters.Count(); ++i) {
        const Emitter & emitter = layer->emitters[i];
        const f32 x = listener.x - emitter.position.x, y = listener.y - emitter.position.y,
                  distanceSq = x * x + y * y;
        // Written as a negation so that a distance that is NaN is skipped too.
        if (!(distanceSq <= emitter.outerRadiusSq)) continue;
        if (emitter.blendedNameIndex != NO_SOUND) {
            const f32 volume = GetFadeVolume(distanceSq, emitter.innerRadiusSq, emitter.outerRadiusSq);
            RequestSound(&blended, i, emitter.blendedNameIndex, volume);
            blendedVolume += volume;
        }
        if (emitter.exclusiveNameIndex == NO_SOUND) continue;
        // A lower zone beats a shorter distance. A listener 80 away from an emitter with an inner
        // radius of 100 hears that one, even if another with radii of 10 and 50 is only 40 away.
        // Distance decides only within the same zone.
        const u32 zone = distanceSq <= emitter.innerRadiusSq    ? 0
                         : distanceSq <= emitter.middleRadiusSq ? 1
                                                                : 2;
        if (bestEmitter != DEFAULT_EMITTER &&
            (zone > bestZone || (zone == bestZone && distanceSq > bestDistanceSq)))
            continue;
        bestEmitter = i;
        bestZone = zone;
        bestDistanceSq = distanceSq;
    }
    // The default sound makes up what the emitters lack: at a total of 0.3 it is requested at 0.7.
    if (blendedVolume < 1)
        RequestSound(&blended, DEFAULT_EMITTER, layer->defaultBlendedNameIndex, 1 - blendedVolume);
    if (bestEmitter == DEFAULT_EMITTER) {
        constexpr f32 FULL_VOLUME = 1;
        RequestSound(&exclusive, DEFAULT_EMITTER, layer->defaultExclusiveNameIndex, FULL_VOLUME);
    } else {
        const Emitter & emitter = layer->emitters[bestEmitter];
        // The best emitter fades to silence at its middle radius, and beyond that the default
        // sound rises to full volume at the outer radius. Only one of them is requested per frame,
        // and the change happens where both are silent. With radii of 10, 20 and 30, the default
        // sound has a volume of 1 - (900 - 625) / (900 - 400) = 0.45 at a distance of 25.
        if (bestDistanceSq > emitter.middleRadiusSq)
            RequestSound(&exclusive, DEFAULT_EMITTER, layer->defaultExclusiveNameIndex,
                         1 - GetFadeVolume(bestDistanceSq, emitter.middleRadiusSq, emitter.outerRadiusSq));
        else
            RequestSound(&exclusive, bestEmitter, emitter.exclusiveNameIndex,
                         GetFadeVolume(bestDistanceSq, emitter.innerRadiusSq, emitter.middleRadiusSq));
    }
    UpdatePlayback(*layer, &blended, SND_TYPE_BACKGROUND);
    UpdatePlayback(*layer, &exclusive, SND_TYPE_MUSIC);
}

// Disabling fades out the sounds and forgets their requests. Enabling starts nothing by itself;
// the next MapSoundUpdate makes the requests.
void MapSoundEnable(MapSoundLayer * layer, bool enablesExclusive, bool enablesBlended) {
    constexpr u32 FADE_MS = 500;
    const auto enable = [](Mixer * mixer, bool isEnabled) {
        mixer->isEnabled = isEnabled;
        if (isEnabled) return;
        for (const Request & request : mixer->requests) StopAndCloseSound(request, FADE_MS);
        mixer->requests.Clear();
    };
    enable(&layer->exclusiveMixer, enablesExclusive);
    enable(&layer->blendedMixer, enablesBlended);
}
