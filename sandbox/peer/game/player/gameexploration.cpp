// The explored part of the map, markers, and drawings on the compass.
#include "qv/char/chclimap.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chclimap.h"
#include "sandbox/content/compass/files.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <cmath>
#include <cstring>

namespace {

struct PlayerMap {
    static constexpr Topic TOPIC = TOPIC_CHCLIMAP;

    std::vector<u32> exploredBits;  // one per block; saved with the character
    u32 lastBlock = ~0u;
    Coord2f questTarget = {INFINITY, INFINITY};
};

}  // namespace

static constexpr f32 WORLD_MAP_SCALE = 96;  // game units per unit of the world map
static constexpr i32 BLOCK_SIZE = 32;       // in units of the world map
static constexpr u32 WORD_BITS = 32;

static u32 GetWorldId(const GamePlayer & player) { return ConstMissionGet(player.instance->key.map).world; }

static std::string & GetSavedBits(const GamePlayer & player) {  // one entry per world
    const u32 world = GetWorldId(player);
    return player.character->saveData[world ? "explored" + std::to_string(world) : "explored"];
}

static Coord2u GetWorldSizeInBlocks(const GamePlayer & player) {
    constexpr u32 BLOCKS_PER_CHUNK = 16;  // in each direction
    const ConstWorld & world = ConstWorldGet(GetWorldId(player));
    return {world.chunks.x * BLOCKS_PER_CHUNK, world.chunks.y * BLOCKS_PER_CHUNK};
}

static void SendExploredBlocks(GamePlayer & player, u32 firstWord, u32 wordCount) {
    const PlayerMap & playerMap = player.states.Get<PlayerMap>();
    for (const u32 end = firstWord + wordCount; firstWord < end; firstWord += MAP_MAX_EXPLORED_WORDS) {
        MapExploredMsg msg = {.firstWord = firstWord};
        msg.words.count = std::min(end - firstWord, MAP_MAX_EXPLORED_WORDS);
        std::copy_n(playerMap.exploredBits.begin() + firstWord, msg.words.count, msg.words.items);
        player.Send(msg);
    }
}

// --- markers

namespace {

struct Marker {
    Coord2f point;
    u32 imageFile, flags;
    const CodedChar * name;
};

}  // namespace

constexpr u32 ALWAYS_SHOWN = MAP_MARKER_SHOWN | MAP_MARKER_SHOWN_UNEXPLORED;
static constexpr struct {
    u32 map;
    Coord2f point;
    u32 imageFile, flags;
    const char16_t * name;
} MARKERS[] = {
    {5, {0, 40}, MARKER_SQUARE, ALWAYS_SHOWN, u"Market square"},
    {5, {160, -1240}, MARKER_QUAY, ALWAYS_SHOWN, u"Ferry to Reedgate Camp"},
    {6, {0, -2000}, MARKER_BRIDGE, MAP_MARKER_SHOWN, u"Reed bridge"},
    {6, {5200, -5400}, MARKER_LAKE, MAP_MARKER_SHOWN, u"Still lake"},
    {MAP_BREAKWATER, GATE_LEVER, MARKER_GATE, ALWAYS_SHOWN, u"Sea gate lever"},
};

// All portals have a marker, so that players in danger find the way back.
static std::vector<Marker> GetMarkers(const GamePlayer & player) {
    const u32 map = player.instance->key.map;
    std::vector<Marker> markers;
    for (const auto & marker : MARKERS)
        if (marker.map == map)
            markers.push_back({marker.point, marker.imageFile, marker.flags,
                               TextEncode(TEXT_PLAIN, {{TEXT_STR1, marker.name}})});
    for (const GamePortal & portal : GameGetMap(map).portals)
        if (portal.radius > 0)
            markers.push_back(
                {portal.point, MARKER_GATE, ALWAYS_SHOWN,
                 TextEncode(ConstMissionGet(GameGetPortalDestination(player, portal)).nameText)});
    return markers;
}

