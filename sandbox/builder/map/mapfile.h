// mapfile.h - makes a map: its ground, what stands on it, its weather.
//
// Places are the world's: x to the east, y to the north, heights upward; water lies at 0.
//
//     MapFile map({4, 4}, {{TILE_SAND, 0x18, 1}, {TILE_GRASS, 0x4, 5}});
//     map.MakeGround([](f32 x, f32 y) { return 60 + ...; }, [](f32 x, f32 y) { return x < 0 ? 0u : 1u; });
//     map.Add(PROP_HOUSE, {300, 200}, 90);
//     map.starts = {{0, 0}};
//     map.Write(3200000);
//
// It is written as a client downloads it. Order matters: the ground first, then what stands on it.
#pragma once
#include "engine/map/terrain/data/trndata.h"
#include "sandbox/builder/content.h"
#include "sandbox/builder/paint.h"
#include <array>
#include <functional>
#include <vector>

struct Image;

struct MapGroundType {  // a type of ground
    u32 file;           // MapTileWrite
    u32 kind;           // TRN_KIND_...
    u8 priority;        // the higher lies on top
};

struct MapWeather {
    Color fog = {0.62f, 0.66f, 0.72f};
    f32 fogStart = 5000, fogEnd = 18000;
    Color ambient = {0.78f, 0.80f, 1};  // with its strength as alpha
    Color sun = {1, 0.95f, 0.80f};
    f32 bloom = 0, saturation = 1;
    u32 sky = 0, clouds = 0, sunDisc = 0;  // files
    f32 cloudScale = 0.5f, cloudScroll = 0.02f, sunSize = 0.24f;
    u32 mist = 0;  // a plane of clouds
    f32 mistHeight = 1600, mistStrength = 0;
    Color water = {0.09f, 0.21f, 0.27f, 0.80f};
    Color waterSurface = {0.26f, 0.42f, 0.48f, 0.22f};
    u32 waterPattern = 0, waterBumps = 0;  // files
    bool isStill = false;                  // no waves: the map's ripples move on it
    f32 waveHeight = 1;
    f32 wind = 200;  // units a second
    f32 windDegrees = 30;
};
struct MapRegion {  // with its own weather: all of it, but for the sky's pictures
    MapWeather weather;
    Coord2f centre;
    f32 inner, outer;                   // radii: all of it, none of it
    u32 tag = 0;                        // not 0: the game can call it, and change it
    std::vector<Coord2f> corners = {};  // instead of a circle; inner is how far it fades from its edge then

    bool HasArea() const { return outer > 0 || !corners.empty(); }  // else only the game brings it
};
struct MapWetness {  // low ground mirrors the sky
    u32 file;        // how its surface leans: red and green 0.5 where it is flat
    f32 height;      // up to here
    f32 size;        // of the picture, in units
    f32 strength;
};

struct MapPlant {  // grows in an area
    std::vector<u32> files;
    f32 radius;   // below 9.6 it is ground cover
    f32 density;  // 0 to 1
    f32 clearance = 0;
    u32 pattern = 0;
    u32 flags = 0;  // ZONE_...: where it grows
};
struct MapPlantZone {  // corners run clockwise
    std::vector<MapPlant> plants;
    std::vector<Coord2f> corners;
};

struct MapShore {  // surf runs up it; the water lies on the left
    std::vector<Coord2f> points;
    bool isLoop = false;
    u32 texture = 0;  // its first row is clear
    f32 wavesPerSecond = 0.12f;
};
struct MapSoundZone {  // where something else is heard than the map's ambience
    u32 file;
    Coord2f point;
    f32 inner, outer;  // radii: only this, nothing of it
};
struct MapReflection {  // what shining things mirror near a place
    Coord3f point;
    bool isForCharacters;                            // wherever they are
    std::function<Color(const Coord3f &)> color;  // z downward
};

class MapFile {
public:
    MapFile(Coord2u chunks, const std::vector<MapGroundType> & types, u32 flags = 0);

