// ptbuttons.h - buttons for party actions. They enable, disable and hide themselves.
#pragma once
#include "qv/ui/game/party/ptutil.h"

enum PtAction : u32 {
    PT_ACTION_KICK,  // the selected member, or withdraws the selected invitation
    PT_ACTION_LEAVE,
    PT_ACTION_REQUEST_LEAVE,  // broadcasts PartyLeaveRequest
    PT_ACTION_SEARCH,         // opens and closes the party search window
    PT_ACTIONS,
};
// createParam: const PtAction *. Notifies with PtSizeChanged when it appears or disappears.
void PtActionButtonProc(const FrameMsg & msg);

void PtActionSetSelection(FrameId btn, const PtMemberSelection & selection);  // for PT_ACTION_KICK

void PtInviteButtonProc(const FrameMsg & msg);

// Buttons for normal and hard mode, and the name of the current mode.
void PtModeRowProc(const FrameMsg & msg);

// Parties that want to join, with buttons for the leader. Notifies with PtRosterFilled and PtSizeChanged.
void PtJoinProc(const FrameMsg & msg);
