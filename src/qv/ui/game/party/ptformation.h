// ptformation.h - content of the party window in an outpost, where the leader forms the party and starts the mission.
#pragma once
#include "qv/ui/game/view/gmwindows.h"

// Notifies with PtSizeChanged, and with MissionChoice if the leader has to select a mission.
void PtFormationProc(const FrameMsg & msg);
void PtFormationStart(FrameId formation, const GmMissionChosen & mission);
void PtFormationSetMissionChoiceOpen(FrameId formation, bool isOpen);

struct PtListHeightQuery {  // height of the list, which can be reduced, because it scrolls
    static constexpr u32 ID = 74;
    f32 height = 0;
};
