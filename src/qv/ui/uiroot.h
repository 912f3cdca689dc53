// uiroot.h - the frame that all others lie in: as long as the program runs.
//
// It keeps what every screen needs going: downloads, texts, sound, what waits to be sent. It asks before it opens a
// page of the web, and knows the keys that always work: options, leaving, pictures of the screen, the other language,
// and with F10 what the network does. In it lies the game frame (uigame.h), and above that, without a window's frame,
// the buttons that close, size and minimise the program.
#pragma once
#include "engine/frame/frame.h"

void UiRootProc(const FrameMsg & msg);

void UiRootKeysProc(const FrameMsg & msg);  // on top of it: the options, and the way out

void UiRootUpdate(f32 seconds);  // once a frame; while a game view is there, that one calls it
