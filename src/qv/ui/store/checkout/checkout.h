// checkout.h - the pages of the shop on which a player pays: card and address, an account to pay with, his phone.
//
// Each tells the shop's window whether it is complete (FormChanged), and fills in its part when the window is about to
// send. None of them talks to the server of what was typed, and none keeps it longer than it has to.
#pragma once
#include "qv/net/cli/gcshop.h"
#include "qv/ui/store/storemsg.h"

// A page fills in its part of what is about to be sent.
template <class Record>
struct PayAsk {
    static constexpr u32 ID = 79;
    Record & record;
};
template <class Record>
void PayRead(FrameId page, Record * record) {
    FrameSend(page, PayAsk<Record>{*record});
}

// --- by card: a GcShopPayment. The checkout fills in the cart too, which holds still until StorePurchaseDone

struct PlayerIdle {};  // he has done nothing for long
void PayCheckoutProc(const FrameMsg & msg);
void PayCheckoutRefresh(FrameId page);  // the cart is another one
void PayCheckoutForget(FrameId page);   // what was typed

// Its two forms.
void PayCardProc(const FrameMsg & msg);
void PayCardOffer(FrameId form, const GcShopSubtotal & subtotal);  // the cards that may be used
void PayCardReset(FrameId form);   // for the next purchase: all but the name on the card
void PayCardForget(FrameId form);  // everything
void PayAddressProc(const FrameMsg & msg);
void PayAddressForget(FrameId form);

void PayDoneProc(const FrameMsg & msg);  // shows what was bought; tells StoreContinueShopping or StoreLeave
void PayDoneShow(FrameId page, const GcShopPurchased & purchased);

// --- an account to pay with: a new one on two pages, a GcShopAccount, or one that is there, a GcShopLogin

void PayPersonProc(const FrameMsg & msg);
void PayLoginProc(const FrameMsg & msg);

struct PayLinkChosen {
    bool hasAccount;
};
void PayLinkProc(const FrameMsg & msg);
void PayLinkReset(FrameId page);

// --- by phone

void PayPhoneProc(const FrameMsg & msg);  // tells a GcShopPhoneQuote that was refused
