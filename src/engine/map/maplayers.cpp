// The table of layers, and the chunks of the map itself.
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/map/collision/collision.h"
#include "engine/map/cubemap/cubemap.h"
#include "engine/map/environment/env.h"
#include "engine/map/light/maplight.h"
#include "engine/map/locations/locations.h"
#include "engine/map/mapfile.h"
#include "engine/map/mapvisdata.h"
#include "engine/map/occluders/occluders.h"
#include "engine/map/path/path.h"
#include "engine/map/polyedge/polyedge.h"
#include "engine/map/props/props.h"
#include "engine/map/shore/shore.h"
#include "engine/map/sight/sight.h"
#include "engine/map/sound/mapsound.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/zones/zones.h"
#include <cmath>

// --- Header and parameters --------------------------------------------------------------------------

constexpr u32 HEADER_MAGIC = 0x39871124, HEADER_VERSION = 3;

// Writes the two words that LoadHeader checks, in the order in which it reads them.
void MapHeaderWrite(TArray<u8> * output) {
    MsWrite(output, HEADER_MAGIC);
    MsWrite(output, HEADER_VERSION);
}

static bool LoadHeader(MapRecord *, const MapChunk & chunk) {
    // A copy, because the chunk is const and reading advances the reader.
    MsReader data = chunk.data;
    if (data.Get<u32>() != HEADER_MAGIC) return false;
    const u32 version = data.Get<u32>();
    // A truncated chunk fails here without a message, since the version just read would mean
    // nothing. Only a complete header with another version is logged.
    if (!data.IsGood() || version == HEADER_VERSION) return data.IsGood();
    LogMsg(LOG_ERROR, "Map incorrect header version (found %u, expected %u)", version, HEADER_VERSION);
    return false;
}

constexpr u32 PARAMS_MAGIC = 0x5943EEEF, PARAMS_VERSION = 2;
constexpr u32 MIN_RICH_LEVEL = 3;

// All four check words are combined with the same key by XOR, so applying it twice gives back the
// original word. The key depends on the name, so reading needs the same name as writing. The name
// must not be empty, because name + 1 would then point past its end.
static u32 GetParamsKey(const char16_t * name) { return (StrHashI(name + 1) * 2) ^ StrHashI(name); }

static bool IsValidExtent(f32 from, f32 to) {
    constexpr f32 MAX_CHUNKS = 127, MAX_COORD = 1e6f;
    const f32 chunks = (to - from) / MAP_CHUNK_SIZE;
    // Every comparison is false for NaN, so such a rectangle is rejected. From -2 to 3 chunks
    // gives 5 and passes; 4.5 chunks fail the last test, and a reversed range is negative and
    // fails the second.
    return std::abs(from) <= MAX_COORD && chunks >= 1 && chunks <= MAX_CHUNKS && chunks == std::floor(chunks);
}

bool MapParamsRead(const char16_t * name, MsReader data, MapParams * params) {
    // The test of the name protects GetParamsKey, which skips its first character. The version is
    // a single byte here, unlike in the header.
    if (!VERIFY(name[0]) || data.Get<u32>() != PARAMS_MAGIC || data.Get<u8>() != PARAMS_VERSION) return false;
    params->rect = data.Get<Rect2f>();
    params->flags = data.Get<u32>();
    for (u32 & word : params->checkWords) word = data.Get<u32>() ^ GetParamsKey(name);
    // A file without a material level gets level 1: flags 0x00000001 become 0x01000001. This comes
    // before the next test, which reads the level.
    if (!(params->flags >> MAP_MATERIAL_LEVEL_SHIFT)) params->flags |= 1u << MAP_MATERIAL_LEVEL_SHIFT;
    // Level 3 turns 0x03000000 into 0x03000020. The flag is only added here; a file that already
    // has it at a lower level keeps it.
    if (params->flags >> MAP_MATERIAL_LEVEL_SHIFT >= MIN_RICH_LEVEL) params->flags |= MAP_FLAG_RICH_MATERIALS;
    const Rect2f & rect = params->rect;
    // Read errors and the rectangle are checked only now, so params may be partly or wrongly
    // filled when this returns false.
    return data.IsGood() && IsValidExtent(rect.x0, rect.x1) && IsValidExtent(rect.y0, rect.y1);
}

