// observe.h - matches of others that the player can watch.
//
// The list is one in groups (gmgrouplist.h) by kinds of matches, whose items are rows; the card below it tells more of
// the chosen one.
#pragma once
#include "engine/frame/frame.h"
#include "qv/mission/mscliobserve.h"

void ObGameProc(const FrameMsg & msg);  // a row; createParam: const u32 *, the match's key
void ObCardProc(const FrameMsg & msg);
void ObCardSetGame(FrameId card, u32 key);  // 0: none, and it is empty

void ObOptionsProc(const FrameMsg & msg);  // while he watches

void ObClearWatched();  // which matches he has watched
