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
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/controls/gmplace.h"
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

// --- the menus above it

struct Choice {
    u32 value;
    SkillMenuIcon icon;
    TextId name, tip;
};
constexpr Choice SORTS[] = {
    {GM_SKILL_SORT_ATTRIBUTE, SKILL_MENU_ATTRIBUTE, TextId{901}, TextId{57811}},
    {GM_SKILL_SORT_PROFESSION, SKILL_MENU_PROFESSION, TextId{57816}, TextId{57817}},
    {GM_SKILL_SORT_TYPE, SKILL_MENU_TYPE, TextId{57825}, TextId{57826}},
    {GM_SKILL_SORT_COST, SKILL_MENU_COST, TextId{57814}, TextId{57815}},
    {GM_SKILL_SORT_ACTIVATION, SKILL_MENU_ACTIVATION, TextId{57827}, TextId{57828}},
    {GM_SKILL_SORT_RECHARGE, SKILL_MENU_RECHARGE, TextId{57823}, TextId{57824}},
    {GM_SKILL_SORT_ELITE, SKILL_MENU_ELITE, TextId{59867}, TextId{59868}},
    {GM_SKILL_SORT_CHAPTER, SKILL_MENU_CHAPTER, TextId{57812}, TextId{57813}},
};
constexpr Choice VIEWS[] = {
    {GM_SKILL_VIEW_ROWS, SKILL_MENU_ROWS, TextId{57751}, TextId{57752}},
    {GM_SKILL_VIEW_SMALL, SKILL_MENU_SMALL, TextId{57755}, TextId{57756}},
    {GM_SKILL_VIEW_LARGE, SKILL_MENU_LARGE, TextId{57753}, TextId{57754}},
};
constexpr Choice DECKS[] = {
    {1, SKILL_MENU_DECK_ALL, TextId{89070}, TextId{89071}},
    {0, SKILL_MENU_DECK_OWN, TextId{89072}, TextId{89073}},
};

class CMenuIcon final : public GmMenuIcon<SKILL_ART_MENU> {
    u32 Cell(uptr icon, bool isOpen) override { return static_cast<u32>(icon) + isOpen; }
};

void ShowChoice(FrameId menu, std::span<const Choice> choices, u32 value) {
    for (const Choice & choice : choices) {
        if (choice.value != value) continue;
        UiCtlDropMenuSetValue(menu, choice.icon);
        UiTipSet(UiCtlDropMenuGetBtn(menu), TextEncode(choice.tip));
    }
}
void OpenChoices(FrameId menu, std::span<const Choice> choices) {
    for (const Choice & choice : choices)
        UiCtlDropMenuAddEntry(menu, {.value = choice.value,
                                     .icon = {UiCtlInstanceProc<CMenuIcon>, choice.icon},
                                     .text = TextEncode(choice.name)});
}

// --- the list

struct Group {
    FrameId frame = FRAME_NONE;
    u32 count = 0;
    u32 skill = 0;              // one of them, which describes the group
    bool isCountShown = false;  // a thousand come at once
};
struct Entry {
    GmSkillEntry entry;
    u32 copy;
};

class CSkillList final : public UiCtlInstance {
public:
    void Clear();
    void Add(const GmSkillEntry & entry);
    void Remove(u32 skill);
    u32 Count(u32 skill) const {  // 0: of all
        return skill ? CopiesOf(skill) : static_cast<u32>(m_entries.size());
    }
    GmSkillEntry Selection() const { return m_selected ? GmSkillEntryGet(m_selected) : GmSkillEntry(); }
    void Select(u32 skill) {
        SelectFrame(FrameOf(skill, 0));
        FrameSubscribe<FrameMsgBeforeRender>(Id());
    }
    void SelectFrame(FrameId entry);
    void Resort(FrameId entry) { CtlFrameListResortItem(FrameGetParent(entry), FrameGetChildId(entry)); }
    void SetAgent(u32 agent);
    void SetKind(GmSkillListKind kind) {
        if (CtlSetIfChanged(&m_kind, kind)) ShowOpen();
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
    void OnGroup(const ItemNotified & group);
    void OnSize(const FrameMsgSize & msg) override;
    void OnBeforeRender(const FrameMsgBeforeRender &) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = msg.limit; }

    // Groups and their entries
    u32 CopiesOf(u32 skill) const {
        return static_cast<u32>(
            std::ranges::count(m_entries, skill, [](const Entry & one) { return one.entry.skill; }));
    }
    Group & GroupFor(u32 skill);
    void Insert(const Entry & entry);
    void ShowCounts();

