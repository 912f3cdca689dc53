// windowx11.h - what SDL leaves to be said to an X server, and heard from it.
//
// With another windowing system nothing happens.
#pragma once
#include "host/types.h"

struct SDL_SysWMmsg;

// On the thread that owns SDL.
void WindowX11Start();                                // once SDL works
void WindowX11OnEvent(const SDL_SysWMmsg & message);  // each event of the server, when SDL has taken it
// KMOD_..., if it is a press. Sticky ones hold without a key.
u32 WindowX11GetModifiers(const SDL_SysWMmsg & message);

// These two on any thread, also without SDL.
bool WindowX11IsModifierDown(u32 key);      // VK_SHIFT, VK_CONTROL or VK_MENU
char16_t WindowX11GetAccent(u32 scanCode);  // of a key that waits for a letter to put it on; 0: it does not
