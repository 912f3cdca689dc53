// Tab, Enter, Space and Escape in windows where a wrong reaction would matter: storage, character creation, store.
#include "base/os/input/osinput.h"
#include "qv/comm/comm.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/shared/uicardselect.h"
#include "qv/ui/store/storecart.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "sandbox/store/storeentrance.h"
#include "testlib/player/town.h"

TEST(Keys, HaveIntendedEffectInEachWindow) {
    constexpr u32 BY_PHONE = 61, OFFERS = 0x400;  // a product, and the promotion that offers it
    Player player;
    EnterTown(player);
    ASSERT_TRUE(CommSendChat(u"/storage", 0));
    player.Click("Deposit");
    player.WaitForFrame("BtnMax");

    const auto refuseCampaign = [&] {
        if (UiGetState() != UI_STATE_CHAR_CREATE) {
            FrameBroadcast(LeaveRequested{true});
            player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
            player.Click("Create");
            player.Click("Next");
            player.Click("StepChapter");
        }
        FrameNotify(player.WaitForFrame("Cards"), CardRefused{1});
        player.WaitForFrame("Offer");
    };
    const auto isBackAtChapters = [&] { return !player.Find("Offer") && player.Find("Cards"); };
    const auto typeNumber = [&] {
        player.Click("Back");
        player.Click("Back");
        player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
        StoreSetOfferRule([](u32) { return true; });
        OpenStore({.offers = OFFERS});
        player.WaitForFrame("StartPage");
        player.Wait(1000);
        StoreGetCart()->SelectPhoneProduct(BY_PHONE);
        player.Click("Country0");
        player.WaitUntil([&] { return player.CanSee("LANTERN"); });
        player.Wait(1000);
        player.Type("Entry0/Phone", "0301234567");
    };
    const auto hasPaidNothing = [&] {
        u32 purchases = 0;
        player.Servers().Run(
            [&] { purchases = player.Servers().Accounts().Find("player@sandbox.invalid")->purchases; });
        return !purchases;
    };
    const auto isInField = [] { return FrameGetFocus() && !FrameHasClass(FrameGetFocus(), UiCtlBtnProc); };

    const struct {
        const char * what;
        std::function<void()> open;
        u32 key;
        std::function<bool()> isRight;
    } CASES[] = {
        {"from platinum to gold", [] {}, OS_KEY_TAB, isInField},
        {"and back, past all buttons", [] {}, OS_KEY_TAB, isInField},
        {"the box about a campaign closes, and nothing else happens", refuseCampaign, OS_KEY_ENTER,
         isBackAtChapters},
        {"by each of the three keys", refuseCampaign, OS_KEY_SPACE, isBackAtChapters},
        {"that press its only button", refuseCampaign, OS_KEY_ESCAPE, isBackAtChapters},
        {"a click alone pays by phone", typeNumber, OS_KEY_ENTER, hasPaidNothing},
    };
    for (const auto & one : CASES) {
        SCOPED_TRACE(one.what);
        one.open();
        player.PressKey(one.key);
        player.Wait(1000);
        EXPECT_TRUE(one.isRight());
    }
    StoreSetOfferRule(nullptr);
}