    void Recount(Group * group) {
        group->isCountShown = false;
        FrameInvalidateLayout(Id());
    }

    void Regroup();
    void ShowOpen();
    FrameId FrameOf(u32 skill, u32 copy) const;
    static u32 CodeOf(const Entry & entry) { return entry.entry.skill | entry.copy << 16; }
    bool IsPlain() const { return FrameTestStyles(Id(), GM_SKILL_LIST_PLAIN) != 0; }

    // What happens
    void OnProfessions(const ProfessionsChanged & event) {
        if (event.agent == m_agent && m_sort == GM_SKILL_SORT_PROFESSION) Regroup();
    }
    void OnExpanded(const SkillGroupExpanded & event);
    void OnValue(const PrefMsgValue & changed) {
        if (changed.pref == PREF_VALUE_SKILL_LIST_SORT_METHOD) SetSort(changed.value);
        if (changed.pref == PREF_VALUE_SKILL_LIST_VIEW_MODE) SetView(changed.value);
    }
    void SetSort(u32 sort);
    void SetView(u32 view);
    void ApplyView(FrameId list);
    void OpenSorts() { OpenChoices(Child(CHILD_SORT), SORTS); }
    void OpenViews() { OpenChoices(Child(CHILD_VIEW), VIEWS); }
    void OpenDecks() { OpenChoices(Child(CHILD_DECK), DECKS); }
    void ChooseSort(const MenuChosen & chosen) {
        PrefSetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD, static_cast<u32>(chosen.value));
    }
    void ChooseView(const MenuChosen & chosen) {
        PrefSetValue(PREF_VALUE_SKILL_LIST_VIEW_MODE, static_cast<u32>(chosen.value));
    }
    void ChooseDeck(const MenuChosen & menu);
    void ForwardDrag(SkillDragQuery & ask) { Notify(ask); }

    u32 m_agent = 0;
    GmSkillListKind m_kind = GM_SKILL_LIST_KINDS;
    GmSkillSort m_sort = GM_SKILL_SORTS;
    GmSkillView m_view = GM_SKILL_VIEWS;
    std::vector<Entry> m_entries;  // as they came
    std::unordered_map<u32, Group> m_groups;
    FrameId m_selected = FRAME_NONE;
};

// --- order

bool IsGroupBehind(FrameId a, FrameId b) {
    const uptr orderA = FrameGetUserData(a), orderB = FrameGetUserData(b);
    return orderA != orderB ? orderA > orderB : StrCmp(GmGroupGetName(a), GmGroupGetName(b)) > 0;
}
bool IsEntryBehind(FrameId a, FrameId b) {
    return StrCmp(GmSkillEntryGetName(a), GmSkillEntryGetName(b)) > 0;
}

// --- pictures stand in rows, in the middle of the list

u32 CountInRow(f32 width, const Coord2f & item) {
    return std::max(static_cast<u32>(std::max(width, 0.0f) / std::max(item.x, 1.0f)), 1u);
}
void PlaceGrid(u32 count, const FrameId * items, const FrameMsgSize & msg) {
    if (!count) return;
    const Coord2f item = FrameCalcSize(items[0], msg.size);
    const u32 inRow = CountInRow(msg.size.x, item);
    const f32 left = (msg.size.x - static_cast<f32>(inRow) * item.x) / 2;
    for (u32 i = 0; i < count; ++i)
        FrameSetRect(items[i],
                     {left + static_cast<f32>(i % inRow) * item.x,
                      msg.size.y - static_cast<f32>(i / inRow + 1) * item.y},
                     item);
}
void MeasureGrid(u32 count, const FrameId * items, FrameMsgMeasure * msg) {
    msg->size = {0, 0};
    if (!count) return;
    const Coord2f item = FrameCalcSize(items[0], msg->limit);
    const u32 inRow = CountInRow(msg->limit.x, item);
    msg->size = {static_cast<f32>(inRow) * item.x, static_cast<f32>((count + inRow - 1) / inRow) * item.y};
}

}  // namespace

void GmSkillListProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillList>(msg); }
void GmSkillListClear(FrameId list) { CtlCall(list, &CSkillList::Clear); }
void GmSkillListAdd(FrameId list, const GmSkillEntry & entry) { CtlCall(list, &CSkillList::Add, entry); }
void GmSkillListRemove(FrameId list, u32 skill) { CtlCall(list, &CSkillList::Remove, skill); }
u32 GmSkillListCount(FrameId list, u32 skill) { return CtlCall(list, &CSkillList::Count, skill); }
bool GmSkillListIsEmpty(FrameId list) { return !GmSkillListCount(list, 0); }
void GmSkillListSelect(FrameId list, u32 skill) { CtlCall(list, &CSkillList::Select, skill); }
GmSkillEntry GmSkillListGetSelection(FrameId list) { return CtlCall(list, &CSkillList::Selection); }
void GmSkillListSetAgent(FrameId list, u32 agent) { CtlCall(list, &CSkillList::SetAgent, agent); }
void GmSkillListSetKind(FrameId list, GmSkillListKind kind) { CtlCall(list, &CSkillList::SetKind, kind); }
void GmSkillListSetTitle(FrameId list, const CodedChar * text) { CtlCall(list, &CSkillList::SetTitle, text); }
void GmSkillListPress(FrameId list, FrameId entry) { CtlCall(list, &CSkillList::SelectFrame, entry); }
void GmSkillListResort(FrameId list, FrameId entry) { CtlCall(list, &CSkillList::Resort, entry); }

void CSkillList::OnCreate(FrameParam) {
    constexpr i32 STEP = 64;
    static const CtlViewPage GROUPS = {0, CtlFrameListProc};
    constexpr UiDropMenuIcon ICON = {UiCtlInstanceProc<CMenuIcon>, 0};
    const FrameId groups =
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_GROUPS, UiCtlViewProc, &GROUPS);
    FrameSubclass(groups, UiCtlPanelSkinProc);
    CtlViewSetLineStep(groups, STEP);
    CtlFrameListSetSortHandler(groups, IsGroupBehind);
    if (ConstSealedDeckIsMap(MissionCliGetMapId())) {
        ShowChoice(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_DECK, UiCtlDropMenuProc, &ICON),
                   DECKS, 0);
        HandleChild<MenuOpened>(CHILD_DECK, &CSkillList::OpenDecks);
        HandleChild(CHILD_DECK, &CSkillList::ChooseDeck);
    }
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_SORT, UiCtlDropMenuProc, &ICON);
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_VIEW, UiCtlDropMenuProc, &ICON);
    if (!IsPlain()) FrameCreate(Id(), 0, CHILD_CARD, GmSkillCardProc);
    FrameSetTextStyle(
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE, CHILD_TITLE, CtlTextProc),
        CONST_STYLE_HEADER_2);
    SetSort(PrefGetValue(PREF_VALUE_SKILL_LIST_SORT_METHOD));
    SetView(PrefGetValue(PREF_VALUE_SKILL_LIST_VIEW_MODE));

    HandleChild(CHILD_GROUPS, &CSkillList::OnGroup);
    HandleChild<MenuOpened>(CHILD_SORT, &CSkillList::OpenSorts);
    HandleChild(CHILD_SORT, &CSkillList::ChooseSort);
    HandleChild<MenuOpened>(CHILD_VIEW, &CSkillList::OpenViews);
    HandleChild(CHILD_VIEW, &CSkillList::ChooseView);
    HandleChild(CHILD_CARD, &CSkillList::ForwardDrag);
    Listen<ProfessionsChanged>(&CSkillList::OnProfessions);
    Listen<SkillGroupExpanded>(&CSkillList::OnExpanded);
    Listen<PrefMsgValue>(&CSkillList::OnValue);
}

// --- entries ------------------------------------------------------------------------------------------------

void CSkillList::Clear() {
    m_entries.clear();
    m_groups.clear();
    CtlFrameListClear(Child(CHILD_GROUPS));
    SelectFrame(FRAME_NONE);
}

void CSkillList::Add(const GmSkillEntry & entry) {
    if (!VERIFY(entry.skill)) return;
    m_entries.push_back({entry, CopiesOf(entry.skill)});
    Insert(m_entries.back());
}

void CSkillList::Remove(u32 skill) {
    const u32 copies = CopiesOf(skill);
    if (!copies) return;
    const Entry gone = {{skill}, copies - 1};
    std::erase_if(m_entries, [&](const Entry & one) { return CodeOf(one) == CodeOf(gone); });
    const u32 value = GmSkillGetGroup(m_sort, skill);
    Group & group = m_groups[value];
    const FrameId frame = FrameOf(skill, gone.copy);
    if (frame == m_selected) SelectFrame(FRAME_NONE);
    CtlFrameListRemoveItem(GmGroupGetList(group.frame), CodeOf(gone));
    if (--group.count) return Recount(&group);
    CtlFrameListRemoveItem(Child(CHILD_GROUPS), value);
    m_groups.erase(value);
}

