// Gannet Moor, the wilds north of the gate: a road through woods and across a river, a lake, a marsh, burnt land, and
// snowy hills all around.
#include "engine/map/zones/zonedata.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/settle.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/sounds/files.h"
#include <algorithm>

namespace {

const std::vector<Coord2f> ROAD = {{0, -9600}, {150, -8200}, {-300, -6200}, {0, -4000},   {0, -2600},
                                   {0, -1400}, {500, 400},   {1800, 2200},  {1500, 4800}, {2600, 7600}};
const std::vector<Coord2f> SIDE_ROAD = {{500, 400}, {-1800, 1500}, {-4300, 1700}, {-6200, 3200}};
// Interpolates a smooth path through these points.
std::vector<Coord2f> SmoothPath(const std::vector<Coord2f> & points) {
    constexpr u32 SEGMENTS = 5;
    std::vector<Coord2f> smoothed;
    for (usize i = 0; i + 1 < points.size(); ++i) {
        const Coord2f &a = points[i ? i - 1 : 0], &b = points[i], &c = points[i + 1],
                      &d = points[std::min(i + 2, points.size() - 1)];
        for (u32 k = 0; k < SEGMENTS; ++k) {
            const f32 t = static_cast<f32>(k) / SEGMENTS;
            // Catmull-Rom spline
            const auto interpolate = [t](f32 p, f32 q, f32 r, f32 s) {
                return q + 0.5f * t * (r - p + t * (2 * p - 5 * q + 4 * r - s + t * (3 * (q - r) + s - p)));
            };
            smoothed.push_back({interpolate(a.x, b.x, c.x, d.x), interpolate(a.y, b.y, c.y, d.y)});
        }
    }
    smoothed.push_back(points.back());
    return smoothed;
}
const std::vector<Coord2f> RIVER = SmoothPath({{-13000, -3600},
                                               {-8200, -2500},
                                               {-5200, -3100},
                                               {-3100, -1900},
                                               {-1900, -2650},
                                               {-1000, -2420},
                                               {-330, -2000},
                                               {330, -2000},
                                               {1000, -1620},
                                               {1900, -1760},
                                               {2900, -2350},
                                               {4200, -1500},
                                               {6400, -2400},
                                               {7600, -4400}});
const std::vector<Coord2f> WOODS = {{3200, 8800}, {9000, 8800}, {9000, 1200}, {3800, -600}};
constexpr Coord2f LAKE = {8300, -5600}, SISTERS = {5376, 3072};  // positions match the world map
constexpr Coord2f BURNT_AREA_CENTRE = {-6250, 2760};             // at the end of the side road
constexpr Coord2f ARRIVAL = {0, -8500};                          // the game server puts objects around it
constexpr f32 BRIDGE_Y = -2000, BRIDGE_SCALE = 1.6f, RIVER_HALF_WIDTH = 135;

f32 DistanceToRoads(const Coord2f & position) {
    return std::min(DistanceToPath(position, ROAD), DistanceToPath(position, SIDE_ROAD));
}

// distance from the river's centre line, with an irregular width; at the bridge the river is narrow
f32 DistanceFromRiver(f32 x, f32 y) {
    return DistanceToPath({x, y}, RIVER) +
           Mix(30, 70 * TerrainNoise(x, y, 620, 2, 14), SmoothStep(110, 420, std::hypot(x, y - BRIDGE_Y)));
}

// distance from the middle of the cliff in the north, positive above it; with buttresses
f32 DistanceAboveCliff(f32 x, f32 y) {
    return x * 0.3f + y - 6100 + 500 * TerrainNoise(x, y, 1900, 2, 9) + 180 * TerrainNoise(x, y, 420, 2, 10);
}

// --- drifts: patches with plants of their own, at most one in each cell of a grid

struct DriftKind {
    u32 plant;  // PropFile
    f32 density;
};
constexpr DriftKind HEATHER = {PROP_HEATHER, 0.6f};
constexpr DriftKind BRACKEN = {PROP_BRACKEN, 0.33f};
constexpr DriftKind TALL_GRASS = {PROP_MOOR_GRASS, 0.33f};
constexpr DriftKind GORSE = {PROP_GORSE, 0.3f};
constexpr DriftKind HOLLOW = {PROP_REEDS, 0.3f};  // lower than the ground around it
constexpr const DriftKind * DRIFT_KINDS[] = {&HEATHER, &BRACKEN, &HOLLOW,  &TALL_GRASS,
                                             &HEATHER, &GORSE,   &BRACKEN, &HOLLOW};
constexpr f32 DRIFT_SPACING = 800;

struct Drift {
    const DriftKind * kind;
    Coord2f centre;
    f32 radius;

