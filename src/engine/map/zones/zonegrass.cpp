#include "engine/map/zones/zonegrass.h"
#include "base/rtl/log.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/mat/grmatbuiltin.h"
#include "engine/gr/mat/grmatconst.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/terrain/terrain.h"
#include "engine/model/collide/mdlcollide.h"
#include <bit>
#include <cmath>

GR_BUILTIN_MATERIAL(groundcover);

constexpr i32 CLUSTER_CELLS = 4;
constexpr f32 CLUSTER_SIZE = CLUSTER_CELLS * MAP_TILE_SIZE;

ZoneGrass::ZoneGrass(const Rect2f & mapRect, const ZoneData & data, u32 detail)
    : m_mapRect(mapRect), m_data(data) {
    constexpr u32 BASE_DISTANCE = 1920, HIGH_DETAIL_DISTANCE = 3840, HIGH_DETAIL = 2;
    constexpr f32 MARGIN = 3 * MAP_TILE_SIZE;
    m_maxDistance =
        static_cast<f32>(detail * (detail < HIGH_DETAIL ? BASE_DISTANCE : HIGH_DETAIL_DISTANCE)) + MARGIN;
    m_radius = MathCeilToInt(m_maxDistance / CLUSTER_SIZE) + 1;
    const u32 clustersPerSide = std::bit_ceil(static_cast<u32>(2 * m_radius + 1));
    m_indexMask = clustersPerSide - 1;
    for (const ZoneLayer & layer : data.layers) m_hasPlants |= layer.level == 0 && layer.entryCount;
    if (m_hasPlants) m_clusters = std::vector<Cluster>(clustersPerSide * clustersPerSide);
}

void ZoneGrass::Clear() { m_clusters = std::vector<Cluster>(m_clusters.size()); }

Coord2i ZoneGrass::ToCluster(const Coord2f & point) {
    return {MathFloorToInt(point.x / CLUSTER_SIZE), MathFloorToInt(point.y / CLUSTER_SIZE)};
}
Rect2f ZoneGrass::GetRect(const Coord2i & cluster) {
    const f32 x = static_cast<f32>(cluster.x) * CLUSTER_SIZE, y = static_cast<f32>(cluster.y) * CLUSTER_SIZE;
    return {x, y, x + CLUSTER_SIZE, y + CLUSTER_SIZE};
}

u32 ZoneGrass::GetAlpha(const Coord2i & cluster, const Coord3f & eye) const {
    constexpr f32 FADE_DISTANCE = 768;
    const Rect2f rect = GetRect(cluster);
    const f32 x = (rect.x0 + rect.x1) / 2 - eye.x, y = (rect.y0 + rect.y1) / 2 - eye.y;
    const f32 distance = std::sqrt(x * x + y * y);
    return MathRoundToUnsigned(std::clamp((m_maxDistance - distance) / FADE_DISTANCE, 0.0f, 1.0f) * 255);
}

// --- Texture atlas ----------------------------------------------------------------------------------

constexpr u32 MIN_TEXTURE_SIDE = 8;

// Texture sizes are stored as codes. Each code doubles the area of the previous one; shapes alternate
// between square and 2:1.
static Coord2u GetTextureSize(u32 sizeCode) {
    return {MIN_TEXTURE_SIDE << (sizeCode + 1) / 2, MIN_TEXTURE_SIDE << sizeCode / 2};
}

// Textures are added from largest to smallest, so each starts at a multiple of its own area. `zOrderIndex`
// interleaves both coordinates: its even bits are the column, its odd bits the row.
static Coord2u GetAtlasPosition(u32 zOrderIndex) {
    Coord2u position = {0, 0};
    for (u32 bit = 0; bit < 16; ++bit) {
        position.x |= (zOrderIndex >> 2 * bit & 1) << bit;
        position.y |= (zOrderIndex >> (2 * bit + 1) & 1) << bit;
    }
    return {position.x * MIN_TEXTURE_SIDE, position.y * MIN_TEXTURE_SIDE};
}

struct AtlasPart {
    u32 code;
    u32 texture;
    Coord2u position;
};

