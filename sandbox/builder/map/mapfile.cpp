#include "sandbox/builder/map/mapfile.h"
#include "base/services/riff.h"
#include "engine/map/mapfile.h"
#include "engine/map/terrain/terrain.h"
#include "sandbox/builder/image.h"
#include "sandbox/builder/map/maplayers.h"
#include "sandbox/builder/model/vec.h"
#include "tools/compile/groundshadow.h"
#include <algorithm>
#include <bit>

f32 DistanceToPath(const Coord2f & position, const std::vector<Coord2f> & path) {
    f32 nearest = 1e9f;
    for (usize i = 0; i + 1 < path.size(); ++i) {
        const Coord2f a = path[i], direction = {path[i + 1].x - a.x, path[i + 1].y - a.y};
        const f32 fraction = Clamp(((position.x - a.x) * direction.x + (position.y - a.y) * direction.y) /
                                   (direction.x * direction.x + direction.y * direction.y));
        nearest = std::min(nearest, std::hypot(a.x + direction.x * fraction - position.x,
                                               a.y + direction.y * fraction - position.y));
    }
    return nearest;
}

MapFile::MapFile(Coord2u chunks, const std::vector<MapGroundType> & types, u32 flags)
    : m_rect{-static_cast<f32>(chunks.x / 2) * MAP_CHUNK_SIZE,
             -static_cast<f32>(chunks.y / 2) * MAP_CHUNK_SIZE,
             static_cast<f32>(chunks.x - chunks.x / 2) * MAP_CHUNK_SIZE,
             static_cast<f32>(chunks.y - chunks.y / 2) * MAP_CHUNK_SIZE},
      m_flags(flags), m_types(types) {
    m_ground.Create({chunks.x * MAP_CHUNK_TILES, chunks.y * MAP_CHUNK_TILES});
    m_ground.sunAngle = 45 * RADIANS_PER_DEGREE;
    m_ground.shadowColor = 0;  // only light from the sky
    for (const MapGroundType & type : types) {
        m_ground.priorities.Add(type.priority);
        m_ground.kinds.Add(type.kind);
    }
    // Players cannot cross this wall. Beyond it they could see the edge of the world.
    constexpr f32 VIEW_DISTANCE = 1000;
    const Rect2f walkable = {m_rect.x0 + VIEW_DISTANCE, m_rect.y0 + VIEW_DISTANCE, m_rect.x1 - VIEW_DISTANCE,
                             m_rect.y1 - VIEW_DISTANCE};
    AddBlockedArea({{walkable.x0, walkable.y0},
                    {walkable.x1, walkable.y0},
                    {walkable.x1, walkable.y1},
                    {walkable.x0, walkable.y1}});
}

// --- terrain

void MapFile::MakeGround(const HeightAt & heightAt, const TypeAt & typeAt) {
    for (u32 row = 0; row < m_ground.dims.y; ++row)
        for (u32 column = 0; column < m_ground.dims.x; ++column) {
            const f32 x = m_rect.x0 + static_cast<f32>(column) * MAP_TILE_SIZE,
                      y = m_rect.y1 - static_cast<f32>(row) * MAP_TILE_SIZE;
            m_ground.heights.At(column, row) = -heightAt(x, y);
            m_ground.tileTypes.At(column, row) = static_cast<u8>(typeAt(x, y));
        }
    m_ground.heights.FillLastRowAndColumn();
    TrnDataRoundHeights(&m_ground);
}

// A tile can blend three types if no type has two opposite corners, but never four.
void MapFile::LimitTypesPerTile() {
    const auto limitTypes = [&](u32 x, u32 y) {
        auto & types = m_ground.tileTypes;
        u8 * corners[] = {&types.At(x, y), &types.At(x + 1, y), &types.At(x + 1, y + 1), &types.At(x, y + 1)};
        u32 typeMask = 0;
        for (const u8 * corner : corners) typeMask |= 1u << *corner;
        const i32 typeCount = std::popcount(typeMask);
        const bool hasEqualDiagonal = *corners[0] == *corners[2] || *corners[1] == *corners[3];
        if (typeCount < 3 || (typeCount == 3 && !hasEqualDiagonal)) return false;
        *corners[2] = *corners[1];  // changes the corner that earlier tiles do not use
        return true;
    };
    for (bool hasChanged = true; hasChanged;) {
        hasChanged = false;
        for (u32 y = 0; y + 1 < m_ground.dims.y; ++y)
            for (u32 x = 0; x + 1 < m_ground.dims.x; ++x) hasChanged |= limitTypes(x, y);
    }
}