    f32 RadiusAt(f32 angle) const {
        return radius * (1 + 0.22f * std::sin(2 * angle + centre.x) + 0.13f * std::sin(5 * angle + centre.y));
    }
};
Drift GetDrift(i32 column, i32 row) {
    const auto random = [=](u32 seed) {
        return HashFraction(static_cast<u32>(column), static_cast<u32>(row), seed);
    };
    return {DRIFT_KINDS[static_cast<u32>(random(51) * std::size(DRIFT_KINDS))],
            {DRIFT_SPACING * (static_cast<f32>(column) + 0.2f + 0.6f * random(52)),
             DRIFT_SPACING * (static_cast<f32>(row) + 0.2f + 0.6f * random(53))},
            160 + 240 * random(54)};
}

// Calls visit(drift, depth) for the drifts that contain a point. depth: 0 at the edge, 1 in the centre
template <class F>
void VisitDrifts(f32 x, f32 y, const F & visit) {
    const i32 column = static_cast<i32>(std::floor(x / DRIFT_SPACING)),
              row = static_cast<i32>(std::floor(y / DRIFT_SPACING));
    for (i32 i = 0; i < 9; ++i) {
        const Drift drift = GetDrift(column + i % 3 - 1, row + i / 3 - 1);
        const f32 dx = x - drift.centre.x, dy = y - drift.centre.y,
                  depth = 1 - std::hypot(dx, dy) / drift.RadiusAt(std::atan2(dx, dy));
        if (depth > 0) visit(drift, depth);
    }
}

// Calls visit(drift) for all drifts.
template <class F>
void VisitAllDrifts(const F & visit) {
    constexpr i32 COLUMNS = 12;  // on each side of the map's centre
    for (i32 column = -COLUMNS; column < COLUMNS; ++column)
        for (i32 row = -COLUMNS; row < COLUMNS; ++row) visit(GetDrift(column, row));
}

f32 HeightAt(f32 x, f32 y) {
    const Coord2f position = {x, y};
    const f32 edgeRise =
        SmoothStep(9500, 14200, std::max(std::fabs(x), std::fabs(y)) + 900 * TerrainNoise(x, y, 2600, 2, 3));
    const f32 hills = 330 + 360 * TerrainNoise(x, y, 3600, 3, 5) + 36 * TerrainNoise(x, y, 620, 3, 6);
    f32 height = hills + edgeRise * (1500 + 900 * TerrainNoise(x, y, 2800, 4, 7));
    const f32 cliff = SmoothStep(-380, 300, DistanceAboveCliff(x, y)) * 560;
    height += cliff * SmoothStep(400, 2000, DistanceToPath(position, ROAD)) +
              180 * edgeRise * (GullyFactor(x, y) - 1);
    const f32 roadDistance = DistanceToRoads(position);
    height = Mix(210 + edgeRise * 120, height, SmoothStep(60, 1500, roadDistance));
    constexpr f32 HOLLOW_DEPTH = 38;
    f32 hollow = 0;
    VisitDrifts(x, y, [&](const Drift & drift, f32 depth) {
        if (drift.kind == &HOLLOW) hollow = std::max(hollow, SmoothStep(0, 0.7f, depth));
    });
    // Neither beside the roads nor near the water table, where they would become ponds.
    height -= HOLLOW_DEPTH * hollow * SmoothStep(150, 450, roadDistance) * SmoothStep(60, 160, height);
    // The banks next to the bridge are level, so that its ends rest on them.
    constexpr f32 BANK_SLOPE = 0.6f, FORD_HEIGHT = -30;  // at the river's mouth, characters can wade across
    const f32 riverDistance = DistanceFromRiver(x, y),
              riverBed = BANK_SLOPE * (riverDistance - RIVER_HALF_WIDTH);
    height = std::min(Mix(42, height, SmoothStep(RIVER_HALF_WIDTH + 110, 1500, riverDistance)), riverBed);
    const f32 lakeDistance =
        std::hypot((x - LAKE.x) / 1.4f, y - LAKE.y) + 260 * TerrainNoise(x, y, 1300, 2, 12);
    const f32 beach = BeachHeight(lakeDistance - 1746);
    const f32 marsh = std::min({beach, 27 + 0.1f * beach, std::max(riverBed, FORD_HEIGHT)});  // flat
    return LimitWadingDepth(Mix(marsh, height, SmoothStep(1790, 3000, lakeDistance)));
}

// Drifts in water or on a beach have no plants.
bool IsOnDryLand(const Drift & drift) {
    constexpr f32 MIN_HEIGHT = 30;
    return HeightAt(drift.centre.x, drift.centre.y) >= MIN_HEIGHT;
}

u32 GroundTypeAt(f32 x, f32 y) {
    const f32 height = HeightAt(x, y);
    const f32 slope = SlopeAt(x, y, HeightAt);
    const bool isBank = DistanceFromRiver(x, y) < RIVER_HALF_WIDTH + 70;  // overgrown in spite of the slope
    if (height < (isBank ? 12 : 30)) return GROUND_SAND;  // the lake's beach is wider than the river's
    const f32 roadDistance = std::hypot(DistanceToPath({x, y}, ROAD), std::max(WILDS_EXIT.point.y - y, 0.0f));
    // Two tiles wide: with other widths the road would lose a tile here and there, and get notches.
    if (std::min(roadDistance, DistanceToPath({x, y}, SIDE_ROAD)) < MAP_TILE_SIZE ||
        IsNearChest(x, y, MAP_WILDS))
        return GROUND_DIRT;
    if (std::hypot(x - BURNT_AREA_CENTRE.x, y - BURNT_AREA_CENTRE.y) <
        600 + 400 * TerrainNoise(x, y, 500, 3, 23))
        return GROUND_ASH;
    const f32 snow =
        height - 2000 - 600 * TerrainNoise(x, y, 1100, 3, 24) - 300 * std::max(slope - 0.7f, 0.0f);
    if (slope < 1.1f && snow > -160) return snow > 0 ? GROUND_SNOW : GROUND_THAW;
    if (isBank) return GROUND_MEADOW;
    // Drier grass grows on heights and along the river.
    const f32 moorHeightBonus = 850 * std::max(SmoothStep(-0.3f, 0.2f, TerrainNoise(x, y, 2600, 2, 29)),
                                               0.8f * SmoothStep(900, 200, DistanceFromRiver(x, y)));
    u32 ground = NaturalGroundAt(x, y, height + moorHeightBonus, slope);
    if (ground == GROUND_ROCK || ground == GROUND_SCREE) return ground;
    constexpr f32 MIN_HEATH_HEIGHT = 900;  // below, it grows only in drifts
    if (ground == GROUND_HEATH && height + 300 * TerrainNoise(x, y, 700, 2, 30) < MIN_HEATH_HEIGHT)
        ground = GROUND_DRY_GRASS;
    // Tiles with two kinds of ground take twice as long to draw. So only heather, whose colour is visible from afar, has
    // ground of its own.
    VisitDrifts(x, y, [&](const Drift & drift, f32) {
        if (drift.kind == &HEATHER && IsOnDryLand(drift)) ground = GROUND_HEATH;
    });
    return ground;
}

// --- small places beside the roads and at the lake

struct PlacePart {
    u32 file;  // PropFile
    Coord2f offset;
    f32 degrees = 0, scale = 1, height = 0;  // above the ground
};
using PlaceParts = std::vector<PlacePart>;
const PlaceParts RUIN = {{PROP_RUIN, {-20, 95}, 0, 1.15f, -6},   {PROP_RUIN, {-118, 0}, 270, 0.95f, -6},
                         {PROP_RUIN, {150, -50}, 75, 0.8f, -24}, {PROP_ROCK, {45, 30}, 30, 0.6f, -4},
                         {PROP_ROCK, {95, -120}, 200, 0.5f, -4}, {PROP_BUSH, {-60, 40}, 0, 0.9f, -3},
                         {PROP_BUSH, {70, 150}, 90, 1.2f, -3}},
                 CAMP = {{PROP_TENT, {-125, 60}, 125}, {PROP_TENT, {105, 110}, 220},
                         {PROP_CAMPFIRE, {0, 0}},      {PROP_CRATE, {-45, 105}, 20},
                         {PROP_BARREL, {-15, 118}},    {PROP_CRATE, {150, 5}, 50}},
                 FOLD = {{PROP_FENCE, {-48, 96}},     {PROP_FENCE, {48, 96}},
                         {PROP_FENCE, {-96, 48}, 90}, {PROP_FENCE, {-96, -48}, 90},
                         {PROP_FENCE, {96, 48}, 90},  {PROP_FENCE, {96, -48}, 90},
                         {PROP_FENCE, {-48, -96}},    {PROP_HOUSE_LOW, {-70, 215}, 180, 1, -3},
                         {PROP_BARREL, {45, 150}},    {PROP_BUSH, {145, 130}, 0, 1.1f, -3}},
                 STONES = {{PROP_STONE, {0, 130}, 0, 1.5f, -8},     {PROP_STONE, {124, 40}, 72, 1.1f, -8},
                           {PROP_STONE, {76, -105}, 144, 1.3f, -8}, {PROP_STONE, {-76, -105}, 216, 0.8f, -8},
                           {PROP_STONE, {-124, 40}, 288, 1.2f, -8}, {PROP_ROCK, {0, 0}, 40, 0.7f, -9}},
                 CRAG = {{PROP_ROCK, {0, 0}, 20, 2.8f, -20},
                         {PROP_ROCK, {120, -40}, 140, 1.7f, -12},
                         {PROP_ROCK, {-105, -70}, 250, 1.2f, -8},
                         {PROP_PINE, {-70, 110}, 0, 1},
                         {PROP_PINE, {95, 130}, 0, 0.7f}},
                 SHRINE = {{PROP_STATUE, {0, 0}, 0, 0.8f, -2},
                           {PROP_LANTERN, {-48, 18}},
                           {PROP_LANTERN, {48, 18}, 180},
                           {PROP_BUSH, {-62, -42}, 0, 1, -3},
                           {PROP_BUSH, {64, -46}, 70, 1.2f, -3}};
const struct {
    const PlaceParts & parts;
    Coord2f position;
    f32 degrees;
} PLACES[] = {{RUIN, {-640, -7150}, 110},  {CAMP, {360, -5450}, 250},   {SHRINE, {-300, -4350}, 90},
              {STONES, {-420, -620}, 0},   {SHRINE, {690, 130}, 325},   {FOLD, {930, 1750}, 60},
              {CAMP, {2120, 3500}, 270},   {RUIN, {2680, 6250}, 290},   {STONES, {-900, 1480}, 30},
              {FOLD, {-2950, 1230}, 0},    {RUIN, {-5350, 3150}, 140},  {CAMP, {5480, -4420}, 90},
              {SHRINE, {6150, -7150}, 45}, {STONES, {7300, -8350}, 10}, {RUIN, {7150, -2350}, 160},
              {CRAG, {720, -6850}, 0},     {CRAG, {-1900, -5500}, 130}, {CRAG, {1750, -4600}, 250}};

bool IsNearPlace(const Coord2f & position) {
    constexpr f32 RADIUS = 330;
    return std::ranges::any_of(PLACES, [&](const auto & place) {
        return std::hypot(position.x - place.position.x, position.y - place.position.y) < RADIUS;
    });
}

void AddPlaces(MapFile * map) {
    PropPlacer placer(map);
    for (const auto & [parts, centre, degrees] : PLACES) {
        const f32 angle = degrees * 3.1415927f / 180, sine = std::sin(angle), cosine = std::cos(angle);
        for (const PlacePart & part : parts) {
            const Coord2f position = {centre.x + part.offset.x * cosine + part.offset.y * sine,
                                      centre.y - part.offset.x * sine + part.offset.y * cosine};
            if (part.file == PROP_CAMPFIRE)
                placer.AddCampfire(position);
            else if (part.file == PROP_PINE)
                placer.AddTree(part.file, position, part.scale);
            else
                placer.AddProp(part.file, position, part.degrees + degrees, part.scale, part.height);
        }
    }
}

bool CanPlantTree(const MapFile & map, const Coord2f & position) {
    const f32 height = map.GroundHeight(position);
    return std::hypot(position.x - ARRIVAL.x, position.y - ARRIVAL.y) > 700 &&
           std::hypot(position.x - SISTERS.x, position.y - SISTERS.y) > 260 && !IsNearPlace(position) &&
           height > 60 && height < 1500 && DistanceToRoads(position) > 230;
}

void AddTrees(MapFile * map) {  // in groups
    PropPlacer placer(map);
    constexpr u32 MAX_GROUP = 5;
    for (u32 i = 0, remaining = 580; i < 30000 && remaining; ++i) {
        const Coord2f centre = {(HashFraction(i, 1, 9) - 0.5f) * 24000,
                                (HashFraction(i, 2, 9) - 0.5f) * 24000};
        if (TerrainNoise(centre.x, centre.y, 2200, 2, 25) < 0.05f || !CanPlantTree(*map, centre)) continue;
        constexpr PropFile KINDS[] = {PROP_PINE, PROP_OAK, PROP_BIRCH, PROP_PINE, PROP_ELM, PROP_OAK};
        const PropFile kind = map->GroundHeight(centre) < 420 ? KINDS[i % std::size(KINDS)] : PROP_PINE;
        const u32 count = 1 + i % MAX_GROUP;
        for (u32 k = 0; k < count && remaining; ++k) {  // smaller trees around the first one
            const f32 angle = 2.4f * static_cast<f32>(k) + 6 * HashFraction(i, 4, 9),
                      distance = k ? 130 + 150 * HashFraction(i, 10 + k, 9) : 0;
            const Coord2f position = {centre.x + distance * std::sin(angle),
                                      centre.y + distance * std::cos(angle)};
            if (k && !CanPlantTree(*map, position)) continue;
            --remaining;
            placer.AddTree(kind == PROP_ELM && k ? PROP_OAK : kind, position,
                           (k ? 0.6f : 1.05f) + 0.35f * HashFraction(i, 20 + k, 9));
        }
    }
}

void AddStonesInHollows(MapFile * map) {
    PropPlacer placer(map);
    VisitAllDrifts([&](const Drift & drift) {
        const f32 angle = drift.centre.x, distance = 0.6f * drift.RadiusAt(angle);
        const Coord2f position = {drift.centre.x + distance * std::sin(angle),
                                  drift.centre.y + distance * std::cos(angle)};
        if (drift.kind == &HOLLOW && CanPlantTree(*map, position))
            placer.AddRock(position, angle * 100, 0.3f + 0.0012f * drift.radius, -3);
    });
}

void AddRiverRocks(MapFile * map) {  // heaps in the water and on the banks
    PropPlacer placer(map);
    for (u32 i = 0, remaining = 70; i < 12000 && remaining; ++i) {
        const Coord2f position = {(HashFraction(i, 1, 11) - 0.5f) * 15000,
                                  -3400 + HashFraction(i, 2, 11) * 2400};
        const f32 riverDistance = DistanceFromRiver(position.x, position.y) - RIVER_HALF_WIDTH;
        if (riverDistance < -50 || riverDistance > 70 || DistanceToPath(position, ROAD) < 150 ||
            TerrainNoise(position.x, position.y, 380, 1, 27) < 0.1f)
            continue;
        --remaining;
        const f32 degrees = HashFraction(i, 3, 11) * 360, scale = 0.25f + 0.6f * HashFraction(i, 4, 11);
        if (riverDistance < 0)
            placer.AddProp(PROP_ROCK, position, degrees, scale,
                           std::max(0.0f, -10 - map->GroundHeight(position)));
        else
            placer.AddRock(position, degrees, scale, -5);
    }
}

void AddBouldersBelowCliff(MapFile * map) {
    PropPlacer placer(map);
    for (u32 i = 0, remaining = 90; i < 12000 && remaining; ++i) {
        const Coord2f position = {(HashFraction(i, 1, 12) - 0.5f) * 19000,
                                  2800 + HashFraction(i, 2, 12) * 6400};
        const f32 cliffDistance = DistanceAboveCliff(position.x, position.y);
        if (cliffDistance < -460 || cliffDistance > -300 || DistanceToPath(position, ROAD) < 1100) continue;
        --remaining;
        const f32 scale = 1 + 2.4f * HashFraction(i, 4, 12) * HashFraction(i, 5, 12);
        placer.AddRock(position, HashFraction(i, 3, 12) * 360, scale, -6 * scale);
    }
}

void AddRocksAndBushes(MapFile * map) {  // in small groups everywhere
    PropPlacer placer(map);
    for (u32 i = 0; i < 260; ++i) {
        const Coord2f centre = {(HashFraction(i, 5, 9) - 0.5f) * 21000,
                                (HashFraction(i, 6, 9) - 0.5f) * 21000};
        const f32 size = 0.8f + 1.1f * HashFraction(i, 8, 9);
        for (u32 k = 0; k < 1 + i % 4; ++k) {  // smaller ones beside the first one
            const f32 angle = 2.4f * static_cast<f32>(k + i),
                      distance = k ? (45 + 40 * HashFraction(i, 10 + k, 9)) * size : 0;
            const Coord2f position = {centre.x + distance * std::sin(angle),
                                      centre.y + distance * std::cos(angle)};
            constexpr f32 MAX_SLOPE = 0.7f;  // on steeper ground they would float
            if (map->GroundHeight(position) < 20 || IsNearPlace(position) ||
                SlopeAt(position.x, position.y, HeightAt) > MAX_SLOPE || DistanceToRoads(position) < 160)
                continue;
            const f32 degrees = HashFraction(i, 7 + k, 9) * 360, scale = k ? 0.5f * size : size;
            if ((i + k / 2) % 2)
                placer.AddRock(position, degrees, scale, -4);
            else
                placer.AddProp(PROP_BUSH, position, degrees, scale, -4);
        }
    }
}

void AddLandmarks(MapFile * map) {  // a camp, a watch tower, a farm, a landmark
    PropPlacer placer(map);
    for (const Coord2f & fire : {Coord2f{520, -3700}, {-4300, 2050}, {2050, 5300}}) {
        placer.AddCampfire(fire);
        placer.AddProp(PROP_CRATE, {fire.x + 90, fire.y + 40}, 30),
            placer.AddProp(PROP_BARREL, {fire.x + 70, fire.y - 50}, 0);
    }
    placer.AddTower({420, -2820}, 90);
    placer.AddHouse({-4650, 2050}, 120);
    placer.AddLoneGateway(MAP_WILDS);
    placer.AddProp(PROP_WELL, {-4450, 1900});
    for (u32 i = 0; i < 6; ++i) placer.AddProp(PROP_FENCE, {-4900 + 94 * static_cast<f32>(i), 2400}, 0);
    placer.AddProp(PROP_SIGNPOST, {240, -8700}, 315);  // points to the town
    placer.AddExitMarkers(PROP_BANNER, WILDS_EXIT);
    placer.AddProp(PROP_STONE, {SISTERS.x + 20, SISTERS.y - 135}, 20, 1.7f);
    placer.AddProp(PROP_STONE, {SISTERS.x + 100, SISTERS.y - 40}, 340, 1.6f);
    placer.AddProp(PROP_STONE, {SISTERS.x, SISTERS.y + 90}, 75, 1.2f);  // the youngest of the three sisters
    for (f32 y = -9000; y <= -5400; y += 900) {  // lanterns beside the road, which winds
        constexpr f32 ROAD_DISTANCE = 140, STEP = 5;
        f32 x = 1000;
        while (DistanceToPath({x, y}, ROAD) > ROAD_DISTANCE) x -= STEP;
        placer.AddProp(PROP_LANTERN, {x, y});
    }
    // A row of lamps along the lake's western shore.
    for (const Coord2f & lamp : {Coord2f{6380, -4300},
                                 {5950, -4680},
                                 {5900, -5120},
                                 {5750, -5560},
                                 {5830, -6030},
                                 {6200, -6560},
                                 {6720, -7000}}) {
        placer.AddProp(PROP_REED_LAMP, lamp, lamp.y);
        map->AddLight(lamp, 41, {0.45f, 0.72f, 1}, 2.4f, 280);
    }
}

// Reeds in shallow water: strips along both banks, except at the bridge and far from the road.
std::vector<MapPlantZone> MakeReedZones(const MapFile & map) {
    constexpr f32 MIN_REED_HEIGHT = -14, MAX_REED_HEIGHT = 12, SEARCH_STEP = 4, SPACING = 90, MIN_REED_X = 80,
                  MAX_REED_X = 4500;
    constexpr u32 POINTS_PER_STRIP = 16;
    std::vector<MapPlantZone> strips;
    for (const f32 side : {1.0f, -1.0f}) {
        std::vector<Coord2f> waterEdge, landEdge;
        const auto endStrip = [&] {  // clockwise: east along the northern edge, and back
            std::vector<Coord2f> corners = side > 0 ? landEdge : waterEdge;
            const std::vector<Coord2f> & southernEdge = side > 0 ? waterEdge : landEdge;
            corners.insert(corners.end(), southernEdge.rbegin(), southernEdge.rend());
            if (waterEdge.size() > 1)
                strips.push_back({{{.files = {PROP_REEDS},
                                    .radius = 4,
                                    .density = 4,
                                    .pattern = 1,
                                    .flags = ZONE_AT_ANY_HEIGHT}},
                                  corners});
            waterEdge.clear(), landEdge.clear();
        };
        for (usize i = 0; i + 1 < RIVER.size(); ++i) {
            const Coord2f from = RIVER[i], direction = {RIVER[i + 1].x - from.x, RIVER[i + 1].y - from.y};
            const f32 length = std::hypot(direction.x, direction.y);
            for (f32 distanceAlong = 0; distanceAlong < length; distanceAlong += SPACING) {
                const auto pointAt = [&](f32 distanceAcross) {
                    return Coord2f{
                        from.x + (direction.x * distanceAlong - direction.y * distanceAcross * side) / length,
                        from.y +
                            (direction.y * distanceAlong + direction.x * distanceAcross * side) / length};
                };
                const auto findBankPoint = [&](f32 height) {
                    f32 distance = 0;
                    while (distance < 2.5f * RIVER_HALF_WIDTH && map.GroundHeight(pointAt(distance)) < height)
                        distance += SEARCH_STEP;
                    return pointAt(distance);
                };
                const Coord2f waterPoint = findBankPoint(MIN_REED_HEIGHT);
                if (std::fabs(waterPoint.x) < MIN_REED_X || std::fabs(waterPoint.x) > MAX_REED_X) {
                    endStrip();
                    continue;
                }
                waterEdge.push_back(waterPoint), landEdge.push_back(findBankPoint(MAX_REED_HEIGHT));
                if (waterEdge.size() <= POINTS_PER_STRIP) continue;
                const Coord2f lastWaterPoint = waterEdge.back(), lastLandPoint = landEdge.back();
                endStrip(), waterEdge.push_back(lastWaterPoint), landEdge.push_back(lastLandPoint);
            }
        }
        endStrip();
    }
    return strips;
}

std::vector<MapPlantZone> MakeDriftZones(const MapFile & map) {
    std::vector<MapPlantZone> zones;
    VisitAllDrifts([&](const Drift & drift) {
        constexpr f32 MAX_HEIGHT = 1500;
        constexpr u32 CORNERS = 12;
        if (!IsOnDryLand(drift) || map.GroundHeight(drift.centre) > MAX_HEIGHT) return;
        MapPlantZone zone = {{{.files = {drift.kind->plant}, .radius = 2, .density = drift.kind->density}},
                             {}};
        for (u32 i = 0; i < CORNERS; ++i) {
            const f32 angle = static_cast<f32>(i) * 6.2831853f / CORNERS, radius = drift.RadiusAt(angle);
            zone.corners.push_back(
                {drift.centre.x + radius * std::sin(angle), drift.centre.y + radius * std::cos(angle)});
        }
        zones.push_back(zone);
    });
    return zones;
}

// The woods, with undergrowth away from the roads, the meadows between them, and the banks of the river.
std::vector<MapPlantZone> MakeMeadowZones() {
    std::vector<MapPlant> meadow = MakeMeadowPlants(0.12f);
    meadow.insert(
        meadow.begin() + 1,
        {.files = {PROP_COTTON}, .radius = 2, .density = 0.2f, .pattern = 1});  // fills the gaps in the grass
    meadow[2].density = 0.08f;
    // Sparse vegetation at the river, since water is expensive to render.
    const std::vector<MapPlant> banks = {{.files = {PROP_COTTON}, .radius = 2, .density = 0.4f, .pattern = 1},
                                         {.files = {PROP_GRASS}, .radius = 2, .density = 0.05f}};
    std::vector<MapPlant> woods = meadow;
    woods.push_back({.files = {PROP_OAK, PROP_PINE, PROP_BIRCH},
                     .radius = 64,
                     .density = 1.6f,
                     .clearance = 20,
                     .pattern = 1});
    woods.push_back({.files = {PROP_BUSH}, .radius = 24, .density = 0.5f, .clearance = 6, .pattern = 2});
    constexpr f32 EDGE = 12000;  // beyond the distance at which grass is visible
    return {{meadow, {{-EDGE, EDGE}, {EDGE, EDGE}, {EDGE, -1500}, {-EDGE, -1500}}},
            {banks, {{-EDGE, -1500}, {EDGE, -1500}, {EDGE, -2500}, {-EDGE, -2500}}},
            {meadow, {{-EDGE, -2500}, {EDGE, -2500}, {EDGE, -EDGE}, {-EDGE, -EDGE}}},
            {woods, WOODS},
            {woods, {{-9000, -4200}, {-1800, -4200}, {-1800, -8800}, {-9000, -8800}}}};
}

void SetWeather(MapFile * map) {
    MapWeather & weather = map->weather;
    weather.fogColor = {0.60f, 0.71f, 0.82f};
    weather.fogStart = 4000, weather.fogEnd = 28000;
    weather.ambientColor = {0.72f, 0.80f, 0.95f, 0.72f};
    weather.sunColor = {1, 0.95f, 0.82f, 0.85f};
    weather.sky = SKY_MORNING, weather.clouds = SKY_CLOUDS, weather.sunDisc = SKY_SUN;
    weather.waterPattern = WATER_PATTERN;
    MapWeather marsh = weather;  // mist over the lake
    marsh.sky = SKY_MARSH, marsh.clouds = SKY_CLOUDS_MARSH;
    marsh.fogColor = {0.56f, 0.62f, 0.58f};
    marsh.fogStart = 900, marsh.fogEnd = 9000;
    marsh.isStill = true;
    marsh.mist = SKY_MIST, marsh.mistHeight = 90, marsh.mistStrength = 0.7f;
    MapWeather shade = weather;  // in the woods in the north-east
    shade.fogColor = {0.40f, 0.50f, 0.40f};
    shade.fogStart = 1200, shade.fogEnd = 12000;
    shade.ambientColor = {0.58f, 0.74f, 0.60f, 0.62f};
    shade.sunColor = {0.90f, 0.95f, 0.70f, 0.60f};
    map->regions = {{.weather = marsh,
                     .centre = LAKE,
                     .innerRadius = 1900,
                     .outerRadius = 4200,
                     .tag = MAP_WEATHER_MARSH},
                    {.weather = shade, .innerRadius = 900, .tag = MAP_WEATHER_WOODS, .corners = WOODS},
                    {.weather = MakeNightWeather(weather), .tag = MAP_WEATHER_DUSK},
                    {.weather = weather, .tag = MAP_WEATHER_DAY}};
}

}  // namespace

