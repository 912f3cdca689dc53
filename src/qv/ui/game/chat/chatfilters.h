// chatfilters.h - the row of marks in the open chat window: which channels the log shows.
#pragma once
#include "engine/frame/frame.h"

void GmChatFiltersProc(const FrameMsg & msg);  // no createParam. It changes the preferences itself
