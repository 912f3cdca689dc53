// A character for matches makes himself a weapon.
#include "qv/char/chcli.h"
#include "qv/const/constitem.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclipvp.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "testlib/player/town.h"

TEST(PvpItems, AreMadeAndWorn) {
    Player player;
    EnterTown(player, "arena");
    const u32 own = CharCliAgentGetControlled(), inventory = GmItemAgentGetInventory(own);
    ASSERT_TRUE(CharCliPlayerIsPvp());
    const auto worn = [=](u32 slot = EQUIP_MAIN_HAND) {
        bool isActive = false;
        return ItemCliInventoryGetEquipped(inventory, slot, &isActive);
    };
    const u32 first = worn();
    ASSERT_TRUE(first);
    player.PressKey('I');
    player.Click("PvP equipment");
    player.WaitForFrame("PvpItemCreate");
    player.WaitUntil([=] { return ItemCliPvpGetEquipment(inventory); });
    player.Click("Two-handed");  // he wears nothing of these: the first is chosen
    player.Wait(300);
    player.TakeScreenshot("pvp_items_two_hands");
    EXPECT_FALSE(player.CanSee("Upgrade: Sword blade") || player.CanSee("Upgrade: Spear point"));
    player.Click("One-handed");
    player.Click("Banner Spear");
    player.Click("of the Long Watch");
    player.TakeScreenshot("pvp_items");
    player.Click("Create");
    player.WaitUntil([=] { return worn() != first; });
    EXPECT_TRUE(ItemCliGetData(worn()).flags & ITEM_IS_PVP);
    constexpr u32 UPGRADE = 44, LONG_WATCH = 4;
    EXPECT_EQ(ItemCliGetModifier(worn(), UPGRADE, 0), LONG_WATCH) << "the upgrade that he chose";
    EXPECT_FALSE(ItemCliGetData(first).type) << "it is gone";

    constexpr u32 JERKIN = 13;  // a template of another character's
    const u32 slot = ItemCliTypeGetEquipSlot(ConstItemPvpGetItem(JERKIN).itemType), before = worn(slot);
    EXPECT_TRUE(
        TmplApply(own, {.type = TEMPLATE_EQUIPMENT, .equipment = {1, {{.slot = slot, .item = JERKIN}}}}));
    player.WaitUntil([=] { return worn(slot) != before; });

    constexpr u32 FIRST_COLOR = 9;
    const u32 jerkin = worn(slot);
    player.Click("Chest");
    player.TakeScreenshot("pvp_items_chest");
    player.Click("Create");
    player.WaitUntil([=] { return worn(slot) != jerkin; });
    EXPECT_EQ(ItemCliGetData(worn(slot)).color, FIRST_COLOR);

    const u32 spear = worn();
    player.Click("One-handed");
    player.Click("Harbour Sword");
    player.Click("Create");
    player.WaitUntil([=] { return worn() != spear; });
    EXPECT_EQ(ItemCliGetModifier(worn(), UPGRADE, 0), 0u) << "he chose it for the spear";

    const u32 sword = worn(), look = ItemCliGetData(sword).file;  // upgrades alone
    const TemplatePiece blade = {.slot = EQUIP_MAIN_HAND, .unlockCount = 1, .unlocks = {LONG_WATCH}};
    EXPECT_TRUE(TmplApply(own, {.type = TEMPLATE_EQUIPMENT, .equipment = {1, {blade}}}));
    player.WaitUntil([=] { return worn() != sword; });
    EXPECT_EQ(ItemCliGetData(worn()).file, look);
    EXPECT_EQ(ItemCliGetModifier(worn(), UPGRADE, 0), LONG_WATCH);

    // The same for a weapon from the bags, which the server's last record lacks.
    constexpr u32 BANNER_SPEAR = 7;
    EXPECT_TRUE(
        ItemCliPvpCreate(inventory, {.slot = ITEM_EQUIP_SLOTS, .item = BANNER_SPEAR}, PVP_ITEM_STORE));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_SPEAR) != 0; });
    player.Wait(200);
    const u32 upgraded = worn();
    ASSERT_TRUE(CharCliEquipItem(FindItem(ITEM_TYPE_SPEAR)));
    player.WaitUntil([=] { return worn() != upgraded; });
    TmplRequestEquippedItems(own);
    player.WaitUntil([=] { return ItemCliPvpGetEquipment(inventory); });
    EXPECT_TRUE(TmplApply(own, {.type = TEMPLATE_EQUIPMENT, .equipment = {1, {blade}}}));
    player.WaitUntil([=] { return ItemCliGetModifier(worn(), UPGRADE, 0) == LONG_WATCH; });
}
