/*
 * Draws the sky from two domes and a textured quad for the sun. The caller fills the selection,
 * then calls Update, which creates the domes on first use, rebuilds the sun when its inputs
 * change, and makes new dome materials only when the selected layers change. AddModels follows and
 * sets what varies by frame: haze, blend weight, scroll and scale. Update reduces the selection to
 * its heaviest layers, and AddModels relies on that order for the blend.
 */
#include "engine/map/environment/envsky.h"
#include "engine/gr/mat/grmatbuiltin.h"
#include "engine/gr/mat/grmatconst.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/environment/envshape.h"
#include <cmath>

GR_BUILTIN_MATERIAL(skyone);
GR_BUILTIN_MATERIAL(skytwo);
GR_BUILTIN_MATERIAL(skycloudsone);
GR_BUILTIN_MATERIAL(skycloudstwo);

constexpr u32 SKY_FLAGS = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG;
constexpr u32 RENDER_GROUP = 4;
constexpr f32 PI = 3.14159265f;

// --- Dome -------------------------------------------------------------------------------------------

// A cylinder as high as its radius, with a flat top. Texture coordinate v is 1 at the horizon and 0 at the zenith.
static HGrGeoset CreateDome() {
    struct Ring {
        f32 height, radius, v;
    };
    // Near the horizon v is 1 - height, so height 0.25 has v 0.75. On the flat top v is a quarter
    // of the radius: 0.25 at the edge, 0.125 halfway in.
    static constexpr Ring RINGS[] = {{0, 1, 1},
                                     {0.03125f, 1, 0.96875f},
                                     {0.0625f, 1, 0.9375f},
                                     {0.125f, 1, 0.875f},
                                     {0.25f, 1, 0.75f},
                                     {1, 1, 0.25f},
                                     {1, 0.5f, 0.125f},
                                     {1, 0.25f, 0.0625f},
                                     {1, 0.125f, 0.03125f},
                                     {1, 0.0625f, 0.0156f},
                                     {1, 0, 0.002f}};
    struct Vertex {
        Coord3f position;
        Coord2f texture;
    };
    TArray<Vertex> vertices;
    for (const Ring & ring : RINGS)
        for (u32 i = 0; i < ENV_RING_VERTICES; ++i) {
            const Coord2f direction = EnvRingDirection(i);
            const f32 radius = ring.radius * ENV_FAR;
            // Up is negative z. The last vertex of a ring repeats the first position but has u = 0
            // instead of 1, so the texture closes without a seam.
            vertices.Add({{radius * direction.x, radius * direction.y, -ring.height * ENV_FAR},
                          {1 - static_cast<f32>(i) / (ENV_RING_VERTICES - 1), ring.v}});
        }
    TArray<u16> indices;
    // 11 rings make 10 bands. Their 264 vertices fit the 16-bit indices.
    for (u32 ring = 0; ring + 1 < ArrayLength(RINGS); ++ring)
        EnvAddRingTriangles(&indices, ring * ENV_RING_VERTICES);
    return GrGeosetCreate({vertices.Count(), GR_FVF_POSITION | GR_FVF_TEXCOORDS(1), vertices.Data(),
                           indices.Count(), indices.Data()});
}

void EnvSky::BuildDomes() {
    m_placeholder = GrTextureCreateSolid(0);
    const GeosetOwner dome = CreateDome();
    const MaterialOwner emptyMaterial = GrMaterialCreateSolid(0);
    for (ModelOwner & domeModel : m_domes) {
        domeModel = GrModelCreate(dome, emptyMaterial);
        GrModelSetRenderGroup(domeModel, RENDER_GROUP);
    }
}

// --- Textures ---------------------------------------------------------------------------------------

static u32 GetFileId(EnvFile file) { return file ? ExtractArchiveFileId(file) : 0; }

HGrTexture EnvSky::FindTexture(EnvFile file) const {
    // A missing file has id 0, which is never cached, so it ends up with the transparent
    // placeholder.
    const u32 fileId = GetFileId(file);
    for (const CachedTexture & entry : m_textures)
        if (entry.fileId == fileId) return entry.texture;
    return m_placeholder;
}

