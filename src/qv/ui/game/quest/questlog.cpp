// The character's quests, and what the mission at hand asks for. What the player chooses in the list becomes the active
// quest, which the maps point to.
#include "qv/ui/game/quest/questlog.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcliquest.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/uimessage.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

namespace {

// What can be chosen: the mission's objectives, or a quest.
using Entry = u32;
constexpr Entry ENTRY_MISSION = 0, ENTRY_NONE = ~0u;
constexpr Entry EntryOf(u32 quest) { return quest + 1; }
constexpr u32 QuestOf(Entry entry) { return entry - 1; }

QuestInfo InfoOf(Entry entry) {
    QuestInfo info = {nullptr, nullptr, QUEST_IS_MAP_BOUND};
    if (entry != ENTRY_MISSION) CharCliQuestGetInfo(QuestOf(entry), &info);
    return info;
}

// --- Groups: one for this map, one for the story, and one a category. They stay as the player left them.

enum GroupOrder : u32 {
    GROUP_OF_MAP,
    GROUP_OF_STORY,
    GROUP_OF_LAND,
    GROUP_OTHER,
};
struct Group {
    std::u16string title;  // coded
    GroupOrder order;
    bool isOpen = true;
};
std::vector<Group> s_groups;  // a group's place in it is its code

u32 GroupOf(Entry entry) {
    constexpr TextId TEXT_OF_MAP{1123}, TEXT_OF_STORY{1124}, TEXT_OF_LAND{71288}, TEXT_OTHER{1125};  // %str1%
    const QuestInfo info = InfoOf(entry);
    const CodedChar * title;
    GroupOrder order;
    if (info.flags & QUEST_IS_MAP_BOUND) {
        order = GROUP_OF_MAP;
        const TextId map = ConstMissionGet(MissionCliGetMapId()).nameText;
        title = TextEncode(TEXT_OF_MAP, {{TEXT_CODED1, TextEncode(map)}});
    } else if (info.flags & QUEST_IS_STORY) {
        order = GROUP_OF_STORY;
        title = TextEncode(TEXT_OF_STORY);
    } else {
        order = info.flags & QUEST_IS_REGIONAL ? GROUP_OF_LAND : GROUP_OTHER;
        title =
            TextEncode(order == GROUP_OF_LAND ? TEXT_OF_LAND : TEXT_OTHER, {{TEXT_CODED1, info.category}});
    }
    const std::u16string key(reinterpret_cast<const char16_t *>(title));
    const auto found = std::find_if(s_groups.begin(), s_groups.end(),
                                    [&](const Group & group) { return group.title == key; });
    const u32 code = static_cast<u32>(found - s_groups.begin());
    constexpr u32 MOST = 4096;  // more names than there are places and lands: the rest share a group
    if (code == MOST) return MOST - 1;
    if (found == s_groups.end()) s_groups.push_back({key, order});
    return code;
}

bool SortGroups(FrameId a, FrameId b) {
    const GroupOrder first = s_groups[FrameGetChildId(a)].order, second = s_groups[FrameGetChildId(b)].order;
    return first != second ? first > second : std::u16string_view(GmGroupGetName(a)) > GmGroupGetName(b);
}

// --- Rows

class CQuestRow final : public GmRow {
    static constexpr u32 CHILD_NAME = 0;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_NAME, u"TxtName", CtlTextMlProc, TEXT_EMPTY, CTLTEXTML_STYLE_SINGLE_LINE}};

    void OnCreate(FrameParam) override {
        GmRow::OnCreate(nullptr);
        if (!CreateChildren(CHILDREN, u"GmQuestLog-Entry")) return;
        FrameIgnoreMouse(Child(CHILD_NAME));
        CtlTextMlSetColor(Child(CHILD_NAME), UI_OFF_WHITE);
        HandleChild<TextDecoded>(CHILD_NAME, &CQuestRow::OnNamed);
        Listen<QuestDone>(&CQuestRow::OnChanged<QuestDone>);
        Listen<QuestAdded>(&CQuestRow::OnChanged<QuestAdded>);
        ShowName();
    }
    void OnNamed() { Notify(TextDecoded{}); }
    template <class Changed>
    void OnChanged(const Changed & changed) {
        if (EntryOf(changed.marker.quest) == FrameGetChildId(Id())) ShowName();
    }
    void ShowName() {
        constexpr TextId TEXT_MISSION{1122}, TEXT_SUCCESS{1121};  // %str1% a quest
        const Entry entry = FrameGetChildId(Id());
        const QuestInfo info = InfoOf(entry);
        CtlTextMlSetCodedText(Child(CHILD_NAME), entry == ENTRY_MISSION ? TextEncode(TEXT_MISSION)
                                                 : info.flags & QUEST_IS_DONE
                                                     ? TextEncode(TEXT_SUCCESS, {{TEXT_CODED1, info.name}})
                                                     : info.name);
    }
    void OnSelected(bool isSelected) override {
        CtlTextMlSetColor(Child(CHILD_NAME), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }

public:
    static const char16_t * NameOf(FrameId row) {
        return CtlTextMlGetDecodedText(FrameGetChild(row, CHILD_NAME));
    }
};

