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
    std::vector<std::pair<u32, std::vector<u32>>> shown;
    const FrameId groups = FrameGetChild(list, 0);
    for (CtlFrameListItem group = CtlFrameListGetItem(groups, CTLFRAMELIST_FIRST); group.frame;
         group = CtlFrameListGetItem(groups, CTLFRAMELIST_AFTER, group.code)) {
        shown.push_back({group.code, {}});
        const FrameId entries = GmGroupGetList(group.frame);
        for (CtlFrameListItem entry = CtlFrameListGetItem(entries, CTLFRAMELIST_FIRST); entry.frame;
             entry = CtlFrameListGetItem(entries, CTLFRAMELIST_AFTER, entry.code))
            shown.back().second.push_back(GmSkillEntryGet(entry.frame).skill);
    }
    return shown;
}

TEST(SkillList, MatchesModelAfterRandomChanges) {
    UiHarness harness;
    TestRandom random;
    const FrameId list = FrameCreate(FRAME_ROOT, 0, 1, GmSkillListProc);
    FrameSetRect(list, {100, 50}, {500, 600});
    GmSkillListSetKind(list, GM_SKILL_LIST_TOME);
    std::map<u32, u32> copies;
    u32 sort = GM_SKILL_SORT_ATTRIBUTE;
    PrefSetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD, sort);
    for (u32 i = 0; i < 400; ++i) {
        const u32 skill = 1 + random.Below(62);
        switch (random.Below(8)) {
        case 0:
            sort = random.Below(GM_SKILL_SORTS);
            PrefSetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD, sort);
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
            expected[GmSkillGetGroup(static_cast<GmSkillSort>(sort), id)][id] = count;
        for (const auto & [group, skills] : GetDisplayedGroups(list))
            for (const u32 id : skills) ++displayed[group][id];
        ASSERT_EQ(displayed, expected) << i;
        const auto orderOf = [&](const auto & group) {
            return GmSkillDescribeGroup(static_cast<GmSkillSort>(sort), group.second[0], 0).order;
        };
        ASSERT_TRUE(std::ranges::is_sorted(GetDisplayedGroups(list), {}, orderOf)) << i << ", by " << sort;
        const u32 selected = GmSkillListGetSelection(list).skill;
        ASSERT_TRUE(!selected || copies.contains(selected)) << i;
    }
    harness.WaitUntilStill();
    for (const auto & [group, skills] :
         GetDisplayedGroups(list))  // sorted by name, once the names are decoded
        for (usize k = 1; k < skills.size(); ++k) {
            const FrameId entries = GmGroupGetList(CtlFrameListGetItemFrameId(FrameGetChild(list, 0), group));
            const auto name = [&](u32 skill) {
                return std::u16string(GmSkillEntryGetName(CtlFrameListGetItemFrameId(entries, skill)));
            };
            EXPECT_LE(name(skills[k - 1]), name(skills[k]));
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
    constexpr u32 LIST = 3;
    UiHarness harness;
    TopicsRegister();
    GmContextCreate();
    const FrameId area = FrameCreate(FRAME_ROOT, 0, 1, GmDeckAreaProc);
    FrameSetRect(area, {100, 50}, {500, 600});
    GmDeckAreaSetAgent(area, HERO);
    for (u32 skill = 1; skill < 63; ++skill)
        TopicHarness::Receive(UnlockMsg{.kind = UNLOCK_SKILL, .number = static_cast<u16>(skill)});
    constexpr u32 OF_OWN_PROFESSION = 13, OF_OTHER_PROFESSION = 27, OF_A_TITLE = 59, NOT_FOR_HEROES = 61;
    const auto offered = GetDisplayedGroups(FrameGetChild(area, LIST));
    const auto isOffered = [&](u32 skill) {
        return std::ranges::any_of(
            offered, [=](const auto & group) { return std::ranges::count(group.second, skill) != 0; });
    };
    EXPECT_TRUE(isOffered(OF_OWN_PROFESSION));
    for (const u32 skill : {OF_OTHER_PROFESSION, OF_A_TITLE, NOT_FOR_HEROES})
        EXPECT_FALSE(isOffered(skill)) << skill;
    GmDeckAreaSetAgent(area, 0);
    GmDeckAreaSetAgent(area, HERO);
    EXPECT_EQ(offered, GetDisplayedGroups(FrameGetChild(area, LIST)));
    FrameDestroy(area);
    GmContextDestroy();
    for (const MsgProtocol protocol : {MSG_PROTOCOL_GAME, MSG_PROTOCOL_LOGIN})
        MsgChannelUnregister(protocol, 0);
}
