// The help guide: links to web pages about the player's quests, guilds, skills and recent maps, and a search.
#include "base/rtl/log.h"
#include "base/services/url.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliquest.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllink.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <optional>
#include <set>
#include <string>
#include <vector>

// --- recent maps and skills

namespace {

// The comparison covers both fields, so the same map as a game and as an outpost makes two
// entries. MoveToFront needs it to find duplicates.
struct RecentMap {
    u32 map;
    MissionMap mapKind;
    bool operator==(const RecentMap &) const = default;
};

template <class T, usize MAX_ITEMS>
struct RecentList {  // the latest item is first
    std::vector<T> items;

    // Removing an equal item first keeps entries unique, so the list grows by at most one and a
    // single pop_back restores the limit. With a limit of 5, A B C D E becomes C A B D E after C,
    // and F A B C D after F. The argument must not refer to an element of the list, because
    // erasing would change it.
    void MoveToFront(const T & item) {
        std::erase(items, item);
        items.insert(items.begin(), item);
        if (items.size() > MAX_ITEMS) items.pop_back();
    }
};

struct RecentTopics {
    RecentList<RecentMap, 5> maps;
    // Holds more skills than the guide lists at once, because AddRecentSkillLinks skips those on
    // the skill bar.
    RecentList<u32, 18> skills;
};
// Empty before HelpGuideCreate and after HelpGuideDestroy, so users of the lists test it first.
std::optional<RecentTopics> s_recent;

}  // namespace

void HelpGuideCreate() { s_recent.emplace(); }
void HelpGuideDestroy() { s_recent.reset(); }
// Replaces the lists with empty ones, and also works if none existed. It broadcasts nothing.
void HelpGuideReset() { s_recent.emplace(); }

void HelpGuideNoteMission(u32 map, MissionMap mapKind) {
    if (!VERIFY(s_recent && map < MAP_COUNT)) return;
    s_recent->maps.MoveToFront({map, mapKind});
    // Sent after the list has changed, because the handler in CHelpLinks refills its group from
    // that list.
    FrameBroadcast(RecentMissionsChanged{});
}
void HelpGuideNoteSkill(u32 skill) {
    // Skill 0, skills out of range and calls outside the lifetime of the lists are ignored
    // silently, whereas HelpGuideNoteMission passes its checks to VERIFY.
    if (!s_recent || !skill || skill >= SKILLS) return;
    s_recent->skills.MoveToFront(skill);
    FrameBroadcast(RecentSkillsChanged{});
}

// --- links

namespace {

// The values are also the row IDs in CHILD_GROUPS and the bit positions in s_closedGroupMask,
// which has room for 32 groups.
enum HelpGroup : u32 {
    HELP_QUESTS,
    HELP_GUILDS,
    HELP_RECENT_MAPS,
    HELP_RECENT_SKILLS,
    HELP_CHARACTER,
    HELP_GENERAL,  // shown above the others, without a heading that closes it
    HELP_GROUPS,
};
// Starts at 0, so every group is open the first time.
u32 s_closedGroupMask = 0;  // bit n = HelpGroup n; kept until the program ends

// Returns the type of a map, such as "outpost".
TextId GetMapTypeText(const RecentMap & recentMap) {
    // Type ranges include both ends: type 7 falls into the row 5 to 9 and gives 70148 for a game
    // or 70149 for an outpost. Types 14 and 17 have no row.
    static constexpr struct {
        u32 firstType, lastType;
        u32 gameText, outpostText;  // text IDs; 0: maps of this type do not have one
    } MAP_TYPES[] = {{0, 0, 70143, 70144},   {1, 1, 70150, 70151}, {2, 2, 70145, 0},   {3, 3, 70146, 0},
                     {4, 4, 0, 70147},       {5, 9, 70148, 70149}, {10, 10, 0, 70152}, {11, 11, 70153, 70154},
                     {12, 12, 70150, 70151}, {13, 13, 0, 70155},   {15, 15, 0, 70142}, {16, 16, 70140, 70141},
                     {18, 18, 71286, 0},     {19, 19, 0, 77604}};
    const u32 missionType = ConstMissionGet(recentMap.map).type;
    for (const auto & mapType : MAP_TYPES)
        if (missionType >= mapType.firstType && missionType <= mapType.lastType)
            if (const u32 text =
                    recentMap.mapKind == MISSION_MAP_GAME ? mapType.gameText : mapType.outpostText)
                return TextId{text};
    // Reached if no row covers the type, or if the matching row has 0 for this kind of map, such
    // as type 2 as an outpost. The link then still appears, with a placeholder for the type.
    LogMsg(LOG_ERROR,
           "CHelpEntryGroupFrame::CreateEntryForWikiMission() ERROR: There's no type string for missionId %u "
           "and missionMap (%u)",
           recentMap.map, u32{recentMap.mapKind});
    return TEXT_UNKNOWN;
}

// Shows the link lists inside the scrolling view. Events from the game lead to FillGroup, which
// empties one list and has an Add...Links method rebuild it through AddLink. Nothing is updated
// row by row, so a new source of links needs a fill method and a listener for each event that
// changes it.
class CHelpLinks final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    enum ChildCode : u32 {
        CHILD_GENERAL,
        CHILD_GROUPS,
        CHILD_GENERAL_TITLE,
        CHILD_GROUPS_TITLE,
    };

