/*
 * Simulates and draws the map's water, a disc whose material combines waves, a reflection, a
 * pattern and noise. MapWaterUpdate comes first in a frame: it stores the parameters, moves the
 * surface and the scroll offsets, and recreates the reflection texture and model where needed. Its
 * result tells whether the reflection can be seen, in which case MapWaterRenderReflection can fill
 * the texture. MapWaterAddModel then passes the stored state to the model. Setters for textures
 * only close the model, which leaves the work to the next update.
 */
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

constexpr f32 TWO_PI = 6.2831853f;
constexpr u32 NOISE_LAYERS = 32;  // textures that animate calm water

struct MapWater {
    MapFileNames noiseNames;  // NOISE_LAYERS names, or none
    u32 quality = 0;          // of reflections
    MapFileName pattern = {}, perturb = {};
    MapWaterParams params = {};
    Coord3f sunDirection = {0, 0, 1};
    u32 sunColor = 0;

    f32 swellPhases[3] = {};  // of three waves
    f32 surfaceZ = 0;
    Coord2f perturbScroll = {}, patternScroll = {};
    bool isVisible = true;

    Coord2u reflectionDims = {};
    TextureOwner reflection;
    ModelOwner model;
    MaterialOwner materials[NOISE_LAYERS + 1];  // one per noise layer, and one without
    u32 currentMaterial = NOISE_LAYERS;
    f32 noisePhase = 0;
};

// --- Creation ---------------------------------------------------------------------------------------

MapWater * MapWaterCreateDefault() { return new MapWater; }

MapWater * MapWaterLoad(MsReader data, const MapFileNames & names) {
    constexpr u32 VERSION = 1;
    auto * water = new MapWater;
    // Reading from empty data can't pass the check below, so this default survives. Data with a
    // different version leaves the quality at 0.
    if (data.IsAtEnd()) water->quality = 1;  // the default of maps without this data
    const u32 version = data.Get<u32>();
    const bool isHighQuality = data.Get<u8>();
    if (version == VERSION && data.IsGood()) water->quality = isHighQuality;
    // Takes either all NOISE_LAYERS names or none, so the other functions only need to test
    // whether the list is empty.
    for (u32 i = 0; i < NOISE_LAYERS && names.Count() >= NOISE_LAYERS; ++i)
        water->noiseNames.Add(ExtractArchiveFileId(names[i]));
    return water;
}

void MapWaterDestroy(MapWater * water) { delete water; }

void MapWaterSetReflectQuality(MapWater * water, u32 quality) { water->quality = quality ? 1 : 0; }

// Compares resolved paths rather than names, so setting the same file again costs no rebuild. A
// null name or one without a file id gives an empty path, for which CreateModel uses a built-in
// texture.
static void SetTextureName(MapWater * water, MapFileName * name, const char16_t * newName) {
    const u32 fileId = newName ? ExtractArchiveFileId(newName) : 0;
    MapFileName path = {};
    if (fileId) FileIdToPath(fileId, path.path);
    if (!StrCmp(path.path, name->path)) return;  // a different name for the same file
    *name = path;
    // The next update recreates the model.
    water->model.Close();
}
void MapWaterSetPatternTexture(MapWater * water, const char16_t * name) {
    SetTextureName(water, &water->pattern, name);
}
void MapWaterSetPerturbTexture(MapWater * water, const char16_t * name) {
    SetTextureName(water, &water->perturb, name);
}

// Creates a reflection texture with the screen's size, or half of it at low quality, rounded to powers of two.
// Returns true if the texture was replaced.
static bool ResizeReflectionIfNeeded(MapWater * water) {
    constexpr u32 MIN_VIDEO_MEMORY = 0x4000000;
    // Overwrites the stored quality, so the request for high quality is lost on such devices.
    if (GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_VIDEO_MEMORY) < MIN_VIDEO_MEMORY) water->quality = 0;
    const u32 width = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CX),
              height = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CY);
    Coord2u dims = {4, 4};
    // Halving a side of 2 still leaves 1. Smaller screens, such as one without an area, get the 4
    // x 4 default.
    if (width >= 2 && height >= 2) {
        const u32 shift = water->quality ? 0 : 1;
        // A screen of 1920 x 1080 gives 1024 x 512, or 512 x 256 at low quality. The next two
        // lines make the texture no taller than wide, and at most 8 times as wide as high.
        dims = {std::min(std::bit_floor(width), 1024u) >> shift,
                std::min(std::bit_floor(height), 512u) >> shift};
        dims.y = std::min(dims.y, dims.x);
        dims.x = std::min(dims.x, 8 * dims.y);
    }
    if (water->reflection && dims == water->reflectionDims) return false;
    water->reflectionDims = dims;
    water->reflection = GrTextureCreateOcclusionQueryTarget(dims);
    const HGrTexture textures[] = {water->reflection};
    GrDevicePreloadTextures(GR_DEFAULT_DEVICE, 1, textures);
    return true;
}

