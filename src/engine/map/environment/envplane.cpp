#include "engine/map/environment/envplane.h"
#include "base/rtl/log.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/environment/envshape.h"
#include "engine/map/terrain/terrain.h"
#include <bit>
#include <vector>

constexpr f32 PLANE_RADIUS = 28072, PLANE_SIZE = 2 * PLANE_RADIUS;

static HGrGeoset CreateDisc() {
    constexpr u32 RINGS = 7;
    TArray<EnvVertex> vertices;
    for (u32 ring = 0; ring < RINGS; ++ring) {
        const f32 radius = static_cast<f32>(ring) / (RINGS - 1);
        const u32 alpha = static_cast<u32>((1 - radius * radius) * 255);
        for (u32 i = 0; i < ENV_RING_VERTICES; ++i) {
            const Coord2f direction = EnvRingDirection(i),
                          point = {direction.x * radius, direction.y * radius};
            vertices.Add({{point.x * PLANE_RADIUS, point.y * PLANE_RADIUS, 0},
                          0xFFFFFF | alpha << 24,
                          {point.x / 2, point.y / 2}});
        }
    }
    TArray<u16> indices;
    for (u32 ring = 0; ring + 1 < RINGS; ++ring) EnvAddRingTriangles(&indices, ring * ENV_RING_VERTICES);
    return GrGeosetCreate(
        {vertices.Count(), ENV_VERTEX_FVF, vertices.Data(), indices.Count(), indices.Data()});
}

// --- Terrain masks ----------------------------------------------------------------------------------

static HGrTexture CreateMaskTexture(const TerrainRecord * terrain, f32 height, f32 fadeBand) {
    const GrRectu vertexRect = TrnGetVertexRect(terrain);
    const u32 columns = vertexRect.x1 - vertexRect.x0, rows = vertexRect.y1 - vertexRect.y0;
    const Coord2u dims = {std::max(4u, std::bit_ceil(columns) / 2), std::max(4u, std::bit_ceil(rows) / 2)};
    const u32 levels = GrImageCalcLevelCount(dims);
    const f32 fadeHeight = 2 * fadeBand * height, fadeStart = height - fadeHeight;
    const ImgBits bits = GrImageAlloc(GR_FORMAT_A8, dims, levels);
    TTileGridIter<const f32> heights = TrnHeights(terrain, vertexRect);  // z, which points down
    for (u32 y = 0; y < dims.y; ++y) {
        for (u32 x = 0; x < dims.x; ++x) {
            heights.Seek(vertexRect.x0 + x * columns / dims.x, vertexRect.y0 + y * rows / dims.y);
            const f32 opacity =
                fadeHeight > 0 ? 1 - (-*heights - fadeStart) / fadeHeight : -*heights <= height;
            bits[0][y * dims.x + x] = static_cast<u8>(std::clamp(opacity, 0.0f, 1.0f) * 255);
        }
    }
    constexpr u32 FILLED_LEVELS = 1;
    constexpr f32 SHARPNESS = 0;
    GrImageBuildMips(bits, IMG_NO_PALETTE, GR_FORMAT_A8, dims, FILLED_LEVELS, levels, SHARPNESS);
    return GrTextureCreate(bits, GR_FORMAT_A8, dims, levels, GR_TEXTURE_TRANSFER_OWNERSHIP);
}

void EnvPlane::AddTerrainMask(const TerrainRecord * terrain, const EnvSettings & settings) {
    if (!settings.planeTexture || !settings.planeFadeBand) return;
    for (u32 i = 0; i < m_maskCount; ++i)
        if (m_masks[i].height == settings.planeHeight) return;
    if (m_maskCount == MAX_MASKS)
        return LogMsg(LOG_INFO, "Maps can have a maximum of %u cloud alpha textures.", MAX_MASKS);
    m_masks[m_maskCount++] = {settings.planeHeight,
                              CreateMaskTexture(terrain, settings.planeHeight, settings.planeFadeBand)};
}

// --- Materials --------------------------------------------------------------------------------------

constexpr u32 CLOUD_TRANSFORM = 0, MASK_TRANSFORM = 1;  // indices of texture transforms

