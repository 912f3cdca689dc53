#include "evening.h"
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
#include "qv/ui/uiapi.h"
#include <algorithm>

// --- what he has

static u32 SkillAt(u32 slot) {
    u32 skill = 0, copy = 0;
    CharCliSkillGetHotKey(CharCliAgentGetControlled(), slot, &skill, &copy);
    return skill;
}

Keepsakes Keepsakes::Look() {
    Keepsakes has = {.gold = ItemCliGetGold(), .experience = CharCliStatGet(CHAR_STAT_EXPERIENCE)};
    for (u32 bag = 0; bag < BAG_MATERIALS; ++bag)
        for (const u32 item : ItemCliGetBagItems(bag))
            if (item) has.things[ItemCliGetData(item).file] += ItemCliGetQuantity(item);
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        bool isShown = false;
        const u32 item = ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), slot, &isShown);
        has.worn.push_back(item ? ItemCliGetData(item).file : 0);
    }
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) has.skills.push_back(SkillAt(slot));
    u32 cursor = 0;
    for (i32 quest; (quest = CharCliQuestEnum(&cursor)) >= 0;) {
        QuestInfo info;
        CharCliQuestGetInfo(static_cast<u32>(quest), &info);
        has.quests[static_cast<u32>(quest)] = info.flags & QUEST_IS_DONE;
    }
    cursor = 0;
    while (const ActiveHero * hero = CharCliHeroEnum(&cursor)) has.heroes.push_back(hero->hero);
    AcctCliTemplateLoad(TEMPLATE_SKILLS);
    TemplateBuild build;
    for (u32 id = 0; AcctCliTemplateNext(TEMPLATE_SKILLS, u"\\", &id);)
        if (AcctCliTemplateGet(id, &build) == TEMPLATE_DONE)
            has.templates[Narrow(AcctCliTemplateGetName(id))] = Narrow(AcctCliTemplateEncode(build).c_str());
    PrefForEach<PrefFlag>([&](PrefFlag flag, const auto &) {
        if (PrefGetFlag(flag)) has.choices.push_back(flag);
    });
    has.keys.assign(PrefGetKeyMap(), PrefGetKeyMap() + OS_KEYS);
    return has;
}

void PrintTo(const Keepsakes & has, std::ostream * out) {
    *out << has.gold << " gold, experience " << has.experience << ", things";
    for (const auto & [file, count] : has.things) *out << ' ' << file << " x" << count;
    for (const auto & [name, list] : {std::pair{", worn", &has.worn},
                                      {", skills", &has.skills},
                                      {", heroes", &has.heroes},
                                      {", choices", &has.choices},
                                      {", keys", &has.keys}}) {
        *out << name;
        for (const u32 each : *list) *out << ' ' << each;
    }
    for (const auto & [name, code] : has.templates) *out << ", template " << name << ' ' << code;
    *out << ", quests";
    for (const auto & [quest, isDone] : has.quests) *out << ' ' << quest << (isDone ? " (done)" : "");
}

static std::string PathOf(const TestFolder & home) { return home.Path() + "/keepsakes"; }

void Keepsakes::Write(const TestFolder & home) const {
    const std::string text = testing::PrintToString(*this);
    TestWriteFile(PathOf(home), text.data(), static_cast<u32>(text.size()));
}
void Keepsakes::ExpectWritten(const TestFolder & home) const {
    const std::vector<u8> written = TestReadFile(PathOf(home));
    EXPECT_EQ(testing::PrintToString(*this), std::string(written.begin(), written.end()));
}

void Evening::Do(std::initializer_list<void (Evening::*)()> steps) {
    for (const auto step : steps)
        if (!testing::Test::HasFailure()) (this->*step)();
}

// --- before the game

void Evening::MakeAccount() {
    m_player.Click("Create account");
    m_player.Type("NameFirstEdit", "Mira");
    m_player.Type("NameLastEdit", "Holt");
    m_player.Type("Address2Edit", "Mill Lane 3");
    m_player.Type("CityEdit", "Westbridge");
    m_player.Type("PostalEdit", "12345");
    m_player.Key(OS_KEY_TAB);
    m_player.Key('G');
    m_player.Click("Next");
    for (const char * field : {"EmailEdit", "EmailVerifyEdit"}) m_player.Type(field, ACCOUNT);
    for (const char * field : {"PasswordEdit", "PasswordVerifyEdit"}) m_player.Type(field, PASSWORD);
    m_player.Click("BtnCreate");
    m_player.Until([&] { return m_player.Sees("Your account is ready"); });
    m_player.Click("OK");
}

