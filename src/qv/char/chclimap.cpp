#include "qv/char/chclimap.h"
#include "engine/map/map.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclihero.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chclilearn.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

constexpr MapPoint NO_FLAG = {INFINITY, INFINITY, 0};

namespace {

struct Marker {
    MapMarker data;
    TextBuffer name;
};
struct MapState {
    static constexpr Topic TOPIC = TOPIC_CHCLIMAP;

    std::vector<u32> exploredWords;
    std::map<u32, Marker> markers;
    std::map<u32, MapPoint> flagPoints;  // by hero; 0: of the party
};

}  // namespace

static bool HasPosition(const MapPoint & point) { return std::isfinite(point.x) && std::isfinite(point.y); }

// True for finite points, and for infinite ones, which remove a flag. False for NaN.
static bool IsValidFlagPoint(const Coord2f & point) {
    return TopicIsValidPoint(point) || (std::isinf(point.x) && std::isinf(point.y));
}

// --- messages ---------------------------------------------------------------------------------------

static Coord2u GetWorldBlocks() {
    constexpr u32 BLOCKS_PER_CHUNK = 16;
    const ConstWorld & world = ConstWorldGet(MissionCliGetMapWorld());
    return {world.chunks.x * BLOCKS_PER_CHUNK, world.chunks.y * BLOCKS_PER_CHUNK};
}

static void OnExplored(const MapExploredMsg & message) {
    const Coord2u dims = GetWorldBlocks();
    const u32 wordCount = (dims.x * dims.y + 31) / 32, count = message.words.count;
    if (!TOPIC_CHECK(message.firstWord + count <= wordCount)) return;
    std::vector<u32> & exploredWords = TopicState<MapState>().exploredWords;
    exploredWords.resize(wordCount);
    std::copy_n(message.words.items, count, exploredWords.begin() + message.firstWord);
    FrameBroadcast(ExploredChanged{});
}

static void OnMarker(const MapMarkerMsg & message) {
    if (!TOPIC_CHECK(message.marker && message.marker < MAP_MARKERS) ||
        !TOPIC_CHECK(TopicIsValidPoint(message.point) && std::isfinite(message.altitude)) ||
        !TOPIC_CHECK(TopicIsValidText(message.name)))
        return;
    Marker & marker = TopicState<MapState>().markers[message.marker];
    marker.data = {.markerId = message.marker,
                   .point = {message.point.x, message.point.y, message.plane},
                   .altitude = message.altitude,
                   .color = message.color,
                   .flags = message.flags,
                   .imageFile = message.imageFile,
                   .name = TextBufferSet(&marker.name, TopicCodedText(message.name))};
    FrameBroadcast(MarkerChanged{message.marker});
}

static void OnMarkerRemoved(const MapMarkerRemovedMsg & message) {
    if (TopicState<MapState>().markers.erase(message.marker)) FrameBroadcast(MarkerChanged{message.marker});
}

// Flag 0 is the party's. Heroes have 1 and above, in party order.
static u32 GetFlagNumber(u32 agent) {
    if (!agent) return 0;  // the party's flag
    u32 cursor = 0, number = 1;
    for (const ActiveHero * hero; (hero = CharCliHeroEnum(&cursor)); ++number)
        if (hero->agent == agent) return number;
    return AV_FLAGS;  // none: not an active hero
}

static void OnFlag(const MapFlagMsg & message) {
    const u32 number = GetFlagNumber(message.agent);
    if (!TOPIC_CHECK(IsValidFlagPoint(message.point)) || !TOPIC_CHECK(number < AV_FLAGS)) return;
    const MapPoint point = {message.point.x, message.point.y, message.plane};
    if (HasPosition(point)) {
        TopicState<MapState>().flagPoints[message.agent] = point;
        AvFlagPlace(number, {point.x, point.y, point.plane});
    } else {
        TopicState<MapState>().flagPoints.erase(message.agent);
        AvFlagRemove(number);
    }
    if (message.agent)
        FrameBroadcast(HeroFlagMoved{message.agent, point});
    else
        FrameBroadcast(PartyFlagMoved{point});
}