void WriteWildsMap(const std::function<void(const MapFile &)> & renderImages) {
    MapFile map({10, 10}, GROUNDS);
    map.MakeGround(HeightAt, GroundTypeAt);
    map.AddProp(PROP_BRIDGE, {0, BRIDGE_Y}, 0, BRIDGE_SCALE,
                map.GroundHeight({0, BRIDGE_Y + BRIDGE_SCALE * BRIDGE_HALF_LENGTH}) -
                    map.GroundHeight({0, BRIDGE_Y}));
    AddTrees(&map), AddStonesInHollows(&map);
    AddRiverRocks(&map), AddBouldersBelowCliff(&map), AddRocksAndBushes(&map);
    AddLandmarks(&map), AddPlaces(&map);
    map.walkableStarts = {{0, -3000}, {0, -1200}};  // on both banks of the river
    map.camera = {-1500, -4600, 900};
    map.cameraTarget = {300, -1500, 150};

    SetWeather(&map);
    map.shores = {TraceShore(LAKE, -38, -388, HeightAt)};  // except at the river's mouth
    map.ambience = SOUND_WILDS, map.music = SOUND_WORLD_MUSIC;
    map.sounds = {{.file = SOUND_SHORE, .point = LAKE, .innerRadius = 900, .outerRadius = 3200}};
    for (u32 i = 0; i < 32; ++i) map.rippleTextures.push_back(WATER_RIPPLES + i);
    map.wetness = {WET_GROUND, 4, 420, 0.4f};
    map.reflections = {{.point = {0, 0, -300},
                        .isForCharacters = true,
                        .color = MakeSkyReflection(REFLECTED_MORNING, {0.32f, 0.34f, 0.22f})}};

    map.plantZones = MakeReedZones(map);
    for (const std::vector<MapPlantZone> & zones : {MakeMeadowZones(), MakeDriftZones(map)})
        map.plantZones.insert(map.plantZones.end(), zones.begin(), zones.end());
    map.Write(MAP_WILDS);
    renderImages(map);
}