f32 MapFile::GroundHeight(const Coord2f & point) const {
    const Coord2f tile = ToTile(point);
    const u32 column = static_cast<u32>(Clamp(tile.x, 0, static_cast<f32>(m_ground.dims.x - 2))),
              row = static_cast<u32>(Clamp(tile.y, 0, static_cast<f32>(m_ground.dims.y - 2)));
    const f32 u = Clamp(tile.x - static_cast<f32>(column)), v = Clamp(tile.y - static_cast<f32>(row));
    const auto & heights = m_ground.heights;
    return -Mix(Mix(heights.At(column, row), heights.At(column + 1, row), u),
                Mix(heights.At(column, row + 1), heights.At(column + 1, row + 1), u), v);
}

u8 & MapFile::GroundTypeNear(const Coord2f & point) {
    const Coord2f tile = ToTile(point);
    const auto nearest = [](f32 position, u32 count) {
        return static_cast<u32>(std::clamp(std::round(position), 0.0f, static_cast<f32>(count - 1)));
    };
    return m_ground.tileTypes.At(nearest(tile.x, m_ground.dims.x), nearest(tile.y, m_ground.dims.y));
}

// --- props and lights

u32 MapFile::AddProp(u32 fileId, const Coord2f & point, f32 degrees, f32 scale, f32 heightOffset, u32 flags) {
    m_props.push_back(
        {fileId, {point.x, point.y, -GroundHeight(point) - heightOffset}, degrees, scale, flags});
    return static_cast<u32>(m_props.size() - 1);
}

void MapFile::AddLight(const Coord2f & point, f32 height, const Color & color, f32 strength, f32 reach) {
    m_lights.push_back({{point.x, point.y, -GroundHeight(point) - height}, color, strength, reach});
}

void MapFile::AddOccluder(const Coord2f & from, const Coord2f & to, f32 height) {
    const f32 fromZ = -GroundHeight(from), toZ = -GroundHeight(to);
    m_occluders.push_back({{{from.x, from.y, fromZ},
                            {to.x, to.y, toZ},
                            {to.x, to.y, toZ - height},
                            {from.x, from.y, fromZ - height}}});
}

void MapFile::AddShadow(const Coord2f & point, f32 radius, f32 height) {
    m_shadows.push_back({point, {radius, 0}, 0, GroundHeight(point) + height});
}
void MapFile::AddShadow(const Coord2f & point, const Coord2f & halfSize, f32 degrees, f32 height) {
    m_shadows.push_back({point, halfSize, degrees, GroundHeight(point) + height});
}

// --- layers

static void WriteParameters(u32 fileId, const Rect2f & rect, u32 flags, LayerWriter * layer) {
    constexpr u32 LEVEL = 3;
    char16_t name[FILE_ID_MAX_PATH];
    FileIdToPath(fileId, name);
    const MapParams params = {rect, flags | LEVEL << MAP_MATERIAL_LEVEL_SHIFT, {fileId, 0, 0, 0}};
    MapParamsWrite(name, params, &layer->data);
}

static void WriteProps(const auto & props, const auto & ids, LayerWriter * layer) {
    constexpr u32 MAGIC = 0x39583392;
    constexpr u8 VERSION = 17, TAG_PROPS = 0, TAG_IDS = 4, NO_CORNERS = 0;
    constexpr u16 UPRIGHT = 0;  // two angles
    constexpr f32 SCALE_STEP = 1.9921875f / 256, MIN_SCALE = 0.0078125f;
    layer->Put(MAGIC, VERSION, TAG_PROPS, static_cast<u16>(props.size()));
    for (const auto & prop : props) {
        const i32 angle = static_cast<i32>(std::lround(prop.degrees * 256 / 360));
        const f32 scaleSteps = std::round((prop.scale - MIN_SCALE) / SCALE_STEP);
        layer->Put(layer->FindOrAddFile(prop.file), prop.position, UPRIGHT, static_cast<u8>(angle),
                   static_cast<u8>(std::clamp(scaleSteps, 0.0f, 255.0f)), static_cast<u8>(prop.flags),
                   NO_CORNERS);
    }
    layer->Put(TAG_IDS, static_cast<u16>(ids.size()));
    for (const auto & id : ids) layer->Put(id.id, id.prop);
    layer->Put(u8{MS_TAG_END});
}

