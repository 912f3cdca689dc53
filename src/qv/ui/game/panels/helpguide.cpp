// The help guide: links to the pages about whatever the player has to do with, and a search for everything else.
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

// --- what the player has met of late

namespace {

struct Visit {
    u32 map;
    MissionMap kind;
    bool operator==(const Visit &) const = default;
};

template <class T, usize MOST>
struct Recent {  // the latest first
    std::vector<T> items;

    void Note(const T & item) {
        std::erase(items, item);
        items.insert(items.begin(), item);
        if (items.size() > MOST) items.pop_back();
    }
};

struct Memory {
    Recent<Visit, 5> maps;
    Recent<u32, 18> skills;
};
std::optional<Memory> s_memory;

}  // namespace

void HelpGuideCreate() { s_memory.emplace(); }
void HelpGuideDestroy() { s_memory.reset(); }
void HelpGuideReset() { s_memory.emplace(); }

void HelpGuideNoteMission(u32 map, MissionMap kind) {
    if (!VERIFY(s_memory && map < MISSIONS)) return;
    s_memory->maps.Note({map, kind});
    FrameBroadcast(RecentMissionsChanged{});
}
void HelpGuideNoteSkill(u32 skill) {
    if (!s_memory || !skill || skill >= SKILLS) return;
    s_memory->skills.Note(skill);
    FrameBroadcast(RecentSkillsChanged{});
}

// --- the links, in groups

namespace {

enum HelpGroup : u32 {
    HELP_QUESTS,
    HELP_GUILDS,
    HELP_RECENT_MAPS,
    HELP_RECENT_SKILLS,
    HELP_CHARACTER,
    HELP_GENERAL,  // stands apart, and is always open
    HELP_GROUPS,
};
u32 s_closedGroups = 0;  // a bit each, until the program ends

// What one goes to a map for.
TextId KindOf(const Visit & visit) {
    static constexpr struct {
        u32 first, last;
        u32 game, outpost;  // texts; 0: it has no such map
    } ROWS[] = {{0, 0, 70143, 70144},   {1, 1, 70150, 70151}, {2, 2, 70145, 0},   {3, 3, 70146, 0},
                {4, 4, 0, 70147},       {5, 9, 70148, 70149}, {10, 10, 0, 70152}, {11, 11, 70153, 70154},
                {12, 12, 70150, 70151}, {13, 13, 0, 70155},   {15, 15, 0, 70142}, {16, 16, 70140, 70141},
                {18, 18, 71286, 0},     {19, 19, 0, 77604}};
    const u32 type = ConstMissionGet(visit.map).type;
    for (const auto & row : ROWS)
        if (type >= row.first && type <= row.last)
            if (const u32 text = visit.kind == MISSION_MAP_GAME ? row.game : row.outpost) return TextId{text};
    LogMsg(LOG_ERROR,
           "CHelpEntryGroupFrame::CreateEntryForWikiMission() ERROR: There's no type string for missionId %u "
           "and missionMap (%u)",
           visit.map, u32{visit.kind});
    return TEXT_UNKNOWN;
}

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
    void OnGroup(const ItemNotified & group);
    void OnLink(const RowNotified & link);
    void OnLayout(GmDockLayout & place) override;

    FrameId ListOf(HelpGroup group) const {
        return group == HELP_GENERAL ? Child(CHILD_GENERAL)
                                     : GmGroupGetList(CtlFrameListGetItemFrameId(Child(CHILD_GROUPS), group));
    }
    template <HelpGroup GROUP>
    void Refill() {
        Fill(GROUP);
    }
    void OnBar(const SkillBarChanged & changed) { OnAgent(changed.agent); }
    void OnProfessions(const ProfessionsChanged & changed) { OnAgent(changed.agent); }
    void OnAgent(u32 agent);
    void Fill(HelpGroup group);
    FrameId Add(const CodedChar * text);  // to the group that is being filled