void MapParamsWrite(const char16_t * name, const MapParams & params, TArray<u8> * output) {
    MsWrite(output, PARAMS_MAGIC);
    // Must be written as one byte, or MapParamsRead would find all following fields shifted.
    MsWrite(output, static_cast<u8>(PARAMS_VERSION));
    MsWrite(output, params.rect);
    MsWrite(output, params.flags);
    for (const u32 word : params.checkWords) MsWrite(output, word ^ GetParamsKey(name));
}

static void CreateParams(MapRecord * map, const Coord2f & dims) {
    // Places the map around the origin in whole chunks. With an odd number, the extra chunk goes
    // to the high side: 5 chunks reach from -2 to 3, and 1 chunk from 0 to 1.
    const auto setCentredRange = [](f32 side, f32 * low, f32 * high) {
        const i32 chunks = MathRoundToInt(side / MAP_CHUNK_SIZE);
        // Reports a side that is not a multiple of the chunk size. The range is computed from the
        // rounded number of chunks.
        VERIFY(static_cast<f32>(chunks) * MAP_CHUNK_SIZE == side);
        *low = -static_cast<f32>(chunks / 2) * MAP_CHUNK_SIZE;
        *high = static_cast<f32>(chunks - chunks / 2) * MAP_CHUNK_SIZE;
    };
    setCentredRange(dims.x, &map->params.rect.x0, &map->params.rect.x1);
    setCentredRange(dims.y, &map->params.rect.y0, &map->params.rect.y1);
    // Set directly, because a created map does not pass through MapParamsRead, which adds the flag
    // for loaded ones. The result is 0x03000020.
    map->params.flags = MIN_RICH_LEVEL << MAP_MATERIAL_LEVEL_SHIFT | MAP_FLAG_RICH_MATERIALS;
}

// --- Mission ----------------------------------------------------------------------------------------

static void MissionCreate(MapRecord * map, const Coord2f &) {
    // Gives each type one default start point, so that none of the lists is empty. The mission is
    // a plain member of the record, so its layer has no free function.
    for (TArray<MapStartPoint> & starts : map->mission.starts) starts.Add({});
}

bool MapMissionRead(MsReader data, MapMission * mission) {
    // A record is two i32 coordinates, an i8 angle and a u32: 4 + 4 + 1 + 4 = 13 bytes.
    constexpr u32 MAGIC = 0x40010020, VERSION = 10, RECORD_BYTES = 13;
    // An angle of 127 is half a turn, so 64 is about 1.58, slightly more than a quarter turn.
    constexpr f32 ANGLE_STEP = 3.1415927f / 127, MAX_COORD = 1e6f;
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return false;
    for (Coord3f * vector : {&mission->cameraPosition, &mission->cameraDirection})
        for (f32 * value : {&vector->x, &vector->y, &vector->z})
            *value = data.GetFloat(-MAX_COORD, MAX_COORD);
    // A damaged camera fails the mission. The lists after it are read more tolerantly.
    if (!data.IsGood()) return false;
    constexpr u32 TYPES_WITH_FACING = 2, TYPE_WITHOUT_FACING = 2;
    for (u32 type = 0; type < TYPES_WITH_FACING; ++type) {
        // The stored count is limited by the bytes left: with a count of 100 and 30 bytes, two
        // records are read and the loop ends.
        for (u32 remaining = data.Get<u16>(); remaining && data.RemainingBytes() >= RECORD_BYTES;
             --remaining) {
            const f32 x = static_cast<f32>(data.Get<i32>()), y = static_cast<f32>(data.Get<i32>());
            const f32 facing = static_cast<f32>(data.Get<i8>()) * ANGLE_STEP;
            // Values in braces are evaluated from left to right, and x, y and facing were read
            // above, so the last u32 is read in its place after them.
            mission->starts[type].Add({x, y, facing, data.Get<u32>()});
        }
    }
    for (u32 remaining = data.Get<u16>(); remaining && data.RemainingBytes() >= sizeof(Coord2f);
         --remaining) {
        const Coord2f point = data.Get<Coord2f>();
        // Points that are too far away or NaN are skipped, and the others are kept.
        if (std::abs(point.x) < MAX_COORD && std::abs(point.y) < MAX_COORD)
            mission->starts[TYPE_WITHOUT_FACING].Add({point.x, point.y, 0, 0});
    }
    // Reached even if a list was cut short; the points read so far remain.
    return true;
}

