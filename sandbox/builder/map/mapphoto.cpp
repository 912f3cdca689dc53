#include "sandbox/builder/map/mapphoto.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/terrain/tex/trntile.h"
#include "sandbox/builder/map/maplayers.h"
#include <algorithm>

// How far plants of a level are looked for, and how many cells that are on each side.
static constexpr f32 REACH[ZONE_LEVEL_COUNT] = {2200, 4400, 7300, 12300, 15400};
static constexpr u32 CellsOf(u32 level) {
    return 2 * (static_cast<u32>(REACH[level] / ZoneCellSize(level)) + 1);
}
static constexpr u32 WINDOWS[ZONE_LEVEL_COUNT] = {0, CellsOf(1), CellsOf(2), CellsOf(3), CellsOf(4)};

static RenderTexture ReadTile(u32 fileId) {
    const std::string file = ContentReadOutput(fileId);
    TrnTileArt tile;
    if (!tile.Read(static_cast<u32>(file.size()), file.data()))
        ContentFail("map", 0, "%u is no ground", fileId);
    const ImgBits blocks = tile.TakeImage();
    RenderTexture art = RenderTextureFromImage(blocks, GR_FORMAT_DXT3, {TRN_TILE_TEX_SIDE, TRN_TILE_TEX_SIDE},
                                               TRN_TILE_MIP_LEVELS);
    GrImageFree(blocks);
    return art;
}

MapRenderer::MapRenderer(const MapFile & map) : m_map(map), m_field(map.m_rect, m_zones, WINDOWS) {
    for (const MapGroundType & type : map.m_types) m_tiles.push_back(ReadTile(type.file));
    MapProgress progress;
    MapFileNames names;
    TArray<u8> stripped, prepared;
    TrnDataWrite(map.m_ground, &stripped);
    TrnDataBloat(map.m_rect, {stripped.Data(), stripped.Count()}, &progress, &prepared);
    m_terrain = TrnCreateFromData(map.m_rect, 0, {prepared.Data(), prepared.Count()}, names, &progress,
                                  TRN_FOR_BLOAT);
    LayerWriter growth;
    MapWritePlantZones(map.plantZones, &growth);
    for (const MapPlantZone & area : map.plantZones)
        for (const MapPlant & plant : area.plants)
            for (const u32 file : plant.files) names.Add(file);
    if (!m_terrain || !ZoneDataRead({growth.data.Data(), growth.data.Count()}, names, &m_zones))
        ContentFail("map", 0, "what it is made of cannot be read");
    m_field.SetTerrain(m_terrain);
}

MapRenderer::~MapRenderer() { TrnDestroy(m_terrain); }

// --- What there is

void MapRenderer::AddGround(SoftwareRenderer * photo) const {
    const TrnGrid<f32> & heights = m_map.m_ground.heights;
    const u32 columns = m_map.m_ground.dims.x + 1, rows = m_map.m_ground.dims.y + 1;
    RenderMesh mesh = {};
    for (u32 i = 0; i < columns * rows; ++i) {
        const u32 x = i % columns, y = i / columns;
        const auto height = [&](u32 column, u32 row) {
            return heights.At(std::min(column, columns - 1), std::min(row, rows - 1));
        };
        const Coord3f at = {m_map.m_rect.x0 + static_cast<f32>(x) * MAP_TILE_SIZE,
                            m_map.m_rect.y1 - static_cast<f32>(y) * MAP_TILE_SIZE, height(x, y)};
        const f32 east = height(x + 1, y) - height(x ? x - 1 : 0, y),
                  north = height(x, y ? y - 1 : 0) - height(x, y + 1);
        mesh.vertices.push_back({at, Normalize({east, north, -2 * MAP_TILE_SIZE}), {}, 0});
    }
    for (u32 y = 0; y + 1 < rows; ++y)
        for (u32 x = 0; x + 1 < columns; ++x) {  // cut from the upper right corner to the lower left one
            const u32 i = y * columns + x;
            const Coord3f middle = mesh.vertices[i].position + Coord3f{MAP_TILE_SIZE / 2, -MAP_TILE_SIZE / 2, 0};
            if (photo->ProjectedHeight(middle, MAP_TILE_SIZE) <= 0) continue;
            for (const u32 corner : {i, i + 1, i + columns, i + 1, i + columns + 1, i + columns})
                mesh.indices.push_back(corner);
        }
    photo->AddGround(std::move(mesh));
}

static GrMatrix PlaceOf(const Coord3f & at, const Coord3f & forward, const Coord3f & up, f32 scale) {
    f32 rows[3][4];
    ModelBuildTransform(at, forward, up, scale, rows);
    return GrMatrixFromRows(rows);
}

void MapRenderer::AddProps(SoftwareRenderer * photo) const {
    constexpr f32 LEAST = 1.5f;  // texels
    for (const MapFile::Prop & prop : m_map.m_props) {
        const RenderModel & model = RenderGetModel(prop.file);
        if (photo->ProjectedHeight(prop.position, model.radius * prop.scale) < LEAST) continue;
        const f32 turn = prop.degrees * 0.017453293f;
        photo->Add(model, PlaceOf(prop.position, {std::sin(turn), std::cos(turn), 0}, VEC_UP, prop.scale));
    }
}

