#include "qv/ui/game/map/gmmap.h"
#include "engine/map/map.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliprogress.h"
#include "qv/char/chcliquest.h"
#include "qv/guild/gldclitown.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/map/mapexplored.h"
#include <algorithm>

static Rect2f GetWorldRect() { return MapIsCreated() ? MapGetRect() : Rect2f{}; }

static const ConstMission & GetCurrentMapRow() {
    static constexpr ConstMission EMPTY_ROW = {};
    const u32 map = MissionCliGetMapId();
    return map < MISSIONS ? ConstMissionGet(map) : EMPTY_ROW;
}

// --- Locations --------------------------------------------------------------------------------------

static bool IsEmpty(const ConstRect & rect) { return !rect.x0 && !rect.y0 && !rect.x1 && !rect.y1; }

static const ConstRect & GetCurrentRect(const ConstMission & row) {
    const bool isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    const ConstRect & preferredRect = isOutpost ? row.outpostRect : row.gameRect;
    return !IsEmpty(preferredRect) ? preferredRect : isOutpost ? row.gameRect : row.outpostRect;
}

ConstRect GmMapGetMissionRect(u32 map) {
    if (map >= MISSIONS) return {};
    const ConstMission & row = ConstMissionGet(map);
    const ConstRect & rect = GetCurrentRect(row);
    const ConstPoint & icon = row.location;
    return IsEmpty(rect) ? ConstRect{icon.x, icon.y, icon.x, icon.y} : rect;
}

Coord2f GmMapGetMissionPoint(u32 map) {
    if (map >= MISSIONS) return {};
    const ConstPoint & icon = ConstMissionGet(map).location;
    return icon.x || icon.y ? Coord2f{static_cast<f32>(icon.x), static_cast<f32>(icon.y)}
                            : GmMapRectMiddle(GmMapGetMissionRect(map));
}

Coord2f GmMapWorldToMapPoint(const ConstRect & rect, const Coord2f & position) {
    const Coord2f corner = {static_cast<f32>(rect.x0), static_cast<f32>(rect.y0)};
    const Rect2f world = GetWorldRect();
    if (!GmMapIsValidRect(rect)) return corner;
    return {(position.x - world.x0) / GM_MAP_PIXEL_SIZE + corner.x,
            (world.y1 - position.y) / GM_MAP_PIXEL_SIZE + corner.y};
}
Coord2f GmMapPointToWorld(const ConstRect & rect, const Coord2f & point) {
    const Rect2f world = GetWorldRect();
    return {(point.x - static_cast<f32>(rect.x0)) * GM_MAP_PIXEL_SIZE + world.x0,
            world.y1 - (point.y - static_cast<f32>(rect.y0)) * GM_MAP_PIXEL_SIZE};
}
bool GmMapIsOnCurrentMap(const Coord2f & position) {
    const Rect2f world = GetWorldRect();
    return position.x >= world.x0 && position.x < world.x1 && position.y >= world.y0 && position.y < world.y1;
}

Coord2f GmMapGetMissionIconPoint(const ConstRect & rect, u32 map) {
    constexpr f32 ICON_OFFSET_Y = 35;
    if (map >= MISSIONS || !GmMapIsValidRect(rect)) return GM_MAP_NOWHERE;
    const ConstMission & row = ConstMissionGet(map);
    if (row.world != MissionCliGetMapWorld()) return GM_MAP_NOWHERE;
    if (row.location.x || row.location.y)
        return {static_cast<f32>(row.location.x), static_cast<f32>(row.location.y) - ICON_OFFSET_Y};
    const ConstRect & area = GetCurrentRect(row);
    if (IsEmpty(area)) return GM_MAP_NOWHERE;
    return {static_cast<f32>((area.x0 + area.x1) / 2), static_cast<f32>((area.y0 + area.y1) / 2)};
}

u32 GmMapGetActiveQuestMap() {
    QuestMarker marker;
    return CharCliQuestGetActive(&marker) ? marker.map : MISSIONS;
}

bool GmMapShowsTrail() {
    return MissionCliGetMap() != MISSION_MAP_OUTPOST && !(MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP);
}

bool GmMapUsesMissionImage() {
    return MissionCliIsObserver() ||
           (GetCurrentMapRow().imageFile && MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP &&
            MissionCliGetMap() != MISSION_MAP_OUTPOST);
}

