// driverreset.h - simulates events after which the GPU has lost its contents.
//
// When a driver resets a hanging GPU, all objects are lost. Calls have no effect until the device creates a new OpenGL
// context. The driver reports a reset on request. No driver reports that the machine has slept, after which the textures
// of some GPUs contain noise.
#pragma once
#include "host/types.h"

void TestSimulateDriverReset();  // on the rendering thread, once there is a device
void TestSimulateSleep(u32 seconds);
