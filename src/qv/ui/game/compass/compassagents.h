// compassagents.h - who is near, as dots; where the active quest leads; and where the player looks while north stays up.
#pragma once
#include "qv/ui/game/compass/compassview.h"

class CompassAgents {
public:
    CompassAgents();
    void AddContent(FrameId frame) const;
    // look: where the camera looks; view.direction is north while the compass is locked.
    void Update(const CompassView & view, const Coord2f & look, bool isLocked, f32 seconds);

    void SetQuest(u32 quest, const Coord2f & place) { m_quest = quest, m_questPlace = place; }
    void ClearQuest() { m_questPlace = {INFINITY, INFINITY}; }
    u32 Quest() const { return m_quest; }
    const Coord2f & QuestPoint() const { return m_questPoint; }  // of the frame

private:
    void ShowDots(const CompassView & view, bool isLocked);
    void ShowQuest(const CompassView & view, f32 seconds);

    u32 m_quest = ~0u;
    Coord2f m_questPlace = {INFINITY, INFINITY};
    Coord2f m_questPoint = {};
    f32 m_spin = 0;
    TArray<u32> m_agents;  // scratch
    GmSprites m_dots, m_target, m_arrow, m_mark;
};
