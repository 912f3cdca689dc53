// chatfilters.h - the check boxes in the open chat window that select the channels in the log.
#pragma once
#include "engine/frame/frame.h"

void GmChatFiltersProc(const FrameMsg & msg);  // no createParam. Changes the preferences itself
