// ptformation.h - the party in a town: its leader puts it together here, and takes it out.
#pragma once
#include "qv/ui/game/view/gmwindows.h"

enum PtFormationNotify : u32 {
    PT_FORMATION_NOTIFY_MISSIONS =
        FRAME_NOTIFY_EX,       // param1: const MissionChoice *, the leader has to choose
    PT_FORMATION_NOTIFY_SIZE,  // its parts need another room
};
void PtFormationProc(const FrameMsg & msg);  // hears GmPartyStart and GmPartyMissionsOpen

struct PtGetListHeight {  // how much of it is a list, which may be lower and scroll
    static constexpr u32 ID = 74;
    f32 height = 0;
};
