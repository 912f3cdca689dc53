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

// --- The dome ---------------------------------------------------------------------------------------

// A wall as high as it is far away, and a roof on it. v counts down: the horizon has 1.
static HGrGeoset CreateDome() {
    struct Ring {
        f32 height, radius, v;
    };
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
        for (u32 i = 0; i < ENV_SIDES; ++i) {
            const Coord2f around = EnvSide(i);
            const f32 radius = ring.radius * ENV_FAR;
            vertices.Add({{radius * around.x, radius * around.y, -ring.height * ENV_FAR},
                          {1 - static_cast<f32>(i) / (ENV_SIDES - 1), ring.v}});
        }
    TArray<u16> indices;
    for (u32 ring = 0; ring + 1 < ArrayLength(RINGS); ++ring) EnvAddBand(&indices, ring * ENV_SIDES);
    return GrGeosetCreate({vertices.Count(), GR_FVF_POSITION | GR_FVF_TEXCOORDS(1), vertices.Data(),
                           indices.Count(), indices.Data()},
                          0);
}

void EnvSky::Build() {
    m_nothing = GrTextureCreateSolid(0);
    const GeosetOwner dome = CreateDome();
    const MaterialOwner none = GrMaterialCreateSolid(0);
    for (ModelOwner & each : m_domes) {
        each = GrModelCreate(dome, none);
        GrModelSetRenderGroup(each, RENDER_GROUP);
    }
}

// --- Pictures ---------------------------------------------------------------------------------------

static u32 FileIdOf(EnvFile file) { return file ? ExtractArchiveFileId(file) : 0; }

HGrTexture EnvSky::Find(EnvFile file) const {
    const u32 fileId = FileIdOf(file);
    for (const Picture & each : m_pictures)
        if (each.fileId == fileId) return each.texture;
    return m_nothing;
}

void EnvSky::Preload(const EnvSettings & settings) {
    for (const EnvFile file : {settings.rampTexture, settings.cloudTexture[0], settings.cloudTexture[1]}) {
        const u32 fileId = FileIdOf(file);
        bool isKnown = !fileId;
        for (const Picture & each : m_pictures) isKnown |= each.fileId == fileId;
        if (!isKnown) m_pictures.Add({fileId, GrTextureCreateFromFile(file, 0)});
    }
}

void EnvSky::ChooseMaterials() {
    const u32 count = selection.Count();
    HGrTexture sky[2 * ENV_SHOWN], clouds[ENV_SHOWN];
    m_hasClouds = false;
    for (u32 i = 0; i < count; ++i) {
        const EnvSettings & settings = *selection[i].settings;
        Preload(settings);
        sky[2 * i] = Find(settings.rampTexture);
        sky[2 * i + 1] = Find(settings.cloudTexture[0]);
        clouds[i] = Find(settings.cloudTexture[1]);
        m_hasClouds |= settings.cloudTexture[1] != nullptr;
    }
    const auto set = [](HGrModel dome, const GrBuiltinMaterial & data, u32 textures,
                        const HGrTexture * texture) {
        constexpr i32 SCROLL = 0;
        const MaterialOwner material =
            GrMaterialCreateFromData(data.bytes, data.data, textures, texture, 1, &SCROLL, SKY_FLAGS);
        if (material) GrModelSetMaterial(dome, material);
    };
    set(m_domes[DOME_SKY], count == 1 ? g_material_skyone : g_material_skytwo, 2 * count, sky);
    set(m_domes[DOME_CLOUDS], count == 1 ? g_material_skycloudsone : g_material_skycloudstwo, count, clouds);
}

// --- The sun ----------------------------------------------------------------------------------------

void EnvSky::BuildSun(const EnvSettings & settings, const Coord3f & sun) {
    constexpr f32 LARGEST = 25000;
    m_sunSize = settings.sunSize, m_sunTexture = settings.sunTexture, m_sunDirection = sun;
    m_sun.Close();
    if (!m_sunTexture || !m_sunSize) return;
    const f32 half = m_sunSize * LARGEST;
    const Coord3f up = -sun, centre = up * ENV_FAR;
    const Coord3f right = MathNormalizeCopy({up.y, -up.x, 0}) * half;
    const Coord3f top = MathNormalizeCopy(MathVecCross(right, up)) * half;
    const EnvVertex corners[] = {{centre - right + top, 0xFFFFFFFF, {0, 0}},
                                 {centre + right + top, 0xFFFFFFFF, {1, 0}},
                                 {centre - right - top, 0xFFFFFFFF, {0, 1}},
                                 {centre + right - top, 0xFFFFFFFF, {1, 1}}};
    static constexpr u16 INDICES[] = {0, 1, 2, 2, 1, 3};
    const GeosetOwner disc = GrGeosetCreate({4, ENV_VERTEX_FVF, corners, ArrayLength(INDICES), INDICES}, 0);
    const TextureOwner texture = GrTextureCreateFromFile(m_sunTexture, 0);
    constexpr u32 SORT = 4;
    const MaterialOwner material = GrMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA,
                                                    GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V, SKY_FLAGS, SORT);
    m_sun = GrModelCreate(disc, material);
    GrModelSetRenderGroup(m_sun, RENDER_GROUP);
}

// --- A frame ----------------------------------------------------------------------------------------

void EnvSky::Update(f32 seconds, const EnvSettings & settings, const Coord3f & sun) {
    constexpr f32 SLOWEST = 64 * PI;  // seconds a turn, at full speed
    if (!m_domes[DOME_SKY]) Build();
    if (settings.sunSize != m_sunSize || settings.sunTexture != m_sunTexture || !(sun == m_sunDirection))
        BuildSun(settings, sun);
    if (!VERIFY(selection.Count())) return;
    if (selection.Settle()) ChooseMaterials();
    for (u32 i = 0; i < DOMES; ++i) {
        m_turns[i] += seconds * settings.cloudScroll[i] / SLOWEST;
        m_turns[i] -= std::floor(m_turns[i]);
    }
}

void EnvSky::Render(const EnvSettings & settings, TArray<HGrModel> * models) {
    static const u32 s_haze = GrMaterialConstantGetIndex("skyHaze");
    constexpr f32 WITHOUT = 1e8f, MOST_SCALE = 0.95f;
    if (!m_domes[DOME_SKY]) return;
    const f32 reach = settings.hazeDistance;
    const f32 second = selection.Count() > 1 ? selection[1].weight : 0;
    for (u32 i = 0; i < DOMES; ++i) {
        const HGrModel dome = m_domes[i];
        if (i == DOME_CLOUDS && !m_hasClouds) continue;
        GrModelSetSubmodelConstant(dome, 0, s_haze,
                                   {{reach ? 1 / (reach * reach) : WITHOUT, settings.hazeOffset, 0, 0}});
        GrModelSetColor(dome, 0xFFFFFF | static_cast<u32>(second * 255) << 24);
        GrTransformPush(GR_TRANSFORM_TEXTURE);
        GrTransformIdentity(GR_TRANSFORM_TEXTURE);
        GrTransformTranslate(GR_TRANSFORM_TEXTURE, {m_turns[i], 0, 0});
        GrModelSetTexTransform(dome, 0);
        GrTransformPop(GR_TRANSFORM_TEXTURE);
        EnvSetModelTransform(dome, {},
                             i == DOME_SKY ? 1 : 0.5f + 0.5f * MathMin(settings.cloudDomeScale, MOST_SCALE));
        models->Add(dome);
    }
    if (!m_sun) return;
    EnvSetModelTransform(m_sun, {});
    models->Add(m_sun);
}
