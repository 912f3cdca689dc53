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

enum AtnListNotify : u32 {
    ATN_LIST_NOTIFY_CLOSE = FRAME_NOTIFY_EX,
    ATN_LIST_NOTIFY_VIEW,  // param1: the tournament
};
void AtnListProc(const FrameMsg & msg);

enum AtnPartiesNotify : u32 {
    ATN_PARTIES_NOTIFY_BACK = FRAME_NOTIFY_EX,  // to the list
    ATN_PARTIES_NOTIFY_CLOSE,
    ATN_PARTIES_NOTIFY_INSTANCE,  // param1: another one
};
struct AtnHideBack {  // the window was opened for this tournament alone
    static constexpr u32 ID = 72;
};
void AtnPartiesProc(const FrameMsg & msg);

void TournamentsForget();  // which instance of each was seen last
