/*
 * Converts between world positions and points of the map image, finds where maps lie on that
 * image, and decides where the player can travel. It keeps no state: the answers come from the
 * constant mission tables and the current state of the mission, character and guild clients. The
 * location functions replace a missing icon by the area or a missing area by the icon, and share
 * the choice between outpost and game area. Travel rules first replace a map by its successor and
 * then judge that one.
 */
#include "qv/ui/game/map/gmmap.h"
#include "engine/map/map.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliprogress.h"
#include "qv/char/chcliquest.h"
#include "qv/guild/gldclitown.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/map/mapexplored.h"
#include <algorithm>

// Without a map the bounds are empty, and GmMapIsOnCurrentMap is false for each position.
static Rect2f GetCurrentMapBounds() { return MapIsCreated() ? MapGetRect() : Rect2f{}; }

static const ConstMission & GetCurrentMission() {
    // Static, because a reference to it is returned. It stands in for a map id outside the table
    // and has no image.
    static constexpr ConstMission NO_MISSION = {};
    const u32 map = MissionCliGetMapId();
    return map < MAP_COUNT ? ConstMissionGet(map) : NO_MISSION;
}

// --- Locations --------------------------------------------------------------------------------------

static bool IsEmpty(const ConstRect & rect) { return !rect.x0 && !rect.y0 && !rect.x1 && !rect.y1; }

// Falls back to the other area if the preferred one is empty. Both can be, so callers check the
// result.
static const ConstRect & GetOutpostOrGameRect(const ConstMission & mission) {
    const bool isInOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    const ConstRect & preferredRect = isInOutpost ? mission.outpostRect : mission.gameRect;
    return !IsEmpty(preferredRect) ? preferredRect : isInOutpost ? mission.gameRect : mission.outpostRect;
}

ConstRect GmMapGetMissionRect(u32 map) {
    if (map >= MAP_COUNT) return {};
    const ConstMission & mission = ConstMissionGet(map);
    const ConstRect & rect = GetOutpostOrGameRect(mission);
    const ConstPoint & iconPoint = mission.location;
    return IsEmpty(rect) ? ConstRect{iconPoint.x, iconPoint.y, iconPoint.x, iconPoint.y} : rect;
}

Coord2f GmMapGetMissionPoint(u32 map) {
    if (map >= MAP_COUNT) return {};
    const ConstPoint & iconPoint = ConstMissionGet(map).location;
    // An icon at (0, 0) means that the map has none.
    return iconPoint.x || iconPoint.y ? Coord2f{static_cast<f32>(iconPoint.x), static_cast<f32>(iconPoint.y)}
                                      : GmMapRectCentre(GmMapGetMissionRect(map));
}

// The upper left corner of mapRect corresponds to the smallest x and the largest y of the world
// bounds, hence the reversed y. With that corner at (100, 200) and bounds x0 = -9600, y1 = 9600,
// the position (0, 0) becomes (200, 300).
Coord2f GmMapWorldToMapPoint(const ConstRect & mapRect, const Coord2f & position) {
    const Coord2f corner = {static_cast<f32>(mapRect.x0), static_cast<f32>(mapRect.y0)};
    const Rect2f mapBounds = GetCurrentMapBounds();
    // Without a usable area there is nothing to place the position in, so each one lands on the
    // corner.
    if (!GmMapIsValidRect(mapRect)) return corner;
    return {(position.x - mapBounds.x0) / GM_MAP_PIXEL_SIZE + corner.x,
            (mapBounds.y1 - position.y) / GM_MAP_PIXEL_SIZE + corner.y};
}
Coord2f GmMapPointToWorld(const ConstRect & mapRect, const Coord2f & point) {
    const Rect2f mapBounds = GetCurrentMapBounds();
    // The inverse of GmMapWorldToMapPoint for the same rectangle: (200, 300) in the example there
    // gives (0, 0) again.
    return {(point.x - static_cast<f32>(mapRect.x0)) * GM_MAP_PIXEL_SIZE + mapBounds.x0,
            mapBounds.y1 - (point.y - static_cast<f32>(mapRect.y0)) * GM_MAP_PIXEL_SIZE};
}
bool GmMapIsOnCurrentMap(const Coord2f & position) {
    const Rect2f mapBounds = GetCurrentMapBounds();
    // The lower limits belong to the map, the upper ones do not.
    return position.x >= mapBounds.x0 && position.x < mapBounds.x1 && position.y >= mapBounds.y0 &&
           position.y < mapBounds.y1;
}

