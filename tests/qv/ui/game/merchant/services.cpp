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
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "testlib/topicharness.h"
#include "vendortest.h"

namespace {

class ServicesTest : public VendorTest {
protected:
    ServicesTest()
        : VendorTest({TOPIC_CHCLI, TOPIC_CHCLISTAT, TOPIC_CHCLILEARN, TOPIC_ITCLI, TOPIC_ITCLIINV,
                      TOPIC_CHCLIVENDOR, TOPIC_CHCLISERVICE, TOPIC_CHCLIDIALOG, TOPIC_GLDCLI}) {
        const HCompositePlayer own = CpsCreatePlayer(0, {}, nullptr, nullptr);
        CpsSetDefaultPlayer(own);
        HandleClose(own);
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
        LEARN,
        EXIT,
        SKILLS_CHILD,
        ERROR = 0x10000
    };
    harness.ServerPlayer().character->appearance =
        CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
    OpenMerchant(PEER_CHCLISERVICE, "0");
    const FrameId list = FrameGetChild(Tab(0), SKILLS_CHILD), learn = FrameGetChild(Tab(0), LEARN);
    harness.WaitUntilStill();
    harness.TakeScreenshot("service-learn");
    u32 gold = ItemCliGetGold(), learned = 0, spent = 0;
    for (u32 skill = 1; skill < 200; ++skill) {
        if (!GmSkillListCount(list, skill)) continue;
        GmSkillListSelect(list, skill);
        if (!FrameIsEnabled(learn)) continue;
        const u32 price = CharCliSkillPrice(learned);
        CtlBtnClick(learn);
        CtlBtnClick(learn);
        EXPECT_EQ(harness.CountRequests(), 1u);
        harness.AnswerRequests();
        ++learned;
        spent += price;
        EXPECT_EQ(CharCliStatGet(CHAR_STAT_SKILL_POINTS) + learned,
                  CharCliStatGet(CHAR_STAT_SKILL_POINTS_TOTAL));
        EXPECT_EQ(ItemCliGetGold() + spent, gold);
    }
    EXPECT_GT(learned, 0u);
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_SKILL_POINTS), 0u);
    EXPECT_FALSE(FrameGetChild(Tab(0), ERROR));
    TopicHarness::Receive(ServiceRefusedMsg{.service = SERVICE_LEARN_SKILL, .error = VENDOR_TOO_FAR});
    EXPECT_TRUE(FrameGetChild(Tab(0), ERROR)) << "late refusals must be shown, too";
}

