// ptroster.h - the members of a party, a row each, and the parties that it invites.
//
// It follows the party by itself. Wherever one scrolls, it is a page: of the party's window, of the panel with those who
// want to join, of the minions' window, of the strip for observers.
#pragma once
#include "qv/ui/game/party/ptutil.h"

// Styles.
constexpr u32 PT_ROSTER_FEWER_AGENTS = 0x1000;      // these three also for the rows' bars: no dot,
constexpr u32 PT_ROSTER_OWN_COLORS = 0x2000;        // the team's colour,
constexpr u32 PT_ROSTER_OTHER_BARS = 0x4000;        // slim ones, and a pale name above
constexpr u32 PT_ROSTER_INCOMING_INVITES = 0x8000;  // parties that want to join, and nobody else
constexpr u32 PT_ROSTER_NAME = 0x10000;             // the party's, above all
constexpr u32 PT_ROSTER_MINIONS = 0x20000;  // creatures that the party's window leaves out, and nobody else

struct PtRosterFilled {
    bool isFilled;  // or nobody is left
};
void PtRosterProc(const FrameMsg & msg);  // createParam: const u32 *, the party. Tells PtMemberSelection too

PtMemberSelection PtRosterGetSelection(FrameId roster);
bool PtRosterTakeChanged(FrameId roster);  // it needs another height than when it was last asked
