// locationart.h - the icons of locations on the world map, also used by the content builder.
//
// Most icon lists have two images; the second is for a hovered location. The numbers of lists and shapes are fixed,
// because the art is produced by them.
#pragma once
#include "qv/const/constskin.h"

struct LocationShape {
    Coord2u dims;  // size of one image
    Coord2u art;   // size of the file
    u32 count;     // images in the file
    struct {
        u32 left, top, right, bottom;
    } insets;        // transparent border
    Coord2u anchor;  // pixel that is placed on the location, from the bottom left
};
// locationimages.cpp chooses between these lists. ..._MEDAL is the first of three, ..._GLOW pulses behind an
// unfinished mission, ..._ZOOMED_OUT is for the view of the complete world. EAST and NORTH are worlds; HARD is hard
// mode.
enum LocationIconList : u32 {
    LOCATION_GUILD_HALL = 0,
    LOCATION_SEALS = 1,  // 16 seals, which replace most icons in the view of the complete world
    LOCATION_SEALS_GLOW = 2,
    LOCATION_PORT = 3,
    LOCATION_PORT_ZOOMED_OUT = 4,
    LOCATION_DEPTHS = 5,
    LOCATION_CAPITAL = 6,
    LOCATION_MISSION = 7,
    LOCATION_MISSION_GLOW,
    LOCATION_MISSION_PRIMARY,
    LOCATION_MISSION_SECONDARY,
    LOCATION_ARENA,
    LOCATION_OUTPOST,
    LOCATION_TOWN,
    LOCATION_FACTION_BACKGROUND = 14,
    LOCATION_FACTION_FORT,
    LOCATION_FACTION_MISSION,
    LOCATION_FACTION_GLOW,
    LOCATION_FACTION_MEDAL,
    LOCATION_FACTION_ARENA = 21,
    LOCATION_FACTION_OUTPOST,
    LOCATION_FACTION_TOWN,
    LOCATION_LATE_GLOW = 24,
    LOCATION_GATE = 25,
    LOCATION_GATE_OPEN,
    LOCATION_GATE_ZOOMED_OUT,
    LOCATION_GATE_OPEN_ZOOMED_OUT,
    LOCATION_EAST_FORT = 29,
    LOCATION_EAST_MISSION,
    LOCATION_EAST_MEDAL,
    LOCATION_EAST_ARENA = 34,
    LOCATION_EAST_OUTPOST,
    LOCATION_EAST_TOWN,
    LOCATION_NORTH_BATTLE = 37,
    LOCATION_NORTH_FORT,
    LOCATION_NORTH_MISSION,
    LOCATION_NORTH_MEDAL,
    LOCATION_NORTH_OUTPOST = 43,
    LOCATION_NORTH_TOWN,
    LOCATION_PASS = 45,
    LOCATION_PASS_ZOOMED_OUT,
    LOCATION_LANDMARK = 47,
    LOCATION_LANDMARK_2,
    LOCATION_EXPLORABLE = 49,  // hard mode: has all enemies been defeated?
    LOCATION_HARD_MISSION,
    LOCATION_HARD_GLOW,
    LOCATION_HARD_PRIMARY,  // this one and the next two are also the medals of hard mode
    LOCATION_HARD_SECONDARY,
    LOCATION_HARD_THIRD,
    LOCATION_HARD_DONE,
    LOCATION_HARD_LANDMARK,
    LOCATION_HARD_LANDMARK_2,
    LOCATION_ICON_LISTS,
};
struct LocationIcon {
    u32 file;
    u32 shape;      // index in LOCATION_SHAPES
    bool isSingle;  // the file has only one image

    constexpr const LocationShape & Shape() const;
    constexpr SkinArt Art() const {
        const LocationShape & imageShape = Shape();
        return SkinCells(file, isSingle ? imageShape.dims : imageShape.art, imageShape.dims,
                         isSingle ? 1 : imageShape.count);
    }
};