// Sets the positions of the parts. The atlas is still empty.
static HGrTexture CreateAtlas(TArray<AtlasPart> * parts, Coord2u * dims) {
    constexpr u32 MAX_ATLAS_CODE = 16;
    TArray<AtlasPart> sorted;
    sorted.AddArray(parts->Data(), parts->Count());
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const AtlasPart & a, const AtlasPart & b) { return a.code > b.code; });
    u32 area = 0;
    for (const AtlasPart & part : sorted) {
        (*parts)[part.texture].position = GetAtlasPosition(area);
        area += 1u << part.code;
    }
    u32 code = area > 1 ? static_cast<u32>(std::bit_width(area - 1)) : 0;
    if (code > MAX_ATLAS_CODE) {
        LogMsg(LOG_ERROR, "Maximum groundcover texture budget exceeded");
        for (AtlasPart & part : *parts) part.position = {};
        code = MAX_ATLAS_CODE;
    }
    *dims = GetTextureSize(code);
    // Down to one block for the smallest texture.
    const u32 levels = sorted.IsEmpty() ? 1 : sorted.Top().code / 2 + 2;
    return GrTextureCreateBlank(GR_FORMAT_DXT3, *dims, levels, GR_TEXTURE_FORCE_MIP_LEVELS);
}

// Converts an extent in the atlas from pixels to fractions.
static Coord2f GetSizeAndOffset(u32 start, u32 length, u32 total) {
    // Unused border, which prevents neighbours from bleeding in at a distance.
    constexpr f32 MARGIN = 1.0f / 32;
    const f32 fraction = static_cast<f32>(length) / static_cast<f32>(total);
    return {fraction * (1 - 2 * MARGIN),
            static_cast<f32>(start) / static_cast<f32>(total) + fraction * MARGIN};
}

void ZoneGrass::LoadModels() {
    TArray<u32> usedModels;  // indices of models
    TArray<const char16_t *> files;
    for (const ZoneLayer & layer : m_data.layers)
        for (u32 i = 0; i < layer.entryCount && !layer.level; ++i) {
            const u32 model = m_data.entries[layer.firstEntry + i].model;
            if (std::find(usedModels.begin(), usedModels.end(), model) != usedModels.end()) continue;
            usedModels.Add(model);
            files.Add(m_data.models[model].name.path);
        }
    TArray<ModelGroundCover> covers;
    TArray<HGrTexture> textures;
    ModelLoadGroundCover(files.Count(), files.Data(), &covers, &textures);

    TArray<AtlasPart> parts;
    for (u32 i = 0; i < textures.Count(); ++i) parts.Add({0, i, {}});
    for (u32 i = 0; i < covers.Count(); ++i)
        parts[covers[i].texture].code = m_data.models[usedModels[i]].textureSizeCode;
    Coord2u dims;
    m_atlas = CreateAtlas(&parts, &dims);
    for (const AtlasPart & part : parts) {
        const HandleOwner<HGrTexture> texture = textures[part.texture];
        if (texture) GrTextureBlt(m_atlas, part.position, texture, 0);
    }

    m_models = std::vector<CoverModel>(m_data.models.Count());
    for (u32 i = 0; i < covers.Count(); ++i) {
        const AtlasPart & part = parts[covers[i].texture];
        const Coord2u size = GetTextureSize(part.code);
        const Coord2f u = GetSizeAndOffset(part.position.x, size.x, dims.x),
                      v = GetSizeAndOffset(part.position.y, size.y, dims.y);
        m_models[usedModels[i]] = {covers[i].geoset, {u.x, 0, u.y}, {0, v.x, v.y}};
    }
}

// --- Clusters ---------------------------------------------------------------------------------------

static HGrMaterial CreateMaterial(HGrTexture atlas, HGrTexture light) {
    const HGrTexture textures[] = {atlas, light};
    return GrMaterialCreateBuiltin(g_material_groundcover, 2, textures, GR_MATERIAL_NO_DIRECTIONAL_LIGHT);
}

