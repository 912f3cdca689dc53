// Types of ground, textures of water, fireworks, and helpers for all maps.
#include "sandbox/content/maps/art.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/zones/zonedata.h"
#include "sandbox/builder/image.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/objects/files.h"
#include <algorithm>

// Surface types: determine footstep sounds and footprints.
constexpr u32 SURFACE_GRASS = 0x4, SURFACE_STONE = 0x8, SURFACE_DIRT = 0x10, SURFACE_SAND = 0x18,
              SURFACE_SNOW = 0x2C, SURFACE_ASH = 0x30;

const std::vector<MapGroundType> GROUNDS = {
    {TILE_SAND, SURFACE_SAND, 1},
    {TILE_PAVING, SURFACE_STONE | TRN_KIND_BARE, 2},
    {TILE_DIRT, SURFACE_DIRT | TRN_KIND_BARE, 3},
    {TILE_ROCK, SURFACE_STONE | TRN_KIND_BARE, 4},
    {TILE_DRY_GRASS, SURFACE_GRASS, 6},
    {TILE_GRASS, SURFACE_GRASS | TRN_KIND_PLANTED, 9},
    {TILE_ASH, SURFACE_ASH | TRN_KIND_BARE, 10},
    {TILE_SNOW, SURFACE_SNOW | TRN_KIND_BARE, 12},
    {TILE_SCREE, SURFACE_GRASS, 5},
    {TILE_HEATH, SURFACE_GRASS, 7},
    {TILE_MEADOW, SURFACE_GRASS | TRN_KIND_PLANTED, 8},
    {TILE_THAW, SURFACE_GRASS | TRN_KIND_BARE, 11},
};

f32 SlopeAt(f32 x, f32 y, const MapFile::HeightAt & height) {
    constexpr f32 STEP = 60;
    return std::hypot(height(x + STEP, y) - height(x - STEP, y), height(x, y + STEP) - height(x, y - STEP)) /
           (2 * STEP);
}

f32 GullyFactor(f32 x, f32 y) {
    const f32 bend = 220 * TerrainNoise(x, y, 900, 2, 37);
    return SmoothStep(0, 0.55f, std::fabs(TerrainNoise(x + bend, y - bend, 760, 2, 36)));
}

u32 NaturalGroundAt(f32 x, f32 y, f32 height, f32 slope) {
    const auto patches = [=](f32 size, u32 seed) { return RotatedTerrainNoise(x, y, size, 2, seed); };
    const f32 detail = patches(280, 35);  // varies from tile to tile, so that borders are irregular
    const f32 steepness = slope - 0.9f - 0.5f * patches(640, 31) - 0.2f * detail;
    if (steepness > 0.1f) return GROUND_ROCK;
    if (steepness > -0.12f) return GROUND_SCREE;
    const f32 dryness =
        0.75f * patches(2200, 22) + 0.15f * detail + 0.75f * SmoothStep(250, 1500, height) - 0.22f;
    return dryness > 0.45f   ? GROUND_HEATH
           : dryness > 0.15f ? GROUND_DRY_GRASS
           : dryness > -0.1f ? GROUND_MEADOW
                             : GROUND_GRASS;
}

std::vector<MapPlant> MakeMeadowPlants(f32 flowerDensity) {
    constexpr u32 PATCHES = 1;
    return {
        {.files = {PROP_GRASS}, .radius = 2, .density = 0.85f, .pattern = PATCHES, .flags = ZONE_ON_PLANTED},
        {.files = {PROP_GRASS}, .radius = 2, .density = 0.2f},
        {.files = {PROP_FLOWERS},
         .radius = 4,
         .density = flowerDensity,
         .flags = ZONE_ON_FLAT | ZONE_ALIGN_TO_SLOPE}};
}

MapWeather MakeNightWeather(const MapWeather & day) {
    MapWeather night = day;
    night.sky = SKY_NIGHT, night.clouds = SKY_STARS, night.sunDisc = 0;
    night.fogColor = {0.15f, 0.18f, 0.29f};
    night.fogStart = 2000, night.fogEnd = 14000;  // distant hills fade into the dark
    night.ambientColor = {0.58f, 0.66f, 0.95f, 0.72f};
    night.sunColor = {0.74f, 0.82f, 1, 0.68f};
    return night;
}

MapShore TraceShore(const Coord2f & centre, f32 fromDegrees, f32 toDegrees,
                    const MapFile::HeightAt & heightAt) {
    constexpr i32 POINTS = 72;
    constexpr f32 MIN_DISTANCE = 300, MAX_DISTANCE = 4000, STEP = 12;
    MapShore shore = {.isLoop = std::fabs(toDegrees - fromDegrees) >= 360, .texture = SHORE_SURF};
    const bool isLand = heightAt(centre.x, centre.y) > 0;
    for (i32 i = 0; i < POINTS; ++i) {
        const f32 angle =
            (fromDegrees + (toDegrees - fromDegrees) * static_cast<f32>(i) / POINTS) * 3.1415927f / 180;
        f32 distance = MIN_DISTANCE;
        const auto pointAt = [&] {
            return Coord2f{centre.x + std::sin(angle) * distance, centre.y + std::cos(angle) * distance};
        };
        while (distance < MAX_DISTANCE && (heightAt(pointAt().x, pointAt().y) > 0) == isLand)
            distance += STEP;
        shore.points.push_back(pointAt());
    }
    return shore;
}

