// shaderflow.h - whether a program's blocks and subroutines hold together, and how long it can run.
//
// A graphics processor cannot be stopped: a program that never ends takes the whole screen with it. So
// loops do not stand inside each other, subroutines stand behind the main part and call nothing, and
// all turns of all loops together must be few enough.
#pragma once
#include "host/shader.h"

bool ShaderFlowHolds(const ShaderProgram & program);
