// windowx11.h - what SDL leaves to be said to an X server, and heard from it.
//
// All on the thread that owns SDL. With another windowing system nothing happens.
#pragma once

struct SDL_SysWMmsg;

void WindowX11Start();                                // once SDL works
void WindowX11OnEvent(const SDL_SysWMmsg & message);  // each event of the server, when SDL has taken it