    void OnCreate(FrameParam) override;
    void OnGroupToggled(const ItemNotified & group);
    void OnLinkDecoded(const RowNotified & link);
    void OnLayout(GmDockLayout & layout) override;

    // The general links have a list of their own; the other lists sit inside group frames. For
    // those, the row must already have been added to CHILD_GROUPS.
    FrameId GetGroupList(HelpGroup group) const {
        return group == HELP_GENERAL ? Child(CHILD_GENERAL)
                                     : GmGroupGetList(CtlFrameListGetItemFrameId(Child(CHILD_GROUPS), group));
    }
    // The group is a template argument so that one method can serve events of different types.
    // Their content is not needed, because the group is read anew from its source.
    template <HelpGroup GROUP>
    void RefillGroup() {
        FillGroup(GROUP);
    }
    void OnSkillBarChanged(const SkillBarChanged & changed) { OnAgentChanged(changed.agent); }
    void OnProfessionsChanged(const ProfessionsChanged & changed) { OnAgentChanged(changed.agent); }
    void OnAgentChanged(u32 agent);
    void FillGroup(HelpGroup group);
    FrameId AddLink(const CodedChar * text);  // to the group that FillGroup is filling

    void AddQuestLinks();
    void AddGuildLinks();
    void AddRecentSkillLinks();
    void AddCharacterLinks();
    void AddGeneralLinks();
    void AddMapLink(const RecentMap & recentMap);
    // The skill must be a valid table index. Recent skills were checked when they were noted, and
    // empty slots are filtered out by AddCharacterLinks.
    void AddSkillLink(u32 skill) {
        UiCtlWebLinkSetSkill(AddLink(TextEncode(ConstSkillGet(skill).nameText)), skill);
    }

    // Set by FillGroup and read by AddLink, so the Add methods work only during a fill.
    FrameId m_filledList = FRAME_NONE;
    // Links added in the current fill. It also supplies the next row ID, and a group that ends at
    // 0 is hidden.
    u32 m_linkCount = 0;
};

// Returns 0 for a slot without a skill; AddCharacterLinks relies on that. The copy index is
// required by the call but not used.
u32 GetSkillOnBar(u32 slot) {
    u32 skill = 0, copyIndex = 0;
    CharCliSkillGetHotKey(CharCliAgentGetControlled(), slot, &skill, &copyIndex);
    return skill;
}

