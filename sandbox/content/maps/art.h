// art.h - what all maps are painted with.
#pragma once
#include "sandbox/builder/map/mapfile.h"
#include "sandbox/content/maps/townthings.h"

void SpriteWrite();
void SkyWrite();
// paint: receives the finished map, for all images of it
void WildsWrite(const std::function<void(const MapFile &)> & paint);
void FellsWrite(const std::function<void(const MapFile &)> & paint);
void MoleWrite(const std::function<void(const MapFile &)> & paint);
void IsleWrite(const std::function<void(const MapFile &)> & paint);

enum Ground : u32 {
    GROUND_SAND,
    GROUND_PAVING,
    GROUND_DIRT,
    GROUND_ROCK,
    GROUND_DRY_GRASS,
    GROUND_GRASS,
    GROUND_ASH,
    GROUND_SNOW,
    // Between them
    GROUND_SCREE,
    GROUND_HEATH,
    GROUND_MEADOW,
    GROUND_THAW,
};
extern const std::vector<MapGroundType> GROUNDS;

// Hills and lumps, -1 to 1, about one every `size` units.
inline f32 Hills(f32 x, f32 y, f32 size, u32 octaves, u32 seed) {
    f32 sum = 0, weight = 1, total = 0;
    for (u32 i = 0; i < octaves; ++i, size /= 2, total += weight, weight /= 2)
        sum += weight * (2 * Noise(x / size + 512, y / size + 512, 1024, seed + i) - 1);
    return sum / total;
}

// The same, turned: noise lies along its axes, and would run along the rows of tiles.
inline f32 Patches(f32 x, f32 y, f32 size, u32 octaves, u32 seed) {
    return Hills(0.8f * x + 0.6f * y, 0.8f * y - 0.6f * x, size, octaves, seed);
}

// Colours of the sky and the land that water reflects. The sun is in the west.
struct ReflectedSky {
    Color high, low, glow;
};
constexpr ReflectedSky REFLECTED_MORNING = {{0.22f, 0.40f, 0.66f}, {0.66f, 0.72f, 0.76f}, {1, 0.95f, 0.80f}},
                       REFLECTED_MARSH = {
                           {0.34f, 0.44f, 0.47f}, {0.56f, 0.62f, 0.58f}, {0.80f, 0.82f, 0.70f}};
std::function<Color(const Coord3f &)> SkyLook(const ReflectedSky & sky, const Color & land);

// The same land when the game makes it night: dark, but one sees who fights.
MapWeather MoonNight(const MapWeather & day);

// Surf where the land ends around a place, or the water; from one direction to another, in degrees. The water lies on the left:
// around land clockwise, around a lake the other way.
MapShore ShoreAround(const Coord2f & middle, f32 from, f32 to, const MapFile::HeightAt & height);

// The game puts a chest there: around it nothing grows that would stick out of it.
inline bool IsAtChest(f32 x, f32 y, u32 ground) {
    const Coord2f chest = TownGetPlace(ground, PLACE_CHEST).point;
    return std::hypot(chest.x - x, chest.y - y) < 60;
}

f32 SlopeAt(f32 x, f32 y, const MapFile::HeightAt & height);
// Where water runs down the hills: 0 in its beds, 1 between them.
f32 Gullies(f32 x, f32 y);
// What covers a slope: from grass in the valleys over heath to rock, so that neighbours differ little.
u32 GrowthAt(f32 x, f32 y, f32 height, f32 slope);

// Grass, in patches where the ground is green, with flowers.
std::vector<MapPlant> Meadow(f32 flowers);

// How far a place is from a line through these points.
f32 WayFrom(const Coord2f & place, const std::vector<Coord2f> & line);
