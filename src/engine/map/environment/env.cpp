/*
 * Blends the settings of a map around the camera and passes them on to the device, water, wind and
 * post-processing. Three levels of settings are involved: global as loaded, effectiveGlobal, which
 * adds the night look of fireworks, and current, the blend of the last update. EnvUpdate blends
 * the regions near the focus over effectiveGlobal, compares the result with current to find what
 * has to be sent again, and stores it there at the end. EnvRender and most queries read current,
 * so they show the state of the last update. Whatever changes global settings or fireworks has to
 * call ResetEffectiveSettings.
 */
#include "engine/map/environment/env.h"
#include "base/rtl/log.h"
#include "engine/gr/core/grdev.h"
#include "engine/map/environment/envmix.h"
#include "engine/map/environment/envrecord.h"
#include "engine/map/environment/envshape.h"
#include "engine/map/terrain/terrain.h"
#include "engine/model/model.h"
#include "engine/model/post/postproc.h"
#include "engine/services/polygon.h"
#include <cmath>

// Shared by all environments. Each one copies it in EnvUpdate and notices there that it has
// changed.
static f32 s_distanceScale = 1;

static void ApplyFog(const Environment & env, const EnvSettings & settings) {
    // The colour is made opaque. Only the end of the fog moves with the distance scale: at scale
    // 2, fog from 1000 to 5000 reaches from 1000 to 10000.
    GrDeviceSetFog(GR_DEFAULT_DEVICE, settings.fogColor | 0xFF000000, settings.fogStart,
                   settings.fogEnd * env.distanceScale);
}
static void ApplyHaze(const EnvSettings & settings) {
    GrDeviceSetHaze(GR_DEFAULT_DEVICE, -settings.hazeStart, -settings.hazeEnd);
}

// --- Creation ---------------------------------------------------------------------------------------

static Environment * CreateEnvironment(const Rect2f & rect, EnvData && data, const TerrainRecord * terrain,
                                       MapWater * water) {
    constexpr u32 TILES_PER_CELL = 16;
    auto * env = new Environment(rect, data.global);
    env->names = std::move(data.names);
    env->regions = std::move(data.regions);
    env->tags = std::move(data.tags);
    // Has to be set before ApplyFog below, which multiplies by it.
    env->distanceScale = s_distanceScale;
    if (terrain) {
        env->plane.AddTerrainMask(terrain, env->global);
        for (const auto & region : env->regions)
            if (region->overrides & ENV_GROUP_PLANE) env->plane.AddTerrainMask(terrain, region->settings);
    }
    env->sky.PreloadTextures(env->global);
    PartitionCreate(&env->partition, rect, TILES_PER_CELL);
    // Disabled regions are left out of the partition, so blending never meets them. They stay in
    // env->regions because tags refer to regions by index.
    for (const auto & region : env->regions) {
        if (region->overrides & ENV_GROUP_SKY) env->sky.PreloadTextures(region->settings);
        if (!region->isDisabled)
            PartitionUpdateCircle(&env->partition, &region->entry, region->centre,
                                  std::sqrt(region->outerRadiusSq));
    }
    if (water && env->global.patternTexture) MapWaterSetPatternTexture(water, env->global.patternTexture);
    if (water && env->global.perturbTexture) MapWaterSetPerturbTexture(water, env->global.perturbTexture);
    // EnvUpdate sends fog and haze only when they change, so the initial values have to be sent
    // here.
    ApplyFog(*env, env->global);
    ApplyHaze(env->global);
    return env;
}

Environment * EnvCreateDefault(const Rect2f & mapRect) {
    return CreateEnvironment(mapRect, {}, nullptr, nullptr);
}

Environment * EnvLoad(const Rect2f & mapRect, MsReader data, const MapFileNames & names,
                      TerrainRecord * terrain, MapWater * water) {
    EnvData envData;
    return EnvRead(data, names, &envData) ? CreateEnvironment(mapRect, std::move(envData), terrain, water)
                                          : nullptr;
}

void EnvDestroy(Environment * environment) {
    if (!environment) return;
    delete environment;
    // Fog, haze and post-processing are global state that outlives the environment, so they are
    // reset for whatever is drawn next.
    GrDeviceSetFog(GR_DEFAULT_DEVICE, 0, 0, 0);  // no fog
    GrDeviceSetHaze(GR_DEFAULT_DEVICE, 0, 0);
    PostProcReset();
}

// --- Blending ---------------------------------------------------------------------------------------

