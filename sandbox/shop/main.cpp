// The client as it is, but for a door: when the characters are there after a login, it enters the shop by the page that
// advertises. All that is sold is on its shelves, also what the client offers to nobody.
#include "base/rtl/prop.h"
#include "engine/event/event.h"
#include "host/system/endsignal.h"
#include "qv/main/maincli.h"
#include "qv/ui/store/storecart.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "sandbox/shop/door.h"

[[gnu::section(".preinit_array"), gnu::used]] static void (*const FIRST_STEP)() = HostHoldEndRequests;

static void EnterAfterLogin(const EventHdr *, const void *) {
    static bool s_hasEntered;
    if (UiGetState() == UI_STATE_LOGIN) s_hasEntered = false;
    if (UiGetState() != UI_STATE_CHAR_SELECT || s_hasEntered) return;
    PromotionAsk today;
    FrameBroadcast(today);
    if (!today.flags) return;  // the server has not said yet what it advertises
    s_hasEntered = true;
    StoreSetOfferRule([](u32 product) { return ConstStoreGet(product).isSold; });
    ShopEnter({.offers = today.flags, .opensPromo = 1});
}

int main() {
    constexpr auto LAST_SLOT = static_cast<PropSlot>(PROP_SLOTS - 1);  // is made when the others are there
    PropRegisterCreate(LAST_SLOT, [] {
        if (PropIsInteractive()) EventSetHandler(EVENT_TICK, EnterAfterLogin, -1);
        return uptr{0};
    });
    return MainRun();
}
