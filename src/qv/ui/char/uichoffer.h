// uichoffer.h - the store promotion on the character selection: shows a product that the account does not own yet.
//
// The panel chooses a product itself, unless the server selects another promotion.
#pragma once
#include "engine/frame/frame.h"

// No createParam. Notifies: BtnClicked, when the player wants to open the store
void UiCharOfferProc(const FrameMsg & msg);

// flags: the server's promotions as bit flags; 0: the panel's own choice. The panel is empty until the first call.
void UiCharOfferShowPromotion(FrameId offer, u32 flags);