    void AddQuests();
    void AddGuilds();
    void AddRecentSkills();
    void AddCharacter();
    void AddGeneral();
    void AddMap(const Visit & visit);
    void AddSkill(u32 skill) { UiCtlWebLinkSetSkill(Add(TextEncode(ConstSkillGet(skill).nameText)), skill); }

    FrameId m_list = FRAME_NONE;
    u32 m_count = 0;
};

u32 OwnSkill(u32 slot) {
    u32 skill = 0, copy = 0;
    CharCliSkillGetHotKey(CharCliAgentGetControlled(), slot, &skill, &copy);
    return skill;
}

void CHelpLinks::OnCreate(FrameParam) {
    constexpr TextId TEXT_GENERAL{69096}, TEXT_GAME{70163};
    static constexpr struct {
        HelpGroup group;
        TextId title;
    } ROWS[] = {{HELP_QUESTS, TextId{69095}},
                {HELP_CHARACTER, TextId{70162}},
                {HELP_RECENT_SKILLS, TextId{70161}},
                {HELP_RECENT_MAPS, TextId{70160}},
                {HELP_GUILDS, TextId{70159}}};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_GENERAL_TITLE, nullptr, CtlTextProc, TEXT_GENERAL,
         FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE},
        {CHILD_GROUPS_TITLE, nullptr, CtlTextProc, TEXT_GAME, FRAME_STYLE_SIZED | CTLTEXT_STYLE_SINGLE_LINE},
        {CHILD_GENERAL, nullptr, CtlFrameListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_GROUPS, nullptr, CtlFrameListProc, TEXT_EMPTY, FRAME_STYLE_SIZED}};
    CreateChildren(CHILDREN);
    for (const u32 title : {CHILD_GENERAL_TITLE, CHILD_GROUPS_TITLE})
        FrameSetTextStyle(Child(title), CONST_STYLE_HEADER_2);
    Fill(HELP_GENERAL);
    for (const auto & row : ROWS) {
        const GmGroup group = {TextEncode(row.title), !(s_closedGroups >> row.group & 1)};
        const FrameId frame = CtlFrameListAddItem(Child(CHILD_GROUPS), 0, row.group, GmGroupProc, &group);
        if (row.group == HELP_QUESTS || row.group == HELP_GUILDS)
            CtlFrameListSetSortHandler(GmGroupGetList(frame), [](FrameId a, FrameId b) {
                return CtlTextSelectableCompareNatural(UiCtlWebLinkGetText(a), UiCtlWebLinkGetText(b)) > 0;
            });
        Fill(row.group);
    }
    HandleChild(CHILD_GROUPS, &CHelpLinks::OnGroup);
    HandleChild(CHILD_GROUPS, &CHelpLinks::OnLink);
    Listen<QuestAdded>(&CHelpLinks::Refill<HELP_QUESTS>);
    Listen<QuestRemoved>(&CHelpLinks::Refill<HELP_QUESTS>);
    Listen<ObjectiveAdded>(&CHelpLinks::Refill<HELP_QUESTS>);
    Listen<AllyChanged>(&CHelpLinks::Refill<HELP_GUILDS>);
    Listen<AllyRemoved>(&CHelpLinks::Refill<HELP_GUILDS>);
    Listen<GuildLoaded>(&CHelpLinks::Refill<HELP_GUILDS>);
    Listen<GuildCleared>(&CHelpLinks::Refill<HELP_GUILDS>);
    Listen<GuildInvited>(&CHelpLinks::Refill<HELP_GUILDS>);
    Listen<GuildInviteRemoved>(&CHelpLinks::Refill<HELP_GUILDS>);
    Listen<RecentMissionsChanged>(&CHelpLinks::Refill<HELP_RECENT_MAPS>);
    Listen<RecentSkillsChanged>(&CHelpLinks::Refill<HELP_RECENT_SKILLS>);
    Listen<SkillBarChanged>(&CHelpLinks::OnBar);
    Listen<ProfessionsChanged>(&CHelpLinks::OnProfessions);
}

