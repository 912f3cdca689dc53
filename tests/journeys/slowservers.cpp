// Play on servers that delay each reply by five seconds, and with a login server that restarts or is unreachable. The player
// can cancel every request or continue during it, and cancelled requests have no effect.
#include "playsession.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/const/constkey.h"
#include "qv/friend/friend.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclitool.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/item/gameitems.h"

constexpr u32 DELAY_MS = 5000;

class SlowServerTest : public testing::Test {
protected:
    SlowServerTest() {
        constexpr u32 STEP_MS = 50;
        player.SetStepMs(STEP_MS);
    }
    void SetDelay(u32 ms) {
        player.Servers().Run([&] {
            player.Servers().SetLoginDelay(ms);
            player.Servers().SetGameDelay(ms, 0);
        });
    }
    void WaitUntilState(UiState state) {
        player.WaitUntil([=] { return UiGetState() == state; });
    }

    Player player;
};

TEST_F(SlowServerTest, CharacterCreationCanBeCancelledAndRepeated) {
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    WaitUntilState(UI_STATE_CHAR_SELECT);
    player.Wait(600);
    SetDelay(DELAY_MS);
    player.Click("Create");
    // Cancels immediately, then while the login server replies, then while the game server does.
    for (const u32 waitMs : {0u, DELAY_MS, 2 * DELAY_MS}) {
        player.Click("Next");
        player.Wait(waitMs);
        player.WaitForFrame("Cancel");
        player.TakeScreenshot("slow_kind_" + std::to_string(waitMs));
        player.Click("Cancel");
        WaitUntilState(UI_STATE_CHAR_CREATE_PREPARE);
    }
    player.Click("Next");
    WaitUntilState(UI_STATE_CHAR_CREATE);
    player.Click("Back");  // from the first page
    WaitUntilState(UI_STATE_CHAR_CREATE_PREPARE);
    player.Click("Next");
    WaitUntilState(UI_STATE_CHAR_CREATE);
    player.Click("StepLook");
    player.Wait(DELAY_MS);
    player.TakeScreenshot("slow_look");
    player.Click("StepName");
    player.Type("EdtNewName", "Maren Holt");
    player.Click("StateCreate");
    player.Click("Cancel");
    WaitUntilState(UI_STATE_CHAR_CREATE_PREPARE);
    player.Click("Back");
    player.WaitUntil(
        [] { return UiCharSlotsCountCharacters() == 4; });  // the server had already created the character
    player.Wait(3 * DELAY_MS);
    player.TakeScreenshot("slow_made");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
    player.Click("Play");
    WaitForArrival(player);
    player.TakeScreenshot("slow_arrived");
}

TEST_F(SlowServerTest, RequestsInTheWildsWorkOrCanBeCancelled) {
    EnterTown(player);
    TravelTo(player, WILDS);
    SetDelay(DELAY_MS);

    // The reply to a cancelled journey is ignored.
    FrameBroadcast(TravelToDistrict{TOWN, 0, 0, 0});
    player.WaitForFrame("Cancel");
    player.TakeScreenshot("slow_journey");
    player.Click("Cancel");
    player.Wait(3 * DELAY_MS);
    EXPECT_EQ(MissionCliGetMapId(), WILDS);
    EXPECT_TRUE(FrameIsEnabled(GameView()));

    // An item chosen while another is being salvaged stays intact.
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_ALL_BAGS));
    const u32 chest = FindItem(ITEM_TYPE_CHEST), bow = FindItem(ITEM_TYPE_BOW),
              kit = FindItem(ITEM_TYPE_TOOL);
    ASSERT_TRUE(chest && bow && kit);
    for (const u32 item : {chest, bow}) {
        player.DoubleClick(FindItemFrame(kit));
        player.Click(FindItemFrame(item));
    }
    player.TakeScreenshot("slow_salvage");
    player.WaitUntil([=] { return !ItemCliValidate(chest); });
    player.Wait(2 * DELAY_MS);
    EXPECT_TRUE(ItemCliValidate(bow));
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_ALL_BAGS));

    // Renames a friend during a fight.
    BoostDamage(player);
    player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 foe = AvSelectGetTarget();
    ASSERT_TRUE(foe);
    player.PressKey(GmGetActionKey(CONST_KEY_INTERACT));
    player.WaitUntil([=] { return AvGetHealth(foe).fraction < 1; });
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.Click(FrameGetChild(FrameGetParent(player.WaitForFrame("Wren Hallow [Hollow Quay]")), 0));
    player.Click("Rename");
    player.Type("Wren");
    player.Click("Rename");
    player.Wait(DELAY_MS / 2);
    player.TakeScreenshot("slow_friend");
    player.WaitUntil([] { return FriendFindByName(u"Wren") != nullptr; });
    player.WaitUntil([=] { return !AvValidate(foe) || AvGetCharFlags(foe) & CHAR_STATUS_DEAD; });
    player.TakeScreenshot("slow_friend_renamed");
}