Coord2f GmMapGetMissionIconPoint(const ConstRect & currentMapRect, u32 map) {
    constexpr f32 ICON_OFFSET_Y = 35;
    if (map >= MAP_COUNT || !GmMapIsValidRect(currentMapRect)) return GM_MAP_NOWHERE;
    const ConstMission & mission = ConstMissionGet(map);
    // Points of another world refer to another image.
    if (mission.world != MissionCliGetMapWorld()) return GM_MAP_NOWHERE;
    // Icon points are moved up by 35 pixels: (500, 400) gives (500, 365). The middle of an area,
    // used below, is not moved.
    if (mission.location.x || mission.location.y)
        return {static_cast<f32>(mission.location.x), static_cast<f32>(mission.location.y) - ICON_OFFSET_Y};
    const ConstRect & missionRect = GetOutpostOrGameRect(mission);
    if (IsEmpty(missionRect)) return GM_MAP_NOWHERE;
    return {static_cast<f32>((missionRect.x0 + missionRect.x1) / 2),
            static_cast<f32>((missionRect.y0 + missionRect.y1) / 2)};
}

u32 GmMapGetActiveQuestMap() {
    QuestMarker marker;
    // The marker is read only if there is an active quest.
    return CharCliQuestGetActive(&marker) ? marker.map : NO_MAP;
}

bool GmMapShowsTrail() {
    return MissionCliGetMap() != MISSION_MAP_OUTPOST && !(MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP);
}

bool GmMapUsesMissionImage() {
    return MissionCliIsObserver() ||
           (GetCurrentMission().imageFile && MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP &&
            MissionCliGetMap() != MISSION_MAP_OUTPOST);
}

bool GmMapIsExplored(const Coord2f & point) {
    const GmMapExploredArea explored;
    // A width of 0 means that there is no exploration data; then everything counts as explored.
    return !explored.Dims().x || explored.IsPointExplored(point);
}

// --- Travel -----------------------------------------------------------------------------------------

u32 GmMapGetTravelTarget(u32 map) {
    // The map must be below MAP_COUNT; GmMapGetTravelFlags checks that first. Only one step is
    // followed, not the successor of a successor.
    const ConstMission & mission = ConstMissionGet(map);
    return mission.flags & MISSION_HAS_SUCCESSOR && VERIFY(mission.successor < MAP_COUNT) ? mission.successor
                                                                                          : map;
}

static u32 GetTravelFlagsByType(u32 missionType) {
    switch (missionType) {
    case MISSION_TYPE_EXPLORABLE: return GM_MAP_TRAVEL_FLAG_NAME;
    case MISSION_TYPE_HIDDEN: return 0;
    case MISSION_TYPE_LANDMARK:
    case MISSION_TYPE_LANDMARK_2: return GM_MAP_TRAVEL_FLAG_IMAGE;
    default: return GM_MAP_TRAVEL_FLAG_TRAVEL | GM_MAP_TRAVEL_FLAG_IMAGE | GM_MAP_TRAVEL_FLAG_NAME;
    }
}

