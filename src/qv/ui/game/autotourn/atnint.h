// atnint.h - the parts of the tournament window: details of a tournament, list of all tournaments, parties in a
// tournament.
//
// The window sets the visible tournament by messages. The parts request changes by notifications.
#pragma once
#include "engine/frame/frame.h"

struct AtnSetTournament {  // message to all parts
    static constexpr u32 ID = 71;
    u32 tournament;
    u32 instance = 0;
};
struct AtnRefresh {  // message: the tournaments have changed
    static constexpr u32 ID = 70;
};

void AtnDetailProc(const FrameMsg & msg);

// Notifications from the list and from the parties.
struct AtnCloseRequested {};
struct AtnViewRequested {
    u32 tournament;  // 0: back to the list
    u32 instance = 0;
};
void AtnListProc(const FrameMsg & msg);
void AtnPartiesProc(const FrameMsg & msg);
// hides the button "Back", if the window was opened for a single tournament
void AtnPartiesHideBackButton(FrameId parties);

void TournamentsClearLastViewed();  // forgets which instance of each tournament the player has viewed last
