// checkout.h - the pages of the shop on which a player pays: card and address, an account to pay with, his phone.
//
// Each tells the shop's window whether it is complete, and fills in its part when the window is about to send. None of
// them talks to the server of what was typed, and none keeps it longer than it has to.
#pragma once
#include "qv/net/cli/gcshop.h"
#include "qv/ui/store/storemsg.h"

enum PayNotify : u32 {
    PAY_NOTIFY_COMPLETE = FRAME_NOTIFY_EX,  // param1: bool, all is there
    PAY_NOTIFY_TIMEOUT,                     // of the checkout: the player has gone away
};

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

void PayCheckoutProc(const FrameMsg & msg);
void PayCheckoutRefresh(FrameId page);  // the cart is another one
void PayCheckoutForget(FrameId page);   // what was typed

// Its two forms. They notify as the page does.
void PayCardProc(const FrameMsg & msg);
void PayCardOffer(FrameId form, const GcShopSubtotal & subtotal);  // the cards that may be used
void PayCardReset(FrameId form);
void PayAddressProc(const FrameMsg & msg);
void PayAddressForget(FrameId form);

enum PayDoneNotify : u32 {
    PAY_DONE_NOTIFY_CLOSE = FRAME_NOTIFY_EX,
    PAY_DONE_NOTIFY_GO_ON,
};
void PayDoneProc(const FrameMsg & msg);  // tells what was bought
void PayDoneShow(FrameId page, const GcShopPurchased & purchased);

// --- an account to pay with: a new one on two pages, a GcShopAccount, or one that is there, a GcShopLogin

void PayPersonProc(const FrameMsg & msg);
void PayLoginProc(const FrameMsg & msg);

enum PayLinkNotify : u32 {
    PAY_LINK_NOTIFY_READY = FRAME_NOTIFY_EX,  // param1: bool, name and password are there
    PAY_LINK_NOTIFY_CHOICE,                   // param1: bool, the player has an account
};
void PayLinkProc(const FrameMsg & msg);
void PayLinkReset(FrameId page);

// --- by phone

enum PayPhoneNotify : u32 {
    PAY_PHONE_NOTIFY_FAILED = FRAME_NOTIFY_EX,  // param1: a const GcShopPhoneQuote *
};
void PayPhoneProc(const FrameMsg & msg);
