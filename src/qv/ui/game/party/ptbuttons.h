// ptbuttons.h - what one does with a party, as buttons that know by themselves when they serve.
#pragma once
#include "qv/ui/game/party/ptutil.h"

enum PtAction : u32 {
    PT_ACTION_KICK,  // whoever is chosen, or the invitation
    PT_ACTION_LEAVE,
    PT_ACTION_ASK_LEAVE,  // only says that somebody wants to
    PT_ACTION_SEARCH,     // opens and closes the window in which parties look for others
    PT_ACTIONS,
};
// createParam: const PtAction *. Tells PtSizeChanged: it serves, or not.
void PtActionButtonProc(const FrameMsg & msg);

void PtActionSetSelection(FrameId btn, const PtMemberSelection & selection);  // what PT_ACTION_KICK is about

void PtInviteButtonProc(const FrameMsg & msg);

// Two pictures and the name of the one that holds: how hard the mission is.
void PtModeRowProc(const FrameMsg & msg);

// Parties that want to join, with buttons for the leader. Tells PtRosterFilled and PtSizeChanged.
void PtJoinProc(const FrameMsg & msg);
