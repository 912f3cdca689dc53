// ptformation.h - the party in a town: its leader puts it together here, and takes it out.
#pragma once
#include "qv/ui/game/view/gmwindows.h"

// Tells PtSizeChanged, and a MissionChoice that the leader has to make.
void PtFormationProc(const FrameMsg & msg);
void PtFormationStart(FrameId formation, const GmMissionChosen & mission);
void PtFormationMissionsOpen(FrameId formation, bool isOpen);

struct PtGetListHeight {  // how much of it is a list, which may be lower and scroll
    static constexpr u32 ID = 74;
    f32 height = 0;
};