bool SortRows(FrameId a, FrameId b) {
    const bool isGuideA = InfoOf(FrameGetChildId(a)).flags & QUEST_IS_GUIDE;
    const bool isGuideB = InfoOf(FrameGetChildId(b)).flags & QUEST_IS_GUIDE;
    return isGuideA != isGuideB ? isGuideB : std::u16string_view(CQuestRow::NameOf(a)) > CQuestRow::NameOf(b);
}

// --- The window

class CQuestLog final : public UiCtlInstance {
    enum : u32 {
        CHILD_ABANDON,
        CHILD_ASKS,
        CHILD_LIST,
        CHILD_LIST_LABEL,
        CHILD_PAGE_LABEL,
        CHILD_PAGE,
    };

    void OnCreate(FrameParam) override;
    void SelectFirst();
    void OnSize(const FrameMsgSize & msg) override;

    // The list
    FrameId ListOf(u32 group) const {
        const FrameId frame = CtlFrameListGetItemFrameId(Child(CHILD_LIST), group);
        return frame ? GmGroupGetList(frame) : FRAME_NONE;
    }
    u32 FindGroup(Entry entry) const;  // that it lies in; NO_GROUP
    void Add(Entry entry);
    void Remove(Entry entry);
    void Select(Entry entry);
    void OnGroup(const ItemNotified & notify);
    void OnEntry(const RowNotified & notify);
    void OnChosen(u32 group, Entry entry);

    // What is chosen
    void Show(Entry entry);
    void ShowAbandon();
    void OnAbandon();
    void OnYes() { CharCliQuestAbandon(static_cast<u32>(FrameGetUserData(Child(CHILD_ASKS)))); }

    void OnAdded(const QuestAdded & added);
    void OnRemoved(const QuestRemoved & removed);
    void OnActivated(const QuestActivated & activated) { Select(EntryOf(activated.marker.quest)); }
    void OnObjective();

    static constexpr u32 NO_GROUP = ~0u;
    Entry m_chosen = ENTRY_NONE;  // as the list has it
    Entry m_shown = ENTRY_NONE;
};

void CQuestLog::OnCreate(FrameParam) {
    constexpr TextId TEXT_ABANDON{1117}, TEXT_QUESTS{1120}, TEXT_DETAILS{1128};
    constexpr u32 PART = FRAME_STYLE_RELAYOUT_PARENT;
    static constexpr CtlViewPage LIST = {0, CtlFrameListProc};
    FrameCreate(Id(), PART | CTLBTN_STYLE_PLAIN | FRAME_STYLE_HIDDEN, CHILD_ABANDON, UiCtlBtnProc,
                TextEncode(TEXT_ABANDON));
    FrameCreate(Id(), PART, CHILD_LIST_LABEL, UiCtlLabelProc, TextEncode(TEXT_QUESTS));
    FrameCreate(Id(), PART, CHILD_PAGE_LABEL, UiCtlLabelProc, TextEncode(TEXT_DETAILS));
    const FrameId list = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &LIST);
    FrameSubclass(list, UiCtlPanelSkinProc);
    CtlFrameListSetSortHandler(list, SortGroups);
    FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_PAGE, UiCtlViewProc);

    HandleChild(CHILD_ABANDON, &CQuestLog::OnAbandon);
    HandleChild<DlgYes>(CHILD_ASKS, &CQuestLog::OnYes);
    HandleChild(CHILD_LIST, &CQuestLog::OnGroup);
    HandleChild(CHILD_LIST, &CQuestLog::OnEntry);
    u32 cursor = 0;
    for (i32 quest; (quest = CharCliQuestEnum(&cursor)) >= 0;) Add(EntryOf(static_cast<u32>(quest)));
    SelectFirst();
    Listen<QuestAdded>(&CQuestLog::OnAdded);
    Listen<QuestRemoved>(&CQuestLog::OnRemoved);
    Listen<QuestActivated>(&CQuestLog::OnActivated);
    Listen<ObjectiveAdded>(&CQuestLog::OnObjective);
}

