// driverreset.h - the graphics lose everything.
//
// The driver resets a card that hangs: all that the device has made is gone, and the context takes calls in vain, until
// the device makes a new one. The driver tells whoever asks. Nobody tells of a sleep, after which some cards hold noise.
#pragma once

void TestResetDriver();  // on the thread that draws, once there is a device
void TestSleep();        // of the machine, for a minute
