// worldtags.h - creates and positions the location tags on the world map.
//
// Tags are children of the world map. While it is zoomed in, only tags in or near the visible area exist.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/worldmap/worldcamera.h"

constexpr u32 WORLD_CHILD_TAGS = 8;  // child code of a tag: WORLD_CHILD_TAGS + map ID

class WorldTags {
public:
    WorldTags(FrameId owner, u32 world, const WorldCamera & camera)
        : m_owner(owner), m_world(world), m_camera(camera) {}

    enum Area : bool {
        WHOLE_WORLD,
        VISIBLE_AREA
    };
    void UpdateTags(Area area);  // creates the missing tags in the area, and destroys all others
    void UpdatePositions();
    void SetZoomedOut(bool isZoomedOut);
    void SetEnabled(bool isEnabled);
    void Fade(f32 from, f32 to, f32 seconds);

private:
    bool IsTagNeeded(u32 map, bool showsPorts, bool onlyGuildHalls) const;
    void SetTagPosition(FrameId tag, u32 map) const;
    template <class Visit>
    void ForEachTag(Visit visit) const;  // calls visit(tag, map)

    FrameId m_owner;
    u32 m_world;
    const WorldCamera & m_camera;
    bool m_isZoomedOut = false, m_isEnabled = true;
};