static void WritePath(const std::vector<Coord2f> & starts, LayerWriter * layer) {
    constexpr u32 MAGIC = 0xEEFE704C, SEQUENCE = 1, CHECKSUM = 0;
    constexpr u8 VERSION = 12, TAG_STARTS = 7, TAG_STATUS = 14, STATUS = 0;
    layer->Put(MAGIC, VERSION, SEQUENCE, TAG_STARTS, static_cast<u16>(starts.size()));
    for (const Coord2f & start : starts) layer->Put(start);
    layer->Put(TAG_STATUS, CHECKSUM, STATUS, u8{MS_TAG_END});
}

static void WriteMission(const std::vector<Coord2f> & starts, const Coord3f & camera, const Coord3f & target,
                         LayerWriter * layer) {
    constexpr u32 MAGIC = 0x40010020, VERSION = 10, TAG = 0;
    constexpr u8 FACING = 0;
    constexpr u16 OTHER_STARTS = 0;
    const Coord3f direction = {target.x - camera.x, target.y - camera.y, camera.z - target.z};
    layer->Put(MAGIC, VERSION, Coord3f{camera.x, camera.y, -camera.z},
               direction * (1 / std::sqrt(MathDot3(direction, direction))));
    for (u32 list = 0; list < 2; ++list) {  // start positions, then targets for game masters' teleports
        layer->Put(static_cast<u16>(starts.size()));
        for (const Coord2f & start : starts)
            layer->Put(static_cast<i32>(start.x), static_cast<i32>(start.y), FACING, TAG);
    }
    layer->Put(OTHER_STARTS);
}

static void WriteLights(const auto & lights, LayerWriter * layer) {
    constexpr u32 MAGIC = 0x4554494C;
    constexpr u8 VERSION = 2;
    constexpr f32 STEP = 0.234375f, MIN_STRENGTH = -30;
    layer->Put(MAGIC, VERSION, static_cast<u16>(lights.size()));
    for (const auto & light : lights)
        layer->Put(static_cast<i32>(light.position.x), static_cast<i32>(light.position.y),
                   static_cast<i32>(light.position.z), static_cast<u32>(light.reach / 4),
                   static_cast<u32>(light.reach), MapByte(light.color.r), MapByte(light.color.g),
                   MapByte(light.color.b),
                   static_cast<u8>(std::lround((light.strength - MIN_STRENGTH) / STEP)));
}

static void WriteBlockedAreas(const std::vector<std::vector<Coord2f>> & areas, LayerWriter * layer) {
    constexpr u32 MAGIC = 0xFA9A8550;
    constexpr u8 VERSION = 0, EDGE_FLAGS = 0;
    usize pointCount = 0;
    for (const auto & area : areas) pointCount += area.size() + 1;
    layer->Put(MAGIC, VERSION, static_cast<u16>(areas.size()), static_cast<u16>(pointCount));
    for (const auto & area : areas) {
        layer->Put(static_cast<u8>(area.size() + 1));
        for (usize i = 0; i <= area.size(); ++i) {  // repeats the first corner to close the outline
            const Coord2f & corner = area[i % area.size()];
            layer->Put(static_cast<i32>(corner.x), static_cast<i32>(corner.y), EDGE_FLAGS);
        }
    }
}

static void WriteOccluders(const std::vector<std::array<Coord3f, 4>> & occluders, LayerWriter * layer) {
    constexpr u32 MAGIC = 0x46554342, VERSION = 1;
    constexpr u8 TAG_POLYGONS = 0;
    constexpr u32 UNUSED = 0;
    layer->Put(MAGIC, VERSION, TAG_POLYGONS, static_cast<u16>(occluders.size()));
    for (const auto & occluder : occluders) layer->Put(static_cast<u8>(occluder.size()), UNUSED, occluder);
    layer->Put(u8{MS_TAG_END});
}

