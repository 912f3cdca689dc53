// uichoffer.h - a panel on the select screen that shows what the account does not own yet, and leads to the shop.
//
// It finds something by itself; the server may know better.
#pragma once
#include "engine/frame/frame.h"

// No createParam; its first notification: the player wants to see it.
void UiCharOfferProc(const FrameMsg & msg);

// What the server wants to be shown, a bit each; 0: the panel's own choice. Until then it has no size.
void UiCharOfferSetFlags(FrameId offer, u32 flags);
