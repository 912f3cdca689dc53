// house.h - describes a house as data: boxes with their own roofs, and what is on their walls.
//
// The door faces +y. Below a height of 85, the walls stay within x = -84 to 84 and y = -60 to 60, and only doorsteps and
// flat parts project from them: people stand and walk in front of them.
#pragma once
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/housetrim.h"
#include "sandbox/content/objects/objects.h"

constexpr f32 GROUND_FLOOR_HEIGHT = 88, FLOOR_HEIGHT = 62;  // people are up to 73 high

enum HouseSide : u8 {
    HOUSE_FRONT,
    HOUSE_BACK,
    HOUSE_LEFT,  // -x
    HOUSE_RIGHT,
};
enum HouseWall : u8 {
    WALL_STONE,
    WALL_PLASTER,  // with big stones at the corners
    WALL_RENDER,   // only plaster, with a painted foot
    WALL_TIMBER,   // beams and plaster
    WALL_BOARDS,
};
enum HouseRoof : u8 {
    ROOF_NONE,   // below another block
    ROOF_ALONG,  // a gable roof with its ridge along x
    ROOF_ACROSS,
    ROOF_HIPPED,
    ROOF_FLAT,     // with a parapet
    ROOF_SLOPING,  // a single slope, lowest at the right
};
enum HouseTiles : u8 {
    TILES_FLAT,
    TILES_ROUND,
    TILES_STRAW,
};

struct HouseBlock {
    f32 left, right, back, front;  // of the walls
    f32 bottom, top;               // heights, without the roof
    HouseWall wall;
    HouseRoof roof = ROOF_NONE;
    f32 roofRise = 0;
    Color tint = {1, 1, 1};  // of the plaster
};
struct HouseArcade {  // a wall with round arches
    f32 left, right, front, bottom, top;
    u32 arches;
    f32 archHalfWidth, archHeight;  // height of the arch's top above `bottom`
};
struct HouseWindows {
    HouseSide side;
    f32 height;                  // of their centres
    std::vector<f32> positions;  // along the wall
    enum : u8 {
        WINDOW,
        FLOWERS,  // with a flower box
        ROUND,
        BALCONY_DOOR,
    } kind = WINDOW;
};
struct HouseBalcony {
    f32 left, right, height;
    f32 depth;
    TrimPart rail;
};
struct HouseStair {  // outside, along the side wall; its upper end is at the back
    f32 left, right, front, back, height;
};
struct HousePanel {  // an awning, a sign, or something flat such as a plant
    TrimPart part;
    HouseSide side;
    f32 position, bottom;  // of its centre along the wall, and its lower edge
    f32 width, height;
};

struct HouseStyle {
    PropFile file;
    Color plaster, roof;
    HouseTiles tiles;
    TrimPart door;
    f32 doorX;
    std::vector<HouseBlock> blocks;
    std::vector<HouseWindows> windows;
    TrimPart shutters = TRIM_PART_COUNT;  // TRIM_PART_COUNT: none
    Color stone = STONE;
    MasonryShape masonry = STRAIGHT_MASONRY;
    bool isSouthern = false;
    std::vector<Coord3f> chimneys = {};  // x, y, height of the top
    std::vector<HouseArcade> arcades = {};
    std::vector<HouseBalcony> balconies = {};
    std::vector<HouseStair> stairs = {};
    std::vector<HousePanel> panels = {};
    Season season = SUMMER;
};

void WriteHouses(const std::vector<HouseStyle> & styles);