    using HeightAt = std::function<f32(f32 x, f32 y)>;
    using TypeAt = std::function<u32(f32 x, f32 y)>;
    void MakeGround(const HeightAt & height, const TypeAt & type);
    f32 GroundHeight(const Coord2f & point) const;   // as it comes back from the file
    u8 & GroundTypeNear(const Coord2f & point);  // of the ground, at the nearest corner; it may be changed

    // Degrees count clockwise; 0 looks north. lift: above the ground.
    u32 AddProp(u32 file, const Coord2f & point, f32 degrees = 0, f32 scale = 1, f32 lift = 0, u32 flags = 0);
    void SetPropId(u32 prop, u16 id) { m_ids.push_back({id, static_cast<u16>(prop)}); }  // the game can move it
    void AddLight(const Coord2f & point, f32 height, const Color & color, f32 strength, f32 reach);
    void AddWall(std::vector<Coord2f> corners) {
        m_walls.push_back(std::move(corners));
    }  // nobody walks inside
    // Hides what lies behind it: upright, between two points of the ground.
    void AddOccluder(const Coord2f & from, const Coord2f & to, f32 height);
    // Throws a shadow: a cone for trees, else a box.
    void AddShadow(const Coord2f & point, f32 radius, f32 height);
    void AddShadow(const Coord2f & point, const Coord2f & half, f32 degrees, f32 height);

    std::vector<Coord2f> starts;  // one on each separate piece of ground
    MapWeather weather;
    std::vector<MapRegion> regions;
    std::vector<MapPlantZone> plantZones;
    std::vector<MapShore> shores;
    std::vector<MapReflection> reflections;
    MapWetness wetness = {};
    std::vector<u32> rippleTextures;     // 32 files, shown one after the other
    u32 ambience = 0, music = 0;  // files that play everywhere
    std::vector<MapSoundZone> sounds;
    Coord3f camera = {0, -2000, 900};  // of the loading screen
    Coord3f cameraTarget = {0, 0, 0};

    void Write(u32 fileId, const SourceLocation & place = SourceLocation::current());

    // As the world's map shows it from above, a pixel a tile. colors: one a type of ground.
    void PaintWorldMap(Image * world, Coord2u corner, const std::vector<Color> & colors) const;

private:
    friend class MapRenderer;
    struct Prop {
        u32 file;
        Coord3f position;
        f32 degrees;
        f32 scale;
        u32 flags;
    };
    struct PropId {
        u16 id;
        u16 prop;
    };
    struct Light {
        Coord3f position;
        Color color;
        f32 strength;
        f32 reach;
    };
    struct Shadow {
        Coord2f centre;
        Coord2f half;  // y 0: round
        f32 degrees;
        f32 top;
    };
    Coord2f Tile(const Coord2f & point) const {
        return {(point.x - m_rect.x0) / MAP_TILE_SIZE, (m_rect.y1 - point.y) / MAP_TILE_SIZE};
    }
    void SeparateTypes();

    Rect2f m_rect;
    u32 m_flags;
    std::vector<MapGroundType> m_types;
    TrnData m_ground;
    std::vector<Prop> m_props;
    std::vector<PropId> m_ids;
    std::vector<Light> m_lights;
    std::vector<Shadow> m_shadows;

    std::vector<std::vector<Coord2f>> m_walls;
    std::vector<std::array<Coord3f, 4>> m_occluders;
};

// The texture of a type of ground: 96 units a side, which repeat. u, v: 0 to 1; look: 0 to 3, alike at the edges. What is
// larger than a tenth of it shows from afar, again and again.
void MapTileWrite(u32 fileId, const std::function<Color(f32 u, f32 v, u32 look)> & paint,
                  const SourceLocation & place = SourceLocation::current());

// What it is painted with: 0 at its edges, 1 a fifth of it further in; and noise that makes the four looks alike there, also
// where one of them is turned round.
f32 MapTileEdgeFade(f32 u, f32 v);
f32 MapTileNoise(f32 u, f32 v, u32 look, u32 cells, u32 octaves, u32 seed);
