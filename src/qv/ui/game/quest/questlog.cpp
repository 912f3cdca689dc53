// The quest log: the character's quests and the mission's objectives. The quest selected in the list becomes the
// active one, which the maps point to.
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

// A list entry: the mission's objectives, or a quest.
using Entry = u32;
// An entry is the quest number plus one, which leaves 0 free for the mission's objectives: quest 0
// is entry 1 and quest 41 is entry 42. Entries serve as item codes in the lists, so a row's child
// ID tells which quest it shows.
constexpr Entry ENTRY_MISSION = 0, ENTRY_NONE = ~0u;
constexpr Entry ToEntry(u32 quest) { return quest + 1; }
// Undoes ToEntry. For ENTRY_MISSION the subtraction wraps to 0xFFFFFFFF, so rule out the two
// special entries before using the result as a quest.
constexpr u32 ToQuest(Entry entry) { return entry - 1; }

QuestInfo GetQuestInfo(Entry entry) {
    // The mission entry keeps these defaults. Its map-bound flag is what puts the objectives in
    // the group of the current map.
    QuestInfo questInfo = {.category = nullptr, .name = nullptr, .flags = QUEST_IS_MAP_BOUND};
    if (entry != ENTRY_MISSION) CharCliQuestGetInfo(ToQuest(entry), &questInfo);
    return questInfo;
}

// --- groups: one for the current map, one for the storyline, and one per category. They outlive the window.

enum GroupOrder : u32 {
    // The values are sort ranks for IsGroupAfter, so the order of the enumerators is the order of
    // the groups in the window.
    GROUP_MAP,
    GROUP_STORY,
    GROUP_REGION,
    GROUP_OTHER,
};
struct Group {
    // Also the key by which GetOrCreateGroup finds the group. Comparing coded text means that the
    // lookup need not wait for decoding.
    std::u16string title;  // coded
    GroupOrder order;
    // Written by OnGroupNotified and read by AddEntry when the group's frame is created again, so
    // a closed group stays closed when the window is reopened.
    bool isOpen = true;
};
// Groups are added at the end and not erased here. Their indexes are item codes in the window's
// list, so removing or reordering elements would make open windows refer to the wrong group.
std::vector<Group> s_groups;  // indexed by group code

// Returns the index of the group that the entry belongs to now, judged by its current flags and
// category. The result can differ from the group that the entry is listed in, which is how
// AddEntry notices a move.
u32 GetOrCreateGroup(Entry entry) {
    // %str1%: the map or category
    constexpr TextId TEXT_MAP{1123}, TEXT_STORY{1124}, TEXT_REGION{71288}, TEXT_OTHER{1125};
    const QuestInfo questInfo = GetQuestInfo(entry);
    const CodedChar * title;
    GroupOrder order;
    // The map flag is tested first, so a quest that is both map-bound and part of the story goes
    // to the map's group.
    if (questInfo.flags & QUEST_IS_MAP_BOUND) {
        order = GROUP_MAP;
        // The map's name becomes part of the key, so the same entry gets a different group after
        // the character has moved to a map with another name.
        const TextId map = ConstMissionGet(MissionCliGetMapId()).nameText;
        title = TextEncode(TEXT_MAP, {{TEXT_CODED1, TextEncode(map)}});
    } else if (questInfo.flags & QUEST_IS_STORY) {
        order = GROUP_STORY;
        title = TextEncode(TEXT_STORY);
    } else {
        // Both kinds carry the category in the title, so two categories give two groups. The
        // regional flag changes the wording and the rank.
        order = questInfo.flags & QUEST_IS_REGIONAL ? GROUP_REGION : GROUP_OTHER;
        title =
            TextEncode(order == GROUP_REGION ? TEXT_REGION : TEXT_OTHER, {{TEXT_CODED1, questInfo.category}});
    }
    const std::u16string key(reinterpret_cast<const char16_t *>(title));
    const auto existingGroup = std::find_if(s_groups.begin(), s_groups.end(),
                                            [&](const Group & group) { return group.title == key; });
    // Without a match this is the size of the table, which is also the index that push_back is
    // about to fill: with three groups, a new one gets code 3.
    const u32 groupCode = static_cast<u32>(existingGroup - s_groups.begin());
    constexpr u32 MAX_GROUPS = 4096;  // Limits memory: further groups share the last one.
    // A match has an index of at most 4095, so 4096 means a full table without a match. This must
    // come before push_back, or the table would grow past the limit.
    if (groupCode == MAX_GROUPS) return MAX_GROUPS - 1;
    if (existingGroup == s_groups.end()) s_groups.push_back({key, order});
    return groupCode;
}