// --- Helpers ----------------------------------------------------------------------------------------

template <auto MEMBER, auto DESTROY>
static void Free(MapRecord * map) {
    // The pointer is set to null before the layer is destroyed, so the record never refers to a
    // destroyed layer, and a second call does nothing.
    if (auto * layer = std::exchange(map->*MEMBER, nullptr)) DESTROY(layer);
}
// Functions for layers that need only their own data.
template <auto MEMBER, auto CREATE>
static void Create(MapRecord * map, const Coord2f &) {
    // The old pointer is overwritten, not freed, so the record must not own such a layer yet.
    map->*MEMBER = CREATE();
}
template <auto MEMBER, auto LOAD>
static bool Load(MapRecord * map, const MapChunk & chunk) {
    // If loading fails, null is stored, which Free skips.
    map->*MEMBER = LOAD(chunk.data);
    return map->*MEMBER != nullptr;
}
// As Load, for layers that also refer to other files by index and therefore need the chunk's list
// of names.
template <auto MEMBER, auto LOAD>
static bool LoadNamed(MapRecord * map, const MapChunk & chunk) {
    map->*MEMBER = LOAD(chunk.data, chunk.names);
    return map->*MEMBER != nullptr;
}

static bool CopyUnchanged(const MapChunk & chunk, TArray<u8> * output) {
    // Copies from the reader's current position. The chunk's own reader must still be at its
    // start, which holds after MapParamsRead, as it takes the reader by value.
    output->AddArray(chunk.data.Data(), chunk.data.RemainingBytes());
    return true;
}
static MsReader MakeReader(const TArray<u8> & bytes) { return {bytes.Data(), bytes.Count()}; }

// Called after terrain is created or loaded. The zones entries of the table do not call it, so
// zones must exist before terrain for the two to be connected here.
static void AttachTerrain(MapRecord * map) {
    if (map->terrain && map->zones) ZonesSetTerrain(map->zones, map->terrain);
}
static bool TerrainBloat(MapBloatState * state, const MapChunk & chunk, TArray<u8> * output) {
    {
        // This scope is closed before the second one opens. If they were nested, the second task
        // would cover half of this half, a quarter of the layer.
        const MapProgressScope halfProgress(chunk.progress, 0.5f);
        if (!TrnBloat(state->params.rect, chunk.data, chunk.progress, output)) return false;
    }
    const MapProgressScope halfProgress(chunk.progress, 0.5f);
    // Builds the terrain from the converted data, not from the input, because PathBloat needs it
    // later. The reader starts at the first byte of output, so output must be empty when this
    // function is called.
    state->terrain = TrnCreateFromData(state->params.rect, state->params.flags, MakeReader(*output),
                                       chunk.names, chunk.progress, MAP_FOR_BLOAT);
    if (state->terrain && state->zones) ZonesSetTerrain(state->zones, state->terrain);
    return state->terrain;
}
// Appends nothing, so the data is copied unchanged. The zones are created only for the layers
// converted after them, and so that terrain can be attached to them.
static bool ZonesBloatLayer(MapBloatState * state, const MapChunk & chunk, TArray<u8> *) {
    const MapParams & params = state->params;
    state->zones = ZonesCreateFromData(params.rect, params.flags, chunk.data, chunk.names);
    return state->zones;
}
static bool PropsBloatLayer(MapBloatState * state, const MapChunk & chunk, TArray<u8> * output) {
    {
        // Conversion takes nine tenths of the layer's progress, and reading the result back takes
        // the rest.
        const MapProgressScope firstPart(chunk.progress, 0.9f);
        if (!PropsBloat(chunk.data, chunk.names, chunk.progress, output)) return false;
    }
    const MapProgressScope secondPart(chunk.progress, 0.1f);
    // As for terrain, reads output from its first byte, so nothing may precede the converted
    // props. The path and sight conversions need this layer.
    state->props = PropsImport(state->params.rect, MakeReader(*output), chunk.names, MAP_FOR_BLOAT);
    return state->props;
}

