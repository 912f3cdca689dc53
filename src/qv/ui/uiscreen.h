// uiscreen.h - screenshots, saved as "qv001.jpg" and so on in the folder "Screens".
//
// A screenshot shows the next frame, which is rendered in the best quality. A thread compresses and saves it, because
// that would block the game for too long.
#pragma once
#include "base/os/system/path.h"
#include "host/types.h"

void UiScreenshotBegin(bool keepUi);
// Call it after that frame and each later one until it returns true: then the screenshot has been saved, and the chat
// says where.
bool UiScreenshotCapture();
void UiScreenshotFinish();        // waits until the pending screenshot has been saved
void UiScreenshotRepeatNotice();  // posts again where the last one was saved: there was no chat at that time

// Chooses an unused path. False: no name is left, or there is no folder.
bool UiScreenshotMakePath(char16_t (&path)[MAX_PATH]);
