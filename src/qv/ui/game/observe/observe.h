// observe.h - windows to watch the matches of other players.
//
// The window has a list of matches, grouped by kind (gmgrouplist.h), and a card with details of the selected match.
#pragma once
#include "engine/frame/frame.h"
#include "qv/mission/mscliobserve.h"

void ObGameProc(const FrameMsg & msg);  // a row of the list; createParam: const u32 *, the match's key
void ObCardProc(const FrameMsg & msg);
void ObCardSetGame(FrameId card, u32 gameKey);  // 0: empty

void ObOptionsProc(const FrameMsg & msg);  // options shown while the player watches a match

void ObForgetWatchedMatches();  // forgets which matches the player has watched
