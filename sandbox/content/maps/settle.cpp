#include "sandbox/content/maps/settle.h"
#include "engine/map/terrain/terrain.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/things/files.h"

static f32 ShareOf(const Coord2f & at, u32 seed) {  // 0 to 1, always the same at this place
    constexpr f32 ABOVE = 20000;                    // no place is as far in the west or the south
    return HashFraction(static_cast<u32>(at.x + ABOVE), static_cast<u32>(at.y + ABOVE), seed);
}

// As boxes. A post is thinner than a shadow can be: it counts as wide as that.
static const struct {
    u32 file;
    Coord2f half;
    f32 height;
} THROWS_SHADOW[] = {
    {PROP_HOUSE, {84, 60}, 150},        {PROP_HOUSE_OCHRE, {84, 60}, 150},
    {PROP_HOUSE_GREY, {84, 60}, 150},   {PROP_TOWER, {46, 46}, 205},
    {PROP_WALL, {96, 14}, 92},          {PROP_STALL, {54, 34}, 84},
    {PROP_WELL, {30, 26}, 70},          {PROP_CRATE, {16, 16}, 30},
    {PROP_BARREL, {12, 12}, 32},        {PROP_LANTERN, {6.1f, 6.1f}, 84},
    {PROP_BANNER, {16, 6.1f}, 84},      {PROP_SIGNPOST, {6.1f, 6.1f}, 84},
    {PROP_FENCE, {48, 6.1f}, 26},       {PROP_ROCK, {36, 28}, 30},
    {PROP_BUSH, {24, 24}, 26},          {PROP_STONE, {18, 11}, 84},
    {PROP_HOUSE_GOLD, {84, 60}, 150},   {PROP_HOUSE_WHITE, {84, 60}, 150},
    {PROP_TOWER_GOLD, {46, 46}, 205},   {PROP_WALL_GOLD, {96, 14}, 92},
    {PROP_HOUSE_LOW, {84, 60}, 105},    {PROP_HOUSE_BOARDS, {84, 60}, 170},
    {PROP_STALL_CLOTH, {54, 34}, 84},   {PROP_STALL_IRON, {54, 34}, 84},
    {PROP_STALL_SCROLLS, {54, 34}, 84}, {PROP_HUT, {74, 78}, 160},
    {PROP_TENT, {54, 62}, 80},          {PROP_STANDS, {104, 60}, 90},
    {PROP_STATUE, {20, 16}, 140},       {PROP_BANNER_SUN, {16, 6.1f}, 84},
    {PROP_BANNER_PEAK, {16, 6.1f}, 84}, {PROP_BANNER_REED, {16, 6.1f}, 84},
    {PROP_BANNER_WAVE, {16, 6.1f}, 84},
};

u32 Settlement::Put(u32 file, const Coord2f & at, f32 degrees, f32 scale, f32 lift) {
    const u32 prop = m_map->AddProp(file, at, degrees, scale, lift);
    constexpr f32 BOULDER = 0.85f;                // smaller ones lie between reeds
    if (file == PROP_ROCK && scale >= BOULDER) {  // nothing grows out of it
        u8 & ground = m_map->GroundTypeNear(at);
        const bool isGrown = !(GROUNDS[ground].kind & TRN_KIND_BARE);
        if (isGrown && ground != GROUND_SAND) ground = GROUND_DIRT;
    }
    for (const auto & thing : THROWS_SHADOW)
        if (thing.file == file)
            m_map->AddShadow(at, {thing.half.x * scale, thing.half.y * scale}, degrees,
                             thing.height * scale + lift);
    return prop;
}

void Settlement::Set(u32 file, const Coord2f & at, f32 degrees) {
    f32 lift = 0;
    switch (file) {
    case PROP_OAK:
    case PROP_PINE: return Tree(file, at);
    case PROP_CAMPFIRE: return Fire(at);
    case PROP_BOAT:
    case PROP_HUT: lift = -m_map->GroundHeight(at); break;
    case PROP_REED_LAMP: {  // at the edge of a deck it stands on that
        constexpr f32 EDGE = 26;
        const f32 own = m_map->GroundHeight(at);
        lift =
            std::max({own, m_map->GroundHeight({at.x - EDGE, at.y}), m_map->GroundHeight({at.x + EDGE, at.y})}) - own;
        m_map->AddLight(at, lift + 41, {0.45f, 0.72f, 1}, 2.4f, 280);
    }
    }
    Put(file, at, degrees, 1, lift);
}

void Settlement::House(const Coord2f & at, f32 degrees, f32 scale) {
    Put(PROP_HOUSES[m_houses++ % std::size(PROP_HOUSES)], at, degrees, scale, -2);
}

void Settlement::Tree(u32 file, const Coord2f & at, f32 scale) {
    m_map->AddProp(file, at, ShareOf(at, 1) * 360, scale, -3);
    m_map->AddShadow(at, (file == PROP_OAK ? 100 : 50) * scale, 330 * scale);
}

void Settlement::Tower(const Coord2f & at, f32 degrees) { Put(PROP_TOWER, at, degrees, 1, -4); }

// A piece of ground is lit by seven lights at most. Where more reach it, some streets stay dark, others each time.
static void LightStreet(MapFile * map, const Coord2f & at) {
    map->AddLight(at, 110, {1, 0.72f, 0.38f}, 3.2f, 320);
}

void Settlement::Lantern(const Coord2f & at, f32 degrees) {
    Put(PROP_LANTERN, at, degrees), LightStreet(m_map, at);
}

void Settlement::Lanterns(const Coord2f & one, const Coord2f & other) {
    for (const Coord2f & at : {one, other}) Put(PROP_LANTERN, at);
    LightStreet(m_map, {(one.x + other.x) / 2, (one.y + other.y) / 2});
}

void Settlement::Fire(const Coord2f & at, f32 height, f32 scale) {
    m_map->AddProp(PROP_CAMPFIRE, at, 0, scale, height);
    m_map->AddLight(at, height + 30 * scale, {1, 0.55f, 0.22f}, 1.6f, 420 * scale);
}

void Settlement::GateWall(u32 pieces) {
    m_map->SetPropId(m_map->AddProp(PROP_GATE, {0, TOWN_WALL_Y}), TOWN_GATE);
    for (const f32 side : {1.0f, -1.0f}) {
        m_map->AddShadow({side * 70, TOWN_WALL_Y}, {26, 14}, 0, 148);
        for (u32 i = 0; i < pieces; ++i) {
            const Coord2f at = {side * WALL_LENGTH * (static_cast<f32>(i) + 1), TOWN_WALL_Y};
            Put(PROP_WALL, at, side > 0 ? 0 : 180, 1, -4);
        }
        Tower({side * (WALL_LENGTH * 0.5f + 48), TOWN_WALL_Y + 8}, side * 90);
    }
}
