// atnint.h - the parts of the tournaments' window: what there is to see of one, the list of all, and the parties in one.
//
// A part asks the window by notifications; the window says by messages which tournament and instance is meant.
#pragma once
#include "engine/frame/frame.h"

struct AtnSet {  // to all parts
    static constexpr u32 ID = 71;
    u32 tournament;
    u32 instance = 0;
};
struct AtnRefresh {  // something has changed
    static constexpr u32 ID = 70;
};

void AtnDetailProc(const FrameMsg & msg);

// What these two tell their window.
struct AtnClose {};
struct AtnView {
    u32 tournament;  // 0: back to the list
    u32 instance = 0;
};
void AtnListProc(const FrameMsg & msg);
void AtnPartiesProc(const FrameMsg & msg);
void AtnPartiesHideBack(FrameId parties);  // the window was opened for this tournament alone

void TournamentsClearLastViewed();  // which instance of each was seen last