void CSkillList::Insert(const Entry & entry) {
    Group & group = GroupFor(entry.entry.skill);
    const GmSkillListEntry made = {entry.entry, Id(), m_agent, m_view};
    CtlFrameListAddItem(GmGroupGetList(group.frame), 0, CodeOf(entry), GmSkillEntryProc, &made);
    ++group.count;
    Recount(&group);
}

Group & CSkillList::GroupFor(u32 skill) {
    Group & group = m_groups[GmSkillGetGroup(m_sort, skill)];
    if (group.frame) return group;
    const GmSkillGroup what = GmSkillDescribeGroup(m_sort, skill, m_agent);
    const GmGroup made = {what.name, GmSkillGroupIsOpen(m_agent, m_kind, m_sort, what.value), IsEntryBehind};
    group.frame = CtlFrameListAddItem(Child(CHILD_GROUPS), 0, what.value, GmGroupProc, &made);
    FrameSetUserData(group.frame, what.order);
    CtlFrameListResortItem(Child(CHILD_GROUPS), what.value);
    group.skill = skill;
    ApplyView(GmGroupGetList(group.frame));
    return group;
}

void CSkillList::ShowCounts() {
    constexpr TextId TEXT_GROUP{59833};  // %str1% its name, %num1% how many
    for (auto & [value, group] : m_groups) {
        if (std::exchange(group.isCountShown, true)) continue;
        const CodedChar * name = GmSkillDescribeGroup(m_sort, group.skill, m_agent).name;
        GmGroupSetName(group.frame, TextEncode(TEXT_GROUP, {{TEXT_CODED1, name}, {TEXT_NUM1, group.count}}));
    }
}

FrameId CSkillList::FrameOf(u32 skill, u32 copy) const {
    const auto group = m_groups.find(GmSkillGetGroup(m_sort, skill));
    if (!skill || group == m_groups.end()) return FRAME_NONE;
    return CtlFrameListGetItemFrameId(GmGroupGetList(group->second.frame), CodeOf({{skill}, copy}));
}

void CSkillList::SelectFrame(FrameId entry) {
    const FrameId before = std::exchange(m_selected, entry);
    if (before == entry || IsPlain()) return;
    if (FrameIsValid(before)) GmSkillEntrySetSelected(before, false);
    if (entry) GmSkillEntrySetSelected(entry, true);
    const GmSkillEntry selected = entry ? GmSkillEntryGet(entry) : GmSkillEntry();
    GmSkillCardSetEntry(Child(CHILD_CARD), selected);
    Notify(ListSelected{selected.skill});
}

// The entries have their places: what was chosen for the player comes into view.
void CSkillList::OnBeforeRender(const FrameMsgBeforeRender &) {
    const auto group = m_selected ? m_groups.find(GmSkillGetGroup(m_sort, GmSkillEntryGet(m_selected).skill))
                                  : m_groups.end();
    const bool isSeen = group != m_groups.end() && GmGroupIsOpen(group->second.frame);
    const Coord2f size = isSeen ? FrameGetGeometry(m_selected).size : Coord2f{0, 0};
    if (isSeen && size.y <= 0) return;  // not yet: the list is not shown
    FrameUnsubscribe<FrameMsgBeforeRender>(Id());
    const FrameId view = Child(CHILD_GROUPS);
    if (isSeen)
        CtlViewMakeVisible(
            view, MathRectFromPosSize(FrameMapPoint(m_selected, {0, 0}, CtlViewGetPage(view)), size));
}

void CSkillList::Regroup() {
    const u32 selected = m_selected ? GmSkillEntryGet(m_selected).skill : 0;
    m_selected = FRAME_NONE;
    m_groups.clear();
    CtlFrameListClear(Child(CHILD_GROUPS));
    for (const Entry & entry : m_entries) Insert(entry);
    SelectFrame(FrameOf(selected, 0));
    FrameSubscribe<FrameMsgBeforeRender>(Id());
}

// --- groups ---------------------------------------------------------------------------------------------------

void CSkillList::ShowOpen() {
    for (const auto & [value, group] : m_groups) {
        const bool isOpen = GmSkillGroupIsOpen(m_agent, m_kind, m_sort, value);
        if (GmGroupIsOpen(group.frame) != isOpen) GmGroupSetOpen(group.frame, isOpen);
    }
}

void CSkillList::OnExpanded(const SkillGroupExpanded & event) {
    const auto group = m_groups.find(event.group);
    if (event.agent != m_agent || event.kind != m_kind || event.sort != m_sort || group == m_groups.end())
        return;
    if (GmGroupIsOpen(group->second.frame) != event.isExpanded)
        GmGroupSetOpen(group->second.frame, event.isExpanded);
}

