// shaderflow.h - whether a program's blocks and subroutines hold together, and how long it can run.
//
// A graphics processor cannot be stopped: a program that never ends takes the whole screen with it, and a
// driver that compiles for minutes takes the game. So loops do not stand inside each other, subroutines
// stand behind the main part and call nothing, and two measures are bounded: a program's length with every
// call written out, which is what a driver compiles, and its steps, with all turns of all loops.
#pragma once
#include "host/device/shader.h"

bool ShaderFlowHolds(const ShaderProgram & program, u32 * steps);
