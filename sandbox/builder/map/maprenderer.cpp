#include "sandbox/builder/map/maprenderer.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/terrain/tex/trntile.h"
#include "sandbox/builder/map/maplayers.h"
#include <algorithm>

// Distance up to which plants of each level are searched, and the number of cells per side that this takes.
static constexpr f32 PLANT_DISTANCE[ZONE_LEVEL_COUNT] = {2200, 4400, 7300, 12300, 15400};
static constexpr u32 CellsPerSide(u32 level) {
    return 2 * (static_cast<u32>(PLANT_DISTANCE[level] / ZoneCellSize(level)) + 1);
}
static constexpr u32 WINDOW_CELLS_PER_SIDE[ZONE_LEVEL_COUNT] = {0, CellsPerSide(1), CellsPerSide(2),
                                                                CellsPerSide(3), CellsPerSide(4)};

static RenderTexture ReadGroundTexture(u32 fileId) {
    const std::string content = ContentReadOutput(fileId);
    TrnTileArt tile;
    if (!tile.Read(static_cast<u32>(content.size()), content.data()))
        ContentFail("map", 0, "%u is not a ground texture", fileId);
    const ImgBits blocks = tile.TakeImage();
    RenderTexture texture = RenderTextureFromImage(
        blocks, GR_FORMAT_DXT3, {TRN_TILE_TEX_SIDE, TRN_TILE_TEX_SIDE}, TRN_TILE_MIP_LEVELS);
    GrImageFree(blocks);
    return texture;
}

MapRenderer::MapRenderer(const MapFile & map)
    : m_map(map), m_field(map.m_rect, m_zones, WINDOW_CELLS_PER_SIDE) {
    for (const MapGroundType & type : map.m_types) m_tiles.push_back(ReadGroundTexture(type.file));
    MapProgress progress;
    MapFileNames names;
    TArray<u8> stripped, bloated;
    TrnDataWrite(map.m_ground, &stripped);
    TrnDataBloat(map.m_rect, {stripped.Data(), stripped.Count()}, &progress, &bloated);
    m_terrain =
        TrnCreateFromData(map.m_rect, 0, {bloated.Data(), bloated.Count()}, names, &progress, MAP_FOR_BLOAT);
    LayerWriter zones;
    MapWritePlantZones(map.plantZones, &zones);
    for (const MapPlantZone & zone : map.plantZones)
        for (const MapPlant & plant : zone.plants)
            for (const u32 fileId : plant.files) names.Add(fileId);
    if (!m_terrain || !ZoneDataRead({zones.data.Data(), zones.data.Count()}, names, &m_zones))
        ContentFail("map", 0, "its terrain or plants cannot be read");
    m_field.SetTerrain(m_terrain);
}

MapRenderer::~MapRenderer() { TrnDestroy(m_terrain); }

// --- scene

void MapRenderer::AddGround(SoftwareRenderer * renderer) const {
    const TrnGrid<f32> & heights = m_map.m_ground.heights;
    const u32 columns = m_map.m_ground.dims.x + 1, rows = m_map.m_ground.dims.y + 1;
    RenderMesh mesh = {};
    for (u32 i = 0; i < columns * rows; ++i) {
        const u32 x = i % columns, y = i / columns;
        const auto height = [&](u32 column, u32 row) {
            return heights.At(std::min(column, columns - 1), std::min(row, rows - 1));
        };
        const Coord3f position = {m_map.m_rect.x0 + static_cast<f32>(x) * MAP_TILE_SIZE,
                                  m_map.m_rect.y1 - static_cast<f32>(y) * MAP_TILE_SIZE, height(x, y)};
        const f32 east = height(x + 1, y) - height(x ? x - 1 : 0, y),
                  north = height(x, y ? y - 1 : 0) - height(x, y + 1);
        mesh.vertices.push_back({position, Normalize({east, north, -2 * MAP_TILE_SIZE}), {}, 0});
    }
    for (u32 y = 0; y + 1 < rows; ++y)
        // each tile is split from its upper right to its lower left corner
        for (u32 x = 0; x + 1 < columns; ++x) {
            const u32 i = y * columns + x;
            const Coord3f tileCentre =
                mesh.vertices[i].position + Coord3f{MAP_TILE_SIZE / 2, -MAP_TILE_SIZE / 2, 0};
            if (renderer->ProjectedHeight(tileCentre, MAP_TILE_SIZE) <= 0) continue;
            for (const u32 corner : {i, i + 1, i + columns, i + 1, i + columns + 1, i + columns})
                mesh.indices.push_back(corner);
        }
    renderer->AddGround(std::move(mesh));
}