TEST_F(ServicesTest, UnlockedContentIsNotSoldAgain) {
    enum : u32 {
        SKILL_UNLOCK = 1,
        SKILL_LIST = 3,
        SKILL_PROFESSIONS = 7,
        ITEM_LIST = 2,
        ITEM_UNLOCK = 6,
        ITEM_TYPES_CHILD = 8,
        HERO_LIST = 3,
        HERO_UNLOCK = 4
    };
    constexpr u32 MET = 1, NEW = 4;
    harness.ServerPlayer().hasLoadedMap = true;
    harness.Game().Run([&] { GameGainHero(harness.ServerPlayer(), MET); });
    OpenMerchant(PEER_CHCLISERVICE, "1");
    const FrameId skills = Tab(0), items = Tab(1), heroes = Tab(2);
    const FrameId list = FrameGetChild(skills, SKILL_LIST), unlock = FrameGetChild(skills, SKILL_UNLOCK);
    const auto countShown = [&] {
        u32 count = 0;
        for (u32 skill = 1; skill < SKILLS; ++skill) count += GmSkillListCount(list, skill);
        return count;
    };
    EXPECT_GT(countShown(), 0u) << "skills of the character's profession are shown by default";

    CtlBtnClick(FrameGetChild(skills, SKILL_PROFESSIONS));
    EXPECT_EQ(countShown(), 0u);
    harness.AnswerRequests();
    u32 skill = 1;  // the first skill that is not unlocked yet
    for (; skill < SKILLS; ++skill) {
        if (GmSkillListCount(list, skill)) GmSkillListSelect(list, skill);
        if (FrameIsEnabled(unlock)) break;
    }
    harness.WaitUntilStill();
    harness.TakeScreenshot("service-skills");
    const u32 points = CharCliStatGet(CHAR_STAT_FACTION_C);
    ASSERT_TRUE(FrameIsEnabled(unlock));
    CtlBtnClick(unlock);
    harness.AnswerRequests();
    GmSkillListSelect(list, skill);
    EXPECT_FALSE(FrameIsEnabled(unlock));
    const u32 left = CharCliStatGet(CHAR_STAT_FACTION_C);
    EXPECT_LT(left, points);

    CtlBtnClick(FrameGetChild(items, ITEM_TYPES_CHILD + 1));  // swords
    harness.AnswerRequests();
    const CtlFrameListItem group = CtlFrameListGetItem(FrameGetChild(items, ITEM_LIST), CTLFRAMELIST_FIRST);
    ASSERT_TRUE(group.frame);
    const u32 upgrade = CtlFrameListGetItem(group.frame, CTLFRAMELIST_FIRST).code,
              cost = ItemCliGetUnlockCost(upgrade);
    CtlFrameListSetSelection(group.frame, upgrade);
    CtlBtnClick(FrameGetChild(items, ITEM_UNLOCK));
    harness.AnswerRequests();
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_FACTION_C) + cost, left);
    u32 now = 0;
    EXPECT_TRUE(CtlFrameListGetSelection(group.frame, &now));
    EXPECT_NE(now, upgrade) << "the next upgrade must be selected";
    EXPECT_EQ(ItemCliGetUnlockCost(now), 0u);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(items, ITEM_UNLOCK)));
    CtlPageSelectPage(FrameGetChild(Window(), 0), 1);
    harness.WaitUntilStill();
    harness.TakeScreenshot("service-items");

    CtlFrameListSetSelection(FrameGetChild(heroes, HERO_LIST), MET);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(heroes, HERO_UNLOCK))) << "every player has this hero";
    CtlFrameListSetSelection(FrameGetChild(heroes, HERO_LIST), NEW);
    ASSERT_TRUE(FrameIsEnabled(FrameGetChild(heroes, HERO_UNLOCK)));
    CtlBtnClick(FrameGetChild(heroes, HERO_UNLOCK));
    harness.AnswerRequests();
    EXPECT_TRUE(GameHasHero(harness.ServerPlayer(), NEW));
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_FACTION_C) + cost + ConstHeroGet(NEW).cost, left);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(heroes, HERO_UNLOCK)));
}

// Enter and Space may be meant for the chat or for combat.
TEST_F(ServicesTest, KeysDoNotFoundGuild) {
    constexpr u32 REGISTER = 0;
    harness.ServerPlayer().hasLoadedMap = true;
    harness.SendCommand("rank 0");
    GameSetGold(harness.ServerPlayer(), 5000);
    harness.AnswerRequests();
    OpenMerchant(PEER_CHCLISERVICE, "2");
    harness.Type(u"Quiet Oars");
    harness.PressKey(OS_KEY_TAB);
    harness.Type(u"Oar");
    harness.TakeScreenshot("service-register");
    ASSERT_TRUE(FrameIsEnabled(FrameGetChild(Tab(0), REGISTER)));
    FrameSetFocus(FRAME_NONE);
    harness.PressKey(OS_KEY_ENTER);
    harness.PressKey(OS_KEY_SPACE);
    EXPECT_EQ(harness.CountRequests(), 0u);
    CtlBtnClick(FrameGetChild(Tab(0), REGISTER));
    EXPECT_EQ(harness.CountRequests(), 1u);
}

TEST_F(ServicesTest, DoubleClickBuysGuildCapeOnce) {
    enum : u32 {
        BUY = 6,
        SHUFFLE,
        EXIT
    };
    harness.ServerPlayer().hasLoadedMap = true;
    BeginOpen(PEER_CHCLISERVICE, "2");
    const FrameId buy = FrameGetChild(Tab(0), BUY);
    const u32 gold = ItemCliGetGold();
    GameSetGold(harness.ServerPlayer(), gold + 2000);
    harness.AnswerRequests();
    EXPECT_FALSE(FrameIsEnabled(buy)) << "the cape has not changed";
    CtlBtnClick(FrameGetChild(Tab(0), SHUFFLE));
    harness.Advance(1000);
    harness.TakeScreenshot("service-cape");
    const GuildTabard before = *GuildCliGetTabard(0);
    CtlBtnClick(buy);
    CtlBtnClick(buy);
    EXPECT_EQ(harness.CountRequests(), 1u);
    harness.AnswerRequests();
    EXPECT_EQ(ItemCliGetGold(), gold);
    EXPECT_NE(GuildCliGetTabard(0)->emblem, before.emblem);
    EXPECT_FALSE(Window());
}