// The active quest, unless it leads nowhere here and the mission has something to do.
void CQuestLog::SelectFirst() {
    u32 cursor = 0;
    QuestMarker active;
    const bool hasMission = CharCliObjectiveEnum(&cursor) >= 0, hasActive = CharCliQuestGetActive(&active);
    const bool isPlaceKnown = hasActive && (!std::isinf(active.point.x) || !std::isinf(active.point.y));
    if (hasMission) Add(ENTRY_MISSION);
    if (hasActive && (isPlaceKnown || !hasMission))
        Select(EntryOf(active.quest));
    else if (hasMission)
        Select(ENTRY_MISSION);
}

// --- the list

u32 CQuestLog::FindGroup(Entry entry) const {
    const FrameId list = Child(CHILD_LIST);
    for (CtlFrameListItem group = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); group.frame;
         group = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, group.code))
        if (CtlFrameListGetItemFrameId(GmGroupGetList(group.frame), entry)) return group.code;
    return NO_GROUP;
}

void CQuestLog::Add(Entry entry) {
    const u32 code = GroupOf(entry), before = FindGroup(entry);
    if (code == before) return;
    if (before != NO_GROUP) Remove(entry);  // its category has changed
    if (!ListOf(code)) {
        const std::u16string title = s_groups[code].title;
        const GmGroup group = {TextValidateCoded(title.c_str()), s_groups[code].isOpen, SortRows,
                               CtlFrameListSelProc};
        CtlFrameListAddItem(Child(CHILD_LIST), 0, code, GmGroupProc, &group);
    }
    CtlFrameListAddItem(ListOf(code), 0, entry, UiCtlInstanceProc<CQuestRow>);
}

void CQuestLog::Remove(Entry entry) {
    const u32 group = FindGroup(entry);
    if (group == NO_GROUP) return;
    CtlFrameListRemoveItem(ListOf(group), entry);
    if (CtlFrameListIsEmpty(ListOf(group))) CtlFrameListRemoveItem(Child(CHILD_LIST), group);
}

void CQuestLog::Select(Entry entry) {
    const u32 group = FindGroup(entry);
    if (group != NO_GROUP) CtlFrameListSetSelection(ListOf(group), entry);
}

void CQuestLog::OnGroup(const ItemNotified & notify) {
    if (FrameIsDestroying(Id())) return;
    if (const auto * opened = notify.what.As<GroupOpened>()) s_groups[notify.item].isOpen = opened->isOpen;
    if (notify.what.Is<TextDecoded>()) CtlFrameListResortItem(Child(CHILD_LIST), notify.item);
}

void CQuestLog::OnEntry(const RowNotified & notify) {
    if (FrameIsDestroying(Id())) return;
    if (notify.what.Is<ListSelected>()) {
        OnChosen(notify.group, notify.row);
    } else if (notify.what.Is<ListDeselected>()) {
        if (notify.row != m_chosen) return;
        m_chosen = ENTRY_NONE;
        Show(ENTRY_NONE);
    } else if (notify.what.Is<TextDecoded>() && ListOf(notify.group)) {
        CtlFrameListResortItem(ListOf(notify.group), notify.row);
    }
}

// One of all groups alone. The maps follow the player's choice, and this window's.
void CQuestLog::OnChosen(u32 group, Entry entry) {
    const Entry before = std::exchange(m_chosen, entry);
    const u32 other = before == ENTRY_NONE ? NO_GROUP : FindGroup(before);
    if (other != NO_GROUP && other != group) CtlFrameListClearSelection(ListOf(other));
    Show(entry);
    if (entry == ENTRY_MISSION) return CharCliQuestClearActive();
    QuestMarker active;
    if (!CharCliQuestGetActive(&active) || EntryOf(active.quest) != entry)
        CharCliQuestSetActive(QuestOf(entry));
}

// --- what is chosen

