// checkout.h - the payment pages of the store: card and address, payment account, payment by phone.
//
// Each page notifies the store's window when it becomes complete or incomplete (FormChanged). Before the window sends
// a request, it reads the typed data with PayReadForm. Pages clear sensitive data as soon as it is no longer needed.
#pragma once
#include "qv/net/cli/gcshop.h"
#include "qv/ui/store/storemsg.h"

// Pages fill in the members of `record` that they have fields for.
template <class Record>
struct PayRecordQuery {
    static constexpr u32 ID = 79;
    Record & record;
};
template <class Record>
void PayReadForm(FrameId page, Record * record) {
    FrameSend(page, PayRecordQuery<Record>{*record});
}

// --- payment by card
//
// Fills in a GcShopPayment, including the cart, which is then locked until StorePurchaseDone.

struct PlayerIdle {};  // no input for 10 minutes
void PayCheckoutProc(const FrameMsg & msg);
void PayCheckoutRefresh(FrameId page);     // after a change of the cart
void PayCheckoutClearInput(FrameId page);  // clears all typed data

// The two forms of the checkout page.
void PayCardProc(const FrameMsg & msg);
void PayCardSetAcceptedTypes(FrameId form, const GcShopSubtotal & subtotal);
void PayCardReset(FrameId form);  // for the next purchase: keeps the name on the card
void PayCardClearInput(FrameId form);
void PayAddressProc(const FrameMsg & msg);
void PayAddressClearInput(FrameId form);

// The confirmation page. Notifies with StoreContinueShopping or StoreLeave.
void PayDoneProc(const FrameMsg & msg);
void PayDoneShowPurchase(FrameId page, const GcShopPurchased & purchased);

// --- payment account

// The two pages to create an account. They fill in a GcShopAccount.
void PayPersonProc(const FrameMsg & msg);
void PayLoginProc(const FrameMsg & msg);

// The page to link an existing account, or to choose to create one. Fills in a GcShopLogin.
struct PayLinkChosen {
    bool hasAccount;
};
void PayLinkProc(const FrameMsg & msg);
void PayLinkReset(FrameId page);

// --- payment by phone

void PayPhoneProc(const FrameMsg & msg);  // notifies with a GcShopPhoneQuote if it has an error
