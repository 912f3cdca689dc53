// undrawn.h - what nobody looks at is not painted: pixels are most of what a game costs without a graphics card.
//
// Only draws to the screen are left out. Pictures that are made once and kept are painted at any time.
#pragma once

void TestSkipDraws(bool isUndrawn);  // on the thread that draws, once there is a device

// The graphics have no room for anything new. A device that is resized then is lost until they have.
void TestFillVideoMemory(bool isFull);
