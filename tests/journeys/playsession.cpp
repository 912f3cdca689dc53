#include "playsession.h"
#include "qv/account/acctclitemplate.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclimove.h"
#include "qv/char/chcliquest.h"
#include "qv/char/chcliskill.h"
#include "qv/char/chclistat.h"
#include "qv/chat/chat.h"
#include "qv/const/constkey.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/pref/prconst.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/skill/gmskillbar.h"
#include "qv/ui/game/skilllist/gmdeckarea.h"
#include "qv/ui/game/skilllist/gmskillentry.h"
#include "qv/ui/game/templates/tmplmenu.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/shared/uicardselect.h"
#include "qv/ui/uiapi.h"
#include "testlib/logcapture.h"
#include <algorithm>

// --- progress

static u32 GetBarSkill(u32 slot) {
    u32 skill = 0, copy = 0;
    CharCliSkillGetHotKey(CharCliAgentGetControlled(), slot, &skill, &copy);
    return skill;
}

SavedProgress SavedProgress::Capture() {
    SavedProgress progress = {.gold = ItemCliGetGold(), .experience = CharCliStatGet(CHAR_STAT_EXPERIENCE)};
    for (u32 bag = 0; bag < BAG_MATERIALS; ++bag)
        for (const u32 item : ItemCliGetBagItems(bag))
            if (item) progress.items[ItemCliGetData(item).file] += ItemCliGetQuantity(item);
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        bool isShown = false;
        const u32 item = ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), slot, &isShown);
        progress.equipment.push_back(item ? ItemCliGetData(item).file : 0);
    }
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) progress.skillBar.push_back(GetBarSkill(slot));
    u32 cursor = 0;
    for (i32 quest; (quest = CharCliQuestEnum(&cursor)) >= 0;) {
        QuestInfo info;
        CharCliQuestGetInfo(static_cast<u32>(quest), &info);
        progress.quests[static_cast<u32>(quest)] = info.flags & QUEST_IS_DONE;
    }
    cursor = 0;
    while (const ActiveHero * hero = CharCliHeroEnum(&cursor)) progress.heroes.push_back(hero->heroId);
    AcctCliTemplateLoad(TEMPLATE_SKILLS);
    TemplateBuild build;
    for (u32 id = 0; AcctCliTemplateNext(TEMPLATE_SKILLS, u"\\", &id);)
        if (AcctCliTemplateGet(id, &build) == TEMPLATE_DONE)
            progress.templates[ToUtf8(AcctCliTemplateGetName(id))] =
                ToUtf8(AcctCliTemplateEncode(build).c_str());
    PrefForEach<PrefFlag>([&](PrefFlag flag, const auto &) {
        if (PrefGetFlag(flag)) progress.enabledOptions.push_back(flag);
    });
    progress.keyMap.assign(PrefGetKeyMap(), PrefGetKeyMap() + OS_KEYS);
    return progress;
}

void PrintTo(const SavedProgress & progress, std::ostream * out) {
    *out << progress.gold << " gold, experience " << progress.experience << ", items";
    for (const auto & [file, count] : progress.items) *out << ' ' << file << " x" << count;
    for (const auto & [name, list] : {std::pair{", equipment", &progress.equipment},
                                      {", skills", &progress.skillBar},
                                      {", heroes", &progress.heroes},
                                      {", options", &progress.enabledOptions},
                                      {", keys", &progress.keyMap}}) {
        *out << name;
        for (const u32 value : *list) *out << ' ' << value;
    }
    for (const auto & [name, code] : progress.templates) *out << ", template " << name << ' ' << code;
    *out << ", quests";
    for (const auto & [quest, isDone] : progress.quests) *out << ' ' << quest << (isDone ? " (done)" : "");
}

static std::string GetProgressPath(const TestFolder & home) { return home.Path() + "/progress"; }

void SavedProgress::Write(const TestFolder & home) const {
    const std::string text = testing::PrintToString(*this);
    TestWriteFile(GetProgressPath(home), text.data(), static_cast<u32>(text.size()));
}
void SavedProgress::ExpectWritten(const TestFolder & home) const {
    const std::vector<u8> written = TestReadFile(GetProgressPath(home));
    EXPECT_EQ(testing::PrintToString(*this), std::string(written.begin(), written.end()));
}

void PlaySession::RunSteps(std::initializer_list<void (PlaySession::*)()> steps) {
    for (const auto step : steps)
        if (!testing::Test::HasFailure()) (this->*step)();
}

// --- before the world

void PlaySession::CreateAccount() {
    m_player.Click("Create account");
    m_player.Type("NameFirstEdit", "Mira");
    m_player.Type("NameLastEdit", "Holt");
    m_player.Type("Address2Edit", "Mill Lane 3");
    m_player.Type("CityEdit", "Westbridge");
    m_player.Type("PostalEdit", "12345");
    m_player.PressKey(OS_KEY_TAB);
    m_player.PressKey('G');
    m_player.Click("Next");
    for (const char * field : {"EmailEdit", "EmailVerifyEdit"}) m_player.Type(field, ACCOUNT);
    for (const char * field : {"PasswordEdit", "PasswordVerifyEdit"}) m_player.Type(field, PASSWORD);
    m_player.Click("BtnCreate");
    m_player.WaitUntil([&] { return m_player.CanSee("Your account is ready"); });
    m_player.Click("OK");
}

