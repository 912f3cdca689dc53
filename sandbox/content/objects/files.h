// files.h - props, gadgets, items and projectiles of the sandbox's maps.
#pragma once
#include "qv/agentview/avkeys.h"

enum PropFile : u32 {  // fronts face +y
    PROP_OAK = 3100000,
    PROP_PINE = 3100010,
    PROP_BUSH = 3100020,
    PROP_ROCK = 3100030,
    PROP_HOUSE = 3100040,  // 168 wide, 120 deep, with the door in front; other houses have the same obstacle
    PROP_TOWER = 3100050,
    PROP_WALL = 3100060,   // 192 long, along x
    PROP_FENCE = 3100070,  // 96 long
    PROP_WELL = 3100080,
    PROP_STALL = 3100090,   // sells food; other stalls have other goods
    PROP_BANNER = 3100100,  // in Hollow Quay's colours; other towns have their own
    PROP_CAMPFIRE = 3100110,
    PROP_BRIDGE = 3100120,  // 288 long, along y, with a walkable deck; its ends are on the ground
    PROP_BARREL = 3100130,
    PROP_CRATE = 3100140,
    PROP_LANTERN = 3100150,
    PROP_GRASS = 3100160,  // ground cover: one mesh, one texture
    PROP_FLOWERS = 3100170,
    PROP_GATE = 3100180,  // a wall segment with a gate that opens, 192 long, along x
    PROP_HOUSE_OCHRE = 3100190,
    PROP_HOUSE_GREY = 3100200,  // with an additional floor
    PROP_PLINTH = 3100210,      // for a statue; its top is level with the ground
    PROP_SIGNPOST = 3100220,
    PROP_STONE = 3100230,  // a standing stone
    PROP_REED_LAMP = 3100240,
    // Of sandstone and plaster, for southern towns.
    PROP_HOUSE_GOLD = 3100250,
    PROP_HOUSE_WHITE = 3100260,  // with an additional floor
    PROP_TOWER_GOLD = 3100270,
    PROP_WALL_GOLD = 3100280,
    PROP_BOAT = 3100290,   // 160 long, along y; the origin is on the water
    PROP_REEDS = 3100300,  // ground cover, as is PROP_HEATHER
    PROP_HEATHER = 3100310,
    PROP_STALL_CLOTH = 3100320,
    PROP_STALL_IRON = 3100330,
    PROP_STALL_SCROLLS = 3100340,  // sells scrolls
    PROP_HOUSE_LOW = 3100350,      // of stone, with a thatched roof
    PROP_HOUSE_BOARDS = 3100360,   // of boards, with a balcony
    PROP_QUAY = 3100370,           // a wall below ground level, 192 long, along x; its front retains the land
    PROP_STATUE = 3100380,         // 160 high
    PROP_BOOKCASE = 3100390,       // 38 wide
    // For single locations.
    PROP_STAIR = 3100400,  // a segment; the ground rises below its steps
    PROP_STAIR_GOLD = 3100410,
    PROP_STANDS = 3100420,  // 208 wide
    PROP_HUT = 3100430,     // on stilts; the origin is on the water
    PROP_TENT = 3100440,
    PROP_DECK = 3100450,  // Heron Weir's deck
    PROP_QUAY_GOLD = 3100470,
    PROP_BANNER_SUN = 3100480,   // madder red
    PROP_BANNER_PEAK = 3100490,  // white
    PROP_BANNER_REED = 3100500,  // moss green
    PROP_BANNER_WAVE = 3100510,  // amber
    PROP_COTTON = 3100520,       // cotton grass, ground cover
    PROP_RUIN = 3100530,         // a piece of a broken wall, 160 long, along x; higher in the west
    PROP_GATEWAY = 3100540,      // the stones around GADGET_PORTCULLIS, 192 long, along x
    PROP_HOLED_STONE = 3100550,  // a standing stone, 330 high, with a round hole that faces along y
    PROP_ELM = 3100560,          // larger than PROP_OAK
    PROP_BIRCH = 3100570,
    // More ground cover.
    PROP_BRACKEN = 3100580,
    PROP_MOOR_GRASS = 3100590,
    PROP_GORSE = 3100650,
    // The same as PROP_PINE and so on, covered with snow.
    PROP_PINE_SNOW = 3100600,
    PROP_ROCK_SNOW = 3100610,
    PROP_HOUSE_SNOW = 3100620,  // PROP_HOUSE_GREY
    PROP_TOWER_SNOW = 3100630,
    PROP_WALL_SNOW = 3100640,
    // More southern houses.
    PROP_HOUSE_ARCADE = 3100700,
    PROP_HOUSE_STAIR = 3100710,   // with a stair outside
    PROP_HOUSE_GABLE = 3100720,   // its gable faces the street
    PROP_HOUSE_LOGGIA = 3100730,  // an open gallery below the roof
    PROP_HOUSE_TWINS = 3100740,   // two narrow houses
    PROP_HOUSE_YARD = 3100750,    // a low house with a tower
    // More northern houses.
    PROP_HOUSE_WING = 3100760,
    PROP_HOUSE_NARROW = 3100770,
    PROP_HOUSE_SHED = 3100780,     // of boards, with a thatched roof
    PROP_HOUSE_COTTAGE = 3100790,  // of plaster, with a thatched roof
    // Of dark stone, covered with snow.
    PROP_HOUSE_FORT = 3100800,
    PROP_HOUSE_LODGE = 3100810,
    PROP_WASHING_LINE = 3100820,  // 100 long, along x, 160 above the ground
    // Like PROP_HUT and PROP_TENT.
    PROP_HUT_PORCH = 3100840,
    PROP_TENT_RED = 3100850,
    PROP_PAVILION = 3100860,  // a round tent
    TEXTURE_HOUSE_TRIM = 3100830,
    TEXTURE_HOUSE_TRIM_GLOW = 3100831,
};
constexpr PropFile PROP_HOUSES[] = {PROP_HOUSE, PROP_HOUSE_OCHRE, PROP_HOUSE_GREY, PROP_HOUSE_LOW,
                                    PROP_HOUSE_BOARDS};
constexpr PropFile PROP_HUTS[] = {PROP_HUT, PROP_HUT_PORCH};
constexpr PropFile PROP_STALLS[] = {PROP_STALL, PROP_STALL_CLOTH, PROP_STALL_IRON, PROP_STALL_SCROLLS};
constexpr f32 STORED_UNIT_SCALE = 0.996124f;  // map files round a prop's scale of 1 to this value
constexpr f32 WALL_COURSE_HEIGHT = 8.8f;      // height of a row of stones in PROP_WALL
constexpr f32 STAIR_HALF_WIDTH = 96, STAIR_LENGTH = 96, STAIR_RISE = 130.0f / 3;
constexpr u32 BRIDGE_HALF_LENGTH = 144, BRIDGE_HALF_WIDTH = 30;

enum GadgetFile : u32 {
    GADGET_CHEST = 3101000,
    GADGET_PORTCULLIS = 3101010,
    GADGET_LEVER = 3101020,
    GADGET_CATAPULT = 3101030,
};

enum ItemFile : u32 {  // dropped items; weapons are in the people topic
    ITEM_POUCH = AV_FILE_POUCH,
    ITEM_COINS = 3102010,
    ITEM_BOTTLE = 3102020,
};

enum ProjectileFile : u32 {
    PROJECTILE_ARROW = 3103000,
    PROJECTILE_FIRE = 3103010,
    PROJECTILE_STONE = 3103020,
    PROJECTILE_GLEAM = 3103030,
};