static GrMatrix MakePropTransform(const Coord3f & position, const Coord3f & forward, const Coord3f & up,
                                  f32 scale) {
    f32 rows[3][4];
    ModelBuildTransform(position, forward, up, scale, rows);
    return GrMatrixFromRows(rows);
}

void MapRenderer::AddProps(SoftwareRenderer * renderer) const {
    constexpr f32 MIN_HEIGHT = 1.5f;  // in texels; smaller props are left out
    for (const MapFile::Prop & prop : m_map.m_props) {
        const RenderModel & model = RenderGetModel(prop.file);
        if (renderer->ProjectedHeight(prop.position, model.radius * prop.scale) < MIN_HEIGHT) continue;
        const f32 angle = prop.degrees * RADIANS_PER_DEGREE;
        renderer->Add(model, MakePropTransform(prop.position, {std::sin(angle), std::cos(angle), 0}, VEC_UP,
                                               prop.scale));
    }
}

void MapRenderer::AddPlants(SoftwareRenderer * renderer, const Coord3f & eye) {
    for (u32 level = 0; level < ZONE_LEVEL_COUNT; ++level) {
        const f32 cellSize = ZoneCellSize(level);
        const i32 cellRange = static_cast<i32>(PLANT_DISTANCE[level] / cellSize);
        const Coord2i eyeCell = {static_cast<i32>(std::floor(eye.x / cellSize)),
                                 static_cast<i32>(std::floor(eye.y / cellSize))};
        for (i32 y = eyeCell.y - cellRange; y <= eyeCell.y + cellRange; ++y)
            for (i32 x = eyeCell.x - cellRange; x <= eyeCell.x + cellRange; ++x) {
                const Coord2f centre = {(static_cast<f32>(x) + 0.5f) * cellSize,
                                        (static_cast<f32>(y) + 0.5f) * cellSize};
                if (renderer->ProjectedHeight({centre.x, centre.y, -m_map.GroundHeight(centre)}, cellSize) <=
                    0)
                    continue;
                // Cells of level 0, the ground cover, are not stored in the field.
                ZonePlant coverPlants[ZONE_PLANTS_PER_CELL];
                ZoneCell coverCell;
                if (!level) m_field.GenerateCell(level, {x, y}, &coverCell, coverPlants);
                const ZoneCell & cell = level ? m_field.GetOrGenerateCell(level, {x, y}) : coverCell;
                for (u32 i = 0; i < cell.count; ++i) {
                    const ZonePlant & plant = level ? cell.plants[i] : coverPlants[i];
                    renderer->Add(RenderGetModel(m_zones.models[plant.entry->model].fileId),
                                  MakePropTransform(plant.position, plant.orientation.forward,
                                                    plant.orientation.up, plant.scale));
                }
            }
    }
}

// --- colours

// Blends the types of ground between the corners of a tile, with noise in the transition.
Color MapRenderer::GetGroundColor(const Coord3f & position, f32 size) const {
    constexpr f32 TEXELS = 112, BORDER = 8, VARIANT_SIDE = BORDER + TEXELS + BORDER;
    constexpr f32 TEXEL_SIZE = MAP_TILE_SIZE / TEXELS;
    const Coord2f tile = m_map.ToTile({position.x, position.y});
    const u32 column = static_cast<u32>(Clamp(tile.x, 0, static_cast<f32>(m_map.m_ground.dims.x - 1))),
              row = static_cast<u32>(Clamp(tile.y, 0, static_cast<f32>(m_map.m_ground.dims.y - 1)));
    const f32 u = Clamp(tile.x - static_cast<f32>(column)), v = Clamp(tile.y - static_cast<f32>(row));
    const u32 variant = Hash(column, row, 5) & 3;
    const f32 mipLevel = std::log2(std::max(size / TEXEL_SIZE, 1.0f));
    const auto sampleGround = [&](u32 type) {  // the texture has 2 x 2 variants
        const RenderTexture & texture = m_tiles[type];
        if (mipLevel > 3.5f) return texture.Sample({}, TRN_TILE_MIP_LEVELS - 1);
        return texture.Sample(
            {(static_cast<f32>(variant % 2) * VARIANT_SIDE + BORDER + u * TEXELS) / TRN_TILE_TEX_SIDE,
             (static_cast<f32>(variant / 2) * VARIANT_SIDE + BORDER + v * TEXELS) / TRN_TILE_TEX_SIDE, 0},
            static_cast<u32>(mipLevel + 0.5f));
    };
    const auto & ids = m_map.m_ground.tileTypes;
    const u32 types[] = {ids.At(column, row), ids.At(column + 1, row), ids.At(column, row + 1),
                         ids.At(column + 1, row + 1)};
    if (types[0] == types[1] && types[0] == types[2] && types[0] == types[3]) return sampleGround(types[0]);
    const f32 tufts = 0.5f * (Noise(position.x * 0.11f + 2000, position.y * 0.11f + 2000, 4096, 7) - 0.5f);
    const f32 rightWeight = SmoothStep(0.25f, 0.75f, u + tufts),
              lowerWeight = SmoothStep(0.25f, 0.75f, v + tufts);
    const f32 weights[] = {(1 - rightWeight) * (1 - lowerWeight), rightWeight * (1 - lowerWeight),
                           (1 - rightWeight) * lowerWeight, rightWeight * lowerWeight};
    Color sum = {0, 0, 0};
    for (u32 i = 0; i < 4; ++i)
        if (weights[i] > 0) sum = sum + sampleGround(types[i]) * weights[i];
    return sum;
}