void CHelpLinks::OnAgent(u32 agent) {
    if (agent != CharCliAgentGetControlled()) return;
    Fill(HELP_RECENT_SKILLS);  // without those on his bar
    Fill(HELP_CHARACTER);
}

void CHelpLinks::OnGroup(const ItemNotified & group) {
    const u32 bit = 1u << group.item;
    if (const auto * opened = group.what.As<GroupOpened>())
        s_closedGroups = opened->isOpen ? s_closedGroups & ~bit : s_closedGroups | bit;
}

void CHelpLinks::OnLink(const RowNotified & link) {
    if (link.what.Is<TextDecoded>())
        CtlFrameListResortItem(ListOf(static_cast<HelpGroup>(link.group)), link.row);
}

void CHelpLinks::OnLayout(GmDockLayout & place) {
    constexpr f32 BETWEEN = 12;
    place.Add(Child(CHILD_GENERAL_TITLE), GM_DOCK_TOP_ROW);
    place.Add(Child(CHILD_GENERAL), GM_DOCK_TOP_ROW);
    place.AddSpace(BETWEEN, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_GROUPS_TITLE), GM_DOCK_TOP_ROW);
    place.Add(Child(CHILD_GROUPS), GM_DOCK_TOP_ROW);
}

// --- what is in them

void CHelpLinks::Fill(HelpGroup group) {
    m_list = ListOf(group);
    m_count = 0;
    CtlFrameListClear(m_list);
    switch (group) {
    case HELP_QUESTS: AddQuests(); break;
    case HELP_GUILDS: AddGuilds(); break;
    case HELP_RECENT_MAPS:
        if (s_memory)
            for (const Visit & visit : s_memory->maps.items) AddMap(visit);
        break;
    case HELP_RECENT_SKILLS: AddRecentSkills(); break;
    case HELP_CHARACTER: AddCharacter(); break;
    case HELP_GENERAL: return AddGeneral();
    case HELP_GROUPS: return;
    }
    CtlFrameListShowItem(Child(CHILD_GROUPS), group, m_count != 0);
}

FrameId CHelpLinks::Add(const CodedChar * text) {
    const FrameId link = CtlFrameListAddItem(m_list, UI_WEB_LINK_PADDED, m_count++, UiCtlWebLinkProc);
    UiCtlWebLinkSetText(link, text);
    return link;
}

void CHelpLinks::AddMap(const Visit & visit) {
    constexpr TextId TEXT_MAP{70139};
    UiCtlWebLinkSetMission(
        Add(TextEncode(TEXT_MAP, {{TEXT_CODED1, TextEncode(ConstMissionGet(visit.map).nameText)},
                                  {TEXT_CODED2, TextEncode(KindOf(visit))}})),
        visit.map, visit.kind == MISSION_MAP_OUTPOST);
}

void CHelpLinks::AddQuests() {
    u32 cursor = 0;
    QuestInfo info = {};
    for (i32 quest; (quest = CharCliQuestEnum(&cursor)) >= 0;)
        if (CharCliQuestGetInfo(static_cast<u32>(quest), &info))
            UiCtlWebLinkSetQuest(Add(info.name), static_cast<u32>(quest));
    cursor = 0;
    if (CharCliObjectiveEnum(&cursor) >= 0) AddMap({MissionCliGetMapId(), MissionCliGetMap()});
}

// The player's own, its allies, and those that have invited him.
void CHelpLinks::AddGuilds() {
    std::set<std::u16string_view> names;
    if (const GuildRecord * own = GuildCliGet(0)) names.insert(own->name);
    for (u32 cursor = 0; const GuildRecord * guild = GuildCliNextAllianceGuild(&cursor);)
        names.insert(guild->name);
    for (u32 cursor = 0; const GuildInvitation * invitation = GuildCliNextInvitation(&cursor);)
        names.insert(invitation->guildName);
    for (const std::u16string_view name : names)  // each ends where its record's text does
        UiCtlWebLinkSetGuild(Add(TextEncode(TEXT_PLAIN, {{TEXT_STR1, name.data()}})), name.data());
}

