#include "qv/ui/game/skilllist/gmskilllist.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/char/chcli.h"
#include "qv/const/constdeck.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/skilllist/gmskillcard.h"
#include "qv/ui/game/skilllist/gmskillentry.h"
#include "qv/ui/game/skilllist/gmskillgroups.h"
#include "qv/ui/game/skilllist/skilllistart.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <span>
#include <unordered_map>
#include <vector>

namespace {

// --- menus

struct MenuChoice {
    u32 value;
    SkillMenuIcon icon;
    TextId name, tip;
};
constexpr MenuChoice SORT_CHOICES[] = {
    {GM_SKILL_SORT_ATTRIBUTE, SKILL_MENU_ATTRIBUTE, TextId{901}, TextId{57811}},
    {GM_SKILL_SORT_PROFESSION, SKILL_MENU_PROFESSION, TextId{57816}, TextId{57817}},
    {GM_SKILL_SORT_TYPE, SKILL_MENU_TYPE, TextId{57825}, TextId{57826}},
    {GM_SKILL_SORT_COST, SKILL_MENU_COST, TextId{57814}, TextId{57815}},
    {GM_SKILL_SORT_ACTIVATION, SKILL_MENU_ACTIVATION, TextId{57827}, TextId{57828}},
    {GM_SKILL_SORT_RECHARGE, SKILL_MENU_RECHARGE, TextId{57823}, TextId{57824}},
    {GM_SKILL_SORT_ELITE, SKILL_MENU_ELITE, TextId{59867}, TextId{59868}},
    {GM_SKILL_SORT_CHAPTER, SKILL_MENU_CHAPTER, TextId{57812}, TextId{57813}},
};
constexpr MenuChoice VIEW_CHOICES[] = {
    {GM_SKILL_VIEW_ROWS, SKILL_MENU_ROWS, TextId{57751}, TextId{57752}},
    {GM_SKILL_VIEW_SMALL, SKILL_MENU_SMALL, TextId{57755}, TextId{57756}},
    {GM_SKILL_VIEW_LARGE, SKILL_MENU_LARGE, TextId{57753}, TextId{57754}},
};
constexpr MenuChoice DECK_CHOICES[] = {
    {1, SKILL_MENU_DECK_ALL, TextId{89070}, TextId{89071}},
    {0, SKILL_MENU_DECK_OWN, TextId{89072}, TextId{89073}},
};

class CMenuIcon final : public GmMenuIcon<SKILL_ART_MENU> {
    u32 GetCell(uptr icon, bool isOpen) override { return static_cast<u32>(icon) + isOpen; }
};

void RefreshMenu(FrameId menu, std::span<const MenuChoice> choices, u32 value) {
    for (const MenuChoice & choice : choices) {
        if (choice.value != value) continue;
        UiCtlDropMenuSetValue(menu, choice.icon);
        UiTipSet(UiCtlDropMenuGetBtn(menu), TextEncode(choice.tip));
    }
}
void AddMenuEntries(FrameId menu, std::span<const MenuChoice> choices) {
    for (const MenuChoice & choice : choices)
        UiCtlDropMenuAddEntry(menu, {.value = choice.value,
                                     .icon = {UiCtlInstanceProc<CMenuIcon>, choice.icon},
                                     .text = TextEncode(choice.name)});
}

// --- list

struct Group {
    FrameId frame = FRAME_NONE;
    u32 count = 0;
    u32 sampleSkill = 0;  // any skill of the group; used to describe it
    // The count is only written before a layout, because up to a thousand skills are added at once.
    bool isNameUpToDate = false;
};
struct Entry {
    GmSkillEntry skillEntry;
    u32 copyIndex;
};

class CSkillList final : public UiCtlInstance {
public:
    void Clear();
    void Add(const GmSkillEntry & entry);
    void Remove(u32 skill);
    u32 Count(u32 skill) const {  // skill 0: counts all entries
        return skill ? CountCopies(skill) : static_cast<u32>(m_entries.size());
    }
    GmSkillEntry GetSelection() const {
        return m_selectedEntry ? GmSkillEntryGet(m_selectedEntry) : GmSkillEntry();
    }
    void SelectSkill(u32 skill) {
        SelectFrame(FindEntryFrame(skill, 0));
        FrameSubscribe<FrameMsgBeforeRender>(Id());
    }
    void SelectFrame(FrameId entry);
    void ResortEntry(FrameId entry) { CtlFrameListResortItem(FrameGetParent(entry), FrameGetChildId(entry)); }
    void SetAgent(u32 agent);
    void SetKind(GmSkillListKind kind) {
        if (CtlSetIfChanged(&m_kind, kind)) RefreshOpenGroups();
    }
    void SetTitle(const CodedChar * text) { CtlTextSetCodedText(Child(CHILD_TITLE), text); }

private:
    enum : u32 {
        CHILD_GROUPS,
        CHILD_DECK,
        CHILD_SORT,
        CHILD_VIEW,
        CHILD_CARD,
        CHILD_TITLE,
    };

