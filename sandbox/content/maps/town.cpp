// Writes a town from its plan. A road leads from the quay through the town, and on through a valley.
#include "sandbox/content/maps/town.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/sounds/files.h"
#include <algorithm>

namespace {

// distances from the stair where terraces and their slopes end
constexpr f32 TERRACE_END_X = 1000, SLOPE_END_X = 1250;

class Land {
public:
    explicit Land(const TownPlan & plan) : m_plan(plan) {}
    f32 ShoreAt(f32 x) const {
        return m_plan.shoreY +
               130 * std::sin(x / 700 + 1) * SmoothStep(m_plan.quayHalfWidth, 1100, std::fabs(x));
    }
    f32 HeightAt(f32 x, f32 y) const;
    u32 GroundTypeAt(f32 x, f32 y) const;
    f32 TerraceHeightAt(f32 x, f32 y) const;

private:
    const TownPlan & m_plan;
};

f32 Land::TerraceHeightAt(f32 x, f32 y) const {
    f32 height = 0;
    for (const TownTerrace & terrace : m_plan.terraces) {
        const f32 tilesInland = (y - terrace.y) / MAP_TILE_SIZE;
        const f32 steppedHeight =
            Clamp(std::fabs(x) <= STAIR_HALF_WIDTH ? (tilesInland + 1) / 3 : tilesInland);
        height += terrace.rise * Mix(steppedHeight, Clamp((tilesInland + 2) / 5),
                                     SmoothStep(TERRACE_END_X, SLOPE_END_X, std::fabs(x)));
    }
    return height;
}

f32 Land::HeightAt(f32 x, f32 y) const {
    const f32 shoreDistance = y - ShoreAt(x);
    const f32 bumps = 14 * TerrainNoise(x, y, 420, 3, 4);
    const bool isQuay = std::fabs(x) < m_plan.quayHalfWidth;
    if (shoreDistance < 0)
        return LimitWadingDepth(std::max(-700.0f, (isQuay ? -130.0f : 0) + BeachHeight(shoreDistance)));
    // Hills surround the town, with a valley for the road.
    const f32 roadDistance = DistanceToPath({x, y}, m_plan.road);
    const f32 sideHills = SmoothStep(1500, 4300, std::fabs(x) - 0.12f * std::max(y, 0.0f)),
              backHills = SmoothStep(1700, 4800, y) * SmoothStep(170, 1500, roadDistance);
    const f32 ridge = 1150 + 620 * TerrainNoise(x, y, 2300, 4, 8);
    const f32 northernRise = SmoothStep(4000, 5200, y) * 900;
    const f32 surroundingHeight = std::max(sideHills, backHills) * ridge;
    const f32 gullies = 120 * (GullyFactor(x, y) - 1) * SmoothStep(200, 700, surroundingHeight);
    const f32 hills =
        (std::max(surroundingHeight, northernRise) + gullies + 160 * SmoothStep(1700, 3400, y)) *
        SmoothStep(-300, 3200, shoreDistance);
    const f32 townWeight = SmoothStep(1500, 1000, std::hypot(x * 0.9f, y));
    const f32 landHeight = m_plan.groundHeight + hills * m_plan.hillHeightFactor + TerraceHeightAt(x, y) +
                           bumps * (1 - townWeight) * SmoothStep(60, 260, roadDistance);
    const f32 baseHeight =
        isQuay ? landHeight : Mix(BeachHeight(shoreDistance), landHeight, SmoothStep(40, 420, shoreDistance));
    return m_plan.adjustHeight ? m_plan.adjustHeight(x, y, baseHeight) : baseHeight;
}

u32 Land::GroundTypeAt(f32 x, f32 y) const {
    const f32 height = HeightAt(x, y);
    const auto isNear = [&](const std::vector<Coord2f> & path, f32 distance) {
        return DistanceToPath({x, y}, path) < distance + 16 * TerrainNoise(x, y, 200, 1, 30);
    };
    for (const TownTerrace & terrace : m_plan.terraces) {
        const f32 tilesInland = (y - terrace.y) / MAP_TILE_SIZE, sideDistance = std::fabs(x);
        if (sideDistance <= STAIR_HALF_WIDTH && tilesInland >= -1 && tilesInland <= 1) return GROUND_PAVING;
        // From the terrace's edge inland: the hedge's grass, a paved path, and dirt.
        if (sideDistance < TERRACE_END_X && tilesInland >= 0 && tilesInland <= 1) return GROUND_GRASS;
        if (sideDistance < TERRACE_END_X && tilesInland > 1 && tilesInland < 3.4f) return GROUND_PAVING;
        if (sideDistance < TERRACE_END_X && tilesInland > 1 && tilesInland < 5) return GROUND_DIRT;
    }
    const f32 quayEnd = m_plan.terraces.empty() ? m_plan.shoreY + 330 : m_plan.terraces[0].y;
    const bool isQuay = std::fabs(x) < m_plan.quayHalfWidth && y > m_plan.shoreY - 20 && y < quayEnd;
    if (isQuay || std::hypot(x - m_plan.squareCentre.x, y - m_plan.squareCentre.y) < m_plan.squareRadius ||
        (isNear(m_plan.road, m_plan.roadHalfWidth) && y < m_plan.pavedUntilY))
        return GROUND_PAVING;
    if (height < 26) return GROUND_SAND;
    if (isNear(m_plan.road, MAP_TILE_SIZE)) return GROUND_DIRT;
    for (const auto & lane : m_plan.lanes)
        if (isNear(lane, 66)) return GROUND_DIRT;
    const auto heightAt = [this](f32 u, f32 v) { return HeightAt(u, v); };
    return NaturalGroundAt(x, y, height + m_plan.windHeightBonus, SlopeAt(x, y, heightAt));
}

class Town : public PropPlacer {
public:
    Town(MapFile * map, const TownPlan & plan, const Land & land)
        : PropPlacer(map), m_plan(plan), m_land(land) {}
    void AddQuay();
    void AddTerraces();
    void AddWoods();

private:
    const TownPlan & m_plan;
    const Land & m_land;
};

// The quay wall, with short returns on both sides down to the beach.
void Town::AddQuay() {
    constexpr f32 SEGMENT_LENGTH = 2 * MAP_TILE_SIZE, KERB_OFFSET = 14, INLAND_OFFSET = 40;
    // The ground ends at the edge of its tiles.
    const f32 quayY = std::ceil(m_plan.shoreY / MAP_TILE_SIZE) * MAP_TILE_SIZE,
              halfWidth = std::floor(m_plan.quayHalfWidth / SEGMENT_LENGTH) * SEGMENT_LENGTH;
    const auto addWall = [&](const Coord2f & position, f32 degrees) {
        AddProp(m_plan.quay, position, degrees, 1,
                m_map->GroundHeight({0, quayY + INLAND_OFFSET}) - m_map->GroundHeight(position));
    };
    for (const f32 side : {1.0f, -1.0f})
        for (f32 offset = SEGMENT_LENGTH / 2; offset < halfWidth; offset += SEGMENT_LENGTH) {
            addWall({side * offset, quayY - KERB_OFFSET}, 180);
            if (offset < 2 * SEGMENT_LENGTH)
                addWall({side * (halfWidth + KERB_OFFSET), quayY - 30 + offset}, side * 90);
        }
}

// Walls along the terraces, with hedges on top.
void Town::AddTerraces() {
    constexpr f32 WALL_HEIGHT = 88, WALL_BEGIN_X = STAIR_HALF_WIDTH + 34;
    // blocked strip between the wall and the houses, which is too narrow for the camera
    constexpr f32 BLOCKED_DEPTH = 110;
    constexpr f32 CLOTHES_MARGIN = 16;
    for (const TownTerrace & terrace : m_plan.terraces) {
        const f32 scale = terrace.rise / WALL_HEIGHT, length = WALL_LENGTH * scale;
        for (const f32 side : {1.0f, -1.0f}) {
            m_map->AddBlockedArea({{side * WALL_BEGIN_X, terrace.y - BLOCKED_DEPTH},
                                   {side * TERRACE_END_X, terrace.y - BLOCKED_DEPTH},
                                   {side * TERRACE_END_X, terrace.y},
                                   {side * WALL_BEGIN_X, terrace.y}});
            // Characters keep this distance from the sides of the stair, so that clothes do not clip into them.
            m_map->AddBlockedArea(
                {{side * (STAIR_HALF_WIDTH - CLOTHES_MARGIN), terrace.y - STAIR_LENGTH},
                 {side * WALL_BEGIN_X, terrace.y - STAIR_LENGTH},
                 {side * WALL_BEGIN_X, terrace.y + 2 * STAIR_LENGTH},
                 {side * (STAIR_HALF_WIDTH - CLOTHES_MARGIN), terrace.y + 2 * STAIR_LENGTH}});
            for (f32 x = WALL_BEGIN_X + length / 2; x < TERRACE_END_X; x += length)
                AddProp(m_plan.wall, {side * x, terrace.y - 2}, 180, scale * STORED_UNIT_SCALE, -4);
            for (f32 x = WALL_BEGIN_X + 150; m_plan.hasHedges && x < TERRACE_END_X; x += 190)
                AddProp(m_plan.bush, {side * x, terrace.y + 60}, x * 3, 1.5f, 18);
        }
        for (f32 stairStep = -0.5f; stairStep < 2; ++stairStep) {
            const Coord2f position = {0, terrace.y + stairStep * STAIR_LENGTH};
            // Lifted where the ground, whose heights are rounded, would poke through the steps.
            f32 lift = 0;
            for (const f32 x : {-STAIR_HALF_WIDTH, STAIR_HALF_WIDTH})
                for (const f32 end : {-0.5f, 0.5f}) {
                    const f32 ground = m_map->GroundHeight({x, position.y + end * STAIR_LENGTH});
                    lift = std::max(lift, ground - end * STAIR_RISE - m_map->GroundHeight(position));
                }
            m_map->AddProp(m_plan.stair, position, 180, 1, lift);
        }
        const f32 lanternX = STAIR_HALF_WIDTH + 26, lanternY = terrace.y - STAIR_LENGTH - 28;
        AddLanternPair({lanternX, lanternY}, {-lanternX, lanternY});
    }
}

void Town::AddWoods() {
    constexpr f32 MIN_TREE_DISTANCE = 170;  // leaves enough space for the camera
    for (u32 i = 0, remaining = m_plan.treeCount; i < 9000 && remaining; ++i) {  // trees on the slopes
        const Coord2f position = {(HashFraction(i, 1, 7) - 0.5f) * 7600,
                                  -1300 + HashFraction(i, 2, 7) * 5600};
        const f32 height = m_map->GroundHeight(position) - m_land.TerraceHeightAt(position.x, position.y);
        const bool isTown = std::hypot(position.x * 0.8f, position.y - 100) < 1350;
        if (isTown || height < 90 || height > 900 || DistanceToPath(position, m_plan.road) < 260 ||
            TerrainNoise(position.x, position.y, 700, 2, 19) < 0.05f ||
            IsNearTree(position, MIN_TREE_DISTANCE))
            continue;
        --remaining;
        AddTree(i % 4 ? m_plan.tree : m_plan.otherTree, position, 0.8f + 0.5f * HashFraction(i, 3, 7));
    }
    for (u32 i = 0; i < 60; ++i) {
        const f32 angle = HashFraction(i, 4, 7) * 6.2832f, distance = 1150 + HashFraction(i, 5, 7) * 900;
        const Coord2f position = {std::cos(angle) * distance, std::sin(angle) * distance};
        if (position.y < -1250 || DistanceToPath(position, m_plan.road) < 200 ||
            std::fabs(position.y - TOWN_WALL_Y) < 90)
            continue;
        const PropFile file = i % 3 ? m_plan.bush : PROP_ROCK;
        if (file == PROP_BUSH && m_map->GroundHeight(position) < 0) continue;
        const f32 scale = 0.7f + 0.7f * HashFraction(i, 6, 7);
        if (file == PROP_ROCK)
            AddRock(position, angle * 57, scale, -3);
        else
            AddProp(file, position, angle * 57, scale, -3);
    }
}

}  // namespace

