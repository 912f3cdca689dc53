// Servers that take five seconds for each answer, and a login server that has begun anew: whatever he asks for, he can call
// off or go on with, and nothing happens to him that he did not ask for.
#include "evening.h"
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
#include "sandbox/peer/game/gameitems.h"

constexpr u32 LATE_MS = 5000;

class SlowServers : public testing::Test {
protected:
    SlowServers() {
        constexpr u32 STEP_MS = 50;
        player.SetStep(STEP_MS);
    }
    void SetDelay(u32 ms) {
        player.Servers().Run([&] {
            player.Servers().SetLoginDelay(ms);
            player.Servers().SetGameDelay(ms, 0);
        });
    }
    void UntilState(UiState state) {
        player.Until([=] { return UiGetState() == state; });
    }

    Player player;
};

TEST_F(SlowServers, MakeACharacterAllTheSame) {
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.Key(OS_KEY_ENTER);
    UntilState(UI_STATE_CHAR_SELECT);
    player.Wait(600);
    SetDelay(LATE_MS);
    player.Click("Create");
    for (const u32 afterMs : {0u, LATE_MS, 2 * LATE_MS}) {  // the login server thinks, then the game server
        player.Click("Next");
        player.Wait(afterMs);
        player.Await("Cancel");
        player.Picture("slow_kind_" + std::to_string(afterMs));
        player.Click("Cancel");
        UntilState(UI_STATE_CHAR_CREATE_PREPARE);
    }
    player.Click("Next");
    UntilState(UI_STATE_CHAR_CREATE);
    player.Click("Back");  // from the first page
    UntilState(UI_STATE_CHAR_CREATE_PREPARE);
    player.Click("Next");
    UntilState(UI_STATE_CHAR_CREATE);
    player.Click("StepLook");
    player.Wait(LATE_MS);
    player.Picture("slow_look");
    player.Click("StepName");
    player.Type("EdtNewName", "Maren Holt");
    player.Click("StateCreate");
    player.Click("Cancel");
    UntilState(UI_STATE_CHAR_CREATE_PREPARE);
    player.Click("Back");
    player.Until([] { return UiCharSlotsCountCharacters() == 4; });  // it was too late to take that back
    player.Wait(3 * LATE_MS);
    player.Picture("slow_made");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
    player.Click("Play");
    Arrive(player);
    player.Picture("slow_arrived");
}

