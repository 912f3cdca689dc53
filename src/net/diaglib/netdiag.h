// netdiag.h - network diagnostics, for players who cannot log in.
//
// A native window shows six tests and their results. The report contains the same for the support, and nothing about
// the player.
#pragma once
#include "host/types.h"

const char16_t * NetDiagGetLogName();

// Returns when the player has closed the window; the report opens if they ask for it. authServer: "10.1.2.3[:6112]";
// empty: the built-in server names.
void NetDiagRun(const char16_t * logPath, const char16_t * authServer);
