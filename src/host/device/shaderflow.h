// shaderflow.h - checks the flow control of a shader, and limits its length and running time.
//
// A GPU cannot interrupt a shader: an endless one blocks the whole screen, and one that the driver compiles for
// minutes blocks the game. So loops cannot be nested, subroutines must follow the main part and cannot call others,
// and two measures are limited: the length with all calls inlined, which is what the driver compiles, and the number
// of steps with all loop iterations.
#pragma once
#include "host/device/shader.h"

bool ShaderFlowIsValid(const ShaderProgram & program, u32 * steps);
