// Merchants that teach, unlock or found something: each click buys once, at the displayed price, if the player can
// pay.
#include "engine/frame/frameint.h"
#include "qv/char/chcliservice.h"
#include "qv/char/chclistat.h"
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chclivendor.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/game/view/gmcontext.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "testlib/topicharness.h"
#include "vendortest.h"

namespace {

class ServicesTest : public VendorTest {
protected:
    ServicesTest()
        : VendorTest({TOPIC_CHCLI, TOPIC_CHCLISTAT, TOPIC_CHCLILEARN, TOPIC_ITCLI, TOPIC_ITCLIINV,
                      TOPIC_CHCLIVENDOR, TOPIC_CHCLISERVICE, TOPIC_CHCLIDIALOG, TOPIC_GLDCLI}) {
        const HCompositePlayer ownModel = CpsCreatePlayer(0, {}, nullptr);
        CpsSetDefaultPlayer(ownModel);
        HandleClose(ownModel);
        GmContextCreate();
    }
    void TearDown() override {
        FrameDestroy(view);
        GmContextDestroy();
        CpsSetDefaultPlayer(nullptr);
    }
};

}  // namespace

TEST_F(ServicesTest, TrainerTeachesAffordableSkillsOnce) {
    enum : u32 {
        LEARN_BUTTON,
        EXIT,
        SKILL_LIST,
        ERROR_TEXT = 0x10000
    };
    harness.ServerPlayer().character->appearance =
        CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
    OpenMerchant(PEER_CHCLISERVICE, "0");
    const FrameId skillList = FrameGetChild(GetTab(0), SKILL_LIST),
                  learnButton = FrameGetChild(GetTab(0), LEARN_BUTTON);
    harness.WaitUntilStill();
    harness.TakeScreenshot("service-learn");
    u32 initialGold = ItemCliGetGold(), learnedSkills = 0, spentGold = 0;
    for (u32 skill = 1; skill < 200; ++skill) {
        if (!GmSkillListCount(skillList, skill)) continue;
        GmSkillListSelect(skillList, skill);
        if (!FrameIsEnabled(learnButton)) continue;
        const u32 price = CharCliSkillPrice(learnedSkills);
        CtlBtnClick(learnButton);
        CtlBtnClick(learnButton);
        EXPECT_EQ(harness.CountRequests(), 1u);
        harness.AnswerRequests();
        ++learnedSkills;
        spentGold += price;
        EXPECT_EQ(CharCliStatGet(CHAR_STAT_SKILL_POINTS) + learnedSkills,
                  CharCliStatGet(CHAR_STAT_SKILL_POINTS_TOTAL));
        EXPECT_EQ(ItemCliGetGold() + spentGold, initialGold);
    }
    EXPECT_GT(learnedSkills, 0u);
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_SKILL_POINTS), 0u);
    EXPECT_FALSE(FrameGetChild(GetTab(0), ERROR_TEXT));
    TopicHarness::Receive(ServiceRefusedMsg{.service = SERVICE_LEARN_SKILL, .error = VENDOR_TOO_FAR});
    EXPECT_TRUE(FrameGetChild(GetTab(0), ERROR_TEXT)) << "late refusals must be shown, too";
}