    void OnCreate(FrameParam) override;
    void OnGroupNotified(const ItemNotified & notified);
    void OnSize(const FrameMsgSize & msg) override;
    void OnBeforeRender(const FrameMsgBeforeRender &) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = msg.limit; }

    // --- groups and entries
    u32 CountCopies(u32 skill) const {
        return static_cast<u32>(std::ranges::count(
            m_entries, skill, [](const Entry & candidate) { return candidate.skillEntry.skill; }));
    }
    Group & GetOrCreateGroup(u32 skill);
    void CreateEntryFrame(const Entry & entry);
    void RefreshGroupNames();

    void InvalidateGroupName(Group * group) {
        group->isNameUpToDate = false;
        FrameInvalidateLayout(Id());
    }

    void RegroupEntries();
    void RefreshOpenGroups();
    FrameId FindEntryFrame(u32 skill, u32 copyIndex) const;
    static u32 GetItemCode(const Entry & entry) { return entry.skillEntry.skill | entry.copyIndex << 16; }
    bool IsPlainList() const { return FrameTestStyles(Id(), GM_SKILL_LIST_PLAIN) != 0; }

    // --- events
    void OnProfessionsChanged(const ProfessionsChanged & event) {
        if (event.agent == m_agent && m_sort == GM_SKILL_SORT_PROFESSION) RegroupEntries();
    }
    void OnGroupExpanded(const SkillGroupExpanded & event);
    void OnPrefValue(const PrefMsgValue & changed) {
        if (changed.pref == PREF_VALUE_SKILL_LIST_SORT_METHOD) SetSort(changed.value);
        if (changed.pref == PREF_VALUE_SKILL_LIST_VIEW_MODE) SetView(changed.value);
    }
    void SetSort(u32 sort);
    void SetView(u32 view);
    void ApplyView(FrameId list);
    void FillSortMenu() { AddMenuEntries(Child(CHILD_SORT), SORT_CHOICES); }
    void FillViewMenu() { AddMenuEntries(Child(CHILD_VIEW), VIEW_CHOICES); }
    void FillDeckMenu() { AddMenuEntries(Child(CHILD_DECK), DECK_CHOICES); }
    void OnSortChosen(const MenuChosen & chosen) {
        PrefSetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD, static_cast<u32>(chosen.value));
    }
    void OnViewChosen(const MenuChosen & chosen) {
        PrefSetValue(PREF_VALUE_SKILL_LIST_VIEW_MODE, static_cast<u32>(chosen.value));
    }
    void OnDeckChosen(const MenuChosen & chosen);
    void ForwardDragQuery(SkillDragQuery & query) { Notify(query); }

    u32 m_agent = 0;
    GmSkillListKind m_kind = GM_SKILL_LIST_KINDS;
    GmSkillSort m_sort = GM_SKILL_SORTS;
    GmSkillView m_view = GM_SKILL_VIEWS;
    std::vector<Entry> m_entries;  // in the order in which they were added
    std::unordered_map<u32, Group> m_groups;
    FrameId m_selectedEntry = FRAME_NONE;
};

// --- sort order

bool IsGroupAfter(FrameId a, FrameId b) {
    const uptr orderA = FrameGetUserData(a), orderB = FrameGetUserData(b);
    return orderA != orderB ? orderA > orderB : StrCmp(GmGroupGetName(a), GmGroupGetName(b)) > 0;
}
bool IsEntryAfter(FrameId a, FrameId b) { return StrCmp(GmSkillEntryGetName(a), GmSkillEntryGetName(b)) > 0; }

