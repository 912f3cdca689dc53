#include "sandbox/content/maps/settle.h"
#include "engine/map/terrain/terrain.h"
#include "sandbox/content/maps/townprops.h"

static f32 HashFractionAt(const Coord2f & position, u32 seed) {  // 0 to 1, depends only on the position
    constexpr f32 OFFSET = 20000;                                // offset that makes all coordinates positive
    return HashFraction(static_cast<u32>(position.x + OFFSET), static_cast<u32>(position.y + OFFSET), seed);
}

// Sizes of the shadow boxes. Thin posts get the smallest width that a shadow can have.
struct ShadowBox {
    u32 file;
    Coord2f halfSize;
    f32 height;
};
static const ShadowBox SHADOW_BOXES[] = {
    {PROP_HOUSE, {84, 60}, 188},         {PROP_HOUSE_OCHRE, {72, 60}, 200},
    {PROP_HOUSE_GREY, {84, 60}, 240},    {PROP_TOWER, {46, 46}, 205},
    {PROP_WALL, {96, 14}, 92},           {PROP_STALL, {54, 34}, 84},
    {PROP_WELL, {28, 28}, 42},           {PROP_CRATE, {16, 16}, 30},
    {PROP_BARREL, {12, 12}, 32},         {PROP_LANTERN, {6.1f, 6.1f}, 84},
    {PROP_BANNER, {16, 6.1f}, 84},       {PROP_SIGNPOST, {6.1f, 6.1f}, 84},
    {PROP_FENCE, {48, 6.1f}, 26},        {PROP_ROCK, {36, 28}, 30},
    {PROP_BUSH, {24, 24}, 26},           {PROP_STONE, {18, 11}, 84},
    {PROP_HOUSE_GOLD, {76, 52}, 170},    {PROP_HOUSE_WHITE, {80, 52}, 190},
    {PROP_TOWER_GOLD, {46, 46}, 205},    {PROP_WALL_GOLD, {96, 14}, 92},
    {PROP_HOUSE_LOW, {80, 54}, 125},     {PROP_HOUSE_BOARDS, {80, 56}, 170},
    {PROP_STALL_CLOTH, {54, 34}, 84},    {PROP_STALL_IRON, {54, 34}, 84},
    {PROP_STALL_SCROLLS, {54, 34}, 84},  {PROP_HUT, {74, 78}, 190},
    {PROP_HUT_PORCH, {74, 92}, 190},     {PROP_TENT_RED, {54, 62}, 80},
    {PROP_PAVILION, {46, 46}, 110},      {PROP_TENT, {54, 62}, 80},
    {PROP_STANDS, {104, 60}, 90},        {PROP_STATUE, {20, 16}, 140},
    {PROP_BANNER_SUN, {16, 6.1f}, 84},   {PROP_BANNER_PEAK, {16, 6.1f}, 84},
    {PROP_BANNER_REED, {16, 6.1f}, 84},  {PROP_BANNER_WAVE, {16, 6.1f}, 84},
    {PROP_RUIN, {60, 13}, 110},          {PROP_HOLED_STONE, {88, 30}, 320},
    {PROP_HOUSE_ARCADE, {80, 54}, 176},  {PROP_HOUSE_STAIR, {76, 52}, 156},
    {PROP_HOUSE_GABLE, {70, 54}, 172},   {PROP_HOUSE_LOGGIA, {72, 54}, 218},
    {PROP_HOUSE_TWINS, {82, 52}, 180},   {PROP_HOUSE_YARD, {82, 50}, 135},
    {PROP_HOUSE_WING, {82, 60}, 170},    {PROP_HOUSE_NARROW, {58, 58}, 250},
    {PROP_HOUSE_SHED, {76, 54}, 130},    {PROP_HOUSE_FORT, {80, 54}, 180},
    {PROP_HOUSE_COTTAGE, {76, 50}, 120}, {PROP_HOUSE_LODGE, {78, 56}, 175},
};

void PropPlacer::ClearGround(const Coord2f & position) {
    u8 & ground = m_map->GroundTypeNear(position);
    const bool isPlanted = !(GROUNDS[ground].kind & TRN_KIND_BARE);
    if (isPlanted && ground != GROUND_SAND) ground = GROUND_DIRT;
}

