// mapfile.h - writes a map: terrain, props, weather and more.
//
// World coordinates: x to the east, y to the north; heights point up, and water is at 0.
//
//     MapFile map({4, 4}, {{TILE_SAND, 0x18, 1}, {TILE_GRASS, 0x4, 5}});
//     map.MakeGround([](f32 x, f32 y) { return 60 + ...; }, [](f32 x, f32 y) { return x < 0 ? 0u : 1u; });
//     map.AddProp(PROP_HOUSE, {300, 200}, 90);
//     map.walkableStarts = {{0, 0}};
//     map.Write(3200000);
//
// The file has the form that clients download. Make the ground first: props are placed on it.
#pragma once
#include "engine/map/terrain/data/trndata.h"
#include "sandbox/builder/color.h"
#include "sandbox/builder/content.h"
#include <array>
#include <functional>
#include <vector>

struct Image;

struct MapGroundType {
    u32 file;     // written by MapTileWrite
    u32 kind;     // TRN_KIND_...
    u8 priority;  // higher priorities cover lower ones
};

struct MapWeather {
    Color fogColor = {0.62f, 0.66f, 0.72f};
    f32 fogStart = 5000, fogEnd = 18000;
    Color ambientColor = {0.78f, 0.80f, 1};  // alpha: intensity
    Color sunColor = {1, 0.95f, 0.80f};
    f32 bloom = 0, saturation = 1;
    u32 sky = 0, clouds = 0, sunDisc = 0;  // files
    f32 cloudScale = 0.5f, cloudScroll = 0.02f, sunSize = 0.24f;
    u32 mist = 0;  // file of a layer of clouds below the sky
    f32 mistHeight = 1600, mistStrength = 0;
    Color waterColor = {0.09f, 0.21f, 0.27f, 0.80f};
    Color waterSurfaceColor = {0.26f, 0.42f, 0.48f, 0.22f};
    u32 waterPattern = 0, waterBumps = 0;  // files
    bool isStill = false;                  // no waves: the map's rippleTextures are shown instead
    f32 waveHeight = 1;
    f32 wind = 200;  // units per second
    f32 windDegrees = 30;
};
struct MapRegion {  // an area with its own weather, but with the map's sky
    MapWeather weather;
    Coord2f centre;
    f32 innerRadius, outerRadius;  // radii of full effect and of no effect
    u32 tag = 0;                   // not 0: the game server can change the region by this number
    // replaces the circle; `innerRadius` is then the width of the fade at the edge
    std::vector<Coord2f> corners = {};

    // without an area, only the game server activates the region
    bool HasArea() const { return outerRadius > 0 || !corners.empty(); }
};
struct MapWetness {  // low ground that reflects the sky
    u32 file;        // normal map: red and green are 0.5 where it is flat
    f32 height;      // upper limit
    f32 size;        // of the texture, in units
    f32 strength;
};

struct MapPlant {  // a kind of plant in a zone
    std::vector<u32> files;
    f32 radius;   // below 9.6: ground cover
    f32 density;  // 0 to 1
    f32 clearance = 0;
    u32 pattern = 0;
    u32 flags = 0;  // ZONE_...: ground on which it grows
};
struct MapPlantZone {  // corners in clockwise order
    std::vector<MapPlant> plants;
    std::vector<Coord2f> corners;
};

struct MapShore {  // a shore line with surf; the water is on its left
    std::vector<Coord2f> points;
    bool isLoop = false;
    u32 texture = 0;  // its first row is transparent
    f32 wavesPerSecond = 0.12f;
};
struct MapSoundZone {  // an area with a sound of its own, which replaces the map's ambience
    u32 file;
    Coord2f point;
    f32 innerRadius, outerRadius;  // radii of full and of no volume
};
struct MapReflection {  // an environment map for reflections near a point
    Coord3f point;
    bool isForCharacters;                         // anywhere on the map
    std::function<Color(const Coord3f &)> color;  // by direction, z downwards
};

class MapFile {
public:
    MapFile(Coord2u chunks, const std::vector<MapGroundType> & types, u32 flags = 0);

