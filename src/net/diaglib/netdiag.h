// netdiag.h - tries out every part of the way to the servers, for a player who cannot log in.
//
// A native window shows six steps, one after the other, and what came of each. The report holds the same for the support,
// and nothing about whoever plays here.
#pragma once
#include "host/types.h"

const char16_t * NetDiagGetLogName();

// Until the player closes it; then he may read the report. authServer: "10.1.2.3[:6112]"; empty: the built-in names.
void NetDiagRun(const char16_t * logPath, const char16_t * authServer);
