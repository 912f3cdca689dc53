// ptroster.h - the list of a party's members and invitations. It updates itself.
//
// Used as the page of a scrolling view in the party window, the panel with join requests and the minion window, and
// without a view in observer mode.
#pragma once
#include "qv/ui/game/party/ptutil.h"

// Styles. The first three also apply to the rows (PT_ROW_STYLES).
constexpr u32 PT_ROSTER_FEWER_AGENTS = 0x1000;      // for observers: fewer allies, status bars without dot
constexpr u32 PT_ROSTER_OWN_COLORS = 0x2000;        // status bars in the team's colour
constexpr u32 PT_ROSTER_OTHER_BARS = 0x4000;        // slim status bars, and a dimmed party name
constexpr u32 PT_ROSTER_INCOMING_INVITES = 0x8000;  // only parties that want to join
constexpr u32 PT_ROSTER_NAME = 0x10000;             // with the party's name at the top
constexpr u32 PT_ROSTER_MINIONS = 0x20000;          // only minions and spirits

struct PtRosterFilled {
    bool isFilled;  // whether the roster has any selectable row
};
// createParam: const u32 *, the party. Also notifies with PtMemberSelection.
void PtRosterProc(const FrameMsg & msg);

PtMemberSelection PtRosterGetSelection(FrameId roster);
bool PtRosterUpdateHeight(FrameId roster);  // true: the required height has changed since the last call
