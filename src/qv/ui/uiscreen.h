// uiscreen.h - pictures of the screen, for the player's album: "qv001.jpg" and so on, in the folder "Screens".
//
// The picture is taken of the next frame, which is drawn as well as the machine can. A thread packs and keeps it: that takes
// longer than the game may stand still.
#pragma once
#include "base/os/system/path.h"
#include "host/types.h"

void UiScreenshotBegin(bool keepUi);
// After that frame, and each one behind it until it gives true: the picture is kept, and the chat says where.
bool UiScreenshotCapture();
void UiScreenshotEnd();        // waits until the last one is kept
void UiScreenshotTellAgain();  // where the last one is: nobody could hear it

bool UiScreenshotMakePath(char16_t (&path)[MAX_PATH]);  // a free name; false: there is none, or no folder
