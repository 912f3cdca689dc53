// compassagents.h - the dots of agents, the marker of the active quest, and the player's viewing direction while
// north is locked to the top.
#pragma once
#include "qv/ui/game/compass/compassview.h"

class CompassAgents {
public:
    CompassAgents();
    void AddContent(FrameId frame) const;
    // lookDir: the camera's direction. While the compass is locked, view.topDirection is north.
    void Update(const CompassView & view, const Coord2f & lookDir, bool isRotationLocked, f32 seconds);

    void SetQuest(u32 quest, const Coord2f & position) { m_quest = quest, m_questPosition = position; }
    void ClearQuest() { m_questPosition = {INFINITY, INFINITY}; }
    u32 GetQuestId() const { return m_quest; }
    const Coord2f & GetQuestFramePoint() const { return m_questFramePoint; }  // in frame coordinates

private:
    void AddDots(const CompassView & view, bool isRotationLocked);
    void AddQuestMarker(const CompassView & view, f32 seconds);

    u32 m_quest = ~0u;
    Coord2f m_questPosition = {INFINITY, INFINITY};
    Coord2f m_questFramePoint = {};
    f32 m_rotation = 0;
    TArray<u32> m_agents;  // scratch buffer
    GmSprites m_dots, m_target, m_arrow, m_questMarker;
};