// --- grid layout of icons: centred rows

u32 CountItemsPerRow(f32 width, const Coord2f & itemSize) {
    return std::max(static_cast<u32>(std::max(width, 0.0f) / std::max(itemSize.x, 1.0f)), 1u);
}
void LayOutGrid(u32 count, const FrameId * items, const FrameMsgSize & msg) {
    if (!count) return;
    const Coord2f itemSize = FrameCalcSize(items[0], msg.size);
    const u32 itemsPerRow = CountItemsPerRow(msg.size.x, itemSize);
    const f32 left = (msg.size.x - static_cast<f32>(itemsPerRow) * itemSize.x) / 2;
    for (u32 i = 0; i < count; ++i)
        FrameSetRect(items[i],
                     {left + static_cast<f32>(i % itemsPerRow) * itemSize.x,
                      msg.size.y - static_cast<f32>(i / itemsPerRow + 1) * itemSize.y},
                     itemSize);
}
void MeasureGrid(u32 count, const FrameId * items, FrameMsgMeasure * msg) {
    msg->size = {0, 0};
    if (!count) return;
    const Coord2f itemSize = FrameCalcSize(items[0], msg->limit);
    const u32 itemsPerRow = CountItemsPerRow(msg->limit.x, itemSize);
    msg->size = {static_cast<f32>(itemsPerRow) * itemSize.x,
                 static_cast<f32>((count + itemsPerRow - 1) / itemsPerRow) * itemSize.y};
}

}  // namespace

void GmSkillListProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillList>(msg); }
void GmSkillListClear(FrameId list) { CtlCall(list, &CSkillList::Clear); }
void GmSkillListAdd(FrameId list, const GmSkillEntry & entry) { CtlCall(list, &CSkillList::Add, entry); }
void GmSkillListRemove(FrameId list, u32 skill) { CtlCall(list, &CSkillList::Remove, skill); }
u32 GmSkillListCount(FrameId list, u32 skill) { return CtlCall(list, &CSkillList::Count, skill); }
bool GmSkillListIsEmpty(FrameId list) { return !GmSkillListCount(list, 0); }
void GmSkillListSelect(FrameId list, u32 skill) { CtlCall(list, &CSkillList::SelectSkill, skill); }
GmSkillEntry GmSkillListGetSelection(FrameId list) { return CtlCall(list, &CSkillList::GetSelection); }
void GmSkillListSetAgent(FrameId list, u32 agent) { CtlCall(list, &CSkillList::SetAgent, agent); }
void GmSkillListSetKind(FrameId list, GmSkillListKind kind) { CtlCall(list, &CSkillList::SetKind, kind); }
void GmSkillListSetTitle(FrameId list, const CodedChar * text) { CtlCall(list, &CSkillList::SetTitle, text); }
void GmSkillListOnPressed(FrameId list, FrameId entry) { CtlCall(list, &CSkillList::SelectFrame, entry); }
void GmSkillListOnNameDecoded(FrameId list, FrameId entry) { CtlCall(list, &CSkillList::ResortEntry, entry); }