TEST_F(ServicesTest, AccountNameNeedsTypedConfirmation) {
    enum : u32 {
        SET = 3,
        CONFIRM = 4,
        CONFIRM_SET = 2  // in the dialog
    };
    CharGetState().players[MissionCliGetPlayerId()].charName = u"Rill Ode";
    OpenMerchant(PEER_CHCLISERVICE, "3");
    CtlBtnClick(FrameGetChild(Tab(0), SET));
    const FrameId confirm = FrameGetChild(FrameGetChild(Tab(0), CONFIRM), CONFIRM_SET);
    harness.Type(u"Rill Od");
    EXPECT_FALSE(FrameIsEnabled(confirm));
    harness.Type(u"e");
    ASSERT_TRUE(FrameIsEnabled(confirm));
    CtlBtnClick(confirm);
    harness.AnswerRequests();
    EXPECT_FALSE(Window());
    OpenMerchant(PEER_CHCLISERVICE, "3");
    EXPECT_TRUE(harness.Find("(now)"));
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(Tab(0), SET)));
    harness.TakeScreenshot("service-name");
}

TEST_F(ServicesTest, DonatingFactionPointsNeedsTypedName) {
    enum : u32 {
        GIVE = 2,
        CONFIRM = 4,
        NAME = 2  // in the panel
    };
    CharGetState().players[MissionCliGetPlayerId()].charName = u"Rill Ode";
    harness.ServerPlayer().hasLoadedMap = true;
    harness.SendCommand("rank 5");
    harness.Game().Run([&] { GameGuildChooseFaction(harness.ServerPlayer(), 0); });
    OpenMerchant(PEER_CHCLISERVICE, "4");
    const FrameId give = FrameGetChild(Tab(0), GIVE), panel = FrameGetChild(Tab(0), CONFIRM);
    ASSERT_TRUE(FrameIsVisible(panel));
    FrameSetFocus(FrameGetChild(panel, NAME));
    harness.Type(u"Rill Od");
    harness.PressKey(OS_KEY_ENTER);
    EXPECT_FALSE(FrameIsEnabled(give));
    EXPECT_EQ(harness.CountRequests(), 0u);
    FrameSetFocus(FrameGetChild(panel, NAME));
    harness.Type(u"Rill Ode");
    EXPECT_TRUE(FrameIsEnabled(give));
    harness.WaitUntilStill();
    harness.TakeScreenshot("service-faction");
    harness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(harness.CountRequests(), 1u);
    harness.AnswerRequests();
    EXPECT_FALSE(FrameIsVisible(panel)) << "not enough points are left";
}

TEST_F(ServicesTest, GuildHallServiceIsBoughtOnce) {
    constexpr u32 BUY = 1, PRICE = 10000;  // of the first service
    for (const bool hasHall : {false, true}) {
        harness.SendCommand(hasHall ? "hall 1" : "hall 0");
        BeginOpen(PEER_CHCLISERVICE, "2");
        EXPECT_EQ(Tab(1) != FRAME_NONE, hasHall);
    }
    CtlPageSelectPage(FrameGetChild(Window(), 0), 1);
    const FrameId buy = FrameGetChild(Tab(1), BUY);
    const u32 gold = ItemCliGetGold();
    EXPECT_FALSE(FrameIsEnabled(buy)) << "the guild cannot afford it";
    harness.MoveMouse({5, 5});
    const Rect2f & rect = FrameFind(buy)->outer;
    harness.MoveMouse({(rect.x0 + rect.x1) / 2, (rect.y0 + rect.y1) / 2});
    harness.Advance(2000);
    EXPECT_TRUE(harness.Find("you need"));
    harness.TakeScreenshot("service-hall");
    GameSetGold(harness.ServerPlayer(), gold + 2 * PRICE);
    harness.AnswerRequests();
    CtlBtnClick(buy);
    CtlBtnClick(buy);
    EXPECT_EQ(harness.CountRequests(), 1u);
    harness.AnswerRequests();
    EXPECT_EQ(ItemCliGetGold(), gold + PRICE);
    EXPECT_FALSE(FrameIsEnabled(buy)) << "the hall already has it";
}
