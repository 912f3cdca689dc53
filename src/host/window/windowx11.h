// windowx11.h - functions of the X server that SDL does not offer.
//
// With other windowing systems they do nothing.
#pragma once
#include "host/types.h"

void WindowX11Start();   // call it on the window thread after SDL was started
bool WindowX11IsUsed();  // whether SDL uses an X server
// Gives all monitors the desktop's modes again. SDL switches a monitor off before it sets a new mode, and leaves it off
// if the server refuses that mode. Window thread only.
void WindowX11RestoreMonitors();

// The following functions may be called on any thread, also without SDL.
bool WindowX11IsModifierDown(u32 key);       // VK_SHIFT, VK_CONTROL or VK_MENU
u32 WindowX11GetSticky();                    // KMOD_... of sticky keys, which apply to the next key press
char16_t WindowX11GetDeadKey(u32 scanCode);  // the accent of a dead key; 0: no dead key
// The keysym of the key in the player's layout. modifiers: held keys, KMOD_...; 0: none
u32 WindowX11GetSymbol(u32 scanCode, u32 modifiers = 0);