static void WriteShores(const std::vector<MapShore> & shores, LayerWriter * layer) {
    constexpr u32 MAGIC = 0x53484F52, VERSION = 3;
    constexpr f32 HEIGHT = 0, OPACITY = 0.8f;
    layer->Put(MAGIC, VERSION, static_cast<u32>(shores.size()));
    for (const MapShore & shore : shores) {
        layer->Put(u32{shore.isLoop}, HEIGHT, OPACITY, shore.wavesPerSecond,
                   static_cast<u32>(shore.points.size()));
        for (const Coord2f & point : shore.points) layer->Put(point);
        layer->Put(u32{layer->FindOrAddFile(shore.texture)});
    }
    MsChunkWrite(&layer->data, MS_TAG_END, nullptr, 0);  // an empty chunk
}

static void WriteSounds(const MapFile & map, LayerWriter * layer) {
    constexpr u32 MAGIC = 0x6D736E64, VERSION = 2;
    constexpr u16 UNUSED = 0xFFFF;
    constexpr u8 TAG_AMBIENCE = 0, TAG_ZONES = 1;
    layer->Put(MAGIC, VERSION, TAG_AMBIENCE, layer->FindOrAddFileOrNone(map.ambience),
               layer->FindOrAddFileOrNone(map.music));
    layer->Put(TAG_ZONES, static_cast<u16>(map.sounds.size()));
    for (const MapSoundZone & zone : map.sounds) {
        const u32 innerRadius = static_cast<u32>(zone.innerRadius),
                  outerRadius = static_cast<u32>(zone.outerRadius);
        layer->Put(layer->FindOrAddFile(zone.file), UNUSED, zone.point, innerRadius, outerRadius,
                   outerRadius);
    }
    layer->Put(u8{MS_TAG_END});
}

