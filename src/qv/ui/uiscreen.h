// uiscreen.h - pictures of the screen, for the player's album: "qv001.jpg" and so on, in the folder "Screens".
//
// The picture is taken of the next frame, which is drawn as well as the machine can.
#pragma once
#include "base/os/system/path.h"
#include "host/types.h"

void UiScreenshotBegin(bool keepUi);
void UiScreenshotCapture();  // after that frame. Says in chat where the picture is

bool UiScreenshotMakePath(char16_t (&path)[MAX_PATH]);  // a free name; false: there is none, or no folder
bool UiScreenshotSave(char16_t (&path)[MAX_PATH]);      // the name may change its ending