void CSkillList::OnGroup(const ItemNotified & group) {
    if (group.what.Is<TextDecoded>()) CtlFrameListResortItem(Child(CHILD_GROUPS), group.item);
    if (const auto * opened = group.what.As<GroupOpened>())
        GmSkillGroupSetOpen(m_agent, m_kind, m_sort, group.item, opened->isOpen);
}

void CSkillList::SetAgent(u32 agent) {
    if (!CtlSetIfChanged(&m_agent, agent)) return;
    CtlViewSetScrollPosV(Child(CHILD_GROUPS), 0);
    if (!IsPlain()) GmSkillCardSetAgent(Child(CHILD_CARD), m_agent);
    if (m_sort == GM_SKILL_SORT_PROFESSION) return Regroup();
    for (const Entry & entry : m_entries)
        GmSkillEntrySetAgent(FrameOf(entry.entry.skill, entry.copy), m_agent);
    ShowOpen();
}

// --- as the player likes it -----------------------------------------------------------------------------------

void CSkillList::SetSort(u32 sort) {
    const GmSkillSort now = sort < GM_SKILL_SORTS ? static_cast<GmSkillSort>(sort) : GM_SKILL_SORT_ATTRIBUTE;
    if (m_sort == now) return;
    m_sort = now;
    ShowChoice(Child(CHILD_SORT), SORTS, now);
    Regroup();
}

void CSkillList::SetView(u32 view) {
    const GmSkillView now = view < GM_SKILL_VIEWS ? static_cast<GmSkillView>(view) : GM_SKILL_VIEW_ROWS;
    if (m_view == now) return;
    m_view = now;
    ShowChoice(Child(CHILD_VIEW), VIEWS, now);
    for (const Entry & entry : m_entries) GmSkillEntrySetView(FrameOf(entry.entry.skill, entry.copy), now);
    for (const auto & [value, group] : m_groups) ApplyView(GmGroupGetList(group.frame));
}

void CSkillList::ApplyView(FrameId list) {
    const bool isGrid = m_view != GM_SKILL_VIEW_ROWS;
    CtlFrameListSetLayoutHandler(list, isGrid ? PlaceGrid : nullptr);
    CtlFrameListSetMeasureHandler(list, isGrid ? MeasureGrid : nullptr);
    FrameRelayout(list);
}

void CSkillList::ChooseDeck(const MenuChosen & menu) {
    SealedDeckChosen chosen = {
        PrefGetValue(PREF_VALUE_SEALED_SEED), PrefGetValue(PREF_VALUE_SEALED_COUNT), {}, menu.value != 0};
    for (u32 i = 0; i < ArrayLength(chosen.choices); ++i)
        chosen.choices[i] = PrefGetFlag(PrefFlagNth(PREF_FLAG_SEALED_C0, i));
    ShowChoice(Child(CHILD_DECK), DECKS, static_cast<u32>(menu.value));
    FrameBroadcast(chosen);
}

// The menus in the upper right corner, the title beside them; the card below, where it leaves enough of the list.
void CSkillList::OnSize(const FrameMsgSize & msg) {
    constexpr f32 CARD = 145, LEAST_LIST = 60, GAP = 3, TITLE_BELOW = 4;
    ShowCounts();
    if (msg.size.x <= 0 || msg.size.y <= 0) return;
    GmDockLayout head(msg);
    f32 height = 0;
    for (const u32 menu : {CHILD_VIEW, CHILD_SORT, CHILD_DECK})
        if (const FrameId frame = Child(menu)) {
            head.Add(frame, GM_DOCK_RIGHT_TOP);
            height = std::max(height, FrameCalcSize(frame, {0, 0}).y);
        }
    head.AddSpace(TITLE_BELOW, FRAME_MARGIN_TOP);
    head.Add(Child(CHILD_TITLE), FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP);
    const f32 title = TITLE_BELOW + FrameCalcSize(Child(CHILD_TITLE), {0, 0}).y;

    GmDockLayout place(msg);
    place.AddSpace(std::max(height + 2, title), FRAME_MARGIN_TOP);
    if (const FrameId card = Child(CHILD_CARD)) {
        const bool isShown = place.Free().y1 - place.Free().y0 >= CARD + GAP + LEAST_LIST;
        FrameShow(card, isShown);
        place.Add(card, GM_DOCK_BOTTOM_ROW, GmDockLayout::Height(CARD));
        if (isShown) place.AddSpace(GAP, FRAME_MARGIN_BOTTOM);
    }
    place.Add(Child(CHILD_GROUPS), GM_DOCK_FILL);
}
