// Item tooltips, with items from the sandbox's game server.
#include "engine/controls/view/ctltextml.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/panels/gmtipitem.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "testlib/player/gameharness.h"
#include "testlib/player/player.h"

static u32 FindItem(GameHarness & harness, u32 def) {
    for (const GameItem & item : GameGetInventory(harness.ServerPlayer()).items)
        if (item.def == def) return item.id;
    return 0;
}

TEST(ItemTips, ShowDescriptionAndFollowItem) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const u32 iron = FindItem(harness, GAME_ITEM_IRON), sword = FindItem(harness, GAME_ITEM_SWORD);
    const u32 elementParam = 0;
    const GmTipItem itemParam = {sword}, unlockParam = {1};
    const GmTipItemValue priceParam = {sword, 4321}, stackParam = {iron, 10};
    const GmTipItemPair pairParam = {{sword, FindItem(harness, GAME_ITEM_SHIELD)}};
    const struct {
        FrameProc proc;
        FrameParam param;
        const char * lastLine;  // of the lowest text
    } TIPS[] = {{GmTipItemProc, &itemParam, "gold"},
                {GmTipItemUnlockProc, &unlockParam, ""},
                {GmTipItemValueProc, &priceParam, "Value: 4 platinum, 321 gold"},
                {GmTipItemStackProc, &stackParam, "Iron Bar: 4 lots of 10"},
                {GmTipItemPairProc, &pairParam, "gold"},
                {GmTipItemElementProc, &elementParam,
                 "Common crafting material. It has its own slot in your storage."}};
    std::vector<FrameId> tips;
    const auto getLowestText = [&](u32 tip) {
        FrameId text = FrameGetChild(tips[tip], 2);
        return ToUtf8(CtlTextMlGetDecodedText(text ? text : FrameGetChild(tips[tip], 0)));
    };
    for (u32 i = 0; i < ArrayLength(TIPS); ++i) {
        tips.push_back(FrameCreate(FRAME_ROOT, 0, i, TIPS[i].proc, TIPS[i].param));
        harness.WaitUntilStill();
        const Coord2f size = FrameCalcSize(tips[i], {0, 0});
        EXPECT_LE(size.x, 420);
        FrameSetRect(tips[i], {20 + 330.0f * static_cast<f32>(i % 3), i < 3 ? 420.0f : 120.0f}, size);
        EXPECT_TRUE(getLowestText(i).ends_with(TIPS[i].lastLine)) << getLowestText(i);
    }
    harness.WaitUntilStill();
    harness.TakeScreenshot("itemtips");

    GameRemoveItem(harness.ServerPlayer(), iron, 35);
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_EQ(getLowestText(3), "Iron Bar: traded in lots of 10");
    GameRemoveItem(harness.ServerPlayer(), iron, 5);  // removes the item while its tip is open
    harness.AnswerRequests();
    harness.WaitUntilStill();
}

TEST(ItemTips, UpgradeIsNamed) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const GameItem * const armour =
        GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_PLATE, .upgradeDef = GAME_ITEM_RUNE_HEARTH});
    ASSERT_TRUE(armour);
    harness.AnswerRequests();
    const GmTipItem param = {armour->id};
    FrameCreate(FRAME_ROOT, 0, 1, GmTipItemProc, &param);
    harness.WaitUntilStill();
    EXPECT_TRUE(harness.Find("Upgrade: Rune of the Hearth"));
}

TEST(ItemTips, ItemIconHasTipOnlyWithItem) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const GmItemImage noItem;
    const FrameId image = FrameCreate(FRAME_ROOT, 0, 1, GmItemImageProc, &noItem);
    FrameSetRect(image, {300, 300}, {64, 64});
    EXPECT_FALSE(FrameHasTip(image));
    GmItemImageSetItem(image, FindItem(harness, GAME_ITEM_IRON));
    harness.WaitUntilStill();
    harness.MoveMouse({330, 330});
    harness.Advance(2000);
    harness.TakeScreenshot("itemtip");
    EXPECT_TRUE(FrameHasTip(image));
    GmItemImageSetItem(image, 0);
    EXPECT_FALSE(FrameHasTip(image));
}