// Returns 0 to 1, or a negative number outside the region.
static f32 GetRegionWeight(const EnvRegion & region, const Coord2f & point) {
    constexpr f32 OUTSIDE_REGION = -1;
    const u32 cornerCount = static_cast<u32>(region.corners.size());
    // A region without corners is a circle, otherwise it is a polygon. The partition only knows
    // the outer circle of either, so the exact test happens here.
    if (!cornerCount) {
        const f32 x = point.x - region.centre.x, y = point.y - region.centre.y, distanceSq = x * x + y * y;
        // Written as a negation so that a NaN distance counts as outside.
        if (!(distanceSq <= region.outerRadiusSq)) return OUTSIDE_REGION;
        const f32 fadeRangeSq = region.outerRadiusSq - region.innerRadiusSq;
        // The weight falls linearly with the squared distance. With radii 100 and 200, a point at
        // 150 gets (40000 - 22500) / 30000 = 0.58. Equal radii leave no range to fade over, and
        // the test avoids the division by zero.
        return distanceSq < region.innerRadiusSq || !(fadeRangeSq > 0)
                   ? 1
                   : (region.outerRadiusSq - distanceSq) / fadeRangeSq;
    }
    if (!MathPointInPolygon(point, cornerCount, region.corners.data())) return OUTSIDE_REGION;
    f32 weight = 1;
    // In a polygon the weight grows with the squared distance to the nearest edge. With an inner
    // radius of 100, a point 50 inside gets 2500 / 10000 = 0.25, and from 100 on it gets 1. An
    // inner radius of 0 means no fade.
    for (u32 i = 0; region.innerRadiusSq > 0 && i < cornerCount; ++i) {
        const Coord2f &a = region.corners[i], &b = region.corners[(i + 1) % cornerCount];
        // Equal neighbours, such as a first corner repeated at the end, form no edge and are
        // skipped.
        if (!(a == b)) weight = std::min(weight, MathDistSqPointSegment2(point, a, b) / region.innerRadiusSq);
    }
    return weight;
}

static EnvSettings BlendSettingsAt(Environment * env, const Coord2f & point) {
    constexpr f32 QUERY_SIZE = 16;
    // Starts from effectiveGlobal rather than global, so that the night look of fireworks shows
    // wherever no region overrides it.
    EnvMix mix(env->effectiveGlobal);
    EnvSelection &planeLayers = env->plane.selection, &skyLayers = env->sky.selection;
    // The selections belong to the environment and would otherwise still hold the layers of the
    // last update.
    planeLayers.Clear(), skyLayers.Clear();
    const PartitionRect cells =
        PartitionGetCellRect(env->partition, {point.x, point.y, point.x + QUERY_SIZE, point.y + QUERY_SIZE});
    PartitionQueryCells(env->partition, cells, [&](PartitionEntry * entry) {
        const EnvRegion & region = *PartitionOwner(entry, &EnvRegion::entry);
        const f32 weight = GetRegionWeight(region, point);
        if (!(weight >= 0)) return;  // the point is outside the region
        mix.Add(region.settings, region.overrides, weight);
        // A region that does not override the group still adds its weight, but with the global
        // settings. This way the weights of the layers add up like those of the mix.
        planeLayers.Add(region.overrides & ENV_GROUP_PLANE ? &region.settings : &env->effectiveGlobal,
                        weight);
        skyLayers.Add(region.overrides & ENV_GROUP_SKY ? &region.settings : &env->effectiveGlobal, weight);
    });
    // The global settings fill what the regions leave: a single region with weight 0.3 leaves 0.7
    // for them.
    if (mix.Weight() < 1) {
        planeLayers.Add(&env->effectiveGlobal, 1 - mix.Weight());
        skyLayers.Add(&env->effectiveGlobal, 1 - mix.Weight());
    }
    return mix.BuildResult();
}

// --- Frame ------------------------------------------------------------------------------------------

static void UpdateWind(Environment * env, f32 seconds, const EnvSettings & settings) {
    constexpr f32 UNITS_PER_METRE = 40;
    const EnvSettings & previous = env->current;
    // The clock is 0 until the first update, so the wind is set once even if the settings equal
    // the previous ones.
    const bool isUnchanged = settings.windAzimuth == previous.windAzimuth &&
                             settings.windElevation == previous.windElevation &&
                             settings.windStrength == previous.windStrength &&
                             settings.windGust == previous.windGust && env->windClock > 0;
    // Steady wind needs no further work, but gusts change its direction on every update.
    if (isUnchanged && !(settings.windGust > 0)) return;
    env->windClock += seconds + 1e-6f;  // above 0 after the first update
    // The frequencies have no common factor, so the gusts do not seem to repeat.
    const Coord3f gustDirection =
        MathNormalizeCopy({static_cast<f32>(std::sin(2.223 * env->windClock)),
                           static_cast<f32>(std::sin(3.223 * env->windClock + 0.1243123)), 0});
    const f32 horizontalLength = std::cos(settings.windElevation);
    const Coord3f direction = {horizontalLength * std::cos(settings.windAzimuth),
                               horizontalLength * std::sin(settings.windAzimuth),
                               std::sin(settings.windElevation)};
    // Stored without the gust. Clouds and water use this steady direction; only the models get the
    // gusty one below.
    env->windDirection = direction;
    // A gust value of 0 keeps the steady direction, 1 replaces it with the gust direction.
    // Normalizing afterwards makes the speed depend on windStrength alone: 400 gives 400 / 40 =
    // 10.
    const Coord3f wind = MathNormalizeCopy(MathLerp3(direction, gustDirection, settings.windGust));
    const f32 strength = settings.windStrength / UNITS_PER_METRE;
    ModelSetWind({wind.x * strength, wind.y * strength, wind.z * strength});
}

