// The map that players know: it grows as they walk. What one draws, the others of his party see.
#include "qv/char/chclimap.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chclimap.h"
#include "sandbox/content/compass/files.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gameparty.h"
#include <cmath>
#include <cstring>

namespace {

struct Walked {  // by a player; saved with his character
    static constexpr Topic TOPIC = TOPIC_CHCLIMAP;

    std::vector<u32> words;
    u32 lastBlock = ~0u;
};

}  // namespace

static u32 WorldOf(const GamePlayer & player) { return ConstMissionGet(player.instance->place.map).world; }

static std::string & SavedOf(const GamePlayer & player) {  // each world is explored by itself
    const u32 world = WorldOf(player);
    return player.character->saveData[world ? "explored" + std::to_string(world) : "explored"];
}

static Coord2u BlocksOf(const GamePlayer & player) {
    const ConstWorld & world = ConstWorldGet(WorldOf(player));
    return {world.chunks.x * 16, world.chunks.y * 16};
}

static void TellWords(GamePlayer & player, u32 first, u32 count) {
    const Walked & walked = player.states.Get<Walked>();
    for (const u32 end = first + count; first < end; first += MAP_EXPLORED_WORDS) {
        MapExploredMsg tell = {.firstWord = first};
        tell.words.count = std::min(end - first, MAP_EXPLORED_WORDS);
        std::copy_n(walked.words.begin() + first, tell.words.count, tell.words.items);
        player.Send(tell);
    }
}

// --- markers

namespace {

struct Sign {
    Coord2f point;
    u32 image, flags;
    const CodedChar * name;
};

}  // namespace

constexpr u32 ALWAYS = MAP_MARKER_SHOWN | MAP_MARKER_SHOWN_UNEXPLORED;
static constexpr struct {
    u32 map;
    Coord2f point;
    u32 image, flags;
    const char16_t * name;
} PLACES[] = {
    {5, {0, 40}, MARKER_SQUARE, ALWAYS, u"Market square"},
    {5, {160, -1240}, MARKER_QUAY, ALWAYS, u"Ferry to Reedgate Camp"},
    {6, {0, -2000}, MARKER_BRIDGE, MAP_MARKER_SHOWN, u"Reed bridge"},
    {6, {5200, -5400}, MARKER_LAKE, MAP_MARKER_SHOWN, u"Still lake"},
    {MAP_BREAKWATER, GATE_LEVER, MARKER_GATE, ALWAYS, u"Lever of the sea gate"},
};

// All ways out of a land have a gate, so that whoever is bitten finds home.
static std::vector<Sign> SignsOf(u32 map) {
    std::vector<Sign> signs;
    for (const auto & place : PLACES)
        if (place.map == map)
            signs.push_back(
                {place.point, place.image, place.flags, TextEncode(TEXT_PLAIN, {{TEXT_STR1, place.name}})});
    for (const GamePortal & portal : GameGetMap(map).portals)
        if (portal.radius > 0)
            signs.push_back(
                {portal.point, MARKER_GATE, ALWAYS, TextEncode(ConstMissionGet(portal.map).nameText)});
    return signs;
}

static void TellMarkers(GamePlayer & player, bool areShown) {
    u32 number = 0;
    for (const Sign & sign : SignsOf(player.instance->place.map)) {
        MapMarkerMsg tell = {
            .marker = ++number, .point = sign.point, .flags = sign.flags, .image = sign.image};
        GameCopyText(tell.name, sign.name);
        areShown ? player.Send(tell) : player.Send(MapMarkerRemovedMsg{.marker = number});
    }
}

static void OnView(GamePlayer & player) {
    const Coord2u blocks = BlocksOf(player);
    Walked & walked = player.states.Get<Walked>();
    const auto & saved = SavedOf(player);
    walked.words.assign((blocks.x * blocks.y + 31) / 32, 0);
    std::memcpy(walked.words.data(), saved.data(), std::min(saved.size(), walked.words.size() * sizeof(u32)));
    walked.lastBlock = ~0u;
    TellWords(player, 0, static_cast<u32>(walked.words.size()));
    TellMarkers(player, true);
}

// --- where he walks

static void SeeLandmark(GamePlayer & player, i32 x, i32 y) {  // on the world's map
    constexpr u32 THREE_SISTERS = 28;                         // the only one on land
    constexpr i32 NEAR = 5;
    const ConstMission & row = ConstMissionGet(THREE_SISTERS);
    if (row.world == WorldOf(player) && std::abs(row.location.x - x) <= NEAR &&
        std::abs(row.location.y - y) <= NEAR)
        GameReachLandmark(player, THREE_SISTERS);
}