static void SendMarker(GamePlayer & player, u32 markerId, const Marker & marker) {
    MapMarkerMsg msg = {
        .marker = markerId, .point = marker.point, .flags = marker.flags, .imageFile = marker.imageFile};
    GameCopyText(msg.name, marker.name);
    player.Send(msg);
}
static void SetMarkersVisible(GamePlayer & player, bool areVisible) {
    u32 markerId = 0;
    for (const Marker & marker : GetMarkers(player)) {
        ++markerId;
        areVisible ? SendMarker(player, markerId, marker)
                   : player.Send(MapMarkerRemovedMsg{.marker = markerId});
    }
}

void GameUncoverQuestTarget(GamePlayer & player, const Coord2f & target) {
    constexpr f32 MARKER_RADIUS = 600;  // of its image on the compass
    const Coord2f previousTarget = std::exchange(player.states.Get<PlayerMap>().questTarget, target);
    u32 markerId = 0;
    for (const Marker & marker : GetMarkers(player)) {
        ++markerId;
        const auto covers = [&](const Coord2f & point) {
            return std::hypot(marker.point.x - point.x, marker.point.y - point.y) < MARKER_RADIUS;
        };
        if (covers(target))
            player.Send(MapMarkerRemovedMsg{.marker = markerId});
        else if (covers(previousTarget))
            SendMarker(player, markerId, marker);
    }
}

static void OnMapLoaded(GamePlayer & player) {
    const Coord2u blocks = GetWorldSizeInBlocks(player);
    PlayerMap & playerMap = player.states.Get<PlayerMap>();
    const auto & savedBits = GetSavedBits(player);
    playerMap.exploredBits.assign((blocks.x * blocks.y + WORD_BITS - 1) / WORD_BITS, 0);
    std::memcpy(playerMap.exploredBits.data(), savedBits.data(),
                std::min(savedBits.size(), playerMap.exploredBits.size() * sizeof(u32)));
    playerMap.lastBlock = ~0u;
    SendExploredBlocks(player, 0, static_cast<u32>(playerMap.exploredBits.size()));
    SetMarkersVisible(player, true);
}

// --- exploration

static void ReachNearbyLandmark(GamePlayer & player, i32 x, i32 y) {  // on the world map
    constexpr u32 THREE_SISTERS = 28;                                 // a landmark; all others are at sea
    constexpr i32 MAX_DISTANCE = 5;
    const ConstMission & landmark = ConstMissionGet(THREE_SISTERS);
    if (landmark.world == GetWorldId(player) && std::abs(landmark.location.x - x) <= MAX_DISTANCE &&
        std::abs(landmark.location.y - y) <= MAX_DISTANCE)
        GameReachLandmark(player, THREE_SISTERS);
}

// Explores the 3 x 3 blocks around the player.
static void ExploreSurroundings(GamePlayer & player, const Coord2f & position, const Rect2f & mapBounds) {
    const ConstMission & mission = ConstMissionGet(player.instance->key.map);
    const ConstRect & worldMapRect =
        GameIsOutpost(player.instance->key.map) ? mission.outpostRect : mission.gameRect;
    const i32 x = worldMapRect.x0 + static_cast<i32>((position.x - mapBounds.x0) / WORLD_MAP_SCALE),
              y = worldMapRect.y0 + static_cast<i32>((mapBounds.y1 - position.y) / WORLD_MAP_SCALE);
    const Coord2u blocks = GetWorldSizeInBlocks(player);
    PlayerMap & playerMap = player.states.Get<PlayerMap>();
    const i32 column = x / BLOCK_SIZE, row = y / BLOCK_SIZE;
    const u32 block = static_cast<u32>(column) + static_cast<u32>(row) * blocks.x;
    if (worldMapRect.x1 <= worldMapRect.x0) return;
    ReachNearbyLandmark(player, x, y);
    if (std::exchange(playerMap.lastBlock, block) == block) return;
    for (i32 blockY = row - 1; blockY <= row + 1; ++blockY)
        for (i32 blockX = column - 1; blockX <= column + 1; ++blockX) {
            if (blockX < 0 || blockY < 0 || blockX >= static_cast<i32>(blocks.x) ||
                blockY >= static_cast<i32>(blocks.y))
                continue;
            const u32 bit = static_cast<u32>(blockX) + static_cast<u32>(blockY) * blocks.x;
            if (bit / WORD_BITS >= playerMap.exploredBits.size() ||
                playerMap.exploredBits[bit / WORD_BITS] >> bit % WORD_BITS & 1)
                continue;
            playerMap.exploredBits[bit / WORD_BITS] |= 1u << bit % WORD_BITS;
            SendExploredBlocks(player, bit / WORD_BITS, 1);
        }
    GetSavedBits(player).assign(reinterpret_cast<const char *>(playerMap.exploredBits.data()),
                                playerMap.exploredBits.size() * sizeof(u32));
}

