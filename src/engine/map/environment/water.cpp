#include "engine/map/environment/water.h"
#include "base/rtl/str.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/mat/grmatbuiltin.h"
#include "engine/gr/mat/grmatconst.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/environment/envshape.h"
#include "engine/map/environment/waterart.h"
#include <bit>
#include <cmath>

GR_BUILTIN_MATERIAL(waterfull);

constexpr f32 TURN = 6.2831853f;
constexpr u32 RIPPLES = 32;  // pictures of what moves on water that lies still

struct MapWater {
    MapFileNames ripples;  // all or none
    u32 quality = 0;       // of what is mirrored
    MapFileName pattern = {}, perturb = {};
    MapWaterLook look = {};
    Coord3f sunDirection = {0, 0, 1};
    u32 sunColor = 0;

    f32 phases[3] = {};  // of the swell
    f32 surfaceZ = 0;
    Coord2f perturbDrift = {}, patternDrift = {};
    bool isVisible = true;

    Coord2u mirrorDims = {};
    TextureOwner mirror;
    ModelOwner model;
    MaterialOwner materials[RIPPLES + 1];  // one a picture, and one without
    u32 shown = RIPPLES;
    f32 ripple = 0;
};

// --- Making -----------------------------------------------------------------------------------------

MapWater * MapWaterCreateDefault() { return new MapWater; }

MapWater * MapWaterLoad(MsReader data, const MapFileNames & names) {
    constexpr u32 VERSION = 1;
    auto * water = new MapWater;
    if (data.IsAtEnd()) water->quality = 1;
    const u32 version = data.Get<u32>();
    const bool isFine = data.Get<u8>();
    if (version == VERSION && data.IsGood()) water->quality = isFine;
    for (u32 i = 0; i < RIPPLES && names.Count() >= RIPPLES; ++i)
        water->ripples.Add(ExtractArchiveFileId(names[i]));
    return water;
}

void MapWaterDestroy(MapWater * water) { delete water; }

void MapWaterSetReflectQuality(MapWater * water, u32 quality) { water->quality = quality ? 1 : 0; }

// The next update makes the model anew.
static void SetName(MapWater * water, MapFileName * name, const char16_t * wanted) {
    const u32 fileId = wanted ? ExtractArchiveFileId(wanted) : 0;
    MapFileName path = {};
    if (fileId) FileIdToPath(fileId, path.path);
    if (!StrCmp(path.path, name->path)) return;  // another entry of the same file
    *name = path;
    water->model.Close();
}
void MapWaterSetPatternTexture(MapWater * water, const char16_t * name) {
    SetName(water, &water->pattern, name);
}
void MapWaterSetPerturbTexture(MapWater * water, const char16_t * name) {
    SetName(water, &water->perturb, name);
}

// Half the screen's size, or all of it where the map asks for that, in powers of two. True: it is another texture than before.
static bool PrepareMirror(MapWater * water) {
    constexpr u32 LEAST_MEMORY = 0x4000000;
    if (GrDeviceGetMetric(nullptr, GR_METRIC_VIDEO_MEMORY) < LEAST_MEMORY) water->quality = 0;
    const u32 width = GrDeviceGetMetric(nullptr, GR_METRIC_CX),
              height = GrDeviceGetMetric(nullptr, GR_METRIC_CY);
    Coord2u dims = {4, 4};
    if (width >= 2 && height >= 2) {
        const u32 less = water->quality ? 0 : 1;
        dims = {std::min(std::bit_floor(width), 1024u) >> less,
                std::min(std::bit_floor(height), 512u) >> less};
        dims.y = std::min(dims.y, dims.x);
        dims.x = std::min(dims.x, 8 * dims.y);
    }
    if (water->mirror && dims == water->mirrorDims) return false;
    water->mirrorDims = dims;
    water->mirror = GrTextureCreateOcclusionQueryTarget(dims);
    const HGrTexture textures[] = {water->mirror};
    GrDevicePreloadTextures(nullptr, 1, textures);
    return true;
}