void CQuestLog::Show(Entry entry) {
    if (std::exchange(m_shown, entry) != entry) {
        const u32 quest = QuestOf(entry);
        if (entry == ENTRY_NONE)
            CtlViewSetPage(Child(CHILD_PAGE), 0, CtlDefProc);  // an empty one
        else
            CtlViewSetPage(Child(CHILD_PAGE), 0,
                           entry == ENTRY_MISSION ? QuestObjectivesPageProc : QuestPageProc, &quest);
    }
    ShowAbandon();
}

void CQuestLog::ShowAbandon() {
    constexpr TextId TEXT_NEVER{73947}, TEXT_IN_TOWNS{1119};
    const FrameId button = Child(CHILD_ABANDON);
    const bool isQuest = m_chosen != ENTRY_NONE && m_chosen != ENTRY_MISSION;
    const u32 flags = isQuest ? InfoOf(m_chosen).flags : 0;
    const bool isInTown = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    FrameShow(button, isQuest && !(flags & QUEST_IS_MAP_BOUND));
    FrameEnable(button, !(flags & QUEST_NOT_ABANDONABLE) && isInTown);
    if (!(flags & QUEST_NOT_ABANDONABLE) && isInTown) return FrameClearTip(button);
    UiTipSet(button, TextEncode(flags & QUEST_NOT_ABANDONABLE ? TEXT_NEVER : TEXT_IN_TOWNS));
    FrameSetTipPlacement(button, FRAME_TIP_RIGHT, FRAME_TIP_LEFT);
}

void CQuestLog::OnAbandon() {
    constexpr TextId TEXT_SURE{1118};
    if (m_chosen == ENTRY_NONE || m_chosen == ENTRY_MISSION) return;
    const FrameId box = UiMessageCreate(
        Id(), CHILD_ASKS, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION, TextEncode(TEXT_SURE));
    DlgMsgSetBtnText(box, DLGMSG_BTN_YES, TextEncode(TEXT_OK));
    DlgMsgSetBtnText(box, DLGMSG_BTN_NO, TextEncode(TEXT_CANCEL));
    FrameSetUserData(box, QuestOf(m_chosen));
}

// --- events

void CQuestLog::OnAdded(const QuestAdded & added) {
    const Entry entry = EntryOf(added.marker.quest);
    const bool isChosen =
        added.isNew || m_chosen == entry;  // it may leave its group, and with that the choice
    Add(entry);
    if (isChosen) Select(entry);
    ShowAbandon();
}

void CQuestLog::OnRemoved(const QuestRemoved & removed) {
    const FrameId box = Child(CHILD_ASKS);
    if (box && FrameGetUserData(box) == removed.quest) FrameDestroy(box);
    Remove(EntryOf(removed.quest));
}

void CQuestLog::OnObjective() {
    Add(ENTRY_MISSION);
    if (m_chosen == ENTRY_NONE) Select(ENTRY_MISSION);
}

// The list takes two fifths of what its label leaves, what is told of the chosen one the rest.
void CQuestLog::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 4, INSET = 2, SHARE = 0.4f;
    const Coord2f all = msg.size, button = FrameIsShown(Child(CHILD_ABANDON))
                                               ? FrameCalcSize(Child(CHILD_ABANDON), {0, 0})
                                               : Coord2f{0, 0};
    f32 label = FrameCalcSize(Child(CHILD_LIST_LABEL), {all.x, 0}).y, y = all.y - label;
    FrameSetRect(Child(CHILD_LIST_LABEL), {0, y}, {all.x, label});
    const f32 list = std::max(SHARE * (y - GAP), 1.0f);
    y -= GAP + list;
    FrameSetRect(Child(CHILD_LIST), {INSET, y}, {std::max(all.x - 2 * INSET, 1.0f), list});

    label = FrameCalcSize(Child(CHILD_PAGE_LABEL), {all.x, 0}).y;
    const f32 row = std::max(label, button.y);
    y -= GAP + row;
    FrameSetRect(Child(CHILD_PAGE_LABEL), {0, y + (row - label) / 2},
                 {std::max(all.x - button.x, 1.0f), label});
    if (button.x > 0)
        FrameSetRect(Child(CHILD_ABANDON), {all.x - button.x, y + (row - button.y) / 2}, button);
    FrameSetRect(Child(CHILD_PAGE), {0, 0}, {all.x, std::max(y - GAP, 1.0f)});
}

}  // namespace

void QuestLogProc(const FrameMsg & msg) { UiCtlInstanceProc<CQuestLog>(msg); }