// Tells whether a belongs below b: first by rank, then by name. A name can still be undecoded when
// its group is added, so OnGroupNotified sorts the group again later.
bool IsGroupAfter(FrameId a, FrameId b) {
    const GroupOrder orderA = s_groups[FrameGetChildId(a)].order, orderB = s_groups[FrameGetChildId(b)].order;
    return orderA != orderB ? orderA > orderB : std::u16string_view(GmGroupGetName(a)) > GmGroupGetName(b);
}

// --- rows

class CQuestRow final : public GmRow {
    static constexpr u32 CHILD_NAME = 0;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_NAME, u"TxtName", CtlTextMlProc, TEXT_EMPTY, CTLTEXTML_STYLE_SINGLE_LINE}};

    void OnCreate(FrameParam) override {
        GmRow::OnCreate(nullptr);
        if (!CreateChildren(CHILDREN, u"GmQuestLog-Entry")) return;
        // The row is what gets selected, so its text must not take the mouse input.
        FrameIgnoreMouse(Child(CHILD_NAME));
        CtlTextMlSetColor(Child(CHILD_NAME), UI_OFF_WHITE);
        // The row passes the event up, and OnEntryNotified then sorts it again under its decoded
        // name.
        HandleChild<TextDecoded>(CHILD_NAME, &CQuestRow::OnNameDecoded);
        // One template serves both events because each carries the quest in its marker. Either can
        // change the name shown, as a finished quest has its own wording.
        Listen<QuestDone>(&CQuestRow::OnQuestChanged<QuestDone>);
        Listen<QuestAdded>(&CQuestRow::OnQuestChanged<QuestAdded>);
        RefreshName();
    }
    void OnNameDecoded() { Notify(TextDecoded{}); }
    template <class Changed>
    void OnQuestChanged(const Changed & changed) {
        if (ToEntry(changed.marker.quest) == FrameGetChildId(Id())) RefreshName();
    }
    void RefreshName() {
        constexpr TextId TEXT_MISSION_OBJECTIVES{1122}, TEXT_QUEST_DONE{1121};  // %str1%: the quest
        const Entry entry = FrameGetChildId(Id());
        const QuestInfo questInfo = GetQuestInfo(entry);
        // The mission entry has to be told apart first, since its QuestInfo has no name. A
        // finished quest's name is set inside another text, and other names are shown as they are.
        CtlTextMlSetCodedText(Child(CHILD_NAME),
                              entry == ENTRY_MISSION ? TextEncode(TEXT_MISSION_OBJECTIVES)
                              : questInfo.flags & QUEST_IS_DONE
                                  ? TextEncode(TEXT_QUEST_DONE, {{TEXT_CODED1, questInfo.name}})
                                  : questInfo.name);
    }
    void OnSelected(bool isSelected) override {
        CtlTextMlSetColor(Child(CHILD_NAME), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }

public:
    static const char16_t * GetName(FrameId row) {
        return CtlTextMlGetDecodedText(FrameGetChild(row, CHILD_NAME));
    }
};

// Guide quests come first, then names in order. If a is an ordinary quest and b a guide, the flags
// differ and the result is isGuideB, true, so a goes below b. The mission entry has no guide flag
// and is sorted by name among the ordinary quests.
bool IsQuestAfter(FrameId a, FrameId b) {
    const bool isGuideA = GetQuestInfo(FrameGetChildId(a)).flags & QUEST_IS_GUIDE;
    const bool isGuideB = GetQuestInfo(FrameGetChildId(b)).flags & QUEST_IS_GUIDE;
    return isGuideA != isGuideB ? isGuideB
                                : std::u16string_view(CQuestRow::GetName(a)) > CQuestRow::GetName(b);
}

// --- window

class CQuestLog final : public UiCtlInstance {
    enum : u32 {
        CHILD_ABANDON,
        // Created on demand by ConfirmAbandon, so this child can be absent.
        CHILD_CONFIRM_ABANDON,
        CHILD_LIST,
        CHILD_LIST_LABEL,
        CHILD_PAGE_LABEL,
        CHILD_PAGE,
    };

