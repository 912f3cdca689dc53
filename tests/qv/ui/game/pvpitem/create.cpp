// PvP characters create equipment and upgrades, and apply equipment templates.
#include "qv/char/chcli.h"
#include "qv/const/constitem.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclipvp.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "testlib/player/town.h"

TEST(PvpItems, CreatedItemsAreEquippedWithChosenUpgrades) {
    Player player;
    EnterTown(player, "arena");
    const u32 ownAgent = CharCliAgentGetControlled(), inventory = GmItemAgentGetInventory(ownAgent);
    ASSERT_TRUE(CharCliPlayerIsPvp());
    const auto getEquipped = [=](u32 slot = EQUIP_MAIN_HAND) {
        bool isActive = false;
        return ItemCliInventoryGetEquipped(inventory, slot, &isActive);
    };
    const u32 firstWeapon = getEquipped();
    ASSERT_TRUE(firstWeapon);
    player.PressKey('I');
    player.Click("PvP equipment");
    player.WaitForFrame("PvpItemCreate");
    player.WaitUntil([=] { return ItemCliPvpGetEquipment(inventory); });
    player.Click("Two-handed");  // none is equipped, so the first one is selected
    player.Wait(300);
    player.TakeScreenshot("pvp_items_two_hands");
    EXPECT_FALSE(player.CanSee("Upgrade: Sword blade") || player.CanSee("Upgrade: Spear point"));
    player.Click("One-handed");
    player.Click("Banner Spear");
    player.Click("of the Long Watch");
    ItemCliPvpRequest(inventory);  // as windows of templates do
    player.WaitUntil([=] { return ItemCliPvpGetEquipment(inventory); });
    player.Wait(100);
    player.TakeScreenshot("pvp_items");
    player.Click("Create");
    player.WaitUntil([=] { return getEquipped() != firstWeapon; });
    EXPECT_TRUE(ItemCliGetData(getEquipped()).flags & ITEM_IS_PVP);
    constexpr u32 UPGRADE_MODIFIER = 44, LONG_WATCH = 4;
    EXPECT_EQ(ItemCliGetModifier(getEquipped(), UPGRADE_MODIFIER, 0), LONG_WATCH) << "the selected upgrade";
    EXPECT_FALSE(ItemCliGetData(firstWeapon).type) << "the previous weapon must be destroyed";

    constexpr u32 JERKIN = 13;  // from a template of another character
    const u32 slot = ItemCliTypeGetEquipSlot(ConstItemPvpGetItem(JERKIN).itemType),
              previousItem = getEquipped(slot);
    EXPECT_TRUE(TmplApplyBuild(
        ownAgent, {.type = TEMPLATE_EQUIPMENT, .equipment = {1, {{.slot = slot, .pvpItem = JERKIN}}}}));
    player.WaitUntil([=] { return getEquipped(slot) != previousItem; });

    constexpr u32 FIRST_COLOR = 9;
    const u32 jerkin = getEquipped(slot);
    player.Click("Chest");
    player.TakeScreenshot("pvp_items_chest");
    player.Click("Create");
    player.WaitUntil([=] { return getEquipped(slot) != jerkin; });
    EXPECT_EQ(ItemCliGetData(getEquipped(slot)).color, FIRST_COLOR);

    const u32 spear = getEquipped();
    player.Click("One-handed");
    player.Click("Harbour Sword");
    player.Click("Create");
    player.WaitUntil([=] { return getEquipped() != spear; });
    EXPECT_EQ(ItemCliGetModifier(getEquipped(), UPGRADE_MODIFIER, 0), 0u)
        << "the upgrade was selected for the spear only";

    // A template that only has upgrades keeps the item.
    const u32 sword = getEquipped(), modelFile = ItemCliGetData(sword).file;
    const TemplatePiece bladeOnly = {.slot = EQUIP_MAIN_HAND, .unlockCount = 1, .unlocks = {LONG_WATCH}};
    EXPECT_TRUE(TmplApplyBuild(ownAgent, {.type = TEMPLATE_EQUIPMENT, .equipment = {1, {bladeOnly}}}));
    player.WaitUntil([=] { return getEquipped() != sword; });
    EXPECT_EQ(ItemCliGetData(getEquipped()).file, modelFile);
    EXPECT_EQ(ItemCliGetModifier(getEquipped(), UPGRADE_MODIFIER, 0), LONG_WATCH);

    // The same for a weapon from the bags.
    constexpr u32 BANNER_SPEAR = 7;
    EXPECT_TRUE(
        ItemCliPvpCreate(inventory, {.slot = ITEM_EQUIP_SLOTS, .pvpItem = BANNER_SPEAR}, PVP_ITEM_STORE));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_SPEAR) != 0; });
    player.Wait(200);
    const u32 upgradedWeapon = getEquipped();
    ASSERT_TRUE(CharCliEquipItem(FindItem(ITEM_TYPE_SPEAR)));
    player.WaitUntil([=] { return getEquipped() != upgradedWeapon; });
    EXPECT_TRUE(TmplApplyBuild(ownAgent, {.type = TEMPLATE_EQUIPMENT, .equipment = {1, {bladeOnly}}}));
    player.WaitUntil([=] { return ItemCliGetModifier(getEquipped(), UPGRADE_MODIFIER, 0) == LONG_WATCH; });
}