void PlaySession::LogIn() {
    // The account's name is already filled in.
    m_player.WaitUntil([&] { return FrameHasFocus(m_player.Find("EditPassword")); });
    m_player.Type(PASSWORD);
    m_player.PressKey(OS_KEY_ENTER);
    m_player.WaitUntil([&] {
        return m_player.Find("I accept") || UiGetState() == UI_STATE_CHAR_SELECT ||
               UiGetState() == UI_STATE_CHAR_CREATE_PREPARE;
    });
    if (m_player.Find("I accept")) m_player.Click("I accept");
}

void PlaySession::CreateCharacter() {
    m_player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE_PREPARE; });
    m_player.Click("Next");
    m_player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE; });
    // The first chapter begins in Hollow Quay.
    FrameNotify(m_player.WaitForFrame("Cards"), CardChosen{0, false});
    for (u32 step = 0; step < 5; ++step) m_player.Click("StateNext");
    m_player.Type("EdtNewName", "Maren Holt");
    m_player.Click("StateCreate");
    WaitForArrival(m_player);
}

void PlaySession::PlayCharacter() {
    m_player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    m_player.Click("Play");
    WaitForArrival(m_player);
}

// --- in the town

static u32 FindCharacter(const char16_t * name) {
    TArray<u32> agents;
    AvEnumAgents(AV_TYPE_CHAR, &agents);
    for (const u32 agent : agents)
        if (TextIsSame(CharCliAgentGetName(agent), TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}))) return agent;
    return 0;
}

// The character walks to the NPC first.
void PlaySession::TalkTo(const char16_t * name) {
    u32 agent = 0;
    m_player.WaitUntil([&] { return (agent = FindCharacter(name)) != 0; });
    AvSelectSetTarget(agent);
    m_player.PressKey(GmGetActionKey(CONST_KEY_INTERACT));
    const FrameId view = GameView();
    m_player.WaitUntil(
        [=] { return GmViewGetWindow(view, GM_WINDOW_TALK) || GmViewGetWindow(view, GM_WINDOW_VENDOR); });
}

void PlaySession::AcceptQuest() {
    const usize questCount = SavedProgress::Capture().quests.size();
    TalkTo(u"Warden Holt");
    m_player.Click("Leave it to me.");
    m_player.WaitUntil([=] { return SavedProgress::Capture().quests.size() == questCount + 1; });
}

void PlaySession::RequestPurchase() {
    TalkTo(u"Marta Quillon [Merchant]");
    m_player.Click("Traveller's Hood");
    m_player.Click("BtnBuy");
}

void PlaySession::BuyItem() {
    const u32 gold = ItemCliGetGold();
    RequestPurchase();
    m_player.WaitUntil([=] { return ItemCliGetGold() < gold; });
    m_player.PressKey(OS_KEY_ESCAPE);
}

void PlaySession::EquipItem() {
    const u32 hood = FindItem(ITEM_TYPE_HELM);
    m_player.PressKey(GmGetActionKey(CONST_KEY_OPEN_ALL_BAGS));
    m_player.WaitUntil([=] { return FindItemFrame(hood) != FRAME_NONE; });
    m_player.DoubleClick(FindItemFrame(hood));
    m_player.WaitUntil([=] { return ItemCliGetEquippedSlot(hood) == EQUIP_HEAD; });
    m_player.Wait(500);
    m_player.TakeScreenshot("session_bags");
    m_player.PressKey(GmGetActionKey(CONST_KEY_OPEN_ALL_BAGS));
}

void PlaySession::ChangeSkills() {
    constexpr u32 SLOT = 7;
    m_player.Click("SkillBar");
    m_player.WaitForFrame("DeckBuilder");
    if (!PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST))
        m_player.Click(FrameGetRelative(FindFrame(GmDeckAreaProc), FRAME_FIRST));
    m_player.Click("Bulwark (2)");
    m_player.Wait(200);
    const FrameId entry = FindFrame(GmSkillEntryProc, [](FrameId frame) {
        return FrameIsVisible(frame) && GmSkillEntryGet(frame).skill != GetBarSkill(SLOT);
    });
    ASSERT_TRUE(entry) << "the character knows no other skill";
    const u32 skill = GmSkillEntryGet(entry).skill;
    const FrameId bar = FindFrame(
        GmSkillBarProc, [&](FrameId frame) { return FrameIsDescendant(FindFrame(GmDeckAreaProc), frame); });
    m_player.Drag(entry, FrameGetChild(bar, SLOT));
    m_player.WaitUntil([=] { return GetBarSkill(SLOT) == skill; });
    m_player.PressKey(GmGetActionKey(CONST_KEY_OPEN_SKILLS));
}