    void OnCreate(FrameParam) override;
    void SelectInitialEntry();
    void OnSize(const FrameMsgSize & msg) override;

    // --- list
    FrameId FindGroupList(u32 group) const {
        // A group can be in s_groups without having a frame in this window, in which case the
        // result is FRAME_NONE.
        const FrameId frame = CtlFrameListGetItemFrameId(Child(CHILD_LIST), group);
        return frame ? GmGroupGetList(frame) : FRAME_NONE;
    }
    u32 FindGroup(Entry entry) const;  // NO_GROUP: not in the list
    void AddEntry(Entry entry);
    void RemoveEntry(Entry entry);
    void SelectEntry(Entry entry);
    void OnGroupNotified(const ItemNotified & notified);
    void OnEntryNotified(const RowNotified & notified);
    void OnSelected(u32 group, Entry entry);

    // --- selection
    void ShowDetails(Entry entry);
    void RefreshAbandonButton();
    void ConfirmAbandon();
    void AbandonQuest() {
        // The quest comes from the dialog and not from the selection, which may have changed while
        // the question was open.
        CharCliQuestAbandon(static_cast<u32>(FrameGetUserData(Child(CHILD_CONFIRM_ABANDON))));
    }

    void OnQuestAdded(const QuestAdded & added);
    void OnQuestRemoved(const QuestRemoved & removed);
    void OnQuestActivated(const QuestActivated & activated) { SelectEntry(ToEntry(activated.marker.quest)); }
    void OnObjectiveAdded();

    static constexpr u32 NO_GROUP = ~0u;
    // Set by OnSelected when a list reports a selection, not by SelectEntry. The abandon button
    // and its dialog depend on it.
    Entry m_selectedEntry = ENTRY_NONE;  // the selection in the list
    // The entry whose page is showing. It lets ShowDetails keep the page when the same entry is
    // selected again.
    Entry m_detailedEntry = ENTRY_NONE;
};

void CQuestLog::OnCreate(FrameParam) {
    constexpr TextId TEXT_ABANDON{1117}, TEXT_QUESTS{1120}, TEXT_DETAILS{1128};
    constexpr u32 RELAYOUT_STYLE = FRAME_STYLE_RELAYOUT_PARENT;
    static constexpr CtlViewPage LIST = {FRAME_STYLE_NONE, CtlFrameListProc};
    // Hidden until RefreshAbandonButton finds a quest that may show it. The relayout style makes
    // the window arrange itself again when the button appears or goes.
    FrameCreate(Id(), RELAYOUT_STYLE | CTLBTN_STYLE_PLAIN | FRAME_STYLE_HIDDEN, CHILD_ABANDON, UiCtlBtnProc,
                TextEncode(TEXT_ABANDON));
    FrameCreate(Id(), RELAYOUT_STYLE, CHILD_LIST_LABEL, UiCtlLabelProc, TextEncode(TEXT_QUESTS));
    FrameCreate(Id(), RELAYOUT_STYLE, CHILD_PAGE_LABEL, UiCtlLabelProc, TextEncode(TEXT_DETAILS));
    const FrameId list = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &LIST);
    FrameSubclass(list, UiCtlPanelSkinProc);
    CtlFrameListSetSortHandler(list, IsGroupAfter);
    FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_PAGE, UiCtlViewProc);

    // The handlers must be in place before the entries are added and selected below, because the
    // details and the active quest are set in response to the lists' notifications.
    HandleChild(CHILD_ABANDON, &CQuestLog::ConfirmAbandon);
    HandleChild<DlgYes>(CHILD_CONFIRM_ABANDON, &CQuestLog::AbandonQuest);
    HandleChild(CHILD_LIST, &CQuestLog::OnGroupNotified);
    HandleChild(CHILD_LIST, &CQuestLog::OnEntryNotified);
    u32 cursor = 0;
    // Quest 0 is valid, so a negative number marks the end.
    for (i32 quest; (quest = CharCliQuestEnum(&cursor)) >= 0;) AddEntry(ToEntry(static_cast<u32>(quest)));
    // Needs the filled list, since SelectEntry does nothing for an entry that is not there.
    SelectInitialEntry();
    Listen<QuestAdded>(&CQuestLog::OnQuestAdded);
    Listen<QuestRemoved>(&CQuestLog::OnQuestRemoved);
    Listen<QuestActivated>(&CQuestLog::OnQuestActivated);
    Listen<ObjectiveAdded>(&CQuestLog::OnObjectiveAdded);
}