static void WriteReflections(const std::vector<MapReflection> & reflections, LayerWriter * layer) {
    constexpr u32 MAGIC = 0x45425543, VERSION = 2, FACE_TEXELS = 64;
    constexpr Coord3f FACES[6][3] = {
        // centre, right and down of each face
        {{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}, {{-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
        {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},   {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}},
        {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}},  {{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}}};
    constexpr u8 TAG_REFLECTIONS = 0;
    layer->Put(MAGIC, VERSION, TAG_REFLECTIONS, static_cast<u16>(reflections.size()));
    for (const MapReflection & reflection : reflections) {
        Image faces[6];
        for (u32 i = 0; i < 6; ++i)
            faces[i] = ImagePaint(FACE_TEXELS, FACE_TEXELS, [&](f32 u, f32 v) {
                return reflection.color(
                    Normalize(FACES[i][0] + FACES[i][1] * (2 * u - 1) + FACES[i][2] * (2 * v - 1)));
            });
        const TArray<u8> cube = ImageEncodeCube(faces);
        layer->Put(cube.Count(), reflection.point, u32{reflection.isForCharacters});
        layer->data.AddArray(cube.Data(), cube.Count());
    }
    layer->Put(u8{MS_TAG_END});
}

// Greatest height of objects above the ground. A hill hides only what is lower, so high objects stay visible behind it.
static void WriteVisibility(u32 chunks, LayerWriter * layer) {
    constexpr u32 MAGIC = 0x44534956, VERSION = 0, NO_DATA = ~0u;
    constexpr f32 MAX_OBJECT_HEIGHT = 420;
    layer->Put(MAGIC, VERSION, MAX_OBJECT_HEIGHT, chunks * static_cast<u32>(sizeof(NO_DATA)));
    for (u32 i = 0; i < chunks; ++i) layer->Put(NO_DATA);
}

// --- file

void MapFile::CompleteGround() {
    LimitTypesPerTile();
    m_ground.tileTypes.FillLastRowAndColumn();
    m_ground.hasShine = wetness.file;
    m_ground.shine = {1, wetness.height, wetness.size, wetness.strength};
    GroundShadows shadows(m_ground);
    for (const Shadow & shadow : m_shadows) {
        const Coord2f tile = ToTile(shadow.centre);
        if (shadow.halfSize.y > 0)
            shadows.AddBox(tile, shadow.halfSize, -shadow.degrees * RADIANS_PER_DEGREE, -shadow.top);
        else
            shadows.AddCone(tile, shadow.halfSize.x, -shadow.top);
    }
    shadows.Bake(&m_ground);
}

void MapFile::Write(u32 fileId, const SourceLocation & location) {
    CompleteGround();
    const HRiff file = RiffCreate(RIFF_TYPE_CLIENT_MAP);
    const auto addLayer = [&](MapChunkKind kind, const auto & fill) {
        LayerWriter layer;
        fill(&layer);
        layer.Store(file, kind);
    };
    addLayer(MAP_CHUNK_HEADER, [](LayerWriter * layer) { MapHeaderWrite(&layer->data); });
    addLayer(MAP_CHUNK_PARAMETERS, [&](LayerWriter * layer) {
        WriteParameters(fileId, m_rect, m_flags | (wetness.file ? MAP_FLAG_SHINE : 0), layer);
    });
    addLayer(MAP_CHUNK_PROPS, [&](LayerWriter * layer) { WriteProps(m_props, m_ids, layer); });
    if (!plantZones.empty())
        addLayer(MAP_CHUNK_ZONES, [&](LayerWriter * layer) { MapWritePlantZones(plantZones, layer); });
    addLayer(MAP_CHUNK_TERRAIN, [&](LayerWriter * layer) {
        if (wetness.file) layer->FindOrAddFile(wetness.file);
        for (const MapGroundType & type : m_types) layer->FindOrAddFile(type.file);
        TrnDataWrite(m_ground, &layer->data);
    });
    addLayer(MAP_CHUNK_MISSION,
             [&](LayerWriter * layer) { WriteMission(walkableStarts, camera, cameraTarget, layer); });
    addLayer(MAP_CHUNK_WATER, [&](LayerWriter * layer) {
        layer->Put(1u, u8{1});
        for (const u32 fileId : rippleTextures) layer->FindOrAddFile(fileId);
    });
    addLayer(MAP_CHUNK_PATH, [&](LayerWriter * layer) { WritePath(walkableStarts, layer); });
    addLayer(MAP_CHUNK_ENVIRONMENT, [&](LayerWriter * layer) { MapWriteWeather(weather, regions, layer); });
    addLayer(MAP_CHUNK_LOCATIONS, [&](LayerWriter * layer) { layer->Put(0x090923F8u, 0u, u8{MS_TAG_END}); });
    if (!m_blockedAreas.empty())
        addLayer(MAP_CHUNK_COLLISION, [&](LayerWriter * layer) { WriteBlockedAreas(m_blockedAreas, layer); });
    if (!shores.empty()) addLayer(MAP_CHUNK_SHORE, [&](LayerWriter * layer) { WriteShores(shores, layer); });
    if (!reflections.empty())
        addLayer(MAP_CHUNK_CUBEMAP, [&](LayerWriter * layer) { WriteReflections(reflections, layer); });
    if (!m_occluders.empty())
        addLayer(MAP_CHUNK_OCCLUDERS, [&](LayerWriter * layer) { WriteOccluders(m_occluders, layer); });
    if (!m_lights.empty())
        addLayer(MAP_CHUNK_LIGHT, [&](LayerWriter * layer) { WriteLights(m_lights, layer); });
    if (ambience || music) addLayer(MAP_CHUNK_SOUND, [&](LayerWriter * layer) { WriteSounds(*this, layer); });
    addLayer(MAP_CHUNK_SIGHT, [&](LayerWriter * layer) { layer->Put(0x53474854u, 2u, u8{MS_TAG_END}); });
    addLayer(MAP_CHUNK_VISDATA,
             [&](LayerWriter * layer) { WriteVisibility(m_ground.Chunks().x * m_ground.Chunks().y, layer); });

    TArray<u8> bytes;
    RiffSave(file, &bytes);
    HandleClose(file);
    ContentWrite(fileId, bytes.Data(), bytes.Count(), location);
}