void MapRenderer::AddPlants(SoftwareRenderer * photo, const Coord3f & eye) {
    for (u32 level = 0; level < ZONE_LEVEL_COUNT; ++level) {
        const f32 size = ZoneCellSize(level);
        const i32 reach = static_cast<i32>(REACH[level] / size);
        const Coord2i middle = {static_cast<i32>(std::floor(eye.x / size)),
                                static_cast<i32>(std::floor(eye.y / size))};
        for (i32 y = middle.y - reach; y <= middle.y + reach; ++y)
            for (i32 x = middle.x - reach; x <= middle.x + reach; ++x) {
                const Coord2f at = {(static_cast<f32>(x) + 0.5f) * size, (static_cast<f32>(y) + 0.5f) * size};
                if (photo->ProjectedHeight({at.x, at.y, -m_map.GroundHeight(at)}, size) <= 0) continue;
                ZonePlant covers[ZONE_PLANTS_PER_CELL];
                ZoneCell own;
                if (!level) m_field.Grow(level, {x, y}, &own, covers);
                const ZoneCell & cell = level ? m_field.At(level, {x, y}) : own;
                for (u32 i = 0; i < cell.count; ++i) {
                    const ZonePlant & plant = level ? cell.plants[i] : covers[i];
                    photo->Add(RenderGetModel(m_zones.models[plant.entry->model].fileId),
                               PlaceOf(plant.position, plant.rows.forward, plant.rows.up, plant.scale));
                }
            }
    }
}

// --- What it looks like

// Types blend between the corners of a tile, in tufts.
Color MapRenderer::GroundAt(const Coord3f & at, f32 size) const {
    constexpr f32 TEXEL = MAP_TILE_SIZE / 112;  // a look of a tile has so many, and a border of eight
    const Coord2f tile = m_map.Tile({at.x, at.y});
    const u32 column = static_cast<u32>(Clamp(tile.x, 0, static_cast<f32>(m_map.m_ground.dims.x - 1))),
              row = static_cast<u32>(Clamp(tile.y, 0, static_cast<f32>(m_map.m_ground.dims.y - 1)));
    const f32 u = Clamp(tile.x - static_cast<f32>(column)), v = Clamp(tile.y - static_cast<f32>(row));
    const u32 look = Hash(column, row, 5) & 3;
    const f32 level = std::log2(std::max(size / TEXEL, 1.0f));
    const auto colorOf = [&](u32 type) {
        const RenderTexture & art = m_tiles[type];
        if (level > 3.5f) return art.Sample({}, TRN_TILE_MIP_LEVELS - 1);
        return art.Sample({(static_cast<f32>(look % 2) * 128 + 8 + u * 112) / TRN_TILE_TEX_SIDE,
                       (static_cast<f32>(look / 2) * 128 + 8 + v * 112) / TRN_TILE_TEX_SIDE, 0},
                      static_cast<u32>(level + 0.5f));
    };
    const auto & ids = m_map.m_ground.tileIds;
    const u32 types[] = {ids.At(column, row), ids.At(column + 1, row), ids.At(column, row + 1),
                         ids.At(column + 1, row + 1)};
    if (types[0] == types[1] && types[0] == types[2] && types[0] == types[3]) return colorOf(types[0]);
    const f32 tufts = 0.5f * (Noise(at.x * 0.11f + 2000, at.y * 0.11f + 2000, 4096, 7) - 0.5f);
    const f32 right = SmoothStep(0.25f, 0.75f, u + tufts), down = SmoothStep(0.25f, 0.75f, v + tufts);
    const f32 shares[] = {(1 - right) * (1 - down), right * (1 - down), (1 - right) * down, right * down};
    Color sum = {0, 0, 0};
    for (u32 i = 0; i < 4; ++i)
        if (shares[i] > 0) sum = sum + colorOf(types[i]) * shares[i];
    return sum;
}

// Around the dome, as it is drawn: u runs around it, v from the zenith down to the horizon.
static Color DomeAt(const RenderTexture & art, const Coord3f & way) {
    const f32 flat = std::hypot(way.x, way.y), steep = std::max(-way.z, 0.0f) / std::max(flat, 1e-4f);
    const f32 v = steep > 1 ? 0.25f / steep : steep > 0.25f ? 0.75f - (steep - 0.25f) / 1.5f : 1 - steep;
    return art.Sample({1 - std::atan2(way.y, way.x) / 6.2831853f, std::min(v, 0.995f), 0}, 0);
}

Image MapRenderer::Render(const RenderCamera & camera, u32 width, u32 height, const MapWeather & weather) {
    SoftwareRenderer photo(camera, width, height);
    AddGround(&photo), AddProps(&photo), AddPlants(&photo, camera.eye);
    constexpr f32 HAZE = 0.12f;  // how far up the sky the fog reaches
    const RenderTexture sky = RenderTextureRead(weather.sky), clouds = RenderTextureRead(weather.clouds);
    RenderEnvironment light = {.sunDirection = Normalize({-1, -0.35f, -0.9f}),
                               .sunColor = weather.sun * weather.sun.a,
                               .ambient = weather.ambient * weather.ambient.a,
                               .shadowDistance = 2400,
                               .fog = weather.fog,
                               .fogStart = weather.fogStart,
                               .fogEnd = weather.fogEnd,
                               .waterColor = weather.water,
                               .skyColor =
                                   [&](const Coord3f & way) {
                                       const Color cloud = DomeAt(clouds, way);
                                       return Mix(weather.fog, Mix(DomeAt(sky, way), cloud, cloud.a),
                                                  SmoothStep(0, HAZE, -way.z));
                                   },
                               .groundColor = [this](const Coord3f & at, f32 size) { return GroundAt(at, size); }};
    for (const MapFile::Light & lamp : m_map.m_lights)
        light.pointLights.push_back({lamp.position, lamp.color * (0.3f * lamp.strength), lamp.reach});
    return photo.Render(light);
}