static void UpdateWater(Environment * env, MapWater * water, f32 seconds, const Coord3f & focus,
                        const EnvSettings & settings) {
    // Compares with the last update, so this has to run before EnvUpdate overwrites env->current.
    if (settings.patternTexture != env->current.patternTexture)
        MapWaterSetPatternTexture(water, settings.patternTexture);
    if (settings.perturbTexture != env->current.perturbTexture)
        MapWaterSetPerturbTexture(water, settings.perturbTexture);
    const Coord3f & wind = env->windDirection;
    const f32 length = std::hypot(wind.x, wind.y);
    MapWaterParams params = settings.water;
    params.farDistance = ENV_FAR;
    // The water needs a horizontal unit vector. Wind that blows straight up or down has no
    // horizontal part, so the x axis stands in and the division by zero is avoided.
    params.wind = length > 0 ? Coord2f{wind.x / length, wind.y / length} : Coord2f{1, 0};
    u32 sunColor = 0;
    // Scales each colour channel on its own and caps it, so that it cannot spill into the next
    // one. At intensity 1.5, 128 becomes 192, while 192 would become 288 and is cut to 255. Alpha
    // stays 0.
    for (u32 shift = 0; shift < 24; shift += 8)
        sunColor |= std::min(MathRoundToUnsigned(static_cast<f32>(settings.sunColor >> shift & 0xFF) *
                                                 settings.sunIntensity),
                             255u)
                    << shift;
    env->waterState = MapWaterUpdate(water, seconds, focus, env->light.SunDirection(), sunColor, params);
}

void EnvUpdate(Environment * env, MapWater * water, f32 seconds, const Coord3f & focus,
               const Coord3f & viewDirection) {
    if (!VERIFY(env)) return;
    if (env->fireworks) env->fireworks->Update(seconds, viewDirection);
    // previous is a reference to env->current, not a copy. It shows the last update only until the
    // assignment at the end.
    const EnvSettings settings = BlendSettingsAt(env, {focus.x, focus.y}), &previous = env->current;
    PostProcSetBloom(settings.bloom, POST_BLOOM_ADD);
    PostProcSetColorBase(settings.tintAmount, settings.tintColor, settings.saturation);
    PostProcUpdate(seconds);

    // exchange stores the new scale and returns the old one for the comparison. ApplyFog therefore
    // already sees the new scale.
    const bool isScaleChanged = std::exchange(env->distanceScale, s_distanceScale) != s_distanceScale;
    if (isScaleChanged || settings.fogColor != previous.fogColor || settings.fogStart != previous.fogStart ||
        settings.fogEnd != previous.fogEnd)
        ApplyFog(*env, settings);
    if (settings.hazeStart != previous.hazeStart || settings.hazeEnd != previous.hazeEnd) ApplyHaze(settings);
    // The order matters from here on: the wind sets the direction for the plane and the water, and
    // the light sets the sun direction for the sky and the water.
    UpdateWind(env, seconds, settings);
    env->plane.Update(seconds, env->windDirection);
    env->light.Update(viewDirection, previous, settings);
    env->sky.Update(seconds, settings, env->light.SunDirection());
    if (water) UpdateWater(env, water, seconds, focus, settings);
    // Has to come last, since the steps above look for changes by comparing with the old values.
    env->current = settings;
}

void EnvRender(Environment * env, const Coord3f & eye, TArray<HGrModel> * models) {
    env->plane.AddModels(env->mapRect, eye, models);
    env->sky.AddModels(env->current, models);
    if (env->fireworks) env->fireworks->AddModels(models);
}

// --- Changes by the game ----------------------------------------------------------------------------

