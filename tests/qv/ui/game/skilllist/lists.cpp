// The skill list, compared with a simple model, and the deck area of heroes.
#include "engine/controls/list/ctlframelist.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/const/constskill.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/topic.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/skilllist/gmdeckarea.h"
#include "qv/ui/game/skilllist/gmskillentry.h"
#include "qv/ui/game/skilllist/gmskillgroups.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include "qv/ui/game/view/gmcontext.h"
#include "testlib/topicharness.h"
#include "testlib/uiharness.h"
#include <algorithm>
#include <map>

constexpr u32 HERO = 6;
u32 CharCliAgentGetControlled() { return 5; }
const ActiveHero * CharCliHeroGetByAgent(u32 agent) {
    static const ActiveHero ENTRY = {1, HERO};
    return agent == HERO ? &ENTRY : nullptr;
}
u32 CharCliAgentGetProfessionPrimary(u32) { return 1; }
u32 CharCliAgentGetProfessionSecondary(u32) { return 0; }

// Returns the groups with their skills, as displayed.
static std::vector<std::pair<u32, std::vector<u32>>> GetDisplayedGroups(FrameId list) {
    std::vector<std::pair<u32, std::vector<u32>>> displayedGroups;
    const FrameId groupList = FrameGetChild(list, 0);
    for (CtlFrameListItem group = CtlFrameListGetItem(groupList, CTLFRAMELIST_FIRST); group.frame;
         group = CtlFrameListGetItem(groupList, CTLFRAMELIST_AFTER, group.code)) {
        displayedGroups.push_back({group.code, {}});
        const FrameId entryList = GmGroupGetList(group.frame);
        for (CtlFrameListItem entry = CtlFrameListGetItem(entryList, CTLFRAMELIST_FIRST); entry.frame;
             entry = CtlFrameListGetItem(entryList, CTLFRAMELIST_AFTER, entry.code))
            displayedGroups.back().second.push_back(GmSkillEntryGet(entry.frame).skill);
    }
    return displayedGroups;
}

TEST(SkillList, MatchesModelAfterRandomChanges) {
    UiHarness harness;
    TestRandom random;
    const FrameId list = FrameCreate(FRAME_ROOT, 0, 1, GmSkillListProc);
    FrameSetRect(list, {100, 50}, {500, 600});
    GmSkillListSetKind(list, GM_SKILL_LIST_TOME);
    std::map<u32, u32> copies;
    u32 sortMethod = GM_SKILL_SORT_ATTRIBUTE;
    PrefSetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD, sortMethod);
    for (u32 i = 0; i < 400; ++i) {
        const u32 skill = 1 + random.Below(62);
        switch (random.Below(8)) {
        case 0:
            sortMethod = random.Below(GM_SKILL_SORTS);
            PrefSetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD, sortMethod);
            break;
        case 1: PrefSetValue(PREF_VALUE_SKILL_LIST_VIEW_MODE, random.Below(GM_SKILL_VIEWS)); break;
        case 2:
        case 3:
            GmSkillListRemove(list, skill);
            if (copies.contains(skill) && !--copies[skill]) copies.erase(skill);
            break;
        case 4: GmSkillListSelect(list, skill); break;
        default: GmSkillListAdd(list, {skill}); ++copies[skill];
        }
        if (random.OneIn(8)) harness.Step();  // otherwise the layout is still pending
        std::map<u32, std::map<u32, u32>> expected, displayed;
        for (const auto & [id, count] : copies)
            expected[GmSkillGetGroup(static_cast<GmSkillSort>(sortMethod), id)][id] = count;
        for (const auto & [group, skills] : GetDisplayedGroups(list))
            for (const u32 id : skills) ++displayed[group][id];
        ASSERT_EQ(displayed, expected) << i;
        const auto getGroupOrder = [&](const auto & group) {
            return GmSkillDescribeGroup(static_cast<GmSkillSort>(sortMethod), group.second[0], 0).order;
        };
        ASSERT_TRUE(std::ranges::is_sorted(GetDisplayedGroups(list), {}, getGroupOrder))
            << i << ", by " << sortMethod;
        const u32 selectedSkill = GmSkillListGetSelection(list).skill;
        ASSERT_TRUE(!selectedSkill || copies.contains(selectedSkill)) << i;
    }
    harness.WaitUntilStill();
    for (const auto & [group, skills] :
         GetDisplayedGroups(list))  // sorted by name, once the names are decoded
        for (usize k = 1; k < skills.size(); ++k) {
            const FrameId entryList =
                GmGroupGetList(CtlFrameListGetItemFrameId(FrameGetChild(list, 0), group));
            const auto getSkillName = [&](u32 skill) {
                return std::u16string(GmSkillEntryGetName(CtlFrameListGetItemFrameId(entryList, skill)));
            };
            EXPECT_LE(getSkillName(skills[k - 1]), getSkillName(skills[k]));
        }
}

