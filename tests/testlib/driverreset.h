// driverreset.h - the graphics driver resets itself, as it does when the card hangs.
//
// All that the device has made is gone, and the context takes calls in vain, until the device makes a new one. The
// driver tells whoever asks.
#pragma once

void TestResetDriver();  // on the thread that draws, once there is a device