void CHelpLinks::AddRecentSkills() {
    constexpr u32 MOST = 10;
    if (!s_memory) return;
    for (const u32 skill : s_memory->skills.items) {
        bool isOnBar = false;
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) isOnBar |= OwnSkill(slot) == skill;
        if (!isOnBar && m_count < MOST) AddSkill(skill);
    }
}

void CHelpLinks::AddCharacter() {
    constexpr TextId TEXT_PROFESSION{70157};
    const u32 self = CharCliAgentGetControlled();
    for (const u32 profession :
         {CharCliAgentGetProfessionPrimary(self), CharCliAgentGetProfessionSecondary(self)})
        if (profession && profession < CHAR_PROFESSIONS)
            UiCtlWebLinkSetProfession(
                Add(TextEncode(TEXT_PROFESSION,
                               {{TEXT_CODED1, TextEncode(ConstCharGetProfessionName(profession))}})),
                profession);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
        if (const u32 skill = OwnSkill(slot)) AddSkill(skill);
}

void CHelpLinks::AddGeneral() {
    static constexpr struct {
        TextId text;
        u32 url;
    } ROWS[] = {
        {TextId{69093}, 4}, {TextId{69091}, 5}, {TextId{70158}, 19}, {TextId{69090}, 3}, {TextId{91435}, 39}};
    for (const auto & row : ROWS) UiCtlWebLinkSetUrl(Add(TextEncode(row.text)), row.url);
}

// --- the window

class CHelpGuide final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_SEARCH,
        CHILD_FIELD,
        CHILD_LINE,
        CHILD_LINKS,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_SEARCH{70138};
        static const CtlViewPage PAGE = {0, UiCtlInstanceProc<CHelpLinks>};
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_SEARCH, UiCtlBtnProc, TextEncode(TEXT_SEARCH));
        FrameCreate(Id(), CTL_EDIT_STYLE_ENABLE_IME, CHILD_FIELD, GmEditProc);
        FrameCreate(Id(), 0, CHILD_LINE, UiCtlSeparatorProc);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LINKS, UiCtlViewProc, &PAGE);
        HandleChild(CHILD_SEARCH, &CHelpGuide::Search);
        HandleChild<EditEnter>(CHILD_FIELD, &CHelpGuide::Search);
    }
    void Search() {
        constexpr u32 CHARS = 256;
        char url[UrlSearchChars(CHARS)];
        char16_t text[CHARS];
        CtlEditGetText(Child(CHILD_FIELD), text, CHARS);
        if (*text)
            UrlSearch(text, ArrayLength(url), url);
        else
            UrlGet(URL_ID_WIKI_SEARCH, ArrayLength(url), url);
        UiOpenUrl(url);
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 LEAST = 100, BETWEEN = 3, AIR = 4;
        Coord2f search = FrameCalcSize(Child(CHILD_SEARCH), {0, 0});
        search.x = std::max(search.x, LEAST);
        const f32 field = FrameCalcSize(Child(CHILD_FIELD), {0, 0}).y, left = msg.size.x - search.x;
        FrameSetRect(Child(CHILD_SEARCH), {left, 0}, search);
        FrameSetRect(Child(CHILD_FIELD), {0, (search.y - field) / 2},
                     {std::max(left - BETWEEN, 1.0f), field});
        GmDockLayout place(msg);
        place.AddSpace(search.y + AIR, FRAME_MARGIN_BOTTOM);
        place.Add(Child(CHILD_LINE), GM_DOCK_BOTTOM_ROW);
        place.Add(Child(CHILD_LINKS), GM_DOCK_FILL);
    }
};

}  // namespace

void HelpGuideProc(const FrameMsg & msg) { UiCtlInstanceProc<CHelpGuide>(msg); }