void CHelpLinks::OnCreate(FrameParam) {
    constexpr TextId TEXT_GENERAL{69096}, TEXT_GAME{70163};
    static constexpr struct {
        HelpGroup group;
        TextId title;
    } GROUPS[] = {{HELP_QUESTS, TextId{69095}},
                  {HELP_CHARACTER, TextId{70162}},
                  {HELP_RECENT_SKILLS, TextId{70161}},
                  {HELP_RECENT_MAPS, TextId{70160}},
                  {HELP_GUILDS, TextId{70159}}};
    static constexpr UiChild CHILDREN[] = {
        // child, name in the form, proc, text, styles
        {CHILD_GENERAL_TITLE, nullptr, CtlTextProc, TEXT_GENERAL,
         FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE},
        {CHILD_GROUPS_TITLE, nullptr, CtlTextProc, TEXT_GAME, FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE},
        {CHILD_GENERAL, nullptr, CtlFrameListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_GROUPS, nullptr, CtlFrameListProc, TEXT_EMPTY, FRAME_STYLE_SIZED}};
    CreateChildren(CHILDREN);
    for (const u32 title : {CHILD_GENERAL_TITLE, CHILD_GROUPS_TITLE})
        FrameSetTextStyle(Child(title), CONST_STYLE_HEADER_2);
    // These links come from a fixed table, so this is their only fill and no event refreshes them.
    FillGroup(HELP_GENERAL);
    for (const auto & row : GROUPS) {
        // Restores the state from the last time the guide was open. With a mask of binary 10,
        // shifting by HELP_GUILDS (1) leaves 1, so that group starts closed.
        const GmGroup group = {TextEncode(row.title), !(s_closedGroupMask >> row.group & 1)};
        const FrameId frame =
            CtlFrameListAddItem(Child(CHILD_GROUPS), FRAME_STYLE_NONE, row.group, GmGroupProc, &group);
        // Only quests and guilds are sorted by name. Recent maps and skills keep the latest first,
        // and the character's links keep professions before skills in slot order.
        if (row.group == HELP_QUESTS || row.group == HELP_GUILDS)
            CtlFrameListSetSortHandler(GmGroupGetList(frame), [](FrameId a, FrameId b) {
                return CtlTextSelectableCompareNatural(UiCtlWebLinkGetText(a), UiCtlWebLinkGetText(b)) > 0;
            });
        FillGroup(row.group);
    }
    HandleChild(CHILD_GROUPS, &CHelpLinks::OnGroupToggled);
    // Both handlers watch the same child; the type of their argument tells apart messages of a
    // group itself and messages of a link inside it.
    HandleChild(CHILD_GROUPS, &CHelpLinks::OnLinkDecoded);
    Listen<QuestAdded>(&CHelpLinks::RefillGroup<HELP_QUESTS>);
    Listen<QuestRemoved>(&CHelpLinks::RefillGroup<HELP_QUESTS>);
    // Objectives matter here because AddQuestLinks adds the current map while there are any.
    Listen<ObjectiveAdded>(&CHelpLinks::RefillGroup<HELP_QUESTS>);
    Listen<AllyChanged>(&CHelpLinks::RefillGroup<HELP_GUILDS>);
    Listen<AllyRemoved>(&CHelpLinks::RefillGroup<HELP_GUILDS>);
    Listen<GuildLoaded>(&CHelpLinks::RefillGroup<HELP_GUILDS>);
    Listen<GuildCleared>(&CHelpLinks::RefillGroup<HELP_GUILDS>);
    Listen<GuildInvited>(&CHelpLinks::RefillGroup<HELP_GUILDS>);
    Listen<GuildInviteRemoved>(&CHelpLinks::RefillGroup<HELP_GUILDS>);
    Listen<RecentMissionsChanged>(&CHelpLinks::RefillGroup<HELP_RECENT_MAPS>);
    Listen<RecentSkillsChanged>(&CHelpLinks::RefillGroup<HELP_RECENT_SKILLS>);
    Listen<SkillBarChanged>(&CHelpLinks::OnSkillBarChanged);
    Listen<ProfessionsChanged>(&CHelpLinks::OnProfessionsChanged);
}

void CHelpLinks::OnAgentChanged(u32 agent) {
    // These events also arrive for other agents, whose skills and professions are not shown.
    if (agent != CharCliAgentGetControlled()) return;
    FillGroup(HELP_RECENT_SKILLS);  // does not list skills on the skill bar
    FillGroup(HELP_CHARACTER);
}

void CHelpLinks::OnGroupToggled(const ItemNotified & group) {
    // The item is the row ID and thus the HelpGroup: closing HELP_RECENT_SKILLS (3) sets the bit
    // with value 8, and opening it clears that bit.
    const u32 groupBit = 1u << group.item;
    if (const auto * opened = group.notification.As<GroupOpened>())
        s_closedGroupMask = opened->isOpen ? s_closedGroupMask & ~groupBit : s_closedGroupMask | groupBit;
}

void CHelpLinks::OnLinkDecoded(const RowNotified & link) {
    // Rows are sorted by their text, which can become readable only after the row was added, so
    // the row is then put in its place again. Only links below CHILD_GROUPS report here, so the
    // group is never HELP_GENERAL.
    if (link.notification.Is<TextDecoded>())
        CtlFrameListResortItem(GetGroupList(static_cast<HelpGroup>(link.group)), link.row);
}

void CHelpLinks::OnLayout(GmDockLayout & layout) {
    constexpr f32 SPACING = 12;
    layout.Add(Child(CHILD_GENERAL_TITLE), GM_DOCK_TOP_ROW);
    layout.Add(Child(CHILD_GENERAL), GM_DOCK_TOP_ROW);
    layout.AddSpace(SPACING, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_GROUPS_TITLE), GM_DOCK_TOP_ROW);
    layout.Add(Child(CHILD_GROUPS), GM_DOCK_TOP_ROW);
}

// --- content of the groups