static void OnTick(GameInstance & instance, u32) {
    Rect2f mapBounds;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        if (!MapIsCreated()) return;
        mapBounds = MapGetRect();
    }
    for (GamePlayer * player : instance.players)
        if (const GameAgent * agent =
                player->hasLoadedMap ? GameFindAgent(instance, player->agentId) : nullptr)
            ExploreSurroundings(*player, GameGetPosition(instance, *agent), mapBounds);
}

// --- drawings

static void OnDrawOnCompass(GamePlayer & player, const MapDraw & request) {
    MapDrawingMsg msg = {.agent = player.agentId, .lineNumber = request.lineNumber};
    msg.knots.count = std::min(request.knots.count, MAX_DRAW_KNOTS);
    std::copy_n(request.knots.items, msg.knots.count, msg.knots.items);
    GameSendToTeam(player, msg, GAME_REST_OF_TEAM);
}

static u32 PackMapPosition(const Coord2f & position) {
    const auto toUnits = [](f32 coordinate) {
        return static_cast<u32>(std::lround(coordinate / WORLD_MAP_SCALE)) & 0xFFFF;
    };
    return toUnits(position.y) << 16 | toUnits(position.x);
}
constexpr u32 PING_COLOR = 0xFF40C0FF;
void GamePartyShowOnCompass(GamePlayer & player, u32 agentId) {
    GameInstance & instance = *player.instance;
    if (const GameAgent * const agent = GameFindAgent(instance, agentId))
        GameSendToTeam(player, MapPingMsg{.knot = PackMapPosition(GameGetPosition(instance, *agent)),
                                          .color = PING_COLOR});
}
// Simulates the drawing of another party member: a circle around the player, then a ping.
static void RunDrawCommand(GamePlayer & player, const std::string &) {
    GameInstance & instance = *player.instance;
    const GameAgent * playerAgent = GameFindAgent(instance, player.agentId);
    if (!playerAgent) return;
    const Coord2f position = GameGetPosition(instance, *playerAgent);
    constexpr u32 HALVES = 2;  // of a circle, because a drawing has too few knots
    constexpr f32 FULL_ANGLE = 6.2832f, RADIUS = 2000, PING_OFFSET = 900;
    for (u32 half = 0; half < HALVES; ++half) {
        MapDrawingMsg msg = {.agent = player.agentId, .lineNumber = 1};
        msg.knots.count = MAX_DRAW_KNOTS;
        for (u32 i = 0; i < MAX_DRAW_KNOTS; ++i) {
            const f32 angle =
                static_cast<f32>(half * MAX_DRAW_KNOTS + i) * FULL_ANGLE / (HALVES * MAX_DRAW_KNOTS - 1);
            msg.knots.items[i] = PackMapPosition(
                {position.x + RADIUS * std::cos(angle), position.y + RADIUS * std::sin(angle)});
        }
        player.Send(msg);
    }
    player.Send(MapPingMsg{.knot = PackMapPosition({position.x + PING_OFFSET, position.y + PING_OFFSET}),
                           .color = PING_COLOR});
}

static const GameHandler HANDLERS[] = {GameHandles<OnDrawOnCompass>()};
static void RunMarkersCommand(GamePlayer & player, const std::string & shown) {
    SetMarkersVisible(player, shown != "0");
}

static const GameCommand COMMANDS[] = {
    {"draw", "draws on your compass", RunDrawCommand},
    {"markers", "shows the markers of the map; 0: hides them", RunMarkersCommand}};
const PeerTopic PEER_CHCLIMAP = {
    .handlers = HANDLERS, .commands = COMMANDS, .onMapLoaded = OnMapLoaded, .onTick = OnTick};