// --- Table ------------------------------------------------------------------------------------------

const MapLayer s_mapLayers[MAP_CHUNK_KINDS] = {
    {u"Header", nullptr, nullptr, LoadHeader, nullptr},
    {u"Editor (old)"},
    {u"Terrain",
     [](MapRecord * map, const Coord2f &) {
         // The position of an entry is its MapChunkKind, terrain being 2, so unused kinds need a
         // placeholder. The parameters must be processed before this layer, since its size and
         // flags come from them.
         map->terrain = TrnCreateEmpty(map->params.rect, map->params.flags);
         AttachTerrain(map);
     },
     Free<&MapRecord::terrain, TrnDestroy>,
     [](MapRecord * map, const MapChunk & chunk) {
         map->terrain = TrnCreateFromData(map->params.rect, map->params.flags, chunk.data, chunk.names,
                                          chunk.progress, MAP_FOR_VIEW);
         // Also runs after a failed load, when terrain is null and nothing is attached.
         AttachTerrain(map);
         return map->terrain != nullptr;
     },
     TerrainBloat},
    {u"Zones",
     [](MapRecord * map, const Coord2f &) { map->zones = ZonesCreate(map->params.rect, map->params.flags); },
     Free<&MapRecord::zones, ZonesDestroy>,
     [](MapRecord * map, const MapChunk & chunk) {
         map->zones = ZonesCreateFromData(map->params.rect, map->params.flags, chunk.data, chunk.names);
         return map->zones != nullptr;
     },
     ZonesBloatLayer},
    {u"Props", [](MapRecord * map, const Coord2f &) { map->props = PropsCreate(map->params.rect); },
     Free<&MapRecord::props, PropsDestroy>,
     [](MapRecord * map, const MapChunk & chunk) {
         map->props = PropsImport(map->params.rect, chunk.data, chunk.names, MAP_FOR_VIEW);
         return map->props != nullptr;
     },
     PropsBloatLayer},
    {u"Obsolete (1)"},
    {u"Water", Create<&MapRecord::water, MapWaterCreateDefault>, Free<&MapRecord::water, MapWaterDestroy>,
     LoadNamed<&MapRecord::water, MapWaterLoad>, nullptr},
    {u"Mission", MissionCreate, nullptr,
     [](MapRecord * map, const MapChunk & chunk) { return MapMissionRead(chunk.data, &map->mission); },
     nullptr},
    {u"Path", [](MapRecord * map, const Coord2f &) { map->path = PathCreate(map->params); },
     Free<&MapRecord::path, PathDestroy>,
     [](MapRecord * map, const MapChunk & chunk) {
         map->path = PathLoad(map->params, chunk.data, chunk.progress);
         return map->path != nullptr;
     },
     [](MapBloatState * state, const MapChunk & chunk, TArray<u8> * output) {
         // Both layers are null until converted. If either is missing, the conversion fails before
         // PathBloat is called.
         return state->terrain && state->props && PathBloat(*state, chunk.data, chunk.progress, output);
     }},
    {u"Environment",
     [](MapRecord * map, const Coord2f &) { map->environment = EnvCreateDefault(map->params.rect); },
     Free<&MapRecord::environment, EnvDestroy>,
     [](MapRecord * map, const MapChunk & chunk) {
         // Terrain and water are passed as they are now, so they must be loaded or created before
         // the environment.
         map->environment = EnvLoad(map->params.rect, chunk.data, chunk.names, map->terrain, map->water);
         return map->environment != nullptr;
     },
     nullptr},
    {u"Locations", Create<&MapRecord::locations, LocationsCreate>,
     Free<&MapRecord::locations, LocationsDestroy>, Load<&MapRecord::locations, LocationsLoad>,
     [](MapBloatState *, const MapChunk & chunk, TArray<u8> * output) {
         return LocationsBloat(chunk.data, output);
     }},
    {u"Obsolete (2)"},
    {u"Map Parameters", CreateParams, nullptr,
     [](MapRecord * map, const MapChunk & chunk) {
         return MapParamsRead(chunk.mapName, chunk.data, &map->params);
     },
     [](MapBloatState * state, const MapChunk & chunk, TArray<u8> * output) {
         // Fills the state's parameters, which the terrain, zones and props conversions use. The
         // original bytes are copied, so the flags that MapParamsRead adds in memory do not get
         // into the file.
         return MapParamsRead(chunk.mapName, chunk.data, &state->params) && CopyUnchanged(chunk, output);
     }},
    {u"Editor"},
    {u"Collision", Create<&MapRecord::collision, CollisionCreate>,
     Free<&MapRecord::collision, CollisionDestroy>,
     [](MapRecord * map, const MapChunk &) {  // collision is already part of the path planes
         map->collision = CollisionCreate();
         return true;
     },
     [](MapBloatState * state, const MapChunk & chunk, TArray<u8> * output) {
         // Unlike loading, the conversion does read the collision data, and fails if it is
         // damaged. The state keeps the layer for later conversions.
         state->collision = CollisionLoad(chunk.data);
         return state->collision && CopyUnchanged(chunk, output);
     }},
    {u"Light", Create<&MapRecord::light, MapLightCreate>, Free<&MapRecord::light, MapLightDestroy>,
     [](MapRecord * map, const MapChunk & chunk) {
         map->light = MapLightCreate();
         // MapLightLoad fills an existing layer, so unlike in Load a failure leaves one behind. It
         // is destroyed here, and the pointer is cleared so that Free does not destroy it again.
         if (MapLightLoad(map->light, chunk.data)) return true;
         MapLightDestroy(std::exchange(map->light, nullptr));
         return false;
     },
     nullptr},
    {u"Shore", [](MapRecord * map, const Coord2f &) { map->shore = ShoreCreate(map->params.rect); },
     Free<&MapRecord::shore, ShoreDestroy>,
     [](MapRecord * map, const MapChunk & chunk) {
         map->shore = ShoreImport(map->params.rect, chunk.data, chunk.names);
         return map->shore != nullptr;
     },
     nullptr},
    {u"Sight", Create<&MapRecord::sight, SightCreate>, Free<&MapRecord::sight, SightDestroy>,
     Load<&MapRecord::sight, SightLoad>,
     [](MapBloatState * state, const MapChunk & chunk, TArray<u8> * output) {
         // Needs the converted props but, unlike paths, does not require terrain.
         return state->props && SightBloat(*state, chunk.data, output);
     }},
    {u"Sound", Create<&MapRecord::sound, MapSoundCreate>, Free<&MapRecord::sound, MapSoundDestroy>,
     LoadNamed<&MapRecord::sound, MapSoundImport>, nullptr},
    {u"CubeMap", Create<&MapRecord::cubeMap, CubeMapsCreate>, Free<&MapRecord::cubeMap, CubeMapsDestroy>,
     Load<&MapRecord::cubeMap, CubeMapsImport>, nullptr},
    {u"VisData", [](MapRecord *, const Coord2f &) {}, Free<&MapRecord::visData, MapVisDataDestroy>,
     [](MapRecord * map, const MapChunk & chunk) {  // optional: errors are ignored
         // May store null although the load succeeds, and the create function adds nothing either,
         // so code that uses visData must test it.
         map->visData = MapVisDataLoad(map->params.rect, chunk.data);
         return true;
     },
     nullptr},
    {u"Occluders", Create<&MapRecord::occluders, OccludersCreate>,
     Free<&MapRecord::occluders, OccludersDestroy>, Load<&MapRecord::occluders, OccludersImport>, nullptr},
    {u"PolyEdge", Create<&MapRecord::polyEdge, PeCreate>, Free<&MapRecord::polyEdge, PeDestroy>,
     Load<&MapRecord::polyEdge, PeLoad>, nullptr},
};