void WriteTownMap(const TownPlan & plan, const std::function<void(const MapFile &)> & renderImages) {
    std::vector<MapGroundType> grounds = GROUNDS;
    grounds[GROUND_PAVING].file = plan.paving;
    const Land land(plan);
    MapFile map({4, 4}, grounds);
    map.MakeGround([&](f32 x, f32 y) { return land.HeightAt(x, y); },
                   [&](f32 x, f32 y) {
                       const u32 type = land.GroundTypeAt(x, y);
                       const auto replacement = std::ranges::find(
                           plan.groundReplacements, type, [](const auto & pair) { return pair.first; });
                       return replacement == plan.groundReplacements.end() ? type : replacement->second;
                   });
    map.walkableStarts = {{0, -300}};
    if (plan.addProps) plan.addProps(&map);
    Town town(&map, plan, land);
    for (const TownProp & prop : GetTownProps(plan.file))
        if (prop.file) town.AddPlannedProp(prop.file, prop.position, prop.degrees);
    town.AddQuay(), town.AddTerraces(), town.AddExitMarkers(plan.exitMarker, TOWN_EXIT), town.AddWoods();
    for (const auto & [prop, replacement] : plan.propReplacements) map.ReplaceProps(prop, replacement);
    map.camera = {-900, -2300, 620};
    map.cameraTarget = {100, 200, 160};
    map.weather = plan.weather;
    map.regions = {{.weather = MakeNightWeather(plan.weather), .tag = MAP_WEATHER_DUSK},
                   {plan.weather, {}, 0, 0, MAP_WEATHER_DAY}};

    const auto addSurf = [&](f32 fromX, f32 toX) {  // from east to west, since the sea is in the south
        MapShore shore = {.texture = SHORE_SURF};
        for (f32 x = fromX; x > toX; x -= 110) shore.points.push_back({x, land.ShoreAt(x) - 6});
        map.shores.push_back(shore);
    };
    for (const auto & [centre, fromDegrees, toDegrees] : plan.shoreTraces)
        map.shores.push_back(
            TraceShore(centre, fromDegrees, toDegrees, [&](f32 x, f32 y) { return land.HeightAt(x, y); }));
    if (plan.hasSurf && plan.shoreTraces.empty()) {
        if (plan.quayHalfWidth > 0)
            addSurf(6000, plan.quayHalfWidth + 60), addSurf(-plan.quayHalfWidth - 90, -6000);
        else
            addSurf(6000, -6000);
    }
    map.ambience = SOUND_TOWN, map.music = SOUND_WORLD_MUSIC;
    const Coord2f market = TownGetPlace(plan.file, PLACE_WELL).point;
    map.sounds = {{.file = SOUND_MARKET,
                   .point = plan.file == MAP_TOWN ? Coord2f{0, -15} : market,
                   .innerRadius = 120,
                   .outerRadius = 650},
                  {SOUND_FORGE, TownGetPlace(plan.file, PLACE_SMITHY).point, 60, 350},
                  {SOUND_SHORE, {0, plan.shoreY - 20}, 300, 1000}};
    map.reflections = {{.point = {0, 0, -160}, .isForCharacters = true, .color = plan.reflection}};

    if (plan.weather.isStill)
        for (u32 i = 0; i < 32; ++i) map.rippleTextures.push_back(WATER_RIPPLES + i);
    map.plantZones = {{plan.plants, {{-2800, 3000}, {-300, 3000}, {-200, -1300}, {-2800, -1300}}},
                      {plan.plants, {{200, 3000}, {2800, 3000}, {2800, -1300}, {200, -1300}}}};
    map.Write(plan.file);
    renderImages(map);
}
