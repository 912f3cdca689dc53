// driverreset.h - the graphics lose everything.
//
// The driver resets a card that hangs: all that the device has made is gone, and the context takes calls in vain, until
// the device makes a new one. The driver tells whoever asks. Nobody tells of a sleep, after which some cards hold noise.
#pragma once
#include "host/types.h"

void TestResetDriver();             // on the thread that draws, once there is a device
void TestSystemSleep(u32 seconds);  // of the machine