// Selects the active quest. If the mission has objectives, they come first unless the quest has a known location.
void CQuestLog::SelectInitialEntry() {
    u32 cursor = 0;
    QuestMarker activeMarker;
    const bool hasMission = CharCliObjectiveEnum(&cursor) >= 0,
               hasActiveQuest = CharCliQuestGetActive(&activeMarker);
    // An unknown location has both coordinates infinite. One finite coordinate is enough to count
    // as known.
    const bool isLocationKnown =
        hasActiveQuest && (!std::isinf(activeMarker.point.x) || !std::isinf(activeMarker.point.y));
    if (hasMission) AddEntry(ENTRY_MISSION);
    // With objectives and an active quest of unknown location, the mission is selected, and
    // OnSelected then clears the active quest. With neither a mission nor an active quest, nothing
    // is selected.
    if (hasActiveQuest && (isLocationKnown || !hasMission))
        SelectEntry(ToEntry(activeMarker.quest));
    else if (hasMission)
        SelectEntry(ENTRY_MISSION);
}

// --- list

u32 CQuestLog::FindGroup(Entry entry) const {
    // Searches the lists themselves instead of asking GetOrCreateGroup, because the entry may
    // still be listed under a group that it no longer belongs to.
    const FrameId list = Child(CHILD_LIST);
    for (CtlFrameListItem group = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); group.frame;
         group = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, group.code))
        if (CtlFrameListGetItemFrameId(GmGroupGetList(group.frame), entry)) return group.code;
    return NO_GROUP;
}

// Can be called again for a listed entry: it does nothing if the group is still right, and
// otherwise moves the entry. Creates the group's frame if this is its first entry in the window.
void CQuestLog::AddEntry(Entry entry) {
    const u32 groupCode = GetOrCreateGroup(entry), previousGroup = FindGroup(entry);
    if (groupCode == previousGroup) return;
    // The old row must go first. Otherwise the entry would be in two groups, and FindGroup would
    // find just one of them.
    if (previousGroup != NO_GROUP) RemoveEntry(entry);  // Its category has changed.
    if (!FindGroupList(groupCode)) {
        // A copy, so the characters stay put during the creation of the frame even if s_groups
        // grows and moves its elements.
        const std::u16string title = s_groups[groupCode].title;
        const GmGroup group = {.name = TextValidateCoded(title.c_str()),
                               .isOpen = s_groups[groupCode].isOpen,
                               .sortProc = IsQuestAfter,
                               .listProc = CtlFrameListSelProc};
        CtlFrameListAddItem(Child(CHILD_LIST), FRAME_STYLE_NONE, groupCode, GmGroupProc, &group);
    }
    CtlFrameListAddItem(FindGroupList(groupCode), FRAME_STYLE_NONE, entry, UiCtlInstanceProc<CQuestRow>);
}

void CQuestLog::RemoveEntry(Entry entry) {
    const u32 group = FindGroup(entry);
    if (group == NO_GROUP) return;
    CtlFrameListRemoveItem(FindGroupList(group), entry);
    // An emptied group leaves the window, but its element in s_groups stays and keeps the code and
    // the open state for its next entry.
    if (CtlFrameListIsEmpty(FindGroupList(group))) CtlFrameListRemoveItem(Child(CHILD_LIST), group);
}

// Changes the selection in the list and leaves the rest to OnSelected, which follows from the
// list's notification. An entry that is not listed is ignored.
void CQuestLog::SelectEntry(Entry entry) {
    const u32 group = FindGroup(entry);
    if (group != NO_GROUP) CtlFrameListSetSelection(FindGroupList(group), entry);
}

void CQuestLog::OnGroupNotified(const ItemNotified & notified) {
    // Children can still send notifications while the window is being destroyed. They must not
    // change the open state that outlives it.
    if (FrameIsDestroying(Id())) return;
    if (const auto * opened = notified.notification.As<GroupOpened>())
        s_groups[notified.item].isOpen = opened->isOpen;
    // IsGroupAfter compares decoded names, so the place found before decoding may be wrong.
    if (notified.notification.Is<TextDecoded>()) CtlFrameListResortItem(Child(CHILD_LIST), notified.item);
}

