// person.h - who has come or gone of the player's friends and his guild, and whom he has met.
#pragma once
#include "engine/frame/frame.h"

void PersonEventsProc(const FrameMsg & msg);  // a frame without a picture hears of them
void PersonNoticesClear();
