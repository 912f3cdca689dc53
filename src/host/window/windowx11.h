// windowx11.h - what SDL leaves to be said to an X server, and heard from it.
//
// With another windowing system nothing happens.
#pragma once
#include "host/types.h"

struct SDL_SysWMmsg;

// On the thread that owns SDL.
void WindowX11Start();                                // once SDL works
void WindowX11OnEvent(const SDL_SysWMmsg & message);  // each event of the server, when SDL has taken it

bool WindowX11IsModifierDown(u32 key);  // VK_SHIFT, VK_CONTROL or VK_MENU; any thread, also without SDL