TEST_F(ServicesTest, UnlockedContentIsNotSoldAgain) {
    enum : u32 {
        SKILL_UNLOCK_BUTTON = 1,
        SKILL_LIST = 3,
        SKILL_PROFESSIONS = 7,
        ITEM_LIST = 2,
        ITEM_UNLOCK_BUTTON = 6,
        FIRST_ITEM_TYPE = 8,
        HERO_LIST = 3,
        HERO_UNLOCK_BUTTON = 4,
        HERO_COST = 1  // in a row of the list
    };
    constexpr u32 OWNED_HERO = 1, NEW_HERO = 4;
    harness.ServerPlayer().hasLoadedMap = true;
    harness.SendCommand("points 8000");
    harness.Game().Run([&] { GameGainHero(harness.ServerPlayer(), OWNED_HERO); });
    OpenMerchant(PEER_CHCLISERVICE, "1");
    const FrameId skillTab = GetTab(0), itemTab = GetTab(1), heroTab = GetTab(2);
    const FrameId skillList = FrameGetChild(skillTab, SKILL_LIST),
                  unlockButton = FrameGetChild(skillTab, SKILL_UNLOCK_BUTTON);
    const auto countShownSkills = [&] {
        u32 count = 0;
        for (u32 skill = 1; skill < SKILLS; ++skill) count += GmSkillListCount(skillList, skill);
        return count;
    };
    EXPECT_GT(countShownSkills(), 0u) << "skills of the character's profession are shown by default";

    CtlBtnClick(FrameGetChild(skillTab, SKILL_PROFESSIONS));
    EXPECT_EQ(countShownSkills(), 0u);
    harness.AnswerRequests();
    u32 skill = 1;  // the first skill that is not unlocked yet
    for (; skill < SKILLS; ++skill) {
        if (GmSkillListCount(skillList, skill)) GmSkillListSelect(skillList, skill);
        if (FrameIsEnabled(unlockButton)) break;
    }
    harness.WaitUntilStill();
    harness.TakeScreenshot("service-skills");
    const u32 initialPoints = CharCliStatGet(CHAR_STAT_REWARD_POINTS);
    ASSERT_TRUE(FrameIsEnabled(unlockButton));
    CtlBtnClick(unlockButton);
    harness.AnswerRequests();
    GmSkillListSelect(skillList, skill);
    EXPECT_FALSE(FrameIsEnabled(unlockButton));
    const u32 pointsAfterSkill = CharCliStatGet(CHAR_STAT_REWARD_POINTS);
    EXPECT_LT(pointsAfterSkill, initialPoints);

    CtlBtnClick(FrameGetChild(itemTab, FIRST_ITEM_TYPE + 1));  // swords
    harness.AnswerRequests();
    const CtlFrameListItem group = CtlFrameListGetItem(FrameGetChild(itemTab, ITEM_LIST), CTLFRAMELIST_FIRST);
    ASSERT_TRUE(group.frame);
    const u32 upgrade = CtlFrameListGetItem(group.frame, CTLFRAMELIST_FIRST).code,
              cost = ItemCliGetUnlockCost(upgrade);
    CtlFrameListSetSelection(group.frame, upgrade);
    CtlBtnClick(FrameGetChild(itemTab, ITEM_UNLOCK_BUTTON));
    harness.AnswerRequests();
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_REWARD_POINTS) + cost, pointsAfterSkill);
    u32 selectedUpgrade = 0;
    EXPECT_TRUE(CtlFrameListGetSelection(group.frame, &selectedUpgrade));
    EXPECT_NE(selectedUpgrade, upgrade) << "the next upgrade must be selected";
    EXPECT_EQ(ItemCliGetUnlockCost(selectedUpgrade), 0u);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(itemTab, ITEM_UNLOCK_BUTTON)));
    CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), 1);
    harness.WaitUntilStill();
    harness.TakeScreenshot("service-items");

    CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), 2);
    harness.Advance(500);
    CtlFrameListSetSelection(FrameGetChild(heroTab, HERO_LIST), OWNED_HERO);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(heroTab, HERO_UNLOCK_BUTTON))) << "every player has this hero";
    CtlFrameListSetSelection(FrameGetChild(heroTab, HERO_LIST), NEW_HERO);
    ASSERT_TRUE(FrameIsEnabled(FrameGetChild(heroTab, HERO_UNLOCK_BUTTON)));
    CtlBtnClick(FrameGetChild(heroTab, HERO_UNLOCK_BUTTON));
    harness.AnswerRequests();
    EXPECT_TRUE(GameHasHero(harness.ServerPlayer(), NEW_HERO));
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_REWARD_POINTS) + cost + ConstHeroGet(NEW_HERO).cost, pointsAfterSkill);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(heroTab, HERO_UNLOCK_BUTTON)));
    harness.Advance(500);
    harness.TakeScreenshot("service-heroes");
    const FrameId costText =
        FrameGetChild(CtlFrameListGetItemFrameId(FrameGetChild(heroTab, HERO_LIST), NEW_HERO), HERO_COST);
    EXPECT_GE(FrameGetGeometry(costText).size.x, FrameCalcSize(costText).x) << "\"Unlocked\" is cut";
}

