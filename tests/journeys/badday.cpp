// Everything goes wrong: answers are late, connections end, the display is taken away. The player always learns what has
// happened and can go on, and has afterwards what he had before.
#include "evening.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chclivendor.h"
#include "sandbox/peer/game/gameitems.h"

class BadDay : public testing::Test {
protected:
    BadDay() : evening(player) {
        player.Servers().Run([&] { player.Servers().SetGameDelay(120, 80); });
        EnterTown(player);
    }

    void CutTheGame() {
        player.Servers().Run([&] {
            for (PeerClient & client : player.Servers().Listener().Clients())
                if (client.wire.IsEnciphered() && client.wire.Protocol() == MSG_PROTOCOL_GAME) client.Reset();
        });
    }
    void GoBack() {
        player.Click("Yes");
        Arrive(player);
        player.Until([] { return ItemCliInventoryGetPlayer() != 0; });
    }
    void ExpectServersAgree() {
        u32 gold = 0;
        player.Servers().Run(
            [&] { gold = GameGetBelongings(*player.Servers().Game().Find(u"Sorrel Vane")).gold; });
        EXPECT_EQ(ItemCliGetGold(), gold);
    }

    Player  player;
    Evening evening;
};

TEST_F(BadDay, EndsWell) {
    evening.Do({&Evening::TakeQuest, &Evening::Buy});
    Keepsakes has = Keepsakes::Look();
    CutTheGame();
    player.Await("Yes");
    player.Picture("badday_cut");
    GoBack();
    EXPECT_EQ(Keepsakes::Look(), has);

    // The deal is done, but nobody hears of it.
    player.Servers().Run([&] {
        for (const u32 deal : {u32{ServiceTransact::ID}, u32{ServiceTransactWhole::ID}})
            player.Servers().Fail({.message = deal, .kind = PeerFault::CUT_AFTER});
    });
    const u32 gold = ItemCliGetGold();
    evening.StartToBuy();
    GoBack();
    player.Servers().Run([&] { player.Servers().DropFaults(); });
    EXPECT_LT(ItemCliGetGold(), gold);
    ExpectServersAgree();

    player.Resize({800, 600});  // the display takes back all that was made for it
    player.Picture("badday_display");
    player.Resize({1024, 768});

    evening.LeaveTown();
    has = Keepsakes::Look();
    CutTheGame();
    GoBack();
    EXPECT_EQ(MissionCliGetMapId(), WILDS);
    EXPECT_EQ(Keepsakes::Look(), has);
    evening.Return();
}