static void CreateModel(MapWater * water) {
    constexpr u32 GREY = 0xFF808080, RENDER_GROUP = 7;
    const auto &pattern = water->pattern.path, &perturb = water->perturb.path;
    const TextureOwner perturbTexture = perturb[0] ? GrTextureCreateFromFile(perturb) : WaterCreateWaves();
    const TextureOwner patternTexture =
        pattern[0] ? GrTextureCreateFromFile(pattern) : GrTextureCreateSolid(GR_WHITE);
    // The materials differ only in their noise texture, so animating calm water means switching
    // materials. The last one has plain grey instead of noise and is also created when there are
    // no noise names.
    for (u32 i = 0; i <= NOISE_LAYERS; ++i) {
        if (i < NOISE_LAYERS && !water->noiseNames.Count()) continue;
        const TextureOwner noise =
            i < NOISE_LAYERS ? GrTextureCreateFromFile(water->noiseNames[i]) : GrTextureCreateSolid(GREY);
        // The order must match the texture indices in MapWaterAddModel, which sets a transform for
        // each.
        const HGrTexture textures[] = {perturbTexture, water->reflection, patternTexture, noise};
        constexpr i32 TRANSFORMS[] = {0, 1, 2, 3};
        water->materials[i] = GrMaterialCreateFromData(
            g_material_waterfull.bytes, g_material_waterfull.data, ArrayLength(textures), textures,
            ArrayLength(TRANSFORMS), TRANSFORMS, GR_MATERIAL_DISABLE_CULLING);
    }
    const GeosetOwner disc = WaterCreateDisc(water->params.farDistance);
    // Uses the current material because UpdateNoiseLayer only sets one when the index changes.
    water->model = GrModelCreate(disc, water->materials[water->currentMaterial]);
    GrModelSetRenderGroup(water->model, RENDER_GROUP);
}

// --- Frame ------------------------------------------------------------------------------------------

static void AdvanceScroll(Coord2f * offset, const Coord2f & wind, f32 distance) {
    *offset = {offset->x + wind.x * distance, offset->y + wind.y * distance};
    *offset = {offset->x - std::floor(offset->x), offset->y - std::floor(offset->y)};
}

// Calm water without perturbation and fresnel effect is animated by noise layers.
static void UpdateNoiseLayer(MapWater * water, f32 seconds) {
    constexpr f32 CYCLE_SECONDS = 3;  // for a cycle of all layers
    constexpr u32 PLAIN_MATERIAL = NOISE_LAYERS;
    const MapWaterParams & params = water->params;
    // The comparisons are negated as a whole, so calm water needs both values at 0 or below, and a
    // pattern scale for the noise to use.
    const bool isCalm = !(params.perturbStrength > 0 || params.fresnel > 0) && params.patternScale != 0;
    // Advances by 32 / 3, or about 10.7, layers per second. The remainder stays below
    // NOISE_LAYERS, so the index taken from it never reaches the plain material.
    water->noisePhase =
        std::fmod(water->noisePhase + seconds * NOISE_LAYERS / CYCLE_SECONDS, f32{NOISE_LAYERS});
    const u32 material =
        isCalm && water->noiseNames.Count() ? static_cast<u32>(water->noisePhase) : PLAIN_MATERIAL;
    if (std::exchange(water->currentMaterial, material) != material)
        GrModelSetMaterial(water->model, water->materials[material]);
}