static void CreateModel(MapWater * water) {
    constexpr u32 WHITE = 0xFFFFFFFF, GREY = 0xFF808080, RENDER_GROUP = 7;
    const auto &pattern = water->pattern.path, &perturb = water->perturb.path;
    const TextureOwner waves = perturb[0] ? GrTextureCreateFromFile(perturb, 0) : WaterCreateWaves();
    const TextureOwner floating =
        pattern[0] ? GrTextureCreateFromFile(pattern, 0) : GrTextureCreateSolid(WHITE);
    for (u32 i = 0; i <= RIPPLES; ++i) {
        if (i < RIPPLES && !water->ripples.Count()) continue;
        const TextureOwner ripples =
            i < RIPPLES ? GrTextureCreateFromFile(water->ripples[i], 0) : GrTextureCreateSolid(GREY);
        const HGrTexture textures[] = {waves, water->mirror, floating, ripples};
        constexpr i32 TRANSFORMS[] = {0, 1, 2, 3};
        water->materials[i] = GrMaterialCreateFromData(
            g_material_waterfull.bytes, g_material_waterfull.data, ArrayLength(textures), textures,
            ArrayLength(TRANSFORMS), TRANSFORMS, GR_MATERIAL_DISABLE_CULLING);
    }
    const GeosetOwner disc = WaterCreateDisc(water->look.farDistance);
    water->model = GrModelCreate(disc, water->materials[water->shown]);
    GrModelSetRenderGroup(water->model, RENDER_GROUP);
}

// --- A frame ----------------------------------------------------------------------------------------

static void Drift(Coord2f * at, const Coord2f & wind, f32 way) {
    *at = {at->x + wind.x * way, at->y + wind.y * way};
    *at = {at->x - std::floor(at->x), at->y - std::floor(at->y)};
}

// Where there are neither waves nor a view into the depth, the surface moves by itself.
static void ShowRipples(MapWater * water, f32 seconds) {
    constexpr f32 SECONDS = 3;  // for all of them
    const MapWaterLook & look = water->look;
    const bool isStill = !(look.perturbStrength > 0 || look.fresnel > 0) && look.patternScale != 0;
    water->ripple = std::fmod(water->ripple + seconds * RIPPLES / SECONDS, f32{RIPPLES});
    const u32 wanted = isStill && water->ripples.Count() ? static_cast<u32>(water->ripple) : RIPPLES;
    if (std::exchange(water->shown, wanted) != wanted)
        GrModelSetMaterial(water->model, water->materials[wanted]);
}

u32 MapWaterUpdate(MapWater * water, f32 seconds, const Coord3f &, const Coord3f & sunDirection, u32 sunColor,
                   const MapWaterLook & look) {
    static constexpr f32 SPEEDS[] = {2.327106f, 0.933609f, 0.286120f}, SHARES[] = {0.25f, 0.5f, 0.75f};
    constexpr f32 PERTURB_SPEED = 0.01f, PATTERN_SPEED = 0.02f, NONE_Z = 1e6f;
    f32 swell = 0;
    for (u32 i = 0; i < 3; ++i) {
        water->phases[i] = std::fmod(water->phases[i] + seconds * SPEEDS[i], TURN);
        swell += SHARES[i] * std::sin(water->phases[i]);
    }
    water->surfaceZ = 2 * swell * look.waveHeight - look.height;

    if (look.farDistance != water->look.farDistance) water->model.Close();
    water->look = look, water->sunDirection = sunDirection, water->sunColor = sunColor;
    if (GrDeviceIsCreated() && (PrepareMirror(water) || !water->model)) CreateModel(water);
    if (water->model) ShowRipples(water, seconds);
    Drift(&water->perturbDrift, look.wind, look.perturbSpeed * seconds * PERTURB_SPEED);
    Drift(&water->patternDrift, look.wind, -look.patternSpeed * seconds * PATTERN_SPEED);

    const u32 hides = look.absorptionColor >> 24, floats = look.surfaceColor >> 24;
    water->isVisible = hides || floats;
    if (!water->isVisible) water->surfaceZ = NONE_Z;
    return hides && floats != 255;
}

f32 MapWaterGetSurface(const MapWater * water) { return water->surfaceZ; }
bool MapWaterIsVisible(const MapWater * water) { return water->mirror && GrTextureIsVisible(water->mirror); }

// Which place of a repeating picture lies where, in the space of the sky's view; or of the eye.
static void SetPlace(HGrModel model, u32 index, const Coord3f & eye, f32 scale, const Coord2f & drift,
                     bool isFromEye = false) {
    const auto offset = [=](f32 at, f32 by) { return std::fmod(at * scale, 1.0f) + by; };
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    GrTransformLoad(GR_TRANSFORM_TEXTURE, GrMatrixFromRows({{scale, 0, 0, offset(eye.x, drift.x)},
                                                            {0, scale, 0, offset(eye.y, drift.y)},
                                                            {0, 0, scale, 0}}));
    if (isFromEye) GrTransformMultiplyInverseView(GR_TRANSFORM_TEXTURE);
    GrModelSetTexTransform(model, index);
    GrTransformPop(GR_TRANSFORM_TEXTURE);
}