// The cache is keyed by file id, so different names of one file share a texture. Entries stay
// until the sky is destroyed, which keeps the handles in the dome materials usable.
void EnvSky::PreloadTextures(const EnvSettings & settings) {
    for (const EnvFile file : {settings.rampTexture, settings.cloudTexture[0], settings.cloudTexture[1]}) {
        const u32 fileId = GetFileId(file);
        bool isLoaded = !fileId;
        for (const CachedTexture & entry : m_textures) isLoaded |= entry.fileId == fileId;
        if (!isLoaded) m_textures.Add({fileId, GrTextureCreateFromFile(file)});
    }
}

void EnvSky::UpdateDomeMaterials() {
    // The sky dome shows the colour ramp and the first clouds, the cloud dome the second clouds.
    const u32 count = selection.Count();
    // Sky textures are interleaved by layer: ramp 0, clouds 0, ramp 1, clouds 1.
    HGrTexture skyTextures[2 * ENV_MAX_LAYERS], cloudTextures[ENV_MAX_LAYERS];
    m_hasClouds = false;
    for (u32 i = 0; i < count; ++i) {
        const EnvSettings & settings = *selection[i].settings;
        PreloadTextures(settings);
        skyTextures[2 * i] = FindTexture(settings.rampTexture);
        skyTextures[2 * i + 1] = FindTexture(settings.cloudTexture[0]);
        cloudTextures[i] = FindTexture(settings.cloudTexture[1]);
        // One layer with second clouds is enough to show their dome. A layer without them
        // contributes the placeholder, so the clouds fade out in a blend.
        m_hasClouds |= settings.cloudTexture[1] != nullptr;
    }
    const auto setDomeMaterial = [](HGrModel dome, const GrBuiltinMaterial & builtin, u32 textureCount,
                                    const HGrTexture * textures) {
        constexpr i32 SCROLL_TRANSFORM = 0;
        const MaterialOwner material = GrMaterialCreateFromData(builtin.bytes, builtin.data, textureCount,
                                                                textures, 1, &SCROLL_TRANSFORM, SKY_FLAGS);
        // If creation fails, the dome keeps its previous material.
        if (material) GrModelSetMaterial(dome, material);
    };
    setDomeMaterial(m_domes[DOME_SKY], count == 1 ? g_material_skyone : g_material_skytwo, 2 * count,
                    skyTextures);
    setDomeMaterial(m_domes[DOME_CLOUDS], count == 1 ? g_material_skycloudsone : g_material_skycloudstwo,
                    count, cloudTextures);
}

// --- Sun --------------------------------------------------------------------------------------------

void EnvSky::BuildSun(const EnvSettings & settings, const Coord3f & sunDirection) {
    constexpr f32 MAX_HALF_SIZE = 25000;
    // Stored even if no sun is built below; otherwise Update would see a difference and come back
    // here every frame.
    m_sunSize = settings.sunSize, m_sunTexture = settings.sunTexture, m_sunDirection = sunDirection;
    m_sun.Close();
    if (!m_sunTexture || !m_sunSize) return;
    const f32 halfSize = m_sunSize * MAX_HALF_SIZE;
    // sunDirection is the way the light travels, so the sun stands on the opposite side.
    const Coord3f up = -sunDirection, centre = up * ENV_FAR;
    const Coord3f right = MathNormalizeCopy({up.y, -up.x, 0}) * halfSize;
    // Normalized again because right already has the length halfSize. A sunSize of 0.5 gives
    // 12500, a quad 25000 wide.
    const Coord3f top = MathNormalizeCopy(MathVecCross(right, up)) * halfSize;
    const EnvVertex corners[] = {{centre - right + top, 0xFFFFFFFF, {0, 0}},
                                 {centre + right + top, 0xFFFFFFFF, {1, 0}},
                                 {centre - right - top, 0xFFFFFFFF, {0, 1}},
                                 {centre + right - top, 0xFFFFFFFF, {1, 1}}};
    static constexpr u16 INDICES[] = {0, 1, 2, 2, 1, 3};
    const GeosetOwner quad = GrGeosetCreate({4, ENV_VERTEX_FVF, corners, ArrayLength(INDICES), INDICES});
    const TextureOwner texture = GrTextureCreateFromFile(m_sunTexture, 0);
    constexpr u32 SORT_ORDER = 4;
    const MaterialOwner material = GrMaterialCreate(
        texture, GR_TEXOP_BLEND_ALPHA, GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V, SKY_FLAGS, SORT_ORDER);
    m_sun = GrModelCreate(quad, material);
    GrModelSetRenderGroup(m_sun, RENDER_GROUP);
}