void ZoneGrass::BuildCluster(Cluster * cluster, ZoneField * field) {
    TArray<GrModelPart> parts;
    for (i32 i = 0; i < CLUSTER_CELLS * CLUSTER_CELLS; ++i) {
        ZonePlant plants[ZONE_PLANTS_PER_CELL];
        ZoneCell cell;
        constexpr u32 GRASS_LEVEL = 0;
        field->GenerateCell(GRASS_LEVEL,
                            {cluster->coord.x * CLUSTER_CELLS + i % CLUSTER_CELLS,
                             cluster->coord.y * CLUSTER_CELLS + i / CLUSTER_CELLS},
                            &cell, plants);
        for (u32 plantIndex = 0; plantIndex < cell.count; ++plantIndex) {
            const CoverModel & cover = m_models[plants[plantIndex].entry->model];
            if (!cover.geoset) continue;
            GrModelPart part = {
                .geoset = cover.geoset, .world = {}, .textureU = cover.textureU, .textureV = cover.textureV};
            ModelBuildTransform(plants[plantIndex].position, plants[plantIndex].orientation.forward,
                                plants[plantIndex].orientation.up, 1, part.world);
            parts.Add(part);
        }
    }
    if (parts.IsEmpty()) return;
    // Four bits per texture set. The first set is kept.
    constexpr u32 TEX_SET_MODES = GR_COMBINE_TEXCOORDS_POSITION << 4 | GR_COMBINE_TEXCOORDS_HEIGHT << 8;
    const HandleOwner<HGrTexture> noShadow = GrTextureCreateSolid(0);
    const HandleOwner<HGrMaterial> material = CreateMaterial(m_atlas, noShadow);
    cluster->model = GrModelCreateCombined(parts.Count(), parts.Data(), material, TEX_SET_MODES);
    if (!cluster->model) return;
    GrModelResetTransform(cluster->model);
    GrModelSetRenderGroup(cluster->model, MODEL_CATEGORY_ZONE);
}

bool ZoneGrass::ApplyTerrainLight(Cluster * cluster, const TerrainRecord * terrain) const {
    const Rect2f rect = GetRect(cluster->coord);
    const Coord2f centre = {(rect.x0 + rect.x1) / 2, (rect.y0 + rect.y1) / 2};
    const Coord2u dims = TrnGetDims(terrain);
    const Coord2u tile = {MathFloorToUnsigned((centre.x - m_mapRect.x0) / MAP_TILE_SIZE),
                          MathFloorToUnsigned((m_mapRect.y1 - centre.y) / MAP_TILE_SIZE)};
    if (tile.x >= dims.x || tile.y >= dims.y) return false;
    const HandleOwner<HGrTexture> light = TrnGetChunkTexture(terrain, tile);
    if (!light) return false;
    const HandleOwner<HGrMaterial> material = CreateMaterial(m_atlas, light);
    GrModelSetMaterial(cluster->model, material);
    return true;
}

void ZoneGrass::AddClusterModel(const Coord2i & coord, ZoneField * field, const TerrainRecord * terrain,
                                const Coord3f & eye, TArray<HGrModel> * models) {
    if (!std::exchange(m_isLoaded, true)) LoadModels();
    const u32 column = static_cast<u32>(coord.x) & m_indexMask, row = static_cast<u32>(coord.y) & m_indexMask;
    Cluster & cluster = m_clusters[row * (m_indexMask + 1) + column];
    if (cluster.coord.x != coord.x || cluster.coord.y != coord.y) {
        cluster = Cluster();
        cluster.coord = coord;
        BuildCluster(&cluster, field);
    }
    if (!cluster.model) return;
    if (!cluster.hasLight) cluster.hasLight = ApplyTerrainLight(&cluster, terrain);
    const u32 alpha = GetAlpha(coord, eye);
    if (std::exchange(cluster.alpha, alpha) != alpha) GrModelSetColor(cluster.model, alpha << 24 | 0xFFFFFF);
    models->Add(cluster.model);
}

// --- Wind -------------------------------------------------------------------------------------------

void ZoneGrass::UpdateWind(f32 seconds, f32 wind) {
    // Maximum displacement, as a fraction of the plant's height.
    constexpr f32 BEND_X = 0.22f, BEND_Y = 0.12f;
    constexpr f32 TURN = 6.2831853f;
    constexpr f32 SWAYS = 4;  // per turn; with one, plants seem to stand still in a breeze
    if (!m_hasPlants) return;
    m_windPhase = std::fmod(m_windPhase + seconds * wind, TURN);
    const auto setConstant = [](const char * name, const GrFloat4 & value) {
        GrDeviceSetMaterialConstant(GR_DEFAULT_DEVICE, GrMaterialConstantGetIndex(name), value);
    };
    setConstant("zoneWind", {{m_windPhase / TURN * SWAYS, BEND_X, BEND_Y, 0}});
    setConstant("zoneLight", {{1 / MAP_CHUNK_SIZE, -1 / MAP_CHUNK_SIZE, -m_mapRect.x0 / MAP_CHUNK_SIZE,
                               m_mapRect.y1 / MAP_CHUNK_SIZE}});
}