// Enter and Space may be meant for the chat or for combat.
TEST_F(ServicesTest, KeysDoNotFoundGuild) {
    constexpr u32 REGISTER_BUTTON = 0;
    harness.ServerPlayer().hasLoadedMap = true;
    harness.SendCommand("rank 0");
    GameSetGold(harness.ServerPlayer(), 5000);
    harness.AnswerRequests();
    OpenMerchant(PEER_CHCLISERVICE, "2");
    harness.Type(u"Quiet Oars");
    harness.PressKey(OS_KEY_TAB);
    harness.Type(u"Oar");
    harness.TakeScreenshot("service-register");
    ASSERT_TRUE(FrameIsEnabled(FrameGetChild(GetTab(0), REGISTER_BUTTON)));
    FrameSetFocus(FRAME_NONE);
    harness.PressKey(OS_KEY_ENTER);
    harness.PressKey(OS_KEY_SPACE);
    EXPECT_EQ(harness.CountRequests(), 0u);
    CtlBtnClick(FrameGetChild(GetTab(0), REGISTER_BUTTON));
    EXPECT_EQ(harness.CountRequests(), 1u);
}

TEST_F(ServicesTest, SecondEscapeClosesGuildRegistration) {
    harness.ServerPlayer().hasLoadedMap = true;
    harness.SendCommand("rank 0");
    OpenMerchant(PEER_CHCLISERVICE, "2");
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_TRUE(GetVendorWindow()) << "the first one leaves the name field";
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_FALSE(GetVendorWindow());
}

TEST_F(ServicesTest, DoubleClickBuysGuildCapeOnce) {
    enum : u32 {
        BUY_BUTTON = 6,
        SHUFFLE_BUTTON,
        EXIT
    };
    harness.ServerPlayer().hasLoadedMap = true;
    harness.SendCommand("rank 5");
    StartOpeningMerchant(PEER_CHCLISERVICE, "2");
    const FrameId buyButton = FrameGetChild(GetTab(0), BUY_BUTTON);
    const u32 initialGold = ItemCliGetGold();
    GameSetGold(harness.ServerPlayer(), initialGold + 2000);
    harness.AnswerRequests();
    EXPECT_FALSE(FrameIsEnabled(buyButton)) << "the cape has not changed";
    CtlBtnClick(FrameGetChild(GetTab(0), SHUFFLE_BUTTON));
    harness.Advance(1000);
    harness.TakeScreenshot("service-cape");
    const GuildTabard previousCape = *GuildCliGetTabard(0);
    CtlBtnClick(buyButton);
    CtlBtnClick(buyButton);
    EXPECT_EQ(harness.CountRequests(), 1u);
    harness.AnswerRequests();
    EXPECT_EQ(ItemCliGetGold(), initialGold);
    EXPECT_NE(GuildCliGetTabard(0)->emblem, previousCape.emblem);
    EXPECT_FALSE(GetVendorWindow());
}

TEST_F(ServicesTest, AccountNameNeedsTypedConfirmation) {
    enum : u32 {
        SET_BUTTON = 3,
        CONFIRM_DIALOG = 4,
        CONFIRM_BUTTON = 2  // in the dialog
    };
    CharGetState().players[MissionCliGetPlayerId()].charName = u"Rill Ode";
    OpenMerchant(PEER_CHCLISERVICE, "3");
    CtlBtnClick(FrameGetChild(GetTab(0), SET_BUTTON));
    const FrameId confirmButton = FrameGetChild(FrameGetChild(GetTab(0), CONFIRM_DIALOG), CONFIRM_BUTTON);
    harness.Type(u"Rill Od");
    EXPECT_FALSE(FrameIsEnabled(confirmButton));
    harness.Type(u"e");
    ASSERT_TRUE(FrameIsEnabled(confirmButton));
    CtlBtnClick(confirmButton);
    harness.AnswerRequests();
    EXPECT_FALSE(GetVendorWindow());
    OpenMerchant(PEER_CHCLISERVICE, "3");
    EXPECT_TRUE(harness.Find("(current)"));
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(GetTab(0), SET_BUTTON)));
    harness.TakeScreenshot("service-name");
}