// --- Frame ------------------------------------------------------------------------------------------

void EnvSky::Update(f32 seconds, const EnvSettings & settings, const Coord3f & sunDirection) {
    constexpr f32 SECONDS_PER_TURN = 64 * PI;  // at full speed
    if (!m_domes[DOME_SKY]) BuildDomes();
    if (settings.sunSize != m_sunSize || settings.sunTexture != m_sunTexture ||
        !(sunDirection == m_sunDirection))
        BuildSun(settings, sunDirection);
    if (!VERIFY(selection.Count())) return;
    // Reports a change of layers, not of weights. Weights reach the domes through the model colour
    // in AddModels, so a gradual blend needs no new materials.
    const bool haveLayersChanged = selection.KeepHeaviestLayers();
    if (haveLayersChanged) UpdateDomeMaterials();
    for (u32 i = 0; i < DOMES; ++i) {
        m_scroll[i] += seconds * settings.cloudScroll[i] / SECONDS_PER_TURN;
        // Wraps into 0 to 1 for both directions: -0.1 becomes 0.9.
        m_scroll[i] -= std::floor(m_scroll[i]);
    }
}

void EnvSky::AddModels(const EnvSettings & settings, TArray<HGrModel> * models) {
    static const u32 s_hazeConstant = GrMaterialConstantGetIndex("skyHaze");
    constexpr f32 NO_HAZE = 1e8f, MAX_CLOUD_SCALE = 0.95f;
    if (!m_domes[DOME_SKY]) return;
    const f32 hazeDistance = settings.hazeDistance;
    const f32 secondLayerWeight = selection.Count() > 1 ? selection[1].weight : 0;
    for (u32 i = 0; i < DOMES; ++i) {
        const HGrModel dome = m_domes[i];
        if (i == DOME_CLOUDS && !m_hasClouds) continue;
        // The constant holds the inverse square of the distance: 0.5 gives 4. Distance 0 is
        // replaced by a huge factor to avoid a division by zero.
        GrModelSetSubmodelConstant(
            dome, 0, s_hazeConstant,
            {{hazeDistance ? 1 / (hazeDistance * hazeDistance) : NO_HAZE, settings.hazeOffset, 0, 0}});
        // The second layer's weight travels in the alpha byte: 0.25 becomes 63, and the colour
        // 0x3FFFFFFF.
        GrModelSetColor(dome, 0xFFFFFF | static_cast<u32>(secondLayerWeight * 255) << 24);
        GrTransformPush(GR_TRANSFORM_TEXTURE);
        GrTransformIdentity(GR_TRANSFORM_TEXTURE);
        GrTransformTranslate(GR_TRANSFORM_TEXTURE, {m_scroll[i], 0, 0});
        GrModelSetTexTransform(dome);
        GrTransformPop(GR_TRANSFORM_TEXTURE);
        // The scale of the cloud dome is at most 0.975, which keeps it inside the sky dome. A
        // setting of 0.4 gives 0.7.
        EnvSetModelTransform(
            dome, {}, i == DOME_SKY ? 1 : 0.5f + 0.5f * MathMin(settings.cloudDomeScale, MAX_CLOUD_SCALE));
        models->Add(dome);
    }
    if (!m_sun) return;
    EnvSetModelTransform(m_sun, {});
    models->Add(m_sun);
}