// From the eye's space to the mirrored picture, which stands on its head.
static void SetMirror(HGrModel model, u32 index) {
    const Coord2f extent = GrTransformViewExtent();
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    GrTransformLoad(
        GR_TRANSFORM_TEXTURE,
        GrMatrixFromRows({{0.5f / extent.x, 0, 0.5f, 0}, {0, 0.5f / extent.y, 0.5f, 0}, {0, 0, 1, 0}}));
    GrModelSetTexTransform(model, index);
    GrTransformPop(GR_TRANSFORM_TEXTURE);
}

static void SetConstants(const MapWater & water, const Coord3f & eye) {
    const MapWaterLook & look = water.look;
    const auto set = [&](const char * name, const Coord3f & xyz, f32 w) {
        GrModelSetSubmodelConstant(water.model, 0, GrMaterialConstantGetIndex(name),
                                   {{xyz.x, xyz.y, xyz.z, w}});
    };
    constexpr f32 STEEP = 0.3f, BEND = 0.12f, CLEAR_WAVES = 1500, NARROW = 90, LEAST_SIZE = 0.05f;
    constexpr f32 EVEN_MIRROR = 0.5f, DEEP_MIRROR = 0.04f, DEEP = 0.25f;  // from this fresnel on
    const f32 strength = std::clamp(look.perturbStrength, 0.0f, 4.0f);
    const f32 size = std::max(look.highlightSize, LEAST_SIZE);
    const Coord2f drift = water.perturbDrift;
    set("waterAbsorption", EnvUnpackColor(look.absorptionColor),
        static_cast<f32>(look.absorptionColor >> 24) / 255);
    set("waterPattern", EnvUnpackColor(look.surfaceColor), static_cast<f32>(look.surfaceColor >> 24) / 255);
    set("waterWaves", {STEEP * strength, BEND, drift.x * 3}, drift.y * 3);
    const f32 depth = std::clamp(look.fresnel / DEEP, 0.0f, 1.0f);
    set("waterFresnel", {look.fresnel, NARROW / size, EVEN_MIRROR + (DEEP_MIRROR - EVEN_MIRROR) * depth}, 0);
    set("waterEye", {0, 0, eye.z}, CLEAR_WAVES);
    const Coord3f & sun = water.sunDirection;
    set("waterSun", {-sun.x, -sun.y, -sun.z}, 0);
    const Coord3f color = EnvUnpackColor(water.sunColor);
    set("waterSunColor", {color.x * look.specular, color.y * look.specular, color.z * look.specular},
        look.specular);
}

void MapWaterAddModel(MapWater * water, const Coord3f & eye, TArray<HGrModel> * models) {
    constexpr f32 PERTURB_SCALE = 0.00025f, PATTERN_SCALE = 0.0005f;
    if (!water->isVisible || !VERIFY(water->model)) return;
    const HGrModel model = water->model;
    SetPlace(model, 0, eye, water->look.perturbScale * PERTURB_SCALE, water->perturbDrift);
    SetMirror(model, 1);
    for (const u32 index : {2, 3})
        SetPlace(model, index, eye, water->look.patternScale * PATTERN_SCALE, water->patternDrift,
                 index == 3);
    SetConstants(*water, eye);
    GrModelSetColor(model, water->look.absorptionColor);
    EnvSetModelTransform(model, {0, 0, water->surfaceZ});
    models->Add(model);
}

void MapWaterRenderReflection(MapWater * water, const TArray<HGrModel> & models) {
    if (!water->mirror) return;
    const GrFloat4 above = {{0, 0, -1, water->surfaceZ + 1}};
    GrDeviceSetRenderTarget(nullptr, water->mirror, true);
    GrDeviceSetClipPlanes(nullptr, 1, &above);
    GrDeviceClear(nullptr, DDI_CLEAR_DEPTH, 0);
    GrDeviceDrawModels(nullptr, models.Count(), models.Data(), 0);
    GrDeviceSetRenderTarget(nullptr, nullptr, true);
    GrDeviceSetClipPlanes(nullptr, 0, nullptr);
}