std::function<Color(const Coord3f &)> MakeSkyReflection(const ReflectedSky & sky, const Color & landColor) {
    return [=](const Coord3f & direction) {
        const Color color = Mix(Mix(sky.low, sky.high, SmoothStep(0, 0.7f, -direction.z)), sky.glow,
                                std::pow(Clamp(-direction.x), 4.0f) * 0.8f);
        return Mix(landColor * (1 - 0.5f * Clamp(direction.z)), color,
                   SmoothStep(0.03f, -0.03f, direction.z));
    };
}

namespace {

void WriteWater() {
    const auto surf = [](f32 u, f32 v) {  // v: from the land to the sea
        const f32 edge = 0.28f + 0.22f * (FractalNoise(u, 0.3f, 6, 3, 41) - 0.5f);
        const f32 foam = SmoothStep(0, edge, v) * SmoothStep(edge + 0.5f, edge, v);
        const f32 holes = SmoothStep(0.30f, 0.55f, FractalNoise(u, v, 10, 3, 42) + 0.4f * foam);
        return Color{0.94f, 0.96f, 0.97f, foam * holes * SmoothStep(0, 0.04f, v)};
    };
    ImageWrite(SHORE_SURF, ImagePaint(256, 128, surf, IMAGE_NOT_DITHERED), IMAGE_MIPMAPPED);
    constexpr u32 RIPPLES = 32;
    for (u32 i = 0; i < RIPPLES; ++i) {  // an animated pattern that loops
        const f32 angle = static_cast<f32>(i) * 6.2831853f / RIPPLES;
        const auto ripples = [=](f32 u, f32 v) {
            const f32 firstNoise =
                FractalNoise(u + 0.06f * std::cos(angle), v + 0.06f * std::sin(angle), 5, 2, 61);
            const f32 secondNoise =
                FractalNoise(u - 0.06f * std::sin(angle), v + 0.06f * std::cos(angle), 6, 2, 63);
            return Color{1, 1, 1, 1} *
                   (0.42f + 0.30f * SmoothStep(0.12f, 0, std::fabs(firstNoise - secondNoise)));
        };
        ImageWrite(WATER_RIPPLES + i, ImagePaint(64, 64, ripples), IMAGE_MIPMAPPED);
    }
    const auto normal = [](f32 u, f32 v) {  // puddles are flat, the mud between them is not
        constexpr f32 STEP = 1 / 256.0f, SLOPE_SCALE = 8;
        const auto height = [](f32 x, f32 y) { return std::max(FractalNoise(x, y, 7, 4, 51), 0.46f); };
        return Color{0.5f + SLOPE_SCALE * (height(u + STEP, v) - height(u - STEP, v)),
                     0.5f + SLOPE_SCALE * (height(u, v + STEP) - height(u, v - STEP)), 1, 1};
    };
    ImageWrite(WET_GROUND, ImagePaint(256, 256, normal), IMAGE_MIPMAPPED);
    ImageWrite(WATER_PATTERN,
               ImagePaint(256, 256,
                          [](f32 u, f32 v) {
                              const f32 foam = std::fabs(FractalNoise(u, v, 6, 4, 31) - 0.5f);
                              return Color{0.62f, 0.70f, 0.74f, 1} *
                                     (0.55f + 0.5f * SmoothStep(0.09f, 0, foam));
                          }),
               IMAGE_MIPMAPPED);
}

void WriteFireworks() {
    const auto writeSpark = [](u32 fileId, f32 core, f32 glow, u32 rays, f32 smoke) {
        ImageWrite(fileId,
                   ImagePaint(
                       64, 64,
                       [=](f32 u, f32 v) {
                           const f32 x = u - 0.5f, y = v - 0.5f, distance = std::hypot(x, y) * 2;
                           const f32 angle = std::atan2(y, x) * static_cast<f32>(rays);
                           const f32 ray = rays ? 0.5f + 0.5f * std::cos(angle) : 1;
                           const f32 body = SmoothStep(core, core / 2, distance) +
                                            glow * ray * std::pow(Clamp(1 - distance), 2.2f);
                           const f32 brightness = Clamp(body * Mix(1, FractalNoise(u, v, 4, 3, 8), smoke));
                           return Color{brightness, brightness, brightness, brightness};
                       },
                       IMAGE_NOT_DITHERED),
                   IMAGE_MIPMAPPED);
    };
    // radius of the core, strength of the glow, rays, density of the smoke
    writeSpark(SPARK_FLASH, 0.10f, 0.9f, 0, 0);
    writeSpark(SPARK_BALL, 0.22f, 0.5f, 6, 0);
    writeSpark(SPARK_SMOKE, 0.05f, 0.8f, 0, 1);
    writeSpark(SPARK_STAR, 0.12f, 0.8f, 4, 0);
}

}  // namespace

void WriteTerrainTextures() {
    WriteGroundTiles(), WriteSkyTextures(), WriteWater();
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    WriteFireworks();
    ContentSetDownloadTime(DOWNLOAD_ON_DEMAND);
}