void CSkillList::OnCreate(FrameParam) {
    constexpr i32 SCROLL_STEP = 64;
    static const CtlViewPage GROUPS_PAGE = {FRAME_STYLE_NONE, CtlFrameListProc};
    constexpr UiDropMenuIcon ICON = {UiCtlInstanceProc<CMenuIcon>, 0};
    const FrameId groups =
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_GROUPS, UiCtlViewProc, &GROUPS_PAGE);
    FrameSubclass(groups, UiCtlPanelSkinProc);
    CtlViewSetLineStep(groups, SCROLL_STEP);
    CtlFrameListSetSortHandler(groups, IsGroupAfter);
    if (ConstSealedDeckIsMap(MissionCliGetMapId())) {
        RefreshMenu(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_DECK, UiCtlDropMenuProc, &ICON),
                    DECK_CHOICES, 0);
        HandleChild<MenuOpened>(CHILD_DECK, &CSkillList::FillDeckMenu);
        HandleChild(CHILD_DECK, &CSkillList::OnDeckChosen);
    }
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_SORT, UiCtlDropMenuProc, &ICON);
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_VIEW, UiCtlDropMenuProc, &ICON);
    if (!IsPlainList()) FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_CARD, GmSkillCardProc);
    FrameSetTextStyle(
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE, CHILD_TITLE, CtlTextProc),
        CONST_STYLE_HEADER_2);
    SetSort(PrefGetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD));
    SetView(PrefGetValue(PREF_VALUE_SKILL_LIST_VIEW_MODE));

    HandleChild(CHILD_GROUPS, &CSkillList::OnGroupNotified);
    HandleChild<MenuOpened>(CHILD_SORT, &CSkillList::FillSortMenu);
    HandleChild(CHILD_SORT, &CSkillList::OnSortChosen);
    HandleChild<MenuOpened>(CHILD_VIEW, &CSkillList::FillViewMenu);
    HandleChild(CHILD_VIEW, &CSkillList::OnViewChosen);
    HandleChild(CHILD_CARD, &CSkillList::ForwardDragQuery);
    Listen<ProfessionsChanged>(&CSkillList::OnProfessionsChanged);
    Listen<SkillGroupExpanded>(&CSkillList::OnGroupExpanded);
    Listen<PrefMsgValue>(&CSkillList::OnPrefValue);
}

// --- entries

void CSkillList::Clear() {
    m_entries.clear();
    m_groups.clear();
    CtlFrameListClear(Child(CHILD_GROUPS));
    SelectFrame(FRAME_NONE);
}

void CSkillList::Add(const GmSkillEntry & entry) {
    if (!VERIFY(entry.skill)) return;
    m_entries.push_back({entry, CountCopies(entry.skill)});
    CreateEntryFrame(m_entries.back());
}

void CSkillList::Remove(u32 skill) {
    const u32 copyCount = CountCopies(skill);
    if (!copyCount) return;
    const Entry removed = {{skill}, copyCount - 1};
    std::erase_if(m_entries,
                  [&](const Entry & candidate) { return GetItemCode(candidate) == GetItemCode(removed); });
    const u32 groupCode = GmSkillGetGroup(m_sort, skill);
    Group & group = m_groups[groupCode];
    const FrameId frame = FindEntryFrame(skill, removed.copyIndex);
    if (frame == m_selectedEntry) SelectFrame(FRAME_NONE);
    CtlFrameListRemoveItem(GmGroupGetList(group.frame), GetItemCode(removed));
    if (--group.count) return InvalidateGroupName(&group);
    CtlFrameListRemoveItem(Child(CHILD_GROUPS), groupCode);
    m_groups.erase(groupCode);
}

void CSkillList::CreateEntryFrame(const Entry & entry) {
    Group & group = GetOrCreateGroup(entry.skillEntry.skill);
    const GmSkillListEntry createParam = {
        .entry = entry.skillEntry, .list = Id(), .agent = m_agent, .view = m_view};
    CtlFrameListAddItem(GmGroupGetList(group.frame), FRAME_STYLE_NONE, GetItemCode(entry), GmSkillEntryProc,
                        &createParam);
    ++group.count;
    InvalidateGroupName(&group);
}

Group & CSkillList::GetOrCreateGroup(u32 skill) {
    Group & group = m_groups[GmSkillGetGroup(m_sort, skill)];
    if (group.frame) return group;
    const GmSkillGroup description = GmSkillDescribeGroup(m_sort, skill, m_agent);
    const GmGroup createParam = {.name = description.name,
                                 .isOpen = GmSkillGroupIsOpen(m_agent, m_kind, m_sort, description.value),
                                 .sortProc = IsEntryAfter};
    group.frame = CtlFrameListAddItem(Child(CHILD_GROUPS), FRAME_STYLE_NONE, description.value, GmGroupProc,
                                      &createParam);
    FrameSetUserData(group.frame, description.order);
    CtlFrameListResortItem(Child(CHILD_GROUPS), description.value);
    group.sampleSkill = skill;
    ApplyView(GmGroupGetList(group.frame));
    return group;
}

void CSkillList::RefreshGroupNames() {
    constexpr TextId TEXT_GROUP{59833};  // %str1%: the name, %num1%: the number of skills
    for (auto & [value, group] : m_groups) {
        if (std::exchange(group.isNameUpToDate, true)) continue;
        const CodedChar * name = GmSkillDescribeGroup(m_sort, group.sampleSkill, m_agent).name;
        GmGroupSetName(group.frame, TextEncode(TEXT_GROUP, {{TEXT_CODED1, name}, {TEXT_NUM1, group.count}}));
    }
}

