// The client with an entrance to the store: opens its promotion page after the login. The store sells all products,
// even those that the client never offers.
#include "base/rtl/prop.h"
#include "engine/event/event.h"
#include "host/system/terminationsignal.h"
#include "qv/main/maincli.h"
#include "qv/ui/store/storecart.h"
#include "qv/ui/uiapi.h"
#include "sandbox/store/storeentrance.h"

[[gnu::section(".preinit_array"), gnu::used]] static void (*const FIRST_STEP)() = HostBlockTerminationSignals;

static void OpenStoreAfterLogin(const EventHdr *, const void *) {
    constexpr u32 SUMMER_OFFER = 0x400;  // bit flag, as in StoreOffer
    static bool s_hasOpenedStore;
    if (UiGetState() == UI_STATE_LOGIN) s_hasOpenedStore = false;
    if (UiGetState() != UI_STATE_CHAR_SELECT || s_hasOpenedStore || !FindCharSelectFrame()) return;
    s_hasOpenedStore = true;
    StoreSetOfferRule([](u32 product) {
        const StoreCart * cart = StoreGetCart();
        return cart && cart->IsInCatalog(product);
    });
    OpenStore({.offers = STORE_OFFER_SKILLS | SUMMER_OFFER | STORE_OFFER_SLOTS, .opensPromo = 1});
}

int main() {
    // The callback runs whenever a property context is created, after those of all other slots.
    constexpr auto LAST_SLOT = static_cast<PropSlot>(PROP_SLOTS - 1);
    constexpr i32 AFTER_OTHERS = -1;  // priority among the handlers of the event
    PropRegisterCreate(LAST_SLOT, [] {
        if (PropIsInteractive()) EventSetHandler(EVENT_TICK, OpenStoreAfterLogin, AFTER_OTHERS);
        return uptr{0};  // stores nothing in the slot
    });
    return MainRun();
}