bool GmMapIsExplored(const Coord2f & point) {
    const GmMapExplored explored;
    return !explored.Dims().x || explored.IsPointExplored(point);
}

// --- Travel -----------------------------------------------------------------------------------------

u32 GmMapGetTravelTarget(u32 map) {
    const ConstMission & row = ConstMissionGet(map);
    return row.flags & MISSION_HAS_SUCCESSOR && VERIFY(row.successor < MISSIONS) ? row.successor : map;
}

static u32 GetTravelFlagsOfType(u32 type) {
    switch (type) {
    case MISSION_TYPE_EXPLORABLE: return GM_MAP_TRAVEL_FLAG_NAME;
    case MISSION_TYPE_HIDDEN: return 0;
    case MISSION_TYPE_LANDMARK:
    case MISSION_TYPE_LANDMARK_2: return GM_MAP_TRAVEL_FLAG_IMAGE;
    default: return GM_MAP_TRAVEL_FLAG_TRAVEL | GM_MAP_TRAVEL_FLAG_IMAGE | GM_MAP_TRAVEL_FLAG_NAME;
    }
}

u32 GmMapGetTravelFlags(u32 map) {
    if (!VERIFY(map < MISSIONS)) return 0;
    const u32 target = GmMapGetTravelTarget(map);
    const ConstMission & row = ConstMissionGet(target);
    const u32 flags = GetTravelFlagsOfType(row.type);
    const bool isLocked = !(row.flags & MISSION_USES_PORTS) && !CharCliMapIsUnlocked(target);
    const bool hasLocation = row.location.x || row.location.y;
    const bool isBlocked =
        row.flags & MISSION_NOT_SELECTABLE || isLocked || (flags & GM_MAP_TRAVEL_FLAG_IMAGE && !hasLocation);
    if (!isBlocked) return flags;
    return target == GmMapGetActiveQuestMap() ? flags & GM_MAP_TRAVEL_FLAG_NAME : 0;
}

std::vector<u32> GmMapGetPortList(u32 sourceWorld) {
    constexpr u32 PVP_WORLD = 3, FAR_PORT = 857;
    std::vector<u32> ports;
    if (!VERIFY(sourceWorld < WORLDS) || MissionCliIsObserver()) return ports;
    const u32 commonPort = ConstChapterGetPort(0);
    const auto isUnlocked = [](u32 port) { return port < MISSIONS && CharCliMapIsUnlocked(port); };
    if (!CharCliPlayerIsPvp()) {
        const u32 chapters = MissionCliGetPvmChapters();
        for (u32 chapter = CHAPTERS - 1; chapter; --chapter)
            if (const u32 port = ConstChapterGetPort(chapter); chapters >> chapter & 1 && isUnlocked(port))
                ports.push_back(port);
        if (!ports.empty() && commonPort < MISSIONS && !std::ranges::count(ports, commonPort))
            ports.push_back(commonPort);
    } else if (sourceWorld != PVP_WORLD && commonPort < MISSIONS) {
        ports.push_back(commonPort);
    }
    const u32 farWorld = ConstMissionGet(FAR_PORT).world;
    const auto isInFarWorld = [=](u32 port) { return ConstMissionGet(port).world == farWorld; };
    if (std::ranges::any_of(ports, isInFarWorld) && isUnlocked(FAR_PORT)) ports.push_back(FAR_PORT);
    return ports;
}

// --- Contested towns --------------------------------------------------------------------------------

u32 GmMapGetMissionFaction(u32 map) {
    constexpr u32 CONTESTED_WORLD = 2;
    const ConstMission & row = ConstMissionGet(map);
    if (row.world != CONTESTED_WORLD) return GM_MAP_FACTION_NONE;
    if (row.faction != MISSION_FACTION_BY_BALANCE) return row.faction;
    if (!row.factionThreshold) return GM_MAP_FACTION_NONE;
    return GuildCliGetFactionBalance() < static_cast<i32>(row.factionThreshold) ? 1 : 0;
}

u32 GmMapGetFactionTeamColor(u32 faction) {
    constexpr u32 COLORS[GM_MAP_FACTIONS] = {1, 2}, NEUTRAL = 5;
    return faction < GM_MAP_FACTIONS ? COLORS[faction] : NEUTRAL;
}