u32 MapWaterUpdate(MapWater * water, f32 seconds, const Coord3f &, const Coord3f & sunDirection, u32 sunColor,
                   const MapWaterParams & params) {
    static constexpr f32 SWELL_SPEEDS[] = {2.327106f, 0.933609f, 0.286120f},
                         SWELL_AMPLITUDES[] = {0.25f, 0.5f, 0.75f};
    constexpr f32 PERTURB_SPEED = 0.01f, PATTERN_SPEED = 0.02f, HIDDEN_Z = 1e6f;
    f32 swell = 0;
    for (u32 i = 0; i < 3; ++i) {
        // Wrapping by a full turn doesn't change the sine, and keeps the phase small enough to
        // stay precise.
        water->swellPhases[i] = std::fmod(water->swellPhases[i] + seconds * SWELL_SPEEDS[i], TWO_PI);
        swell += SWELL_AMPLITUDES[i] * std::sin(water->swellPhases[i]);
    }
    // Negative z is up, hence the minus before the height. The amplitudes add up to 1.5, so the
    // surface moves by at most 3 * waveHeight either way: height 100 and waveHeight 2 keep z
    // between -106 and -94.
    water->surfaceZ = 2 * swell * params.waveHeight - params.height;

    // Must precede the assignment of params, which would hide the difference. The disc is built
    // for one farDistance and can't be adjusted later.
    if (params.farDistance != water->params.farDistance) water->model.Close();
    water->params = params, water->sunDirection = sunDirection, water->sunColor = sunColor;
    // The size check comes first so that it runs on every update. A replaced reflection needs a
    // new model too, since the materials were created with the old texture.
    if (GrDeviceIsCreated() && (ResizeReflectionIfNeeded(water) || !water->model)) CreateModel(water);
    if (water->model) UpdateNoiseLayer(water, seconds);
    AdvanceScroll(&water->perturbScroll, params.wind, params.perturbSpeed * seconds * PERTURB_SPEED);
    // The minus sign makes the pattern drift against the waves.
    AdvanceScroll(&water->patternScroll, params.wind, -params.patternSpeed * seconds * PATTERN_SPEED);

    const u32 absorptionAlpha = params.absorptionColor >> 24, surfaceAlpha = params.surfaceColor >> 24;
    water->isVisible = absorptionAlpha || surfaceAlpha;
    // Positive z is down, so this puts the surface far below for callers of MapWaterGetSurface.
    if (!water->isVisible) water->surfaceZ = HIDDEN_Z;
    // A surface colour with full alpha covers the reflection, so there is no need to render it.
    const bool showsReflection = absorptionAlpha && surfaceAlpha != 255;
    return showsReflection;
}

f32 MapWaterGetSurface(const MapWater * water) { return water->surfaceZ; }
// Asks the occlusion query of the reflection texture. The isVisible member is a different matter:
// it only tells whether the colours have any opacity.
bool MapWaterIsVisible(const MapWater * water) {
    return water->reflection && GrTextureIsVisible(water->reflection);
}

// Maps a repeating texture to the world, in the space of the sky's view, or in eye space.
static void SetTexTransform(HGrModel model, u32 index, const Coord3f & eye, f32 scale, const Coord2f & scroll,
                            bool isInEyeSpace = false) {
    // Drops whole repeats of the texture, which can't be seen, to keep the offset small and
    // precise. With scale 0.00025, position 5000 gives 1.25 and thus 0.25, before the scroll is
    // added.
    const auto offset = [=](f32 position, f32 scrolled) {
        return std::fmod(position * scale, 1.0f) + scrolled;
    };
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    GrTransformLoad(GR_TRANSFORM_TEXTURE, GrMatrixFromRows({{scale, 0, 0, offset(eye.x, scroll.x)},
                                                            {0, scale, 0, offset(eye.y, scroll.y)},
                                                            {0, 0, scale, 0}}));
    if (isInEyeSpace) GrTransformMultiplyInverseView(GR_TRANSFORM_TEXTURE);
    GrModelSetTexTransform(model, index);
    GrTransformPop(GR_TRANSFORM_TEXTURE);
}

// Maps eye space to the reflection texture, which is upside down.
static void SetReflectionTransform(HGrModel model, u32 index) {
    // The third row passes the depth on as divisor. After the division, a point in the centre of
    // the view lands at 0.5, and one where x / depth equals extent.x lands at 1, the edge of the
    // texture.
    const Coord2f extent = GrTransformViewExtent();
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    GrTransformLoad(
        GR_TRANSFORM_TEXTURE,
        GrMatrixFromRows({{0.5f / extent.x, 0, 0.5f, 0}, {0, 0.5f / extent.y, 0.5f, 0}, {0, 0, 1, 0}}));
    GrModelSetTexTransform(model, index);
    GrTransformPop(GR_TRANSFORM_TEXTURE);
}