void PlaySession::SaveSkillTemplate() {
    m_player.Click("SkillBar");
    m_player.WaitForFrame("DeckBuilder");
    m_player.Click(FindFrame(TmplMenuProc));
    m_player.Click("Save as template");
    m_player.Type("EdtName", "First lantern");
    m_player.Click("Save");
    m_player.WaitUntil([] { return SavedProgress::Capture().templates.contains("First lantern"); });
    m_player.PressKey(GmGetActionKey(CONST_KEY_OPEN_SKILLS));
}

void PlaySession::AddHero() {
    m_player.ChooseInList("Party/LstHeroes",
                          "Th" + std::to_string(CharCliStatGet(CHAR_STAT_LEVEL)) + " Tamsin Reede");
    m_player.WaitUntil([] { return PartyCliGetHeroCount() == 1; });
}

void PlaySession::WalkToMap(const Coord2f & point, u32 map) {
    CharCliGoToPoint({point.x, point.y});
    m_player.WaitUntil([=] { return MissionCliGetMapId() == map; });
    WaitForArrival(m_player);
}
void PlaySession::LeaveTown() { WalkToMap({60, 2000}, WILDS); }
void PlaySession::ReturnToTown() { WalkToMap({90, -8900}, TOWN); }

// --- in the wilds

void PlaySession::FightAndLoot() {
    const u32 experience = SavedProgress::Capture().experience;
    const auto items = SavedProgress::Capture().items;
    u32 bundle = 0;  // lies beside the road
    m_player.WaitUntil([&] { return (bundle = FindVisibleAgent(AV_TYPE_ITEM)) != 0; });
    BoostDamage(m_player);
    m_player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 foe = AvSelectGetTarget();
    ASSERT_TRUE(foe) << "no foe is near";
    m_player.PressKey(GmGetActionKey(CONST_KEY_INTERACT));
    m_player.WaitUntil([=] { return AvGetHealth(foe).fraction < 1; });
    m_player.PressKey(GmGetActionKey(CONST_KEY_SKILL1));
    m_player.WaitUntil([=] { return !AvValidate(foe) || AvGetCharFlags(foe) & CHAR_STATUS_DEAD; });
    u32 loot = 0;
    m_player.WaitUntil([&] { return (loot = FindVisibleAgent(AV_TYPE_ITEM, bundle)) != 0; });
    AvSelectSetTarget(loot);  // the keys for the nearest item could choose the bundle or a chest
    m_player.PressKey(GmGetActionKey(CONST_KEY_INTERACT));
    m_player.WaitUntil([&] { return SavedProgress::Capture().items != items; });
    EXPECT_GT(SavedProgress::Capture().experience, experience);
}

void PlaySession::DieAndResurrect() {
    const auto isDead = [] { return AvGetCharFlags(CharCliAgentGetControlled()) & CHAR_STATUS_DEAD; };
    m_player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 foe = AvSelectGetManualTarget();
    EXPECT_TRUE(foe);
    LogCapture log;
    m_player.PressKey(OS_KEY_ENTER);
    m_player.Type("/death");
    m_player.PressKey(OS_KEY_ENTER);
    m_player.WaitUntil([=] { return isDead(); });
    m_player.WaitUntil([=] { return !isDead(); });
    m_player.Wait(100);
    EXPECT_EQ(AvSelectGetManualTarget(), foe);
    EXPECT_EQ(log.Take().find("Health non-zero"), std::string::npos);
}

// --- back in town

void PlaySession::SellItem() {
    TalkTo(u"Marta Quillon [Merchant]");
    m_player.Click("Sell");
    m_player.Wait(100);
    const auto items = SavedProgress::Capture().items;
    const u32 gold = ItemCliGetGold();
    m_player.Click("BtnSell");
    m_player.WaitUntil([=] { return ItemCliGetGold() > gold; });
    EXPECT_NE(SavedProgress::Capture().items, items);
    m_player.PressKey(OS_KEY_ESCAPE);
}

void PlaySession::ChangeOptions() {
    m_player.PressKey(GmGetActionKey(CONST_KEY_OPEN_OPTIONS));
    m_player.Click("General");
    m_player.Click("Show chat timestamps");
    m_player.Click("Keys");
    m_player.Click("Interact");
    m_player.Click("EdtKey");
    m_player.PressKey('J');
    m_player.Click("Assign");
    m_player.PressKey(GmGetActionKey(CONST_KEY_OPEN_OPTIONS));
}

void PlaySession::LogOut() {
    m_player.PressKey(GmGetActionKey(CONST_KEY_LOG_OUT));
    m_player.Click("Yes");
    m_player.WaitUntil([] { return UiGetState() == UI_STATE_LOGIN; });
    ChatLogLine line;
    u32 cursor = 0;
    EXPECT_FALSE(ChatLogGetNext(&cursor, &line)) << "the next account could read it";
}
