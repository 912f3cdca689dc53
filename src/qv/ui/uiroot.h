// uiroot.h - the root frame, which contains all others and exists as long as the program.
//
// It updates what every screen needs: downloads, texts, sound, queued messages. It asks for a confirmation before it
// opens a web page, and handles the keys that work everywhere: options, log out, screenshot, alternate language, hide
// the interface, performance graphs. Its children are the game frame (uigame.h) and, in front of it, the buttons that
// close, restore and minimise a window without a title bar.
#pragma once
#include "engine/frame/frame.h"

void UiRootProc(const FrameMsg & msg);

void UiRootKeysProc(const FrameMsg & msg);  // subclasses the root frame: options and log out

// Called once per tick: by the game view while it exists, else by the root frame.
void UiRootUpdate(f32 seconds);
