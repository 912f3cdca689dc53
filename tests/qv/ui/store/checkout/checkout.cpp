// Buying in the shop, as a player does: the real client, its window over the select screen, and the sandbox's shop.
#include "qv/net/cli/gcshop.h"
#include "qv/ui/char/uipregame.h"
#include "qv/ui/store/store.h"
#include "qv/ui/store/storecart.h"
#include "qv/ui/uiapi.h"
#include "testlib/player/player.h"

static constexpr u32          ENTER = 0x14, SUMMER = 0x400;
static constexpr const char * PLAYER = "player@sandbox.invalid";

static void LogIn(Player & player, const char * account) {
    player.Type("EditAccount", account);
    player.Type("EditPassword", "sandbox");
    player.Key(ENTER);
    player.Until([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
}

static FrameId FindPregame(FrameId frame) {
    for (FrameId child = FrameGetRelative(frame, FRAME_FIRST); child;
         child = FrameGetRelative(frame, FRAME_NEXT, child)) {
        if (FrameHasClass(child, UiPregameProc)) return child;
        if (const FrameId found = FindPregame(child)) return found;
    }
    return FRAME_NONE;
}

static void OpenShop(Player & player, bool opensPromo = false) {
    const StoreRequest request = {0, SUMMER, opensPromo};
    FrameNotify(FindPregame(FRAME_ROOT), UI_PREGAME_STORE, reinterpret_cast<uptr>(&request));
    player.Await(opensPromo ? "Promo" : "StartPage");
    player.Wait(1000);
}

static u32 Purchases(Player & player, const char * account) {
    u32 purchases = 0;
    player.Servers().Run([&] { purchases = player.Servers().Accounts().Find(account)->purchases; });
    return purchases;
}

TEST(Checkout, PaysByPhone) {
    Player player;
    LogIn(player, PLAYER);
    StoreSetOfferRule([](u32) { return true; });
    OpenShop(player);
    StoreGetCart()->SelectPhoneProduct(61);
    player.Await("Country0");
    player.Wait(1000);
    player.Picture("store_phone_countries");
    player.Click("Country0");
    player.Until([&] { return player.Sees("LANTERN"); });
    player.Wait(2000);
    player.Type("Entry0/Phone", "0301234567");
    player.Picture("store_phone");
    player.Click("Entry0/BtnPay");
    player.Until([&] { return player.Sees("Your order has the number"); });
    EXPECT_EQ(Purchases(player, PLAYER), 1u);
    StoreSetOfferRule(nullptr);
}