static Coord2i UnpackKnot(u32 word) {
    return {static_cast<i16>(word & 0xFFFF), static_cast<i16>(word >> 16)};
}

static void OnDrawing(const MapDrawingMsg & message) {
    if (!TOPIC_CHECK(message.agent && message.agent < AGENT_IDS) || !message.knots.count) return;
    if (CommIsAgentIgnored(message.agent)) return;
    Coord2i knots[MAX_DRAW_KNOTS];
    for (u32 i = 0; i < message.knots.count; ++i) knots[i] = UnpackKnot(message.knots.items[i]);
    FrameBroadcast(MinimapDrawn{message.agent, message.lineNumber, message.knots.count, knots});
}

static void OnPing(const MapPingMsg & message) {
    const Coord2i knot = UnpackKnot(message.knot);
    FrameBroadcast(MinimapPinged{knot.x, knot.y, message.color});
}

static constexpr MsgDef SENT[] = {MsgSent<MapHeroFlag>(), MsgSent<MapPartyFlag>(), MsgSent<MapDraw>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnExplored>(),      MsgReceived<OnMarker>(),
                                      MsgReceived<OnMarkerRemoved>(), MsgReceived<OnFlag>(),
                                      MsgReceived<OnDrawing>(),       MsgReceived<OnPing>()};
const TopicMessages CHCLIMAP_MESSAGES = {SENT, RECEIVED};

// --- queries ----------------------------------------------------------------------------------------

Coord2u CharCliMapGetDims() {
    return TopicState<MapState>().exploredWords.empty() ? Coord2u{} : GetWorldBlocks();
}
const u32 * CharCliMapGetBits(u32 * wordCount) {
    const std::vector<u32> & exploredWords = TopicState<MapState>().exploredWords;
    *wordCount = static_cast<u32>(exploredWords.size());
    return exploredWords.empty() ? nullptr : exploredWords.data();
}

bool CharCliMarkerGet(u32 marker, MapMarker * mapMarker) {
    const auto & markers = TopicState<MapState>().markers;
    const auto it = markers.find(marker);
    if (it == markers.end()) return false;
    *mapMarker = it->second.data;
    return true;
}
bool CharCliMarkerEnum(u32 * cursor, MapMarker * mapMarker) {
    const auto & markers = TopicState<MapState>().markers;
    const auto next = markers.upper_bound(*cursor);
    if (next == markers.end()) return false;
    *cursor = next->first;
    *mapMarker = next->second.data;
    return true;
}
bool CharCliMarkerSelect(u32 marker) { return TopicSend(LearnCapture{.skill = marker}); }

static MapPoint GetFlagPoint(u32 agent) {
    const auto & flagPoints = TopicState<MapState>().flagPoints;
    const auto it = flagPoints.find(agent);
    return it == flagPoints.end() ? NO_FLAG : it->second;
}
MapPoint CharCliPartyFlagGet() { return GetFlagPoint(0); }
MapPoint CharCliHeroFlagGet(u32 agent) { return agent ? GetFlagPoint(agent) : NO_FLAG; }

// --- requests ---------------------------------------------------------------------------------------

bool CharCliPartyFlagSet(const MapPoint & point) {
    return MissionCliGetMap() == MISSION_MAP_GAME &&
           TopicSend(MapPartyFlag{.point = {point.x, point.y}, .plane = point.plane});
}
bool CharCliHeroFlagSet(u32 agent, const MapPoint & point) {
    return MissionCliGetMap() == MISSION_MAP_GAME &&
           TopicSend(MapHeroFlag{.agent = agent, .point = {point.x, point.y}, .plane = point.plane});
}

bool CharCliDrawMinimapSend(u32 lineNumber, u32 count, const Coord2i * knots) {
    if (!VERIFY(count <= MAX_DRAW_KNOTS)) return false;
    MapDraw draw = {.lineNumber = lineNumber};
    draw.knots.count = count;
    for (u32 i = 0; i < count; ++i)
        draw.knots.items[i] =
            (static_cast<u32>(knots[i].y) & 0xFFFF) << 16 | (static_cast<u32>(knots[i].x) & 0xFFFF);
    return TopicSend(draw);
}
