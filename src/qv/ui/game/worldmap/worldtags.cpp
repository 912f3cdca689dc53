#include "qv/ui/game/worldmap/worldtags.h"
#include "qv/char/chcli.h"
#include "qv/const/constmission.h"
#include "qv/guild/gldcli.h"
#include "qv/ui/game/map/gmmap.h"
#include "qv/ui/game/worldmap/locationtag.h"
#include <algorithm>

template <class Visit>
void WorldTags::ForEachTag(Visit visit) const {
    for (const u32 map : ConstWorldGetMissions(m_world))
        if (const FrameId tag = FrameGetChild(m_owner, WORLD_CHILD_TAGS + map)) visit(tag, map);
}

bool WorldTags::IsTagNeeded(u32 map, bool showsPorts, bool onlyGuildHalls) const {
    const ConstMission & mission = ConstMissionGet(map);
    const bool isGuildHall = mission.type == MISSION_TYPE_GUILD_HALL;
    if (mission.flags & MISSION_USES_PORTS && !showsPorts) return false;
    if (isGuildHall ? map != GuildCliGetHallMap() : onlyGuildHalls) return false;
    return GmMapGetTravelFlags(map) & (GM_MAP_TRAVEL_FLAG_IMAGE | GM_MAP_TRAVEL_FLAG_NAME);
}

void WorldTags::UpdateTags(Area area) {
    constexpr u32 PVP_WORLD = 3;
    constexpr f32 MARGIN_X = 200, MARGIN_Y = 100;
    const Coord2f & size = m_camera.Size();
    if (size.x <= 0 || size.y <= 0) return;
    const Rect2f view = m_camera.ViewRect();
    const f32 marginX = MARGIN_X * m_camera.Scale(), marginY = MARGIN_Y * m_camera.Scale();
    const bool hasPorts = std::ranges::any_of(
        GmMapGetPortList(m_world), [&](u32 port) { return ConstMissionGet(port).world != m_world; });
    const bool onlyGuildHalls = m_world == PVP_WORLD && !CharCliPlayerIsPvp() && !hasPorts;
    for (const u32 map : ConstWorldGetMissions(m_world)) {
        const Coord2f point = GmMapGetMissionPoint(map);
        const bool isNearView = point.x >= view.x0 - marginX && point.x < view.x1 + marginX &&
                                point.y >= view.y0 - marginY && point.y < view.y1 + marginY;
        const bool needsTag =
            (isNearView || area == WHOLE_WORLD) && IsTagNeeded(map, hasPorts, onlyGuildHalls);
        const FrameId existingTag = FrameGetChild(m_owner, WORLD_CHILD_TAGS + map);
        if (needsTag == (existingTag != FRAME_NONE)) continue;
        if (existingTag) {
            FrameDestroy(existingTag);
            continue;
        }
        // Names are decoded later. RELAYOUT_PARENT updates the positions when the size of a tag changes.
        const FrameId tag =
            FrameCreate(m_owner, FRAME_STYLE_RELAYOUT_PARENT, WORLD_CHILD_TAGS + map, LocationTagProc, &map);
        LocationTagSetZoomedOut(tag, m_isZoomedOut);
        FrameEnable(tag, m_isEnabled);
        SetTagPosition(tag, map);
    }
}

void WorldTags::SetTagPosition(FrameId tag, u32 map) const {
    const Coord2f size = FrameCalcSize(tag), position = m_camera.MapToFrame(GmMapGetMissionPoint(map));
    FrameSetRect(tag, {position.x - size.x / 2, position.y - size.y / 2}, size);
}
void WorldTags::UpdatePositions() {
    ForEachTag([this](FrameId tag, u32 map) { SetTagPosition(tag, map); });
}

void WorldTags::SetZoomedOut(bool isZoomedOut) {
    if (std::exchange(m_isZoomedOut, isZoomedOut) == isZoomedOut) return;
    ForEachTag([=](FrameId tag, u32) { LocationTagSetZoomedOut(tag, isZoomedOut); });
    UpdatePositions();
}
void WorldTags::SetEnabled(bool isEnabled) {
    if (std::exchange(m_isEnabled, isEnabled) == isEnabled) return;
    ForEachTag([=](FrameId tag, u32) { FrameEnable(tag, isEnabled); });
}
void WorldTags::Fade(f32 from, f32 to, f32 seconds) {
    ForEachTag([=](FrameId tag, u32) { FrameFadeOpacity(tag, from, to, seconds, FRAME_FADE_FROM_SOURCE); });
}