FrameId CSkillList::FindEntryFrame(u32 skill, u32 copyIndex) const {
    const auto group = m_groups.find(GmSkillGetGroup(m_sort, skill));
    if (!skill || group == m_groups.end()) return FRAME_NONE;
    return CtlFrameListGetItemFrameId(GmGroupGetList(group->second.frame), GetItemCode({{skill}, copyIndex}));
}

void CSkillList::SelectFrame(FrameId entry) {
    const FrameId previousEntry = std::exchange(m_selectedEntry, entry);
    if (previousEntry == entry || IsPlainList()) return;
    if (FrameIsValid(previousEntry)) GmSkillEntrySetSelected(previousEntry, false);
    if (entry) GmSkillEntrySetSelected(entry, true);
    const GmSkillEntry selected = entry ? GmSkillEntryGet(entry) : GmSkillEntry();
    GmSkillCardSetEntry(Child(CHILD_CARD), selected);
    Notify(ListSelected{selected.skill});
}

// After the layout, scrolls to a skill that was selected by code.
void CSkillList::OnBeforeRender(const FrameMsgBeforeRender &) {
    const auto group = m_selectedEntry
                           ? m_groups.find(GmSkillGetGroup(m_sort, GmSkillEntryGet(m_selectedEntry).skill))
                           : m_groups.end();
    const bool isVisible = group != m_groups.end() && GmGroupIsOpen(group->second.frame);
    const Coord2f size = isVisible ? FrameGetGeometry(m_selectedEntry).size : Coord2f{0, 0};
    if (isVisible && size.y <= 0) return;  // not laid out yet, because the list is hidden
    FrameUnsubscribe<FrameMsgBeforeRender>(Id());
    const FrameId view = Child(CHILD_GROUPS);
    if (isVisible)
        CtlViewMakeVisible(
            view, MathRectFromPosSize(FrameMapPoint(m_selectedEntry, {0, 0}, CtlViewGetPage(view)), size));
}

void CSkillList::RegroupEntries() {
    const u32 selectedSkill = m_selectedEntry ? GmSkillEntryGet(m_selectedEntry).skill : 0;
    m_selectedEntry = FRAME_NONE;
    m_groups.clear();
    CtlFrameListClear(Child(CHILD_GROUPS));
    for (const Entry & entry : m_entries) CreateEntryFrame(entry);
    SelectFrame(FindEntryFrame(selectedSkill, 0));
    FrameSubscribe<FrameMsgBeforeRender>(Id());
}

// --- groups

void CSkillList::RefreshOpenGroups() {
    for (const auto & [value, group] : m_groups) {
        const bool isOpen = GmSkillGroupIsOpen(m_agent, m_kind, m_sort, value);
        if (GmGroupIsOpen(group.frame) != isOpen) GmGroupSetOpen(group.frame, isOpen);
    }
}

void CSkillList::OnGroupExpanded(const SkillGroupExpanded & event) {
    const auto group = m_groups.find(event.group);
    if (event.agent != m_agent || event.kind != m_kind || event.sort != m_sort || group == m_groups.end())
        return;
    const Group & expandedGroup = group->second;
    if (GmGroupIsOpen(expandedGroup.frame) != event.isExpanded)
        GmGroupSetOpen(expandedGroup.frame, event.isExpanded);
}

void CSkillList::OnGroupNotified(const ItemNotified & notified) {
    if (notified.notification.Is<TextDecoded>()) CtlFrameListResortItem(Child(CHILD_GROUPS), notified.item);
    if (const auto * opened = notified.notification.As<GroupOpened>())
        GmSkillGroupSetOpen(m_agent, m_kind, m_sort, notified.item, opened->isOpen);
}

void CSkillList::SetAgent(u32 agent) {
    if (!CtlSetIfChanged(&m_agent, agent)) return;
    CtlViewSetScrollPosV(Child(CHILD_GROUPS), 0);
    if (!IsPlainList()) GmSkillCardSetAgent(Child(CHILD_CARD), m_agent);
    if (m_sort == GM_SKILL_SORT_PROFESSION) return RegroupEntries();
    for (const Entry & entry : m_entries)
        GmSkillEntrySetAgent(FindEntryFrame(entry.skillEntry.skill, entry.copyIndex), m_agent);
    RefreshOpenGroups();
}