TEST(SkillList, RendersRowsAndIcons) {
    UiHarness harness;
    for (u32 view = 0; view < GM_SKILL_VIEWS; ++view) {
        const FrameId list = FrameCreate(FRAME_ROOT, 0, 1 + view, GmSkillListProc);
        FrameSetRect(list, {10 + 335.0f * static_cast<f32>(view), 20}, {325, 720});
        GmSkillListSetTitle(list, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Skills of Maren Tal"}}));
        for (u32 skill = 1; skill < 63; ++skill)
            GmSkillListAdd(list, {skill, skill % 9 ? u32{GM_SKILL_PLAIN} : u32{GM_SKILL_DIMMED_KNOWN}});
        GmSkillListSelect(list, 31);
    }
    PrefSetValue(PREF_VALUE_SKILL_LIST_VIEW_MODE, GM_SKILL_VIEW_ROWS);
    PrefSetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD, GM_SKILL_SORT_ATTRIBUTE);
    harness.WaitUntilStill();
    harness.TakeScreenshot("skilllist_rows");
    PrefSetValue(PREF_VALUE_SKILL_LIST_VIEW_MODE, GM_SKILL_VIEW_SMALL);
    PrefSetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD, GM_SKILL_SORT_COST);
    harness.WaitUntilStill();
    harness.TakeScreenshot("skilllist_pictures");
}

// Skills unlocked while the window is open must follow the same rules as after reopening it.
TEST(DeckArea, HeroIsOfferedOnlyUsableSkills) {
    constexpr u32 SKILL_LIST = 3;
    UiHarness harness;
    TopicsRegister();
    GmContextCreate();
    const FrameId area = FrameCreate(FRAME_ROOT, 0, 1, GmDeckAreaProc);
    FrameSetRect(area, {100, 50}, {500, 600});
    GmDeckAreaSetAgent(area, HERO);
    for (u32 skill = 1; skill < 63; ++skill)
        TopicHarness::Receive(UnlockMsg{.kind = UNLOCK_SKILL, .unlockId = static_cast<u16>(skill)});
    constexpr u32 OWN_PROFESSION_SKILL = 13, OTHER_PROFESSION_SKILL = 27, TITLE_SKILL = 59,
                  PLAYER_ONLY_SKILL = 61;
    const auto offeredGroups = GetDisplayedGroups(FrameGetChild(area, SKILL_LIST));
    const auto isOffered = [&](u32 skill) {
        return std::ranges::any_of(
            offeredGroups, [=](const auto & group) { return std::ranges::count(group.second, skill) != 0; });
    };
    EXPECT_TRUE(isOffered(OWN_PROFESSION_SKILL));
    for (const u32 skill : {OTHER_PROFESSION_SKILL, TITLE_SKILL, PLAYER_ONLY_SKILL})
        EXPECT_FALSE(isOffered(skill)) << skill;
    GmDeckAreaSetAgent(area, 0);
    GmDeckAreaSetAgent(area, HERO);
    EXPECT_EQ(offeredGroups, GetDisplayedGroups(FrameGetChild(area, SKILL_LIST)));
    FrameDestroy(area);
    GmContextDestroy();
    for (const MsgProtocol protocol : {MSG_PROTOCOL_GAME, MSG_PROTOCOL_LOGIN})
        MsgChannelUnregister(protocol, 0);
}
