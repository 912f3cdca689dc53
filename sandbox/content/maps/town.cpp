// Hollow Quay: a harbour town in the evening, between the sea and the hills. A road leads from the quay over the square
// to the gate in the north, and on through a valley.
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/settle.h"
#include "sandbox/content/sounds/files.h"
#include "sandbox/content/things/files.h"
#include <algorithm>

namespace {

constexpr f32 STATUE_HEIGHT = 14;  // of the blocks below them: the paving rises to them
constexpr f32 GROUND = 72, SHORE = -1480, QUAY_HALF = 460;

const std::vector<Coord2f> ROAD = {{0, -1300}, {0, 1500}, {60, 2000}, {-120, 2600}, {40, 3300}, {0, 3900}};
const std::vector<Coord2f> LANES[] = {{{-420, 20}, {-900, 140}, {-1300, 520}},
                                      {{420, 20}, {860, -120}, {1260, -420}},
                                      {{0, -900}, {-600, -1040}, {-1150, -1080}},
                                      {{0, -900}, {640, -1010}, {1150, -1060}}};

f32 ShoreAt(f32 x) { return SHORE + 130 * std::sin(x / 700 + 1) * Smooth(QUAY_HALF, 1100, std::fabs(x)); }

f32 HeightAt(f32 x, f32 y) {
    const f32 fromShore = y - ShoreAt(x);
    const f32 lumps = 14 * Hills(x, y, 420, 3, 4);
    if (fromShore < 0) return std::max(-700.0f, (std::fabs(x) < QUAY_HALF ? -130.0f : 0) + fromShore * 0.32f);
    // Walls of hills round the town, with a valley for the road
    const f32 side = Smooth(1500, 4300, std::fabs(x) - 0.12f * std::max(y, 0.0f)),
              back = Smooth(1700, 4800, y) * Smooth(170, 1500, WayFrom({x, y}, ROAD));
    const f32 ridge = 1150 + 620 * Hills(x, y, 2300, 4, 8);
    const f32 end = Smooth(4000, 5200, y) * 900;
    const f32 walls = std::max(side, back) * ridge;
    const f32 gullies = 120 * (Gullies(x, y) - 1) * Smooth(200, 700, walls);
    const f32 hills =
        (std::max(walls, end) + gullies + 160 * Smooth(1700, 3400, y)) * Smooth(-300, 3200, fromShore);
    const f32 isTown = Smooth(1500, 1000, std::hypot(x * 0.9f, y));
    const f32 land = GROUND + hills + lumps * (1 - isTown) * Smooth(60, 260, WayFrom({x, y}, ROAD));
    if (std::fabs(x) == STATUE_X && y == STATUE_Y) return GROUND + STATUE_HEIGHT;
    return std::fabs(x) < QUAY_HALF ? land : Mix(2, land, Smooth(0, 420, fromShore));
}

u32 TypeAt(f32 x, f32 y) {
    const f32 height = HeightAt(x, y);
    const auto isNear = [&](const std::vector<Coord2f> & way, f32 reach) {
        return WayFrom({x, y}, way) < reach + 16 * Hills(x, y, 200, 1, 30);
    };
    const bool isQuay = std::fabs(x) < QUAY_HALF && y > SHORE - 20 && y < SHORE + 330;
    if (isQuay || std::hypot(x, y) < 430 || (isNear(ROAD, 100) && y < TOWN_WALL_Y + 60)) return GROUND_PAVING;
    if (height < 26) return GROUND_SAND;
    constexpr f32 WAY_OUT = 2000;  // there the road ends: who runs to where he sees it end is outside
    if (std::hypot(WayFrom({x, y}, ROAD), std::max(y - WAY_OUT, 0.0f)) <= MAP_TILE) return GROUND_DIRT;
    for (const auto & lane : LANES)
        if (isNear(lane, 66)) return GROUND_DIRT;
    return GrowthAt(x, y, height, SlopeAt(x, y, HeightAt));
}

class Town : public Settlement {
public:
    using Settlement::Settlement;
    void Build();

private:
    void Walls();
    void Square();
    void Quay();
    void Woods();
};

void Town::Walls() {
    constexpr u32 PIECES = 7;
    constexpr f32 END = WALL_LENGTH * (PIECES + 0.5f);
    GateWall(PIECES);
    for (const f32 side : {1.0f, -1.0f}) {
        m_map->AddScreen({side * WALL_LENGTH * 0.5f, TOWN_WALL_Y}, {side * END, TOWN_WALL_Y}, 80);
        Tower({side * (END + 30), TOWN_WALL_Y + 8}, side * 90);
        m_map->Add(PROP_BLOCK, {side * STATUE_X, STATUE_Y});
        // A hedge goes on where the wall ends
        constexpr f32 HEDGE = END + 80, HEDGE_END = HEDGE + 420, HALF = 26;
        for (f32 x = HEDGE; x <= HEDGE_END; x += 34)
            Put(PROP_BUSH, {side * x, TOWN_WALL_Y + std::fmod(x * 7, 18.0f) - 9}, x * 3, 1.1f, -3);
        m_map->AddWall({{side * HEDGE, TOWN_WALL_Y - HALF},
                        {side * HEDGE_END, TOWN_WALL_Y - HALF},
                        {side * HEDGE_END, TOWN_WALL_Y + HALF},
                        {side * HEDGE, TOWN_WALL_Y + HALF}});
    }
    Put(PROP_SIGNPOST, {190, 1830}, 225);  // where the road leaves the town's land
}

void Town::Square() {
    Put(PROP_WELL, {0, 0});
    // Stalls and what stands around them: each looks to its trader's place
    const struct {
        Coord2f at;
        f32 degrees;
    } STALLS[] = {{{-200, 160}, 180}, {{200, 160}, 180}, {{-200, -190}, 0}, {{200, -190}, 0}};
    for (const auto & stall : STALLS) {
        Put(PROP_STALL, stall.at, stall.degrees);
        Put(PROP_CRATE, {stall.at.x + 74, stall.at.y + 8}, 20);
        Put(PROP_BARREL, {stall.at.x - 72, stall.at.y - 6}, 50);
    }
    for (const f32 side : {1.0f, -1.0f}) {
        const f32 turn = side > 0 ? 270.0f : 90.0f;  // doors look to the square
        House({side * 500, 30}, turn);
        House({side * 500, 340}, turn - side * 28);
        House({side * 490, -310}, turn + side * 28);
        House({side * 240, 560}, turn), House({side * 240, 780}, turn), House({side * 240, 1000}, turn);
        House({side * 235, -560}, turn), House({side * 235, -780}, turn);
        House({side * 830, 290}, 200 - side * 40), House({side * 880, -330}, 10 + side * 30, 1.1f);
        House({side * 620, 900}, 180, 1.1f), House({side * 1000, 780}, 180 - side * 20);
        House({side * 700, -880}, 0), House({side * 1080, -900}, side * 12);
        Lanterns({side * 330, 130}, {side * 330, -120});
        Put(PROP_BANNER, {side * 150, 385}, 180), Put(PROP_BANNER, {side * 150, -385}, 0);
        for (u32 i = 0; i < 4; ++i) Put(PROP_FENCE, {side * (560 + 94 * static_cast<f32>(i)), 560}, 0);
    }
    for (const f32 y : {430.0f, 670.0f, 890.0f, 1120.0f, -440.0f, -670.0f, -960.0f})
        Lanterns({112, y}, {-112, y});
}

void Town::Quay() {
    const f32 edge = SHORE + 60;
    for (const f32 x : {-400.0f, -270.0f, 270.0f, 400.0f}) {
        Put(PROP_CRATE, {x, edge + 40}, x), Put(PROP_CRATE, {x + 24, edge + 66}, x / 2);
        Put(PROP_BARREL, {x - 34, edge + 52}, x);
    }
    for (const f32 side : {1.0f, -1.0f}) Lanterns({side * 430, edge + 14}, {side * 150, edge + 14});
    Fire({330, -1240});
}

void Town::Woods() {
    for (const Coord2f & at : {Coord2f{-330, 400},
                               {330, 400},
                               {-90, -520},
                               {95, 470},
                               {-640, 130},
                               {660, -70},
                               {-1050, 300},
                               {980, 420},
                               {-1120, -520},
                               {1150, -560},
                               {-560, -560},
                               {580, -620},
                               {-820, 1100},
                               {850, 1120}})
        if (std::fabs(at.x) > 110)
            Tree(PROP_OAK, at, 0.8f + 0.4f * HashShare(static_cast<u32>(at.x + 5000), 3, 3));
    std::vector<Coord2f> trees;  // on the slopes
    for (u32 i = 0; i < 9000 && trees.size() < 225; ++i) {
        const Coord2f at = {(HashShare(i, 1, 7) - 0.5f) * 7600, -1300 + HashShare(i, 2, 7) * 5600};
        const f32 height = m_map->HeightOf(at);
        const bool isTown = std::hypot(at.x * 0.8f, at.y - 100) < 1350;
        if (isTown || height < 90 || height > 900 || WayFrom(at, ROAD) < 260 ||
            Hills(at.x, at.y, 700, 2, 19) < 0.05f)
            continue;
        constexpr f32 APART = 170;  // who walks between them sees himself
        if (std::any_of(trees.begin(), trees.end(), [&](const Coord2f & tree) {
                return std::hypot(tree.x - at.x, tree.y - at.y) < APART;
            }))
            continue;
        trees.push_back(at);
        Tree(i % 4 ? PROP_PINE : PROP_OAK, at, 0.8f + 0.5f * HashShare(i, 3, 7));
    }
    for (u32 i = 0; i < 60; ++i) {
        const f32 turn = HashShare(i, 4, 7) * 6.2832f, far = 1150 + HashShare(i, 5, 7) * 900;
        const Coord2f at = {std::cos(turn) * far, std::sin(turn) * far};
        if (at.y < -1250 || WayFrom(at, ROAD) < 200 || std::fabs(at.y - TOWN_WALL_Y) < 90) continue;
        Put(i % 3 ? PROP_BUSH : PROP_ROCK, at, turn * 57, 0.7f + 0.7f * HashShare(i, 6, 7), -3);
    }
}

void Town::Build() { Walls(), Square(), Quay(), Woods(); }

}  // namespace

