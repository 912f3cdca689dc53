// Choosing skills, skill templates, learning skills, and combat.
#include "engine/controls/list/ctldroplist.h"
#include "qv/account/acctclitemplate.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chcliskill.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/menu/uictldropmenu.h"
#include "qv/ui/game/agent/gmagentaction.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/skilllist/gmskillentry.h"
#include "qv/ui/game/templates/tmplmenu.h"
#include "qv/ui/uievents.h"
#include "testlib/player/town.h"

static void SendCommand(Player & player, const char16_t * command) {
    CommSendChat(command, 0);
    player.Wait(500);
}
static u32 GetSkill(u32 slot) {
    u32 skill = 0, copyIndex = 0;
    CharCliSkillGetHotKey(CharCliAgentGetControlled(), slot, &skill, &copyIndex);
    return skill;
}

TEST(DeckBuilder, SkillTemplateCanBeSavedLoadedAndDeleted) {
    Player player;
    EnterTown(player);
    const u32 ownAgent = CharCliAgentGetControlled();
    player.Click("SkillBar");
    player.WaitForFrame("DeckBuilder");
    player.TakeScreenshot("deck_words");
    EXPECT_TRUE(FrameHasTip(UiCtlDropMenuGetBtn(FrameGetChild(FindFrame(TmplMenuProc), 0))));
    PrefSetFlag(PREF_FLAG_DECK_SHOWS_LIST, true);
    player.Wait(500);
    player.TakeScreenshot("deck_list");
    SendCommand(player, u"/deck 7");
    player.WaitUntil([] { return PrefGetValue(PREF_VALUE_SEALED_SEED) == 7; });
    EXPECT_EQ(PrefGetValue(PREF_VALUE_SEALED_COUNT), 20u);
    EXPECT_TRUE(PrefGetFlag(PREF_FLAG_SEALED_C0));
    player.TakeScreenshot("deck_sealed");
    SendCommand(player, u"/deck 0");

    CharCliAgentSetSecondary(ownAgent, 5);
    player.WaitUntil([=] { return CharCliAgentGetProfessionSecondary(ownAgent) == 5; });
    EXPECT_TRUE(player.Find("DeckBuilder"));
    player.TakeScreenshot("deck_two_professions");
    const auto getHeight = [](FrameProc proc) { return FrameGetGeometry(FindFrame(proc)).size.y; };
    EXPECT_GT(getHeight(GmSkillListProc), 6 * getHeight(GmSkillEntryProc)) << "with its heading";

    // Save the skills as a template, change them, and load the template.
    const u32 firstSkill = GetSkill(0);
    FrameBroadcast(TemplateSave{0, ownAgent, nullptr});
    player.WaitForFrame("TempltSaveSkill");
    player.TakeScreenshot("template_save");
    player.Type("TempltSaveSkill/EdtName", "Harbour watch");
    player.Click("TempltSaveSkill/BtnAct");
    player.WaitUntil([&] { return !player.Find("TempltSaveSkill"); });
    CharCliSkillSetHotKey(ownAgent, 0, 0, 0);
    player.WaitUntil([] { return !GetSkill(0); });
    FrameBroadcast(TemplateLoad{0, ownAgent});
    player.WaitForFrame("TempltLoadSkill");
    player.Click("Harbour watch");
    player.TakeScreenshot("template_load");
    player.Click("TempltLoadSkill/BtnAct");
    player.WaitUntil([=] { return GetSkill(0) == firstSkill; });
    FrameBroadcast(TemplateCode{ownAgent, 0, u"", nullptr});
    player.WaitForFrame("TempltCodeSkill");
    player.TakeScreenshot("template_code");
    FrameBroadcast(TemplateManage{0});
    player.WaitForFrame("TempltManage");
    EXPECT_TRUE(FrameIsEnabled(player.Find("Rename"))) << "only folders cannot be renamed";
    player.DoubleClick("Harbour watch");
    player.TakeScreenshot("template_manage");
    u32 templateCursor = 0;
    EXPECT_TRUE(AcctCliTemplateNext(TEMPLATE_SKILLS, u"\\", &templateCursor))
        << "a double click must not delete it";
    player.Click("Rename");
    player.WaitUntil([&] { return player.Find("BtnRename"); });
    player.PressKey(OS_KEY_ESCAPE);
    player.WaitUntil([&] { return !player.Find("BtnRename"); });
    EXPECT_TRUE(player.Find("TempltManage"));
    for (const bool isConfirmed : {false, true}) {
        player.Click("TempltManage/BtnAct");
        player.WaitForFrame("Yes");
        player.TakeScreenshot("template_delete");
        isConfirmed ? player.Click("Yes") : player.PressKey(OS_KEY_ESCAPE);
        player.WaitUntil([&] { return !player.Find("Yes"); });
        templateCursor = 0;
        EXPECT_NE(AcctCliTemplateNext(TEMPLATE_SKILLS, u"\\", &templateCursor), isConfirmed);
    }
}

