// store.h - the store, where players buy extras for their account.
//
// One window contains all pages and owns the cart (storecart.h). Pages send it events (storemsg.h): the window
// switches between pages and talks to the server.
#pragma once
#include "engine/frame/frame.h"

struct StoreRequest {  // createParam; also broadcast during the pre-game to open the store
    u32 context;       // from the server, returned to it unchanged
    u32 offers;        // StoreOffer bit flags: what is advertised
    u32 opensPromo;    // 1: opens with the promotion page
};
struct StoreClosed {};
void StoreProc(const FrameMsg & msg);
