// art.h - shared by all maps: types of ground, skies, shores, vegetation.
#pragma once
#include "sandbox/builder/map/mapfile.h"
#include "sandbox/content/maps/townprops.h"

void WriteTerrainTextures();
void WriteGroundTiles();
void WriteSkyTextures();
// renderImages: called with the finished map, to render its images
void WriteWildsMap(const std::function<void(const MapFile &)> & renderImages);
void WriteFellsMap(const std::function<void(const MapFile &)> & renderImages);
void WriteDownsMap(const std::function<void(const MapFile &)> & renderImages);
void WriteMoleMap(const std::function<void(const MapFile &)> & renderImages);
void WriteIsleMap(const std::function<void(const MapFile &)> & renderImages);

enum Ground : u32 {
    GROUND_SAND,
    GROUND_PAVING,
    GROUND_DIRT,
    GROUND_ROCK,
    GROUND_DRY_GRASS,
    GROUND_GRASS,
    GROUND_ASH,
    GROUND_SNOW,
    // Transitions between them.
    GROUND_SCREE,
    GROUND_HEATH,
    GROUND_MEADOW,
    GROUND_THAW,
};
extern const std::vector<MapGroundType> GROUNDS;

// Fractal noise from -1 to 1, with features of about `size` units.
inline f32 TerrainNoise(f32 x, f32 y, f32 size, u32 octaves, u32 seed) {
    f32 sum = 0, weight = 1, total = 0;
    for (u32 i = 0; i < octaves; ++i, size /= 2, total += weight, weight /= 2)
        sum += weight * (2 * Noise(x / size + 512, y / size + 512, 1024, seed + i) - 1);
    return sum / total;
}

// The same noise, rotated: unrotated it would follow the rows of tiles.
inline f32 RotatedTerrainNoise(f32 x, f32 y, f32 size, u32 octaves, u32 seed) {
    return TerrainNoise(0.8f * x + 0.6f * y, 0.8f * y - 0.6f * x, size, octaves, seed);
}

// Colours that water reflects. The sun is in the west.
struct ReflectedSky {
    Color high, low, glow;
};
constexpr ReflectedSky REFLECTED_MORNING = {{0.22f, 0.40f, 0.66f}, {0.66f, 0.72f, 0.76f}, {1, 0.95f, 0.80f}},
                       REFLECTED_MARSH = {
                           {0.34f, 0.44f, 0.47f}, {0.56f, 0.62f, 0.58f}, {0.80f, 0.82f, 0.70f}};
std::function<Color(const Coord3f &)> MakeSkyReflection(const ReflectedSky & sky, const Color & landColor);

// Weather of the same map at night. Dark, but bright enough to see fights.
MapWeather MakeNightWeather(const MapWeather & day);

// Traces the shore around a point, either on land or in a lake, between two directions in degrees. The water must be on
// the left: go clockwise around land, and counterclockwise around a lake.
MapShore TraceShore(const Coord2f & centre, f32 fromDegrees, f32 toDegrees,
                    const MapFile::HeightAt & heightAt);

// Keeps plants away from the chest that the game server puts there.
inline bool IsNearChest(f32 x, f32 y, u32 mapFile) {
    const Coord2f chest = TownGetPlace(mapFile, PLACE_CHEST).point;
    return std::hypot(chest.x - x, chest.y - y) < 60;
}

f32 SlopeAt(f32 x, f32 y, const MapFile::HeightAt & height);
// 0 in the beds of streams on slopes, 1 between them
f32 GullyFactor(f32 x, f32 y);
// Chooses the ground from grass in valleys over heath to rock. Adjacent types look similar.
u32 NaturalGroundAt(f32 x, f32 y, f32 height, f32 slope);

// Grass with flowers, denser on green ground.
std::vector<MapPlant> MakeMeadowPlants(f32 flowerDensity);