void TownWrite(const std::function<void(const MapFile &)> & paint) {
    MapFile map({4, 4}, GROUNDS);
    map.MakeGround(HeightAt, TypeAt);
    Town(&map).Build();
    map.starts = {{0, -300}};
    map.camera = {-900, -2300, 620};
    map.cameraTarget = {100, 200, 160};

    MapWeather & evening = map.weather;
    evening.fog = {0.72f, 0.60f, 0.52f};
    evening.fogStart = 2000, evening.fogEnd = 12000;
    evening.ambient = {0.72f, 0.72f, 0.92f, 0.72f};
    evening.sun = {1, 0.80f, 0.56f, 0.85f};
    evening.bloom = 0.25f;
    evening.sky = SKY_EVENING, evening.clouds = SKY_CLOUDS_EVENING, evening.sunDisc = SKY_SUN;
    evening.waterPattern = WATER_PATTERN;
    map.regions = {{MoonNight(evening), {}, 0, 0, MAP_WEATHER_DUSK}, {evening, {}, 0, 0, MAP_WEATHER_DAY}};

    MapShore east = {.texture = SHORE_SURF}, west = east;  // from east to west: the sea lies in the south
    for (f32 x = 6000; x > QUAY_HALF + 60; x -= 110) east.points.push_back({x, ShoreAt(x) - 6});
    for (f32 x = -QUAY_HALF - 90; x > -6000; x -= 110) west.points.push_back({x, ShoreAt(x) - 6});
    map.shores = {east, west};
    map.ambience = SOUND_TOWN, map.music = SOUND_WORLD_MUSIC;
    map.sounds = {{SOUND_MARKET, {0, -15}, 120, 650},
                  {SOUND_FORGE, TOWN_PLACE[PLACE_SMITHY].point, 60, 350},
                  {SOUND_SHORE, {0, -1500}, 300, 1000}};
    map.mirrors = {
        {{0, 0, -160},
         true,
         SkyLook({0.24f, 0.32f, 0.50f}, {0.72f, 0.60f, 0.52f}, {1, 0.76f, 0.46f}, {0.34f, 0.31f, 0.26f})}};

    map.growth = {{Meadow(0.15f), {{-1900, 1700}, {-300, 1700}, {-200, -1300}, {-1900, -1300}}},
                  {Meadow(0.15f), {{200, 1700}, {1900, 1700}, {1900, -1300}, {200, -1300}}}};
    map.Write(MAP_TOWN);
    paint(map);
}