u32 PropPlacer::AddProp(u32 fileId, const Coord2f & position, f32 degrees, f32 scale, f32 heightOffset) {
    const u32 prop = m_map->AddProp(fileId, position, degrees, scale, heightOffset);
    constexpr f32 MIN_BOULDER_SCALE = 0.85f;  // smaller rocks can be among reeds
    if (fileId == PROP_ROCK && scale >= MIN_BOULDER_SCALE) ClearGround(position);
    const auto box = std::ranges::find(SHADOW_BOXES, fileId, &ShadowBox::file);
    if (box == std::end(SHADOW_BOXES)) return prop;
    m_map->AddShadow(position, {box->halfSize.x * scale, box->halfSize.y * scale}, degrees,
                     box->height * scale + heightOffset);
    constexpr f32 MIN_HALF_SIZE = 46;  // of props that cover a tile, such as houses and tents
    if (std::min(box->halfSize.x, box->halfSize.y) >= MIN_HALF_SIZE)
        for (const f32 x : {-MAP_TILE_SIZE / 2, MAP_TILE_SIZE / 2})
            for (const f32 y : {-MAP_TILE_SIZE / 2, MAP_TILE_SIZE / 2})
                ClearGround({position.x + x, position.y + y});
    return prop;
}

void PropPlacer::AddPlannedProp(u32 fileId, const Coord2f & position, f32 degrees) {
    f32 heightOffset = 0;
    switch (fileId) {
    case PROP_OAK:
    case PROP_PINE: return AddTree(fileId, position);
    case PROP_CAMPFIRE: return AddCampfire(position);
    case PROP_WALL_GOLD: return AddWall(fileId, position, degrees);
    case PROP_BOAT:
    case PROP_HUT:
    case PROP_HUT_PORCH: heightOffset = -m_map->GroundHeight(position); break;  // at water level, which is 0
    case PROP_REED_LAMP: {  // at the edge of a deck the lamp stands on the deck
        constexpr f32 EDGE_OFFSET = 26;
        const f32 groundHeight = m_map->GroundHeight(position);
        heightOffset = std::max({groundHeight, m_map->GroundHeight({position.x - EDGE_OFFSET, position.y}),
                                 m_map->GroundHeight({position.x + EDGE_OFFSET, position.y})}) -
                       groundHeight;
        m_map->AddLight(position, heightOffset + 41, {0.45f, 0.72f, 1}, 2.4f, 280);
    }
    }
    AddProp(fileId, position, degrees, 1, heightOffset);
}

void PropPlacer::AddHouse(const Coord2f & position, f32 degrees, f32 scale) {
    AddProp(PROP_HOUSES[m_houseCount++ % std::size(PROP_HOUSES)], position, degrees, scale, -2);
}

f32 PropPlacer::DropAround(const Coord2f & position, f32 radius) const {
    constexpr f32 DIAGONAL = 0.7071f;
    constexpr Coord2f DIRECTIONS[] = {{1, 0},  {DIAGONAL, DIAGONAL},   {0, 1},  {-DIAGONAL, DIAGONAL},
                                      {-1, 0}, {-DIAGONAL, -DIAGONAL}, {0, -1}, {DIAGONAL, -DIAGONAL}};
    const f32 groundHeight = m_map->GroundHeight(position);
    f32 drop = 0;
    for (const Coord2f & direction : DIRECTIONS)
        drop = std::max(drop, groundHeight - m_map->GroundHeight({position.x + direction.x * radius,
                                                                  position.y + direction.y * radius}));
    return drop;
}

void PropPlacer::AddRock(const Coord2f & position, f32 degrees, f32 scale, f32 heightOffset) {
    // RADIUS: of the rock at ground level. MAX_DEPTH: at the edge of a bank the rock must remain visible.
    constexpr f32 RADIUS = 32, MAX_DEPTH = 24;
    AddProp(PROP_ROCK, position, degrees, scale,
            heightOffset - std::min(DropAround(position, RADIUS * scale), MAX_DEPTH * scale));
}

void PropPlacer::AddWall(u32 fileId, const Coord2f & position, f32 degrees) {
    // STEP: two courses, because the stones of every other course are offset.
    constexpr f32 STEP = 2 * WALL_COURSE_HEIGHT * STORED_UNIT_SCALE, FOUNDATION = 4, SCALE = 1;
    const f32 groundHeight = m_map->GroundHeight(position);
    AddProp(fileId, position, degrees, SCALE,
            std::round((groundHeight - FOUNDATION) / STEP) * STEP - groundHeight);
}

void PropPlacer::AddTree(u32 fileId, const Coord2f & position, f32 scale) {
    constexpr f32 ROOT_RADIUS = 34;
    m_trees.push_back(position);
    m_map->AddProp(fileId, position, HashFractionAt(position, 1) * 360, scale,
                   -3 - DropAround(position, ROOT_RADIUS * scale));
    const f32 crownRadius = fileId == PROP_ELM ? 150 : fileId == PROP_OAK ? 100 : 50;
    m_map->AddShadow(position, crownRadius * scale, 330 * scale);
}