void Evening::LogIn() {
    // A new account's name stands there.
    m_player.Until([&] { return FrameHasFocus(m_player.Find("EditPassword")); });
    m_player.Type(PASSWORD);
    m_player.Key(OS_KEY_ENTER);
    m_player.Until([&] {
        return m_player.Find("I accept") || UiGetState() == UI_STATE_CHAR_SELECT ||
               UiGetState() == UI_STATE_CHAR_CREATE_PREPARE;
    });
    if (m_player.Find("I accept")) m_player.Click("I accept");
}

void Evening::MakeCharacter() {
    m_player.Until([] { return UiGetState() == UI_STATE_CHAR_CREATE_PREPARE; });
    m_player.Click("Next");
    m_player.Until([] { return UiGetState() == UI_STATE_CHAR_CREATE; });
    for (u32 step = 0; step < 5; ++step) m_player.Click("StateNext");
    m_player.Type("EdtNewName", "Maren Holt");
    m_player.Click("StateCreate");
    Arrive(m_player);
}

void Evening::Play() {
    m_player.Until([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    m_player.Click("Play");
    Arrive(m_player);
}

// --- in the town

static u32 FindPerson(const char16_t * name) {
    TArray<u32> agents;
    AvEnumAgents(AV_TYPE_CHAR, &agents);
    for (const u32 agent : agents)
        if (TextIsSame(CharCliAgentGetName(agent), TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}))) return agent;
    return 0;
}

// He walks there first.
void Evening::TalkTo(const char16_t * name) {
    u32 agent = 0;
    m_player.Until([&] { return (agent = FindPerson(name)) != 0; });
    AvSelectSetTarget(agent);
    m_player.Key(GmGetActionKey(CONST_KEY_INTERACT));
    const FrameId view = GameView();
    m_player.Until(
        [=] { return GmViewGetWindow(view, GM_WINDOW_TALK) || GmViewGetWindow(view, GM_WINDOW_VENDOR); });
}

void Evening::TakeQuest() {
    const usize before = Keepsakes::Look().quests.size();
    TalkTo(u"Warden Holt");
    m_player.Click("Leave it to me.");
    m_player.Until([=] { return Keepsakes::Look().quests.size() == before + 1; });
}

void Evening::StartToBuy() {
    TalkTo(u"Marta Quillon [Merchant]");
    m_player.Click("Traveller's Hood");
    m_player.Click("BtnBuy");
}

void Evening::Buy() {
    const u32 gold = ItemCliGetGold();
    StartToBuy();
    m_player.Until([=] { return ItemCliGetGold() < gold; });
    m_player.Key(OS_KEY_ESCAPE);
}

void Evening::Equip() {
    const u32 hood = FindItem(ITEM_TYPE_HELM);
    m_player.Key(GmGetActionKey(CONST_KEY_OPEN_ALL_BAGS));
    m_player.Until([=] { return FindItemFrame(hood) != FRAME_NONE; });
    m_player.DoubleClick(FindItemFrame(hood));
    m_player.Until([=] { return ItemCliGetEquippedSlot(hood) == EQUIP_HEAD; });
    m_player.Wait(500);
    m_player.Picture("evening_bags");
    m_player.Key(GmGetActionKey(CONST_KEY_OPEN_ALL_BAGS));
}

void Evening::ChooseSkills() {
    constexpr u32 SLOT = 7;
    m_player.Click("SkillBar");
    m_player.Await("DeckBuilder");
    if (!PrefGetFlag(PREF_FLAG_DECK_SHOWS_LIST))
        m_player.Click(FrameGetRelative(FindFrame(GmDeckAreaProc), FRAME_FIRST));
    m_player.Click("Bulwark (2)");
    m_player.Wait(200);
    const FrameId entry = FindFrame(GmSkillEntryProc, [](FrameId one) {
        return FrameIsVisible(one) && GmSkillEntryGet(one).skill != SkillAt(SLOT);
    });
    ASSERT_TRUE(entry) << "he knows no other skill";
    const u32 skill = GmSkillEntryGet(entry).skill;
    const FrameId bar = FindFrame(
        GmSkillBarProc, [&](FrameId one) { return FrameIsDescendant(FindFrame(GmDeckAreaProc), one); });
    m_player.Drag(entry, FrameGetChild(bar, SLOT));
    m_player.Until([=] { return SkillAt(SLOT) == skill; });
    m_player.Key(GmGetActionKey(CONST_KEY_OPEN_SKILLS));
}

