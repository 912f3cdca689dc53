// store.h - the shop of the game's maker.
//
// One window holds all its pages. They know neither each other nor the server: the window leads from one to the next,
// sends what the player asks for, and owns the cart (storecart.h).
#pragma once
#include "engine/frame/frame.h"

struct StoreRequest {  // createParam; also told by the scene before the game, to open it
    u32 context;       // the server's own word, which it gets back
    u32 offers;        // StoreOffer: what is advertised
    u32 opensPromo;    // 1: with the page that advertises
};
struct StoreClosed {};
void StoreProc(const FrameMsg & msg);