TEST_F(ServicesTest, DonatingFactionPointsNeedsTypedName) {
    enum : u32 {
        DONATE_BUTTON = 2,
        CONFIRM_PANEL = 4,
        NAME_FIELD = 2  // in the panel
    };
    CharGetState().players[MissionCliGetPlayerId()].charName = u"Rill Ode";
    harness.ServerPlayer().hasLoadedMap = true;
    harness.SendCommand("points 7500");
    harness.SendCommand("rank 5");
    harness.Game().Run([&] { GameGuildChooseFaction(harness.ServerPlayer(), 0); });
    OpenMerchant(PEER_CHCLISERVICE, "4");
    const FrameId donateButton = FrameGetChild(GetTab(0), DONATE_BUTTON),
                  confirmPanel = FrameGetChild(GetTab(0), CONFIRM_PANEL);
    ASSERT_TRUE(FrameIsVisible(confirmPanel));
    FrameSetFocus(FrameGetChild(confirmPanel, NAME_FIELD));
    harness.Type(u"Rill Od");
    harness.PressKey(OS_KEY_ENTER);
    EXPECT_FALSE(FrameIsEnabled(donateButton));
    EXPECT_EQ(harness.CountRequests(), 0u);
    FrameSetFocus(FrameGetChild(confirmPanel, NAME_FIELD));
    harness.Type(u"Rill Ode");
    EXPECT_TRUE(FrameIsEnabled(donateButton));
    harness.WaitUntilStill();
    harness.TakeScreenshot("service-faction");
    harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(harness.CountRequests(), 1u);
    harness.AnswerRequests();
    EXPECT_FALSE(FrameIsVisible(confirmPanel)) << "not enough points are left";
}

TEST_F(ServicesTest, GuildHallServiceIsBoughtOnce) {
    constexpr u32 BUY_BUTTON = 1, PRICE = 10000;  // of the first service
    harness.SendCommand("rank 5");
    for (const bool hasHall : {false, true}) {
        harness.SendCommand(hasHall ? "hall 1" : "hall 0");
        StartOpeningMerchant(PEER_CHCLISERVICE, "2");
        EXPECT_EQ(GetTab(1) != FRAME_NONE, hasHall);
    }
    CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), 1);
    const FrameId buyButton = FrameGetChild(GetTab(1), BUY_BUTTON);
    const u32 initialGold = ItemCliGetGold();
    EXPECT_FALSE(FrameIsEnabled(buyButton)) << "the guild cannot afford it";
    harness.MoveMouse({5, 5});
    const Rect2f & buttonRect = FrameFind(buyButton)->outer;
    harness.MoveMouse({(buttonRect.x0 + buttonRect.x1) / 2, (buttonRect.y0 + buttonRect.y1) / 2});
    harness.Advance(2000);
    EXPECT_TRUE(harness.Find("you need"));
    harness.TakeScreenshot("service-hall");
    GameSetGold(harness.ServerPlayer(), initialGold + 2 * PRICE);
    harness.AnswerRequests();
    CtlBtnClick(buyButton);
    CtlBtnClick(buyButton);
    EXPECT_EQ(harness.CountRequests(), 1u);
    harness.AnswerRequests();
    EXPECT_EQ(ItemCliGetGold(), initialGold + PRICE);
    EXPECT_FALSE(FrameIsEnabled(buyButton)) << "the hall already has it";
}
