// neighbours.h - what the program calls of subsystems that have no home in this tree yet.
//
// Every function keeps the name and the meaning that its owner will give it. When a subsystem moves in,
// its own header takes over its lines here, and neighbours.cpp loses the stand-ins. Both files end empty.
#pragma once
#include "host/types.h"

// --- Diagnostics

const char16_t * NetDiagGetLogName();
void             NetDiagRun(const char16_t * logPath);

// --- Agents

void AgentsClear(u32 all);
