// skipdraws.h - skips draws to the screen between screenshots, to save time: tests run without a GPU.
//
// Draws to textures are never skipped, since their results are kept.
#pragma once

void TestSkipDraws(bool isSkipping);  // on the rendering thread, once there is a device

// While the video memory is full, no new object can be created, and a device that is resized is lost.
void TestFillVideoMemory(bool isFull);
