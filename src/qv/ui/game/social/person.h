// person.h - tracks friends and guild members who log in or out, and players met in a party.
#pragma once
#include "engine/frame/frame.h"

void PersonEventsProc(const FrameMsg & msg);  // an invisible frame that receives the events
void PersonNoticesClear();
