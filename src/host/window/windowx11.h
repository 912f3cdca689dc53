// windowx11.h - what SDL leaves to be said to an X server, and heard from it.
//
// With another windowing system nothing happens.
#pragma once
#include "host/types.h"

void WindowX11Start();  // once SDL works, on the thread that owns it
bool WindowX11Works();  // SDL shows its windows on one

// These on any thread, also without SDL. Keys are named by their scan codes.
bool WindowX11IsModifierDown(u32 key);      // VK_SHIFT, VK_CONTROL or VK_MENU
u32 WindowX11GetSticky();                   // KMOD_... that hold for the next press, though no key is down
char16_t WindowX11GetAccent(u32 scanCode);  // of a key that waits for a letter to put it on; 0: it does not
// The keysym that the player's layout has there while these KMOD_... are held; 0: none.
u32 WindowX11GetSymbol(u32 scanCode, u32 modifiers);