TEST_F(SlowServers, LeaveHimInTheWilds) {
    EnterTown(player);
    GoTo(player, WILDS);
    SetDelay(LATE_MS);

    // A journey called off: its answer takes him nowhere.
    FrameBroadcast(TravelToDistrict{TOWN, 0, 0, 0});
    player.Await("Cancel");
    player.Picture("slow_journey");
    player.Click("Cancel");
    player.Wait(3 * LATE_MS);
    EXPECT_EQ(MissionCliGetMapId(), WILDS);
    EXPECT_TRUE(FrameIsEnabled(GameView()));

    // Two things taken apart, one right after the other.
    player.Key(GmGetActionKey(CONST_KEY_OPEN_ALL_BAGS));
    const u32 plain = FindItem(ITEM_TYPE_CHEST), dear = FindItem(ITEM_TYPE_BOW),
              kit = FindItem(ITEM_TYPE_TOOL);
    ASSERT_TRUE(plain && dear && kit);
    for (const u32 item : {plain, dear}) {
        player.DoubleClick(FindItemFrame(kit));
        player.Click(FindItemFrame(item));
    }
    player.Picture("slow_salvage");
    player.Until([=] { return !ItemCliValidate(plain); });
    player.Wait(2 * LATE_MS);
    EXPECT_TRUE(ItemCliValidate(dear));
    player.Key(GmGetActionKey(CONST_KEY_OPEN_ALL_BAGS));

    // A friend gets another name while a beast bites.
    BoostDamage(player);
    player.Key(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 foe = AvSelectGetTarget();
    ASSERT_TRUE(foe);
    player.Key(GmGetActionKey(CONST_KEY_INTERACT));
    player.Until([=] { return AvGetHealth(foe).fraction < 1; });
    player.Key(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.Click(FrameGetChild(FrameGetParent(player.Await("Wren Hallow [Hollow Quay]")), 0));
    player.Click("Rename");
    player.Type("Wren");
    player.Click("Rename");
    player.Wait(LATE_MS / 2);
    player.Picture("slow_friend");
    player.Until([] { return FriendFindByName(u"Wren") != nullptr; });
    player.Until([=] { return !AvValidate(foe) || AvGetCharFlags(foe) & CHAR_STATUS_DEAD; });
    player.Picture("slow_friend_renamed");
}

TEST_F(SlowServers, BeginAnewWhileHeIsAway) {
    EnterTown(player);
    GoTo(player, WILDS);
    const auto startAnew = [&] {  // the login server: it knows nobody any more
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
    const auto logIn = [&] {
        player.Until([&] { return player.Sees("Your session has expired"); });
        player.Picture("anew_password");
        player.Type("sandbox");
        player.Key(OS_KEY_ENTER);
    };
    startAnew();
    player.Key(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.Wait(1000);
    player.Picture("anew_friends");
    player.Key(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));

    const u32 times = PrefGetFlag(PREF_FLAG_CHAT_TIMES);
    PrefSetFlag(PREF_FLAG_CHAT_TIMES, !times);
    player.Wait(5000);
    FrameBroadcast(TravelToDistrict{TOWN, 0, 0, 0});
    logIn();
    player.Until([] { return MissionCliGetMapId() == TOWN; });
    Arrive(player);
    player.Key(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.Await("Wren Hallow [Hollow Quay]");
    player.Picture("anew_town");

    PrefResetServerPrefs();
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_CHAT_TIMES), times);
    std::vector<u8> record;
    player.Servers().Run([&] { record = player.Servers().Accounts().Find("player@sandbox.invalid")->prefs; });
    PrefLoadAccountRecord(static_cast<u32>(record.size()), record.data());
    EXPECT_NE(PrefGetFlag(PREF_FLAG_CHAT_TIMES), times) << "what he chose meanwhile is kept";
}

TEST_F(SlowServers, LeaveHimHisEvening) {
    EnterTown(player);
    SetDelay(LATE_MS);
    Evening(player).Do({&Evening::TakeQuest, &Evening::Buy, &Evening::Equip, &Evening::SaveTemplate,
                        &Evening::CallHero, &Evening::LeaveTown, &Evening::FightAndLoot, &Evening::Return,
                        &Evening::Sell, &Evening::ChangeOptions});
    player.Picture("slow_evening");
    Evening(player).Do({&Evening::LogOut});
}

// The login server is gone for a while. The game stands, and with it all that it does alone.
TEST_F(SlowServers, AreGoneForAWhile) {
    EnterTown(player);
    GoTo(player, WILDS);
    const auto untilWithout = [&](const std::function<bool()> & condition) {
        player.Until([&] {
            player.Servers().Run([&] {
                for (PeerClient & client : player.Servers().Listener().Clients())
                    if (client.session && client.wire.Protocol() == MSG_PROTOCOL_LOGIN) client.Reset();
            });
            return condition();
        });
    };
    u32 steps = 0;
    player.Key(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    untilWithout([&] { return ++steps == 100; });
    player.Picture("gone_friends");
    player.Key(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    FrameBroadcast(TravelToDistrict{TOWN, 0, 0, 0});
    untilWithout([&] { return player.Find("OK") != FRAME_NONE; });
    player.Picture("gone_journey");
    player.Click("OK");
    EXPECT_EQ(MissionCliGetMapId(), WILDS);
    player.Wait(2000);
    GoTo(player, TOWN);
    player.Key(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.Await("Wren Hallow [Hollow Quay]");
}
