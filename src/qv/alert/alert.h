// alert.h - native message boxes, for when the game cannot draw its own windows. Each has a link to a help page.
//
// The calls wait for the player. Without a screen, the text is written to the standard error output, and the answer
// is yes.
#pragma once
#include "host/types.h"

void AlertShow(const char * text, u32 urlId);                        // urlId: see base/services/url.h
bool AlertAsk(const char * question, const char * text, u32 urlId);  // shows the text above the question

// Reports why the game cannot start, and makes the process exit with code 1.
void AlertStartupError(const char * reason);
void AlertSetFailed();  // without a message, if there was one already
i32 AlertGetExitCode();