void Evening::SaveTemplate() {
    m_player.Click("SkillBar");
    m_player.Await("DeckBuilder");
    m_player.Click(FindFrame(TmplMenuProc));
    m_player.Click("Save as a template");
    m_player.Type("EdtName", "First lantern");
    m_player.Click("Save");
    m_player.Until([] { return Keepsakes::Look().templates.contains("First lantern"); });
    m_player.Key(GmGetActionKey(CONST_KEY_OPEN_SKILLS));
}

void Evening::CallHero() {
    m_player.Choose("Party/LstHeroes",
                    "Th" + std::to_string(CharCliStatGet(CHAR_STAT_LEVEL)) + " Tamsin Reede");
    m_player.Until([] { return PartyCliGetHeroCount() == 1; });
}

void Evening::Go(const Coord2f & point, u32 map) {
    CharCliGoToPoint({point.x, point.y});
    m_player.Until([=] { return MissionCliGetMapId() == map; });
    Arrive(m_player);
}
void Evening::LeaveTown() { Go({60, 2000}, WILDS); }
void Evening::Return() { Go({90, -8900}, TOWN); }

// --- outside

void Evening::FightAndLoot() {
    const u32 experience = Keepsakes::Look().experience;
    const auto things = Keepsakes::Look().things;
    BoostDamage(m_player);
    m_player.Key(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 foe = AvSelectGetTarget();
    ASSERT_TRUE(foe) << "nobody is near";
    m_player.Key(GmGetActionKey(CONST_KEY_INTERACT));
    m_player.Until([=] { return AvGetHealth(foe).fraction < 1; });
    m_player.Key(GmGetActionKey(CONST_KEY_SKILL1));
    m_player.Until([=] { return !AvValidate(foe) || AvGetCharFlags(foe) & CHAR_STATUS_DEAD; });
    // Not by the key for the nearest thing: a chest may be nearer.
    m_player.Until([] { return AvTargetNearest(AV_TYPE_ITEM) != 0; });
    m_player.Key(GmGetActionKey(CONST_KEY_INTERACT));
    m_player.Until([&] { return Keepsakes::Look().things != things; });
    EXPECT_GT(Keepsakes::Look().experience, experience);
}

void Evening::DieAndRise() {
    const auto isDead = [] { return AvGetCharFlags(CharCliAgentGetControlled()) & CHAR_STATUS_DEAD; };
    m_player.Key(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    EXPECT_TRUE(AvSelectGetManualTarget());
    m_player.Key(OS_KEY_ENTER);
    m_player.Type("/death");
    m_player.Key(OS_KEY_ENTER);
    m_player.Until([=] { return isDead(); });
    m_player.Until([=] { return !isDead(); });
    m_player.Wait(100);
    EXPECT_FALSE(AvSelectGetManualTarget()) << "the next press would lead him back to who has felled him";
}

// --- and back

void Evening::Sell() {
    TalkTo(u"Marta Quillon [Merchant]");
    m_player.Click("Sell");
    m_player.Wait(100);
    const auto things = Keepsakes::Look().things;
    const u32 gold = ItemCliGetGold();
    m_player.Click("BtnSell");
    m_player.Until([=] { return ItemCliGetGold() > gold; });
    EXPECT_NE(Keepsakes::Look().things, things);
    m_player.Key(OS_KEY_ESCAPE);
}

void Evening::ChangeOptions() {
    m_player.Key(GmGetActionKey(CONST_KEY_OPEN_OPTIONS));
    m_player.Click("General");
    m_player.Click("Show chat timestamps");
    m_player.Click("Keys");
    m_player.Click("Interact");
    m_player.Click("EdtKey");
    m_player.Key('J');
    m_player.Click("Assign");
    m_player.Key(GmGetActionKey(CONST_KEY_OPEN_OPTIONS));
}

void Evening::LogOut() {
    m_player.Key(GmGetActionKey(CONST_KEY_LOG_OUT));
    m_player.Click("Yes");
    m_player.Until([] { return UiGetState() == UI_STATE_LOGIN; });
    ChatLogLine line;
    u32 cursor = 0;
    EXPECT_FALSE(ChatLogGetNext(&cursor, &line)) << "the next account would read it";
}