void CQuestLog::OnEntryNotified(const RowNotified & notified) {
    if (FrameIsDestroying(Id())) return;
    if (notified.notification.Is<ListSelected>()) {
        OnSelected(notified.group, notified.row);
    } else if (notified.notification.Is<ListDeselected>()) {
        // When the selection moves between groups, OnSelected has already stored the new entry
        // before the old list reports its loss. Going from entry 5 to entry 9, row 5 is deselected
        // while m_selectedEntry is 9, and the new details stay.
        if (notified.row != m_selectedEntry) return;
        m_selectedEntry = ENTRY_NONE;
        ShowDetails(ENTRY_NONE);
    } else if (notified.notification.Is<TextDecoded>() && FindGroupList(notified.group)) {
        CtlFrameListResortItem(FindGroupList(notified.group), notified.row);
    }
}

// Only one entry is selected across all groups. It also becomes the active quest.
void CQuestLog::OnSelected(u32 group, Entry entry) {
    // The new entry must be stored before the other list is cleared, because OnEntryNotified
    // compares against it.
    const Entry previous = std::exchange(m_selectedEntry, entry);
    const u32 previousGroup = previous == ENTRY_NONE ? NO_GROUP : FindGroup(previous);
    // Each group has a list with its own selection. If both entries share a list, clearing it
    // would drop the new selection too. An entry that has since been removed has no group and
    // needs no clearing.
    if (previousGroup != NO_GROUP && previousGroup != group)
        CtlFrameListClearSelection(FindGroupList(previousGroup));
    ShowDetails(entry);
    if (entry == ENTRY_MISSION) return CharCliQuestClearActive();
    QuestMarker activeMarker;
    // Setting the active quest just when it differs stops a loop: activation leads to
    // OnQuestActivated, which selects the entry and can bring control back here.
    if (!CharCliQuestGetActive(&activeMarker) || ToEntry(activeMarker.quest) != entry)
        CharCliQuestSetActive(ToQuest(entry));
}

// --- selection

void CQuestLog::ShowDetails(Entry entry) {
    if (std::exchange(m_detailedEntry, entry) != entry) {
        // The page gets a pointer to this local and must copy the number while it is created. For
        // the mission the number is meaningless, and the objectives page ignores it.
        const u32 quest = ToQuest(entry);
        if (entry == ENTRY_NONE)
            CtlViewSetPage(Child(CHILD_PAGE), FRAME_STYLE_NONE, CtlDefProc);
        else
            CtlViewSetPage(Child(CHILD_PAGE), FRAME_STYLE_NONE,
                           entry == ENTRY_MISSION ? QuestObjectivesPageProc : QuestPageProc, &quest);
    }
    // Runs even if the page stays. The button follows m_selectedEntry, so callers update that
    // before calling ShowDetails.
    RefreshAbandonButton();
}

void CQuestLog::RefreshAbandonButton() {
    constexpr TextId TEXT_NOT_ABANDONABLE{73947}, TEXT_ONLY_IN_OUTPOSTS{1119};
    const FrameId button = Child(CHILD_ABANDON);
    const bool isQuest = m_selectedEntry != ENTRY_NONE && m_selectedEntry != ENTRY_MISSION;
    // Neither special entry stands for a quest, so no flags are looked up for them.
    const u32 flags = isQuest ? GetQuestInfo(m_selectedEntry).flags : 0;
    const bool isInOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    FrameShow(button, isQuest && !(flags & QUEST_IS_MAP_BOUND));
    FrameEnable(button, !(flags & QUEST_NOT_ABANDONABLE) && isInOutpost);
    if (!(flags & QUEST_NOT_ABANDONABLE) && isInOutpost) return FrameClearTip(button);
    // A quest that cannot be abandoned gets that reason even outside an outpost, since travelling
    // to one would not help.
    UiTipSet(button,
             TextEncode(flags & QUEST_NOT_ABANDONABLE ? TEXT_NOT_ABANDONABLE : TEXT_ONLY_IN_OUTPOSTS));
    FrameSetTipPlacement(button, FRAME_TIP_RIGHT, FRAME_TIP_LEFT);
}