// Multiplies the opacity of the clouds by that of the disc's vertices, the terrain mask (may be null) and the model.
static HGrMaterial CreateMaterial(HGrTexture clouds, HGrTexture mask) {
    constexpr u32 TEXTURE_ARGS = GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA;
    constexpr u32 MASK_FLAGS = GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V | GR_TEXFLAG_TRANSFORM;
    constexpr u32 MATERIAL_FLAGS = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_DISABLE_CULLING, SORT_ORDER = 8;
    std::vector<GrMaterialStage> stages = {{TEXTURE_ARGS | GR_STAGE_VERTEX_ALPHA, clouds, GR_TEXOP_MODULATE,
                                            GR_TEXOP_MODULATE, GR_TEXFLAG_TRANSFORM}};
    if (mask)
        stages.push_back({.texArg = TEXTURE_ARGS,
                          .texture = mask,
                          .texColorOp = GR_TEXOP_KEEP,
                          .texAlphaOp = GR_TEXOP_MODULATE,
                          .texFlags = MASK_FLAGS,
                          .texTransform = MASK_TRANSFORM});
    stages.push_back({GR_STAGE_CONSTANT_ALPHA, nullptr, GR_TEXOP_KEEP, GR_TEXOP_MODULATE});
    return GrMaterialCreateStages(stages, GR_TEXOP_BLEND_ALPHA, MATERIAL_FLAGS, SORT_ORDER);
}

void EnvPlane::RebuildModels() {
    constexpr u32 RENDER_GROUP = 4;
    if (!m_disc) m_disc = CreateDisc();
    for (u32 i = 0; i < ENV_MAX_LAYERS; ++i) {
        const EnvSettings * settings = i < selection.Count() ? selection[i].settings : nullptr;
        m_models[i].Close();
        if (!settings || !settings->planeTexture) continue;
        HGrTexture mask = nullptr;
        for (u32 j = 0; j < m_maskCount; ++j)
            if (m_masks[j].height == settings->planeHeight) mask = m_masks[j].texture;
        const TextureOwner clouds = GrTextureCreateFromFile(settings->planeTexture);
        const MaterialOwner material = CreateMaterial(clouds, mask);
        if (!material) continue;
        m_models[i] = GrModelCreate(m_disc, material);
        GrModelSetRenderGroup(m_models[i], RENDER_GROUP);
    }
}

// --- Frame ------------------------------------------------------------------------------------------

void EnvPlane::Update(f32 seconds, const Coord3f & windDirection) {
    constexpr f32 TEXTURES_PER_SECOND = 0.01f;  // drift at full speed
    const bool haveLayersChanged = selection.KeepHeaviestLayers();
    if (haveLayersChanged) RebuildModels();
    f32 distance = 0;
    for (u32 i = 0; i < selection.Count(); ++i)
        distance += selection[i].weight * selection[i].settings->planeSpeed;
    distance *= seconds * TEXTURES_PER_SECOND;
    m_drift = {m_drift.x + distance * windDirection.x, m_drift.y + distance * windDirection.y};
}

static void SetTexTransform(HGrModel model, u32 index, const Coord2f & scale, const Coord2f & offset) {
    const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
    GrTransformScaleTranslate(GR_TRANSFORM_TEXTURE, {scale.x, scale.y, 0}, {offset.x, offset.y, 0});
    GrModelSetTexTransform(model, index);
}

void EnvPlane::AddModels(const Rect2f & mapRect, const Coord3f & eye, TArray<HGrModel> * models) {
    constexpr f32 FADE_DISTANCE = 500;  // the layer fades while the camera approaches its height
    const f32 width = mapRect.x1 - mapRect.x0, height = mapRect.y1 - mapRect.y0;
    for (u32 i = 0; i < selection.Count(); ++i) {
        const HGrModel model = m_models[i];
        if (!model) continue;
        const EnvSettings & settings = *selection[i].settings;
        const f32 heightFade = std::min(1.0f, std::abs(-eye.z - settings.planeHeight) / FADE_DISTANCE);
        const f32 opacity = heightFade * heightFade * settings.planeOpacity * selection[i].weight;
        const u32 alpha = static_cast<u32>(std::clamp(opacity, 0.0f, 1.0f) * 255);
        if (!alpha) return;  // an invisible layer also hides the lighter one
        const f32 tiling = settings.planeTiling;
        SetTexTransform(
            model, CLOUD_TRANSFORM, {tiling, tiling},
            {tiling * (eye.x / PLANE_SIZE + m_drift.x), tiling * (eye.y / PLANE_SIZE + m_drift.y)});
        SetTexTransform(model, MASK_TRANSFORM, {PLANE_SIZE / width, -PLANE_SIZE / height},
                        {(eye.x - mapRect.x0) / width, 1 - (eye.y - mapRect.y0) / height});
        GrModelSetColor(model, 0xFFFFFF | alpha << 24);
        EnvSetModelTransform(model, {0, 0, -settings.planeHeight});
        models->Add(model);
    }
}