    using HeightAt = std::function<f32(f32 x, f32 y)>;
    using TypeAt = std::function<u32(f32 x, f32 y)>;
    void MakeGround(const HeightAt & heightAt, const TypeAt & typeAt);
    f32 GroundHeight(const Coord2f & point) const;  // as rounded in the file
    u8 & GroundTypeNear(const Coord2f & point);     // type of the ground's nearest corner; may be changed

    // Returns the prop's index. degrees: clockwise from north; heightOffset: height above the ground
    u32 AddProp(u32 fileId, const Coord2f & point, f32 degrees = 0, f32 scale = 1, f32 heightOffset = 0,
                u32 flags = 0);
    // lets the game server address the prop
    void SetPropId(u32 prop, u16 id) { m_ids.push_back({id, static_cast<u16>(prop)}); }
    // Replaces a model in all props that have been added.
    void ReplaceProps(u32 fileId, u32 newFileId) {
        for (Prop & prop : m_props)
            if (prop.file == fileId) prop.file = newFileId;
    }
    void AddLight(const Coord2f & point, f32 height, const Color & color, f32 strength, f32 reach);
    void AddBlockedArea(std::vector<Coord2f> corners) {  // characters cannot walk inside
        m_blockedAreas.push_back(std::move(corners));
    }
    // Hides everything behind a vertical wall between two points on the ground.
    void AddOccluder(const Coord2f & from, const Coord2f & to, f32 height);
    // Adds a baked shadow: a cone for trees, or a box.
    void AddShadow(const Coord2f & point, f32 radius, f32 height);
    void AddShadow(const Coord2f & point, const Coord2f & halfSize, f32 degrees, f32 height);

    std::vector<Coord2f> walkableStarts;  // one per connected area of the ground
    MapWeather weather;
    std::vector<MapRegion> regions;
    std::vector<MapPlantZone> plantZones;
    std::vector<MapShore> shores;
    std::vector<MapReflection> reflections;
    MapWetness wetness = {};
    std::vector<u32> rippleTextures;  // 32 frames of an animation
    u32 ambience = 0, music = 0;      // files that play everywhere
    std::vector<MapSoundZone> sounds;
    Coord3f camera = {0, -2000, 900};  // for the loading screen
    Coord3f cameraTarget = {0, 0, 0};

    void Write(u32 fileId, const SourceLocation & location = SourceLocation::current());

    // Paints the map from above for the world map, one pixel per tile. colors: one per type of ground
    void PaintWorldMap(Image * worldImage, Coord2u topLeft, const std::vector<Color> & colors) const;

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
        Coord2f halfSize;  // y is 0 if round
        f32 degrees;
        f32 top;
    };
    Coord2f ToTile(const Coord2f & point) const {
        return {(point.x - m_rect.x0) / MAP_TILE_SIZE, (m_rect.y1 - point.y) / MAP_TILE_SIZE};
    }
    void LimitTypesPerTile();
    void CompleteGround();  // computes what depends on all other members, such as shadows

    Rect2f m_rect;
    u32 m_flags;
    std::vector<MapGroundType> m_types;
    TrnData m_ground;
    std::vector<Prop> m_props;
    std::vector<PropId> m_ids;
    std::vector<Light> m_lights;
    std::vector<Shadow> m_shadows;

    std::vector<std::vector<Coord2f>> m_blockedAreas;
    std::vector<std::array<Coord3f, 4>> m_occluders;
};

// Distance from a point to a path.
f32 DistanceToPath(const Coord2f & position, const std::vector<Coord2f> & path);

constexpr f32 MAP_TILE_TEXELS = 111;  // across a tile in its texture

// Writes the texture of a type of ground, which repeats every 96 units. u, v: 0 to 1. variant: 0 to 3, with equal
// edges. Details larger than a tenth of the texture make the repetition visible at a distance.
void MapTileWrite(u32 fileId, const std::function<Color(f32 u, f32 v, u32 variant)> & painter,
                  const SourceLocation & location = SourceLocation::current());

// Helpers for the painter. EdgeFade is 0 at the texture's edge and 1 from a fifth of its width on. Noise is equal for
// all variants near the edge, also if a tile is rotated by 180 degrees.
f32 MapTileEdgeFade(f32 u, f32 v);
f32 MapTileNoise(f32 u, f32 v, u32 variant, u32 cells, u32 octaves, u32 seed);