void CQuestLog::ConfirmAbandon() {
    constexpr TextId TEXT_CONFIRM{1118};
    if (m_selectedEntry == ENTRY_NONE || m_selectedEntry == ENTRY_MISSION) return;
    const FrameId dialog =
        UiMessageCreate(Id(), CHILD_CONFIRM_ABANDON,
                        DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION, TextEncode(TEXT_CONFIRM));
    DlgMsgSetBtnText(dialog, DLGMSG_BTN_YES, TextEncode(TEXT_OK));
    DlgMsgSetBtnText(dialog, DLGMSG_BTN_NO, TextEncode(TEXT_CANCEL));
    // Fixes the quest that the question is about. AbandonQuest and OnQuestRemoved read it back.
    FrameSetUserData(dialog, ToQuest(m_selectedEntry));
}

// --- events

void CQuestLog::OnQuestAdded(const QuestAdded & added) {
    const Entry entry = ToEntry(added.marker.quest);
    // Adding the entry may move it to another group, which deselects it.
    const bool isSelected = added.isNew || m_selectedEntry == entry;
    AddEntry(entry);
    // Also makes a new quest the active one, through OnSelected.
    if (isSelected) SelectEntry(entry);
    // The quest's flags may have changed without a move or a new selection, and then nothing else
    // would update the button.
    RefreshAbandonButton();
}

void CQuestLog::OnQuestRemoved(const QuestRemoved & removed) {
    const FrameId dialog = Child(CHILD_CONFIRM_ABANDON);
    // Closes the question if its quest is gone, so that a late Yes cannot abandon it. A dialog
    // about another quest stays open.
    if (dialog && FrameGetUserData(dialog) == removed.quest) FrameDestroy(dialog);
    RemoveEntry(ToEntry(removed.quest));
}

void CQuestLog::OnObjectiveAdded() {
    AddEntry(ENTRY_MISSION);
    // The objectives do not take the selection away from a quest.
    if (m_selectedEntry == ENTRY_NONE) SelectEntry(ENTRY_MISSION);
}

// Layout: the list takes two fifths of the height, the details the rest.
void CQuestLog::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 4, INSET = 2, LIST_FRACTION = 0.4f;
    // A hidden button counts as having no size, which gives the label beside it the full width.
    const Coord2f size = msg.size, buttonSize = FrameIsShown(Child(CHILD_ABANDON))
                                                    ? FrameCalcSize(Child(CHILD_ABANDON))
                                                    : Coord2f{0, 0};
    // The layout runs from the top down while y is measured from the bottom, so y is the lower
    // edge of what has been placed. With a height of 500 and labels of 20, y starts at 480 and the
    // list gets 0.4 * 476 = 190.4.
    f32 labelHeight = FrameCalcSize(Child(CHILD_LIST_LABEL), {size.x, 0}).y, y = size.y - labelHeight;
    FrameSetRect(Child(CHILD_LIST_LABEL), {0, y}, {size.x, labelHeight});
    const f32 listHeight = std::max(LIST_FRACTION * (y - GAP), 1.0f);
    y -= GAP + listHeight;
    FrameSetRect(Child(CHILD_LIST), {INSET, y}, {std::max(size.x - 2 * INSET, 1.0f), listHeight});

    labelHeight = FrameCalcSize(Child(CHILD_PAGE_LABEL), {size.x, 0}).y;
    // The label and button share a row as tall as the taller one and are centred in it: a label of
    // 20 beside a button of 24 is raised by 2.
    const f32 rowHeight = std::max(labelHeight, buttonSize.y);
    y -= GAP + rowHeight;
    FrameSetRect(Child(CHILD_PAGE_LABEL), {0, y + (rowHeight - labelHeight) / 2},
                 {std::max(size.x - buttonSize.x, 1.0f), labelHeight});
    if (buttonSize.x > 0)
        FrameSetRect(Child(CHILD_ABANDON), {size.x - buttonSize.x, y + (rowHeight - buttonSize.y) / 2},
                     buttonSize);
    // The page takes what is left below the row. The minimum of 1 here and above keeps sizes
    // positive in a very small window.
    FrameSetRect(Child(CHILD_PAGE), {0, 0}, {size.x, std::max(y - GAP, 1.0f)});
}

}  // namespace

void QuestLogProc(const FrameMsg & msg) { UiCtlInstanceProc<CQuestLog>(msg); }
