// alert.h - what the game says where it cannot draw: in a native window, with a link to a page that helps.
//
// They wait for the player. Without a screen the text goes to the standard error output, and the answer is yes.
#pragma once
#include "host/types.h"

void AlertShow(const char * text, u32 urlId);                        // ids: base/services/url.h
bool AlertAsk(const char * question, const char * text, u32 urlId);  // the text stands above its question

// For a start that fails, whose process then ends with the exit code 1.
void AlertStartupError(const char * why);
void AlertSetFailed();  // it has been said already
i32 AlertGetExitCode();