// As in the game, only the map's shore lines have surf: streams and ponds have none.
f32 MapRenderer::GetSurfOpacity(const Coord3f & position) const {
    constexpr f32 MAX_OPACITY = 0.7f, FULL_DISTANCE = 120, MAX_DISTANCE = 220;
    f32 distance = MAX_DISTANCE;
    for (const MapShore & shore : m_map.shores) {
        distance = std::min(distance, DistanceToPath({position.x, position.y}, shore.points));
        if (shore.isLoop)
            distance = std::min(distance, DistanceToPath({position.x, position.y},
                                                         {shore.points.back(), shore.points.front()}));
    }
    return MAX_OPACITY * SmoothStep(MAX_DISTANCE, FULL_DISTANCE, distance);
}

// Samples a texture of the sky dome: u runs around the horizon, v from the zenith down.
static Color SampleSkyDome(const RenderTexture & texture, const Coord3f & direction) {
    const f32 horizontal = std::hypot(direction.x, direction.y),
              elevation = std::max(-direction.z, 0.0f) / std::max(horizontal, 1e-4f);
    const f32 v = elevation > 1       ? 0.25f / elevation
                  : elevation > 0.25f ? 0.75f - (elevation - 0.25f) / 1.5f
                                      : 1 - elevation;
    return texture.Sample({1 - std::atan2(direction.y, direction.x) / TWO_PI, std::min(v, 0.995f), 0}, 0);
}

Image MapRenderer::Render(const RenderCamera & camera, u32 width, u32 height, const MapWeather & weather) {
    SoftwareRenderer renderer(camera, width, height);
    AddGround(&renderer), AddProps(&renderer), AddPlants(&renderer, camera.eye);
    constexpr f32 HAZE_HEIGHT = 0.12f;  // height of the fog in the sky, relative to the horizon
    const RenderTexture sky = RenderTextureRead(weather.sky), clouds = RenderTextureRead(weather.clouds);
    RenderEnvironment environment = {
        .sunDirection = Normalize({-1, -0.35f, -0.9f}),
        .sunColor = weather.sunColor * weather.sunColor.a,
        .ambient = weather.ambientColor * weather.ambientColor.a,
        .shadowDistance = 2400,
        .fog = weather.fogColor,
        .fogStart = weather.fogStart,
        .fogEnd = weather.fogEnd,
        .waterColor = weather.waterColor,
        .surfOpacity = [this](const Coord3f & position) { return GetSurfOpacity(position); },
        .skyColor =
            [&](const Coord3f & direction) {
                const Color cloud = SampleSkyDome(clouds, direction);
                return Mix(weather.fogColor, Mix(SampleSkyDome(sky, direction), cloud, cloud.a),
                           SmoothStep(0, HAZE_HEIGHT, -direction.z));
            },
        .groundColor = [this](const Coord3f & position, f32 size) { return GetGroundColor(position, size); }};
    for (const MapFile::Light & light : m_map.m_lights)
        environment.pointLights.push_back(
            {light.position, light.color * (0.3f * light.strength), light.reach});
    return renderer.Render(environment);
}