static void SetConstants(const MapWater & water, const Coord3f & eye) {
    const MapWaterParams & params = water.params;
    const auto setConstant = [&](const char * name, const Coord3f & xyz, f32 w) {
        GrModelSetSubmodelConstant(water.model, 0, GrMaterialConstantGetIndex(name),
                                   {{xyz.x, xyz.y, xyz.z, w}});
    };
    constexpr f32 WAVE_SLOPE = 0.3f, REFLECTION_DISTORTION = 0.12f, WAVE_DETAIL_DISTANCE = 1500,
                  HIGHLIGHT_EXPONENT = 90, MIN_HIGHLIGHT_SIZE = 0.05f;
    // Reflectivity when looking straight down: for fresnel 0, and from DEEP_FRESNEL on.
    constexpr f32 SHALLOW_REFLECTIVITY = 0.5f, DEEP_REFLECTIVITY = 0.04f, DEEP_FRESNEL = 0.25f;
    const f32 strength = std::clamp(params.perturbStrength, 0.0f, 4.0f);
    // The lower limit prevents a division by zero and caps the exponent below at 90 / 0.05 = 1800.
    const f32 size = std::max(params.highlightSize, MIN_HIGHLIGHT_SIZE);
    const Coord2f scroll = water.perturbScroll;
    setConstant("waterAbsorption", EnvUnpackColor(params.absorptionColor),
                static_cast<f32>(params.absorptionColor >> 24) / 255);
    setConstant("waterPattern", EnvUnpackColor(params.surfaceColor),
                static_cast<f32>(params.surfaceColor >> 24) / 255);
    setConstant("waterWaves", {WAVE_SLOPE * strength, REFLECTION_DISTORTION, scroll.x * 3}, scroll.y * 3);
    // Blends between the two reflectivities: fresnel 0.125 gives depth 0.5 and a reflectivity of
    // 0.27.
    const f32 depth = std::clamp(params.fresnel / DEEP_FRESNEL, 0.0f, 1.0f);
    setConstant("waterFresnel",
                {params.fresnel, HIGHLIGHT_EXPONENT / size,
                 SHALLOW_REFLECTIVITY + (DEEP_REFLECTIVITY - SHALLOW_REFLECTIVITY) * depth},
                0);
    setConstant("waterEye", {0, 0, eye.z}, WAVE_DETAIL_DISTANCE);
    const Coord3f & sun = water.sunDirection;
    // Negated to point from the water to the sun, as sunDirection is the way the light travels.
    setConstant("waterSun", {-sun.x, -sun.y, -sun.z}, 0);
    const Coord3f color = EnvUnpackColor(water.sunColor);
    setConstant("waterSunColor",
                {color.x * params.specular, color.y * params.specular, color.z * params.specular},
                params.specular);
}

void MapWaterAddModel(MapWater * water, const Coord3f & eye, TArray<HGrModel> * models) {
    constexpr f32 PERTURB_SCALE = 0.00025f, PATTERN_SCALE = 0.0005f;
    // The model exists only after an update with a graphics device.
    if (!water->isVisible || !VERIFY(water->model)) return;
    constexpr u32 WAVES = 0, REFLECTION = 1, PATTERN = 2, NOISE = 3;  // textures, each with its transform
    const HGrModel model = water->model;
    SetTexTransform(model, WAVES, eye, water->params.perturbScale * PERTURB_SCALE, water->perturbScroll);
    SetReflectionTransform(model, REFLECTION);
    // Pattern and noise share scale and scroll, but the noise is mapped from eye space.
    for (const u32 index : {PATTERN, NOISE})
        SetTexTransform(model, index, eye, water->params.patternScale * PATTERN_SCALE, water->patternScroll,
                        index == NOISE);
    SetConstants(*water, eye);
    GrModelSetColor(model, water->params.absorptionColor);
    EnvSetModelTransform(model, {0, 0, water->surfaceZ});
    models->Add(model);
}

// Needs surfaceZ from the update of the same frame for the clip plane. With the surface at z =
// -100, everything up to z = -99 is kept. Only depth is cleared, so old colours remain wherever
// the models draw nothing.
void MapWaterRenderReflection(MapWater * water, const TArray<HGrModel> & models) {
    if (!water->reflection) return;
    // Keeps what is above the water, and one unit below it.
    const GrFloat4 surfacePlane = {{0, 0, -1, water->surfaceZ + 1}};
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, water->reflection);
    GrDeviceSetClipPlanes(GR_DEFAULT_DEVICE, 1, &surfacePlane);
    GrDeviceClear(GR_DEFAULT_DEVICE, DDI_CLEAR_DEPTH);
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, models.Count(), models.Data());
    // Both the target and the clip plane are device state, and would affect whatever is drawn next
    // if they weren't reset.
    GrDeviceSetRenderTarget(GR_DEFAULT_DEVICE, nullptr);
    GrDeviceSetClipPlanes(GR_DEFAULT_DEVICE, 0, nullptr);  // removes the plane
}