u32 GmMapGetTravelFlags(u32 map) {
    if (!VERIFY(map < MAP_COUNT)) return 0;
    const u32 target = GmMapGetTravelTarget(map);
    // From here on the successor counts: its type, lock and location, not those of the requested
    // map.
    const ConstMission & mission = ConstMissionGet(target);
    const u32 flags = GetTravelFlagsByType(mission.type);
    // Maps that use ports do not need to be unlocked themselves.
    const bool isLocked = !(mission.flags & MISSION_USES_PORTS) && !CharCliMapIsUnlocked(target);
    const bool hasLocation = mission.location.x || mission.location.y;
    const bool isBlocked = mission.flags & MISSION_NOT_SELECTABLE || isLocked ||
                           (flags & GM_MAP_TRAVEL_FLAG_IMAGE && !hasLocation);
    if (!isBlocked) return flags;
    // The target of the active quest keeps its name although it is blocked, provided that its type
    // shows a name at all.
    return target == GmMapGetActiveQuestMap() ? flags & GM_MAP_TRAVEL_FLAG_NAME : 0;
}

std::vector<u32> GmMapGetPortList(u32 sourceWorld) {
    constexpr u32 PVP_WORLD = 3, EXTRA_PORT = 857, NO_CHAPTER = 0;
    std::vector<u32> ports;
    if (!VERIFY(sourceWorld < WORLDS) || MissionCliIsObserver()) return ports;
    const u32 commonPort = ConstChapterGetPort(NO_CHAPTER);
    const auto isUnlocked = [](u32 port) { return port < MAP_COUNT && CharCliMapIsUnlocked(port); };
    if (!CharCliPlayerIsPvp()) {
        const u32 chapterMask = MissionCliGetPvmChapters();
        // Runs from the last chapter down to 1. Chapter 0 stands for the common port, which is
        // added separately.
        for (u32 chapter = CHAPTERS - 1; chapter; --chapter)
            if (const u32 port = ConstChapterGetPort(chapter); chapterMask >> chapter & 1 && isUnlocked(port))
                ports.push_back(port);
        // The common port comes after the chapters' ports, and only if there is one. The count
        // avoids a duplicate when a chapter uses the same port.
        if (!ports.empty() && commonPort < MAP_COUNT && !std::ranges::count(ports, commonPort))
            ports.push_back(commonPort);
    } else if (sourceWorld != PVP_WORLD && commonPort < MAP_COUNT) {
        // PvP characters get the common port without a check that it is unlocked.
        ports.push_back(commonPort);
    }
    const u32 extraPortWorld = ConstMissionGet(EXTRA_PORT).world;
    const auto isInExtraPortWorld = [=](u32 port) { return ConstMissionGet(port).world == extraPortWorld; };
    // The extra port is offered only together with another port of its world.
    if (std::ranges::any_of(ports, isInExtraPortWorld) && isUnlocked(EXTRA_PORT)) ports.push_back(EXTRA_PORT);
    return ports;
}

// --- Contested towns --------------------------------------------------------------------------------

u32 GmMapGetMissionFaction(u32 map) {
    constexpr u32 CONTESTED_WORLD = 2, FIRST_FACTION = 0, SECOND_FACTION = 1;
    const ConstMission & mission = ConstMissionGet(map);
    if (mission.world != CONTESTED_WORLD) return GM_MAP_FACTION_NONE;
    // A fixed faction takes precedence over the balance.
    if (mission.faction != MISSION_FACTION_BY_BALANCE) return mission.faction;
    if (!mission.factionThreshold) return GM_MAP_FACTION_NONE;
    // With a threshold of 100, a balance of 99 gives the second faction and 100 the first. The
    // cast keeps the comparison signed, because a negative balance would otherwise count as huge.
    return GuildCliGetFactionBalance() < static_cast<i32>(mission.factionThreshold) ? SECOND_FACTION
                                                                                    : FIRST_FACTION;
}

u32 GmMapGetFactionTeamColor(u32 faction) {
    constexpr u32 TEAM_COLORS[GM_MAP_FACTIONS] = {1, 2}, NEUTRAL_COLOR = 5;
    // GM_MAP_FACTION_NONE is 4, beyond the table, and so gets the neutral colour.
    return faction < GM_MAP_FACTIONS ? TEAM_COLORS[faction] : NEUTRAL_COLOR;
}
