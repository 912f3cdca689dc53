// worldtags.h - the tags of all places on the world's map: which there are, and where they stand.
//
// They are children of the map, by the ids of their maps. Near, only those exist that are seen, or nearly so.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/worldmap/worldcamera.h"

constexpr u32 WORLD_CHILD_TAGS = 8;  // and the id of the map

class WorldTags {
public:
    WorldTags(FrameId owner, u32 world, const WorldCamera & camera)
        : m_owner(owner), m_world(world), m_camera(camera) {}

    void Update(bool nearAlone);
    void Place();
    void SetFar(bool isFar);
    void Enable(bool isOn);
    void Fade(f32 from, f32 to, f32 seconds);

private:
    bool IsWanted(u32 map, bool hasPorts, bool hallsAlone) const;
    void PlaceOne(FrameId tag, u32 map) const;
    template <class Visit>
    void ForEach(Visit visit) const;  // tag, map

    FrameId m_owner;
    u32 m_world;
    const WorldCamera & m_camera;
    bool m_isFar = false, m_isOn = true;
};