static void ResetEffectiveSettings(Environment * env) {
    // Starting again from global removes an earlier night look, so the same function serves the
    // start and the end of fireworks.
    env->effectiveGlobal = env->global;
    if (env->fireworks) {
        EnvSettings & nightSettings = env->effectiveGlobal;
        nightSettings.ambientColor = 0xFF697476, nightSettings.ambientIntensity = 0.2f;
        nightSettings.sunColor = 0xFF767FFF, nightSettings.sunIntensity = 0.896094f;
        nightSettings.fogColor = 0xFF000000;
        nightSettings.hazeDistance = 1, nightSettings.sunSize = 0, nightSettings.bloom = 0.6f;
        nightSettings.cloudTexture[0] = nightSettings.cloudTexture[1] = nullptr;
        // Without a night sky file, the map's own ramp texture remains.
        if (env->nightSky.path[0]) nightSettings.rampTexture = env->nightSky.path;
    }
    env->plane.Invalidate();
    env->sky.Invalidate();
}

void EnvFade(Environment * env, u32 fromTag, u32 toTag, f32) {
    const auto findTag = [env](u32 id) {
        for (const EnvTag & tag : env->tags)
            if (tag.id == id) return &tag;
        return static_cast<const EnvTag *>(nullptr);
    };
    // An index beyond the regions stands for the global settings.
    const auto getSettings = [env](u32 regionIndex) {
        return regionIndex < env->regions.size() ? &env->regions[regionIndex]->settings : &env->global;
    };
    // An unknown source tag is allowed and means the global settings, but without a known target
    // nothing is changed.
    const EnvTag *from = findTag(fromTag), *to = findTag(toTag);
    if (!to) return LogMsg(LOG_ERROR, "EnvFade() could not find tagged environment %u", toTag);
    // The old environment takes over the settings of the new one.
    if (from != to) *getSettings(from ? from->region : ENV_GLOBAL) = *getSettings(to->region);
    // effectiveGlobal is a copy, so it has to be rebuilt in case the global settings were the ones
    // replaced.
    ResetEffectiveSettings(env);
}

void EnvFireworksStart(Environment * env, const MapFireworks & params) {
    // A second start is ignored while a show is running.
    if (env->fireworks) return;
    env->fireworks = std::make_unique<EnvFireworks>(params);
    const u32 skyFileId = params.skyTexture ? ExtractArchiveFileId(params.skyTexture) : 0;
    // Clears the path of an earlier show, which would otherwise be used again if this one names no
    // sky texture.
    env->nightSky = {};
    if (skyFileId) FileIdToPath(skyFileId, env->nightSky.path);
    ResetEffectiveSettings(env);
}

void EnvFireworksStop(Environment * env) {
    // Has to happen before the reset below, which chooses the night look by whether fireworks
    // exist.
    env->fireworks.reset();
    ResetEffectiveSettings(env);
}

void EnvSetDistanceScale(f32 scale) {
    constexpr f32 MIN_SCALE = 0.1f;
    // NaN fails the comparison and gives the minimum, too.
    s_distanceScale = scale > MIN_SCALE ? scale : MIN_SCALE;
}

// --- Queries ----------------------------------------------------------------------------------------

MapEnvLight EnvGetLight(const Environment * env, MapLightKind kind) {
    // Local light is the blend of the last update. Other kinds get the global light without any
    // regions, but with the night colours during fireworks.
    const EnvSettings & settings = kind == MAP_LIGHT_LOCAL ? env->current : env->effectiveGlobal;
    return {.ambientColor = settings.ambientColor,
            .ambientIntensity = settings.ambientIntensity,
            .sunColor = settings.sunColor,
            .sunIntensity = settings.sunIntensity,
            .sunAngle = settings.sunAngle};
}
Coord3f EnvGetSunDirection(const Environment * env) { return env->light.SunDirection(); }
u32 EnvGetFogColor(const Environment * env) { return env->current.fogColor; }
f32 EnvGetFarDistance(const Environment * env) {
    // With an increased view distance, objects appear beyond the end of the fog.
    constexpr f32 EXTRA_SCALE = 0.5f;
    // Uses the scale of the last update, which matches the fog on the device. With fog ending at
    // 10000, scale 1 gives 10000 and scale 2 gives 25000.
    const f32 scale = env->distanceScale;
    return env->current.fogEnd * (scale > 1 ? scale + EXTRA_SCALE : scale);
}
f32 EnvGetWindStrength(const Environment * env) {
    constexpr f32 MAX_STRENGTH = 800;
    return env->current.windStrength / MAX_STRENGTH;
}
f32 EnvGetWaterHeight(const Environment * env) { return env->current.water.height; }
u32 EnvGetWaterTechnique(const Environment * env) { return env->current.technique; }
u32 EnvGetWaterFlags(const Environment * env) { return env->current.waterFlags; }
u32 EnvGetWaterState(const Environment * env) { return env->waterState; }
void EnvSelectLightZone(Environment * env, u32 zone) { env->light.SelectZone(zone); }