void CHelpLinks::FillGroup(HelpGroup group) {
    // The target list and the counter must be set before any link is added. Clearing the list
    // first makes repeated fills harmless.
    m_filledList = GetGroupList(group);
    m_linkCount = 0;
    CtlFrameListClear(m_filledList);
    switch (group) {
    case HELP_QUESTS: AddQuestLinks(); break;
    case HELP_GUILDS: AddGuildLinks(); break;
    case HELP_RECENT_MAPS:
        if (s_recent)
            for (const RecentMap & recentMap : s_recent->maps.items) AddMapLink(recentMap);
        break;
    case HELP_RECENT_SKILLS: AddRecentSkillLinks(); break;
    case HELP_CHARACTER: AddCharacterLinks(); break;
    // Returns early because the general list is not a row of CHILD_GROUPS and cannot be shown or
    // hidden there.
    case HELP_GENERAL: return AddGeneralLinks();
    case HELP_GROUPS: return;
    }
    // Hides a group without links together with its heading, and shows it again once a later fill
    // finds some.
    CtlFrameListShowItem(Child(CHILD_GROUPS), group, m_linkCount != 0);
}

FrameId CHelpLinks::AddLink(const CodedChar * text) {
    // The row ID is the count before the increment, so the IDs run from 0 without gaps within a
    // fill.
    const FrameId link =
        CtlFrameListAddItem(m_filledList, UI_WEB_LINK_PADDED, m_linkCount++, UiCtlWebLinkProc);
    UiCtlWebLinkSetText(link, text);
    return link;
}

void CHelpLinks::AddMapLink(const RecentMap & recentMap) {
    constexpr TextId TEXT_MAP{70139};
    UiCtlWebLinkSetMission(
        AddLink(TextEncode(TEXT_MAP, {{TEXT_CODED1, TextEncode(ConstMissionGet(recentMap.map).nameText)},
                                      {TEXT_CODED2, TextEncode(GetMapTypeText(recentMap))}})),
        recentMap.map, recentMap.mapKind == MISSION_MAP_OUTPOST);
}

void CHelpLinks::AddQuestLinks() {
    u32 cursor = 0;
    QuestInfo questInfo = {};
    // A negative value ends the enumeration. Quests whose info cannot be read are skipped.
    for (i32 quest; (quest = CharCliQuestEnum(&cursor)) >= 0;)
        if (CharCliQuestGetInfo(static_cast<u32>(quest), &questInfo))
            UiCtlWebLinkSetQuest(AddLink(questInfo.name), static_cast<u32>(quest));
    // The cursor is reused and must start over for the objectives. One objective is enough: it
    // adds a single link to the current map, however many there are.
    cursor = 0;
    if (CharCliObjectiveEnum(&cursor) >= 0) AddMapLink({MissionCliGetMapId(), MissionCliGetMap()});
}

// Lists the player's guild, its allies, and guilds that have invited the player.
void CHelpLinks::AddGuildLinks() {
    // The set drops duplicates, for example a guild that is both an ally and an inviter. It holds
    // views and not copies, so the records must stay unchanged until the links are made. Its order
    // does not matter, because the group has a sort handler.
    std::set<std::u16string_view> names;
    if (const GuildRecord * ownGuild = GuildCliGet(OWN_GUILD)) names.insert(ownGuild->name);
    for (u32 cursor = 0; const GuildRecord * guild = GuildCliNextAllianceGuild(&cursor);)
        names.insert(guild->name);
    for (u32 cursor = 0; const GuildInvitation * invitation = GuildCliNextInvitation(&cursor);)
        names.insert(invitation->guildName);
    for (const std::u16string_view name : names)  // data() is zero-terminated: the views cover whole strings
        UiCtlWebLinkSetGuild(AddLink(TextEncode(TEXT_PLAIN, {{TEXT_STR1, name.data()}})), name.data());
}

void CHelpLinks::AddRecentSkillLinks() {
    constexpr u32 MAX_RECENT_SKILLS = 10;
    if (!s_recent) return;
    for (const u32 skill : s_recent->skills.items) {
        bool isOnBar = false;
        // Checks the skill against every slot, since skills on the bar are already listed under
        // the character.
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) isOnBar |= GetSkillOnBar(slot) == skill;
        // FillGroup has reset the counter, so it counts only the links of this group. The list
        // starts with the latest skill, so the oldest ones are left out: of 18 skills with 3 on
        // the bar, 15 qualify and the first 10 get links.
        if (!isOnBar && m_linkCount < MAX_RECENT_SKILLS) AddSkillLink(skill);
    }
}