bool PropPlacer::IsNearTree(const Coord2f & position, f32 maxDistance) const {
    return std::ranges::any_of(m_trees, [&](const Coord2f & tree) {
        return std::hypot(tree.x - position.x, tree.y - position.y) < maxDistance;
    });
}

void PropPlacer::AddTower(const Coord2f & position, f32 degrees) {
    AddProp(PROP_TOWER, position, degrees, 1, -4);
}

// At most seven lights can illuminate a piece of ground. Beyond that, some streets would stay dark, and others would
// change.
static void AddStreetLight(MapFile * map, const Coord2f & position) {
    map->AddLight(position, 110, {1, 0.72f, 0.38f}, 3.2f, 320);
}

void PropPlacer::AddLantern(const Coord2f & position, f32 degrees) {
    AddProp(PROP_LANTERN, position, degrees), AddStreetLight(m_map, position);
}

void PropPlacer::AddLanternPair(const Coord2f & first, const Coord2f & second) {
    for (const Coord2f & position : {first, second}) AddProp(PROP_LANTERN, position);
    AddStreetLight(m_map, {(first.x + second.x) / 2, (first.y + second.y) / 2});
}

void PropPlacer::AddExitMarkers(u32 fileId, const MapExit & exit) {
    // ROAD_MARGIN: no marker is in front of the camera when players arrive. MIN_HEIGHT: not in the water.
    constexpr f32 ROAD_MARGIN = 260, SPACING = 420, MIN_HEIGHT = 20;
    const bool isNorthern = exit.point.y > 0;
    const f32 y = exit.point.y + (isNorthern ? -exit.radius : exit.radius);
    for (const f32 side : {1.0f, -1.0f})
        for (f32 offset = ROAD_MARGIN; offset <= EXIT_HALF_WIDTH; offset += SPACING)
            if (const Coord2f position = {exit.point.x + side * offset, y};
                m_map->GroundHeight(position) > MIN_HEIGHT)
                AddPlannedProp(fileId, position, isNorthern ? 180 : 0);
}

void PropPlacer::AddCampfire(const Coord2f & position, f32 height, f32 scale) {
    m_map->AddProp(PROP_CAMPFIRE, position, 0, scale, height);
    m_map->AddLight(position, height + 30 * scale, {1, 0.55f, 0.22f}, 1.6f, 420 * scale);
}

void PropPlacer::AddLoneGateway(u32 mapFile) {
    const TownPlace place = TownGetPlace(mapFile, PLACE_LONE_GATE);
    AddProp(PROP_GATEWAY, place.point, place.degrees);
    AddGatewayShadow(place.point, place.degrees);
    // Ruins of its wall, with their high ends at the gate.
    constexpr f32 RUIN_SCALE = 0.9f, RUIN_OFFSET = 166;
    const f32 angle = place.degrees * 3.1415927f / 180;
    for (const f32 side : {1.0f, -1.0f})
        AddProp(PROP_RUIN,
                {place.point.x + side * RUIN_OFFSET * std::cos(angle),
                 place.point.y - side * RUIN_OFFSET * std::sin(angle)},
                place.degrees + (side > 0 ? 0 : 180), RUIN_SCALE, -6);
}

void PropPlacer::AddGatewayShadow(const Coord2f & position, f32 degrees) {
    constexpr f32 PILLAR_OFFSET = 70, HEIGHT = 148;
    const f32 angle = degrees * 3.1415927f / 180;
    for (const f32 offset : {PILLAR_OFFSET, -PILLAR_OFFSET})
        m_map->AddShadow({position.x + offset * std::cos(angle), position.y - offset * std::sin(angle)},
                         {26, 14}, degrees, HEIGHT);
}

void PropPlacer::AddGateWall(u32 segments) {
    m_map->SetPropId(m_map->AddProp(PROP_GATE, {0, TOWN_WALL_Y}), TOWN_GATE);
    AddGatewayShadow({0, TOWN_WALL_Y});
    for (const f32 side : {1.0f, -1.0f}) {
        for (u32 i = 0; i < segments; ++i) {
            const Coord2f position = {side * WALL_LENGTH * (static_cast<f32>(i) + 1), TOWN_WALL_Y};
            AddWall(PROP_WALL, position, side > 0 ? 0 : 180);
        }
        constexpr f32 DOOR_TO_TOWN = 180;
        AddTower({side * (WALL_LENGTH * 0.5f + 48), TOWN_WALL_Y + 8}, DOOR_TO_TOWN);
    }
}