// --- preferences

void CSkillList::SetSort(u32 sort) {
    const GmSkillSort newSort =
        sort < GM_SKILL_SORTS ? static_cast<GmSkillSort>(sort) : GM_SKILL_SORT_ATTRIBUTE;
    if (m_sort == newSort) return;
    m_sort = newSort;
    RefreshMenu(Child(CHILD_SORT), SORT_CHOICES, newSort);
    RegroupEntries();
}

void CSkillList::SetView(u32 view) {
    const GmSkillView newView = view < GM_SKILL_VIEWS ? static_cast<GmSkillView>(view) : GM_SKILL_VIEW_ROWS;
    if (m_view == newView) return;
    m_view = newView;
    RefreshMenu(Child(CHILD_VIEW), VIEW_CHOICES, newView);
    for (const Entry & entry : m_entries)
        GmSkillEntrySetView(FindEntryFrame(entry.skillEntry.skill, entry.copyIndex), newView);
    for (const auto & [value, group] : m_groups) ApplyView(GmGroupGetList(group.frame));
}

void CSkillList::ApplyView(FrameId list) {
    const bool isGrid = m_view != GM_SKILL_VIEW_ROWS;
    CtlFrameListSetLayoutHandler(list, isGrid ? LayOutGrid : nullptr);
    CtlFrameListSetMeasureHandler(list, isGrid ? MeasureGrid : nullptr);
    FrameRelayout(list);
}

void CSkillList::OnDeckChosen(const MenuChosen & chosen) {
    SealedDeckChosen deck = {.seed = PrefGetValue(PREF_VALUE_SEALED_SEED),
                             .count = PrefGetValue(PREF_VALUE_SEALED_COUNT),
                             .allowsChapter = {},
                             .showsAll = chosen.value != 0};
    for (u32 i = 0; i < ArrayLength(deck.allowsChapter); ++i)
        deck.allowsChapter[i] = PrefGetFlag(PrefFlagNth(PREF_FLAG_SEALED_C0, i));
    RefreshMenu(Child(CHILD_DECK), DECK_CHOICES, static_cast<u32>(chosen.value));
    FrameBroadcast(deck);
}

// Layout: the menus at the top right with the title beside them, the list below. The card is at the bottom, if it
// leaves enough height for the list.
void CSkillList::OnSize(const FrameMsgSize & msg) {
    constexpr f32 CARD_HEIGHT = 145, MIN_LIST_HEIGHT = 60, GAP = 3, TITLE_OFFSET = 4;
    RefreshGroupNames();
    if (msg.size.x <= 0 || msg.size.y <= 0) return;
    GmDockLayout header(msg);
    f32 menuHeight = 0;
    for (const u32 menu : {CHILD_VIEW, CHILD_SORT, CHILD_DECK})
        if (const FrameId frame = Child(menu)) {
            header.Add(frame, GM_DOCK_RIGHT_TOP);
            menuHeight = std::max(menuHeight, FrameCalcSize(frame).y);
        }
    header.AddSpace(TITLE_OFFSET, FRAME_MARGIN_TOP);
    header.Add(Child(CHILD_TITLE), FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP);
    const f32 titleHeight = TITLE_OFFSET + FrameCalcSize(Child(CHILD_TITLE)).y;

    GmDockLayout layout(msg);
    layout.AddSpace(std::max(menuHeight + 2, titleHeight), FRAME_MARGIN_TOP);
    if (const FrameId card = Child(CHILD_CARD)) {
        const bool isShown =
            layout.FreeArea().y1 - layout.FreeArea().y0 >= CARD_HEIGHT + GAP + MIN_LIST_HEIGHT;
        FrameShow(card, isShown);
        layout.Add(card, GM_DOCK_BOTTOM_ROW, GmDockLayout::Height(CARD_HEIGHT));
        if (isShown) layout.AddSpace(GAP, FRAME_MARGIN_BOTTOM);
    }
    layout.Add(Child(CHILD_GROUPS), GM_DOCK_FILL);
}