void CHelpLinks::AddCharacterLinks() {
    constexpr TextId TEXT_PROFESSION{70157};
    const u32 ownAgent = CharCliAgentGetControlled();
    for (const u32 profession :
         {CharCliAgentGetProfessionPrimary(ownAgent), CharCliAgentGetProfessionSecondary(ownAgent)})
        if (profession && profession < CHAR_PROFESSIONS)
            UiCtlWebLinkSetProfession(
                AddLink(TextEncode(TEXT_PROFESSION,
                                   {{TEXT_CODED1, TextEncode(ConstCharGetProfessionName(profession))}})),
                profession);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
        if (const u32 skill = GetSkillOnBar(slot)) AddSkillLink(skill);
}

void CHelpLinks::AddGeneralLinks() {
    static constexpr struct {
        TextId text;
        u32 urlId;
    } LINKS[] = {
        {TextId{69093}, 4}, {TextId{69091}, 5}, {TextId{70158}, 19}, {TextId{69090}, 3}, {TextId{91435}, 39}};
    for (const auto & row : LINKS) UiCtlWebLinkSetUrl(AddLink(TextEncode(row.text)), row.urlId);
}

// --- window

class CHelpGuide final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_SEARCH_BUTTON,
        CHILD_SEARCH_FIELD,
        CHILD_SEPARATOR,
        CHILD_LINKS,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_SEARCH{70138};
        // Static, because its address is passed to the view and stays valid after OnCreate
        // returns.
        static const CtlViewPage PAGE = {FRAME_STYLE_NONE, UiCtlInstanceProc<CHelpLinks>};
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_SEARCH_BUTTON, UiCtlBtnProc, TextEncode(TEXT_SEARCH));
        FrameCreate(Id(), CTL_EDIT_STYLE_ENABLE_IME, CHILD_SEARCH_FIELD, GmEditProc);
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_SEPARATOR, UiCtlSeparatorProc);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LINKS, UiCtlViewProc, &PAGE);
        HandleChild(CHILD_SEARCH_BUTTON, &CHelpGuide::OpenSearchPage);
        // Pressing Enter in the field does the same as the button.
        HandleChild<EditEnter>(CHILD_SEARCH_FIELD, &CHelpGuide::OpenSearchPage);
    }
    void OpenSearchPage() {
        constexpr u32 MAX_CHARS = 256;
        // Sized for the longest text that the field buffer can hold, and used for both kinds of
        // URL.
        char url[UrlSearchChars(MAX_CHARS)];
        char16_t text[MAX_CHARS];
        CtlEditGetText(Child(CHILD_SEARCH_FIELD), text, MAX_CHARS);
        // An empty field opens the search page itself instead of searching for nothing.
        if (*text)
            UrlSearch(text, ArrayLength(url), url);
        else
            UrlGet(URL_ID_WIKI_SEARCH, ArrayLength(url), url);
        UiOpenUrl(url);
    }
    // Puts the search row at the bottom edge, the separator above it, and the links in the
    // remaining space.
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 MIN_BUTTON_WIDTH = 100, SPACING = 3, SEPARATOR_SPACING = 4;
        Coord2f buttonSize = FrameCalcSize(Child(CHILD_SEARCH_BUTTON));
        // The button keeps at least 100 at the right edge and the field gets the rest: in a width
        // of 400, a button that needs 80 gets 100, left is 300 and the field is 297 wide. In a
        // width of 90, left is -10 and the field keeps a width of 1 instead of a negative one.
        buttonSize.x = std::max(buttonSize.x, MIN_BUTTON_WIDTH);
        const f32 fieldHeight = FrameCalcSize(Child(CHILD_SEARCH_FIELD)).y, left = msg.size.x - buttonSize.x;
        FrameSetRect(Child(CHILD_SEARCH_BUTTON), {left, 0}, buttonSize);
        FrameSetRect(Child(CHILD_SEARCH_FIELD), {0, (buttonSize.y - fieldHeight) / 2},
                     {std::max(left - SPACING, 1.0f), fieldHeight});
        GmDockLayout layout(msg);
        // Reserves the search row, which was placed by hand above and is unknown to the layout.
        // The separator must be added before the links, because GM_DOCK_FILL takes what is left.
        layout.AddSpace(buttonSize.y + SEPARATOR_SPACING, FRAME_MARGIN_BOTTOM);
        layout.Add(Child(CHILD_SEPARATOR), GM_DOCK_BOTTOM_ROW);
        layout.Add(Child(CHILD_LINKS), GM_DOCK_FILL);
    }
};

}  // namespace

void HelpGuideProc(const FrameMsg & msg) { UiCtlInstanceProc<CHelpGuide>(msg); }