TEST(Learning, LearnedSkillIsPlacedOnBar) {
    Player player;
    EnterTown(player);
    TravelTo(player, WILDS);
    SendCommand(player, u"/learn 40");
    player.WaitForFrame("DlgSkillPlace");
    player.Click("DlgSkillPlace/SkillIcon3");
    player.TakeScreenshot("learn_place");
    player.Click("DlgSkillPlace/BtnEquip");
    player.WaitUntil([] { return GetSkill(2) == 40; });
    const auto learnSkill = [&](u32 skill, u32 slot) {
        CommSendChat((u"/learn " + std::u16string(1, static_cast<char16_t>(u'0' + skill))).c_str(), 0);
        player.Click("DlgSkillPlace/SkillIcon" + std::to_string(slot + 1));
        player.Click("DlgSkillPlace/BtnEquip");
        player.WaitUntil([=] { return GetSkill(slot) == skill; });
    };
    // An oath and a vow exclude each other.
    learnSkill(5, 0);
    learnSkill(6, 1);
    EXPECT_FALSE(GetSkill(0));
    const u32 bosses[] = {CharCliAgentGetControlled()}, skills[] = {31, 40, 55, 56};
    FrameBroadcast(SkillCaptureOffered{1, bosses, 4, skills});
    player.WaitForFrame("DlgSkillCapture");
    player.TakeScreenshot("learn_capture");
    const u32 ownAgent = CharCliAgentGetControlled();
    player.Click("DlgSkillCapture/LstSkills");
    player.PressKey('2');
    player.WaitUntil([=] { return CharCliSkillIsCasting(ownAgent, 1); });
    player.PressKey(OS_KEY_ESCAPE);
    player.WaitUntil([=] { return !CharCliSkillIsCasting(ownAgent, 1); });
    EXPECT_TRUE(player.Find("DlgSkillCapture")) << "the key only cancels the spell";
    const auto setDelay = [&](u32 ms) {
        player.Servers().Run([&] { player.Servers().SetGameDelay(ms, 0); });
    };
    setDelay(500);
    player.PressKey('2');
    player.PressKey(OS_KEY_ESCAPE);  // before the server has received the skill
    player.Wait(2000);
    setDelay(0);
    EXPECT_TRUE(player.Find("DlgSkillCapture"));
    player.PressKey(OS_KEY_ESCAPE);
    player.WaitUntil([&] { return !player.Find("DlgSkillCapture"); });
}

TEST(Combat, AttackAndSkillsTakeEffect) {
    Player player;
    EnterTown(player);
    TravelTo(player, WILDS);
    const u32 ownAgent = CharCliAgentGetControlled();
    for (const char16_t * command :
         {u"/buff 6", u"/buff 8", u"/buff 31", u"/morale 85", u"/counter 5", u"/task 4"})
        SendCommand(player, command);
    EXPECT_EQ(CharCliAgentGetMorale(ownAgent), 85u);
    EXPECT_FALSE(CharCliAgentGetUpkeeps(ownAgent).empty());
    player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 enemy = AvSelectGetTarget();
    ASSERT_TRUE(enemy);
    player.TakeScreenshot("fight_target");
    ASSERT_TRUE(GmAgentGetAction(enemy) == GM_ACTION_ATTACK);
    GmAgentPerformAction(GM_ACTION_ATTACK, enemy);
    player.WaitUntil([=] { return AvGetHealth(enemy).fraction < 1; });
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) GmSkillUseHotKey(ownAgent, slot);
    player.WaitUntil([=] { return AvGetEnergy(ownAgent).fraction < 1; });
    player.Wait(4000);
    player.TakeScreenshot("fight");
}
