// A character for matches makes himself a weapon.
#include "base/os/input/osinput.h"
#include "qv/char/chcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclipvp.h"
#include "qv/ui/game/inventory/invmove.h"
#include "testlib/player/town.h"

TEST(PvpItems, AreMadeAndWorn) {
    Player player;
    EnterTown(player, "arena");
    const u32 own = CharCliAgentGetControlled(), inventory = GmItemAgentGetInventory(own);
    ASSERT_TRUE(CharCliPlayerIsPvp());
    const auto worn = [=] {
        bool isActive = false;
        return ItemCliInventoryGetEquipped(inventory, EQUIP_MAIN_HAND, &isActive);
    };
    const u32 first = worn();
    ASSERT_TRUE(first);
    player.Key('I');
    player.Click("Match equipment");
    player.Await("PvpItemCreate");
    player.Until([=] { return ItemCliPvpGet(inventory); });
    player.Click("Banner spear");
    player.Click("of the Long Watch");
    player.Picture("pvp_items");
    player.Click("Make it");
    player.Until([&] { return player.Sees("would be gone for good"); });  // it was not made for matches
    player.Wait(500);
    player.Key(OS_KEY_ENTER);
    player.Until([=] { return worn() != first; });
    EXPECT_TRUE(ItemCliGetData(worn()).flags & ITEM_IS_PVP);
    constexpr u32 UPGRADE = 44, LONG_WATCH = 4;
    EXPECT_EQ(ItemCliGetModifier(worn(), UPGRADE, 0), LONG_WATCH) << "the upgrade that he chose";
    EXPECT_FALSE(ItemCliGetData(first).type) << "it is gone";
}