TEST_F(SlowServerTest, LoginServerRestartOnlyRequiresPassword) {
    EnterTown(player);
    TravelTo(player, WILDS);
    const auto restartLoginServer = [&] {  // it forgets all sessions
        player.Servers().Run([&] {
            Peer & servers = player.Servers();
            for (PeerClient & client : servers.Listener().Clients()) {
                if (!client.session || client.wire.Protocol() != MSG_PROTOCOL_LOGIN) continue;
                servers.EndSession(static_cast<LoginSession *>(client.session.get())->token);
                client.Reset();
            }
        });
        player.Wait(1000);
    };
    const auto enterPassword = [&] {
        player.WaitUntil([&] { return player.CanSee("Your session has expired"); });
        player.TakeScreenshot("anew_password");
        player.Type("sandbox");
        player.PressKey(OS_KEY_ENTER);
    };
    restartLoginServer();
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.Wait(1000);
    player.TakeScreenshot("anew_friends");
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));

    const u32 showsTimes = PrefGetFlag(PREF_FLAG_CHAT_TIMES);
    PrefSetFlag(PREF_FLAG_CHAT_TIMES, !showsTimes);
    player.Wait(5000);
    FrameBroadcast(TravelToDistrict{TOWN, 0, 0, 0});
    enterPassword();
    player.WaitUntil([] { return MissionCliGetMapId() == TOWN; });
    WaitForArrival(player);
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.WaitForFrame("Wren Hallow [Hollow Quay]");
    player.TakeScreenshot("anew_town");

    PrefResetServerPrefs();
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_CHAT_TIMES), showsTimes);
    std::vector<u8> record;
    player.Servers().Run([&] { record = player.Servers().Accounts().Find("player@sandbox.invalid")->prefs; });
    PrefLoadAccountRecord(static_cast<u32>(record.size()), record.data());
    EXPECT_NE(PrefGetFlag(PREF_FLAG_CHAT_TIMES), showsTimes)
        << "the change made while the login server was unreachable is lost";
}

TEST_F(SlowServerTest, CompleteSessionWorks) {
    EnterTown(player);
    SetDelay(DELAY_MS);
    PlaySession(player).RunSteps({&PlaySession::AcceptQuest, &PlaySession::BuyItem, &PlaySession::EquipItem,
                                  &PlaySession::SaveSkillTemplate, &PlaySession::AddHero,
                                  &PlaySession::LeaveTown, &PlaySession::FightAndLoot,
                                  &PlaySession::ReturnToTown, &PlaySession::SellItem,
                                  &PlaySession::ChangeOptions});
    player.TakeScreenshot("slow_evening");
    PlaySession(player).RunSteps({&PlaySession::LogOut});
}

// Each connection to the login server is closed. The game server still works.
TEST_F(SlowServerTest, GameContinuesWithoutLoginServer) {
    EnterTown(player);
    TravelTo(player, WILDS);
    const auto waitUntilWithoutLogin = [&](const std::function<bool()> & condition) {
        player.WaitUntil([&] {
            player.Servers().Run([&] {
                for (PeerClient & client : player.Servers().Listener().Clients())
                    if (client.session && client.wire.Protocol() == MSG_PROTOCOL_LOGIN) client.Reset();
            });
            return condition();
        });
    };
    u32 steps = 0;
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    waitUntilWithoutLogin([&] { return ++steps == 100; });
    player.TakeScreenshot("gone_friends");
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    FrameBroadcast(TravelToDistrict{TOWN, 0, 0, 0});
    waitUntilWithoutLogin([&] { return player.Find("OK") != FRAME_NONE; });
    player.TakeScreenshot("gone_journey");
    player.Click("OK");
    EXPECT_EQ(MissionCliGetMapId(), WILDS);
    player.Wait(2000);
    TravelTo(player, TOWN);
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.WaitForFrame("Wren Hallow [Hollow Quay]");
}