// He sees what lies around him: three by three blocks.
static void Explore(GamePlayer & player, const Coord2f & at, const Rect2f & map) {
    const ConstMission & row = ConstMissionGet(player.instance->place.map);
    const ConstRect & rect = GameIsOutpost(player.instance->place.map) ? row.outpostRect : row.gameRect;
    const i32 x = rect.x0 + static_cast<i32>((at.x - map.x0) / 96),
              y = rect.y0 + static_cast<i32>((map.y1 - at.y) / 96);
    const Coord2u blocks = BlocksOf(player);
    Walked & walked = player.states.Get<Walked>();
    const i32 column = x / 32, line = y / 32;
    const u32 block = static_cast<u32>(column) + static_cast<u32>(line) * blocks.x;
    if (rect.x1 <= rect.x0) return;
    SeeLandmark(player, x, y);
    if (std::exchange(walked.lastBlock, block) == block) return;
    for (i32 by = line - 1; by <= line + 1; ++by)
        for (i32 bx = column - 1; bx <= column + 1; ++bx) {
            if (bx < 0 || by < 0 || bx >= static_cast<i32>(blocks.x) || by >= static_cast<i32>(blocks.y))
                continue;
            const u32 bit = static_cast<u32>(bx) + static_cast<u32>(by) * blocks.x;
            if (bit / 32 >= walked.words.size() || walked.words[bit / 32] >> bit % 32 & 1) continue;
            walked.words[bit / 32] |= 1u << bit % 32;
            TellWords(player, bit / 32, 1);
        }
    SavedOf(player).assign(reinterpret_cast<const char *>(walked.words.data()),
                           walked.words.size() * sizeof(u32));
}

static void OnTick(GameInstance & instance, u32) {
    Rect2f map;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        if (!MapIsCreated()) return;
        map = MapGetRect();
    }
    for (GamePlayer * player : instance.players)
        if (const GameAgent * agent = player->hasLoadedMap ? GameFindAgent(instance, player->agent) : nullptr)
            Explore(*player, GameGetPosition(instance, *agent), map);
}

// --- lines

static void OnDraw(GamePlayer & player, const MapDraw & message) {
    MapDrawingMsg tell = {.agent = player.agent, .path = message.path};
    tell.knots.count = std::min(message.knots.count, MAX_DRAW_KNOTS);
    std::copy_n(message.knots.items, tell.knots.count, tell.knots.items);
    GameSendTeam(player, tell, false);
}

static u32 KnotAt(const Coord2f & place) {
    const auto half = [](f32 at) { return static_cast<u32>(std::lround(at / 96)) & 0xFFFF; };
    return half(place.y) << 16 | half(place.x);
}
constexpr u32 PALE_BLUE = 0xFF40C0FF;
void GamePartyShowOnCompass(GamePlayer & player, u32 agent) {
    GameInstance & here = *player.instance;
    if (const GameAgent * const shown = GameFindAgent(here, agent))
        GameSendTeam(player, MapPingMsg{.knot = KnotAt(GameGetPosition(here, *shown)), .color = PALE_BLUE});
}
// As if somebody beside him drew: a circle around him, then a ping.
static void DoDraw(GamePlayer & player, const std::string &) {
    GameInstance & here = *player.instance;
    const GameAgent * self = GameFindAgent(here, player.agent);
    if (!self) return;
    const Coord2f at = GameGetPosition(here, *self);
    for (u32 part = 0; part < 2; ++part) {
        MapDrawingMsg tell = {.agent = player.agent, .path = 1};
        tell.knots.count = MAX_DRAW_KNOTS;
        for (u32 i = 0; i < MAX_DRAW_KNOTS; ++i) {
            const f32 turn = static_cast<f32>(part * MAX_DRAW_KNOTS + i) * 6.2832f / (2 * MAX_DRAW_KNOTS - 1);
            tell.knots.items[i] = KnotAt({at.x + 2000 * std::cos(turn), at.y + 2000 * std::sin(turn)});
        }
        player.Send(tell);
    }
    player.Send(MapPingMsg{.knot = KnotAt({at.x + 900, at.y + 900}), .color = PALE_BLUE});
}

static const GameHandler HANDLERS[] = {GameHandles<OnDraw>()};
static void DoMarkers(GamePlayer & player, const std::string & shown) { TellMarkers(player, shown != "0"); }

static const GameCommand COMMANDS[] = {{"draw", "draws on your compass", DoDraw},
                                       {"markers", "shows the markers of the map; 0: hides them", DoMarkers}};
const PeerTopic PEER_CHCLIMAP = {
    .handlers = HANDLERS, .commands = COMMANDS, .onView = OnView, .onTick = OnTick};
