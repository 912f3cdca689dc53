#include "qv/ui/game/worldmap/worldtags.h"
#include "qv/char/chcli.h"
#include "qv/const/constmission.h"
#include "qv/guild/gldcli.h"
#include "qv/ui/game/map/gmmap.h"
#include "qv/ui/game/worldmap/locationtag.h"
#include <algorithm>

template <class Visit>
void WorldTags::ForEach(Visit visit) const {
    for (const u32 map : ConstWorldGetMissions(m_world))
        if (const FrameId tag = FrameGetChild(m_owner, WORLD_CHILD_TAGS + map)) visit(tag, map);
}

bool WorldTags::IsWanted(u32 map, bool hasPorts, bool hallsAlone) const {
    const ConstMission & row = ConstMissionGet(map);
    const bool isHall = row.type == MISSION_TYPE_GUILD_HALL;
    if (row.flags & MISSION_USES_PORTS && !hasPorts) return false;
    if (isHall ? map != GuildCliGetHallMap() : hallsAlone) return false;
    return GmMapGetTravelFlags(map) & (GM_MAP_TRAVEL_FLAG_IMAGE | GM_MAP_TRAVEL_FLAG_NAME);
}

void WorldTags::Update(bool nearAlone) {
    constexpr u32 MATCHES = 3;  // a world
    constexpr f32 BESIDE = 200, ABOVE = 100;
    const Coord2f & size = m_camera.Size();
    if (size.x <= 0 || size.y <= 0) return;
    const Rect2f view = m_camera.View();
    const f32 x = BESIDE * m_camera.Scale(), y = ABOVE * m_camera.Scale();
    const bool hasPorts = std::ranges::any_of(
        GmMapGetPortList(m_world), [&](u32 port) { return ConstMissionGet(port).world != m_world; });
    const bool hallsAlone = m_world == MATCHES && !CharCliPlayerIsPvp() && !hasPorts;
    for (const u32 map : ConstWorldGetMissions(m_world)) {
        const Coord2f point = GmMapGetMissionPoint(map);
        const bool isNear = point.x >= view.x0 - x && point.x < view.x1 + x && point.y >= view.y0 - y &&
                            point.y < view.y1 + y;
        const bool isWanted = (isNear || !nearAlone) && IsWanted(map, hasPorts, hallsAlone);
        const FrameId there = FrameGetChild(m_owner, WORLD_CHILD_TAGS + map);
        if (isWanted == (there != FRAME_NONE)) continue;
        if (there) {
            FrameDestroy(there);
            continue;
        }
        const FrameId tag =  // its name comes later: then all are placed anew
            FrameCreate(m_owner, FRAME_STYLE_RELAYOUT_PARENT, WORLD_CHILD_TAGS + map, LocationTagProc, &map);
        LocationTagSetFar(tag, m_isFar);
        FrameEnable(tag, m_isOn);
        PlaceOne(tag, map);
    }
}

void WorldTags::PlaceOne(FrameId tag, u32 map) const {
    const Coord2f size = FrameCalcSize(tag, {0, 0}), at = m_camera.MapToFrame(GmMapGetMissionPoint(map));
    FrameSetRect(tag, {at.x - size.x / 2, at.y - size.y / 2}, size);
}
void WorldTags::Place() {
    ForEach([this](FrameId tag, u32 map) { PlaceOne(tag, map); });
}

void WorldTags::SetFar(bool isFar) {
    if (std::exchange(m_isFar, isFar) == isFar) return;
    ForEach([=](FrameId tag, u32) { LocationTagSetFar(tag, isFar); });
    Place();
}
void WorldTags::Enable(bool isOn) {
    if (std::exchange(m_isOn, isOn) == isOn) return;
    ForEach([=](FrameId tag, u32) { FrameEnable(tag, isOn); });
}
void WorldTags::Fade(f32 from, f32 to, f32 seconds) {
    ForEach([=](FrameId tag, u32) { FrameFadeOpacity(tag, from, to, seconds, FRAME_FADE_FROM_SOURCE); });
}