inline constexpr LocationShape LOCATION_SHAPES[] = {
    {{128, 128}, {256, 128}, 2, {40, 27, 40, 27}, {64, 64}},
    {{64, 64}, {128, 64}, 2, {8, 2, 8, 2}, {30, 40}},
    {{32, 32}, {128, 128}, 16, {2, 0, 2, 0}, {16, 2}},
    {{32, 32}, {64, 32}, 2, {3, 2, 3, 2}, {15, 20}},
    {{128, 128}, {256, 128}, 2, {15, 23, 23, 15}, {64, 64}},
    {{64, 64}, {128, 64}, 2, {10, 10, 10, 10}, {32, 32}},
    {{64, 64}, {128, 64}, 2, {16, 13, 16, 13}, {32, 32}},
    {{128, 128}, {256, 128}, 2, {30, 30, 30, 30}, {64, 64}},
    {{128, 128}, {256, 128}, 2, {28, 22, 28, 22}, {64, 64}},
    {{64, 64}, {128, 64}, 2, {7, 2, 7, 2}, {32, 32}},
    {{128, 128}, {256, 128}, 2, {21, 21, 21, 21}, {64, 64}},
    {{128, 128}, {256, 128}, 2, {23, 16, 23, 16}, {64, 64}},
    {{128, 128}, {256, 128}, 2, {18, 18, 18, 18}, {64, 64}},
    {{128, 128}, {256, 128}, 2, {17, 17, 17, 17}, {64, 64}},
    {{64, 64}, {128, 64}, 2, {8, 8, 8, 8}, {32, 32}},
    {{128, 128}, {256, 128}, 2, {36, 36, 36, 36}, {64, 64}},
    {{128, 128}, {256, 128}, 2, {20, 20, 20, 20}, {64, 64}},
    {{64, 64}, {128, 64}, 2, {0, 0, 0, 0}, {32, 32}},
    {{32, 32}, {64, 32}, 2, {0, 0, 0, 0}, {16, 16}},
    {{64, 64}, {128, 64}, 2, {16, 9, 16, 9}, {32, 32}},
    {{64, 64}, {128, 64}, 2, {12, 12, 12, 12}, {32, 32}},
    {{128, 128}, {256, 128}, 2, {18, 18, 18, 18}, {64, 64}},
    {{256, 64}, {256, 128}, 2, {0, 0, 0, 0}, {128, 56}},
};

inline constexpr LocationIcon LOCATION_ICONS[LOCATION_ICON_LISTS] = {
    {55410, 1, false},   {79517, 2, false},   {79518, 2, false},   {164508, 4, false},  {164510, 5, false},
    {164512, 0, false},  {337393, 1, false},  {175139, 0, false},  {175141, 0, true},   {175143, 0, true},
    {175145, 0, true},   {175147, 1, false},  {175149, 3, false},  {175151, 1, false},  {175153, 6, false},
    {175155, 8, false},  {175157, 7, false},  {175159, 7, true},   {175161, 7, true},   {175163, 7, true},
    {175165, 7, true},   {175167, 8, false},  {175169, 9, false},  {175171, 7, false},  {265592, 12, true},
    {265594, 13, true},  {265596, 13, false}, {265595, 14, true},  {265597, 14, false}, {229446, 11, false},
    {229448, 12, false}, {229452, 12, true},  {229454, 12, true},  {229456, 12, true},  {229458, 12, false},
    {205483, 15, false}, {205485, 16, false}, {275558, 10, false}, {229462, 11, false}, {229464, 12, false},
    {229468, 12, true},  {229470, 12, true},  {229472, 12, true},  {205487, 15, false}, {205489, 16, false},
    {329775, 17, false}, {329773, 18, false}, {329777, 19, false}, {329776, 20, false}, {284001, 22, false},
    {284003, 21, false}, {284005, 21, true},  {284007, 21, true},  {284009, 21, true},  {284011, 21, true},
    {284013, 21, false}, {329779, 19, false}, {329778, 20, false},
};
constexpr const LocationShape & LocationIcon::Shape() const { return LOCATION_SHAPES[shape]; }
