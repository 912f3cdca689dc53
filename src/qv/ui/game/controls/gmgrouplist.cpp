/*
 * Keeps items in collapsible groups with one selection across them. An outer list holds the
 * groups, and each group has an inner list with its items. A row's notification travels from the
 * inner list through the group to CGroupList, which turns it into a notification for the whole
 * list. As an inner list knows only its own selection, CGroupList remembers which group holds the
 * current one and clears it when another group takes over. Functions that take an item code search
 * the groups for it, and adding, removing or hiding items also creates, removes or hides their
 * group.
 */
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/controls/uictlgroup.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include <utility>
#include <vector>

namespace {

enum ChildCode : u32 {
    CHILD_GROUPS
};

class CGroupList final : public UiCtlInstance {
public:
    u32 GetSelection() const { return m_selected; }
    void SelectItem(u32 code) {
        // While the flag is set, the inner list's report still updates m_selected through
        // SetSelected, but the parent hears nothing.
        m_isNotifySuppressed = true;
        // The group is forgotten before its list is cleared. OnRowNotified then accepts the
        // ListDeselected that follows and sets the selection to 0.
        if (!code)
            ClearSelection(std::exchange(m_selectedGroup, FRAME_NONE));
        else if (const FrameId group = GmGroupListGetGroup(Id(), GmGroupListGetItemGroup(Id(), code)))
            CtlFrameListSetSelection(GmGroupGetList(group), code);
        m_isNotifySuppressed = false;
    }

private:
    void OnCreate(FrameParam sort) override {
        constexpr CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
        const FrameId groups = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | CTLVIEW_STYLE_SCROLL_RIGHT,
                                           CHILD_GROUPS, UiCtlViewProc, &PAGE);
        if (!FrameTestStyles(Id(), GM_GROUP_LIST_NO_PANEL)) FrameSubclass(groups, UiCtlPanelSkinProc);
        if (const auto * proc = sort.As<CtlFrameListSortProc>()) CtlFrameListSetSortHandler(groups, *proc);
        // Two kinds of message arrive from the same child: ItemNotified concerns a group itself,
        // RowNotified a row inside a group.
        HandleChild(CHILD_GROUPS, &CGroupList::OnGroupNotified);
        HandleChild(CHILD_GROUPS, &CGroupList::OnRowNotified);
    }
    static void ClearSelection(FrameId group) {
        if (group && FrameIsValid(group)) CtlFrameListClearSelection(GmGroupGetList(group));
    }

    void OnGroupNotified(const ItemNotified & group) {
        if (const auto * opened = group.notification.As<GroupOpened>())
            Notify(ListGroupOpened{.group = group.item, .isOpen = opened->isOpen});
        // The name decides on the group's position.
        if (group.notification.Is<TextDecoded>()) CtlFrameListResortItem(Child(CHILD_GROUPS), group.item);
    }
    void OnRowNotified(const RowNotified & notified) {
        // the notification comes from the list inside the group
        const FrameId group = FrameGetParent(notified.notification.frame);
        if (notified.notification.Is<ListSelected>()) {
            // The new group is stored before the old one is cleared, so that the old group's
            // ListDeselected is recognised as outdated below. Moving from item 5 in one group to
            // item 9 in another thus reports 9 only, without a 0 in between.
            const FrameId previous = std::exchange(m_selectedGroup, group);
            if (previous != group) ClearSelection(previous);
            SetSelected(notified.row);
        } else if (notified.notification.Is<ListDeselected>()) {
            // A deselection in a group that no longer holds the selection must not reset the new
            // one.
            if (m_selectedGroup && m_selectedGroup != group) return;
            m_selectedGroup = FRAME_NONE;  // the group may be destroyed with its last item
            SetSelected(0);
        } else if (notified.notification.Is<ListActivated>()) {
            Forward(notified.notification);
        } else {
            Notify(notified);
        }
    }
    void SetSelected(u32 code) {
        // The exchange comes first, so m_selected is updated even if the notification is
        // suppressed. Selecting the same code again reports nothing, and neither does a list that
        // is being destroyed.
        if (std::exchange(m_selected, code) != code && !m_isNotifySuppressed && !FrameIsDestroying(Id()))
            Notify(ListSelected{code});
    }

    FrameId m_selectedGroup = FRAME_NONE;  // the group that contains the selected item
    u32 m_selected = 0;
    bool m_isNotifySuppressed = false;
};

FrameId GetGroups(FrameId list) { return FrameGetChild(list, CHILD_GROUPS); }

// Calls proc for the groups in list order until it returns false. The group list is looked up
// again at each step, and only the code of the current group is needed to find the next.
template <class Proc>
void ForEachGroup(FrameId list, Proc proc) {
    for (CtlFrameListItem group = CtlFrameListGetItem(GetGroups(list), CTLFRAMELIST_FIRST); group.frame;) {
        // found first, because proc may remove the group
        const CtlFrameListItem next = CtlFrameListGetItem(GetGroups(list), CTLFRAMELIST_AFTER, group.code);
        if (!proc(group)) return;
        group = next;
    }
}
CtlFrameListItem FindGroupOfItem(FrameId list, u32 code) {
    CtlFrameListItem result;
    // Searches group by group and stops at the first match, which is why an item code must not
    // occur in two groups. If none matches, the result's frame stays empty, and callers test for
    // that.
    ForEachGroup(list, [&](const CtlFrameListItem & group) {
        if (CtlFrameListGetItemFrameId(GmGroupGetList(group.frame), code)) result = group;
        return !result.frame;  // continues until the item is found
    });
    return result;
}
void UpdateGroupVisibility(const CtlFrameListItem & group) {
    // Looks for a shown item in the inner list, so a group whose items are all filtered out
    // disappears together with its header.
    const bool hasVisibleItem =
        CtlFrameListGetShownItem(GmGroupGetList(group.frame), CTLFRAMELIST_FIRST).frame;
    FrameShow(group.frame, hasVisibleItem);
}

}  // namespace

void GmGroupListProc(const FrameMsg & msg) { UiCtlInstanceProc<CGroupList>(msg); }

FrameId GmGroupListAddItem(FrameId list, const GmGroupDesc & group, u32 code, FrameProc proc,
                           FrameParam param) {
    FrameId groupFrame = GmGroupListGetGroup(list, group.code);
    GmGroup groupParams = group.params;
    // Replaces the caller's listProc, since the selection across groups depends on the
    // notifications of a selectable list.
    groupParams.listProc = CtlFrameListSelProc;
    const u32 styles = FrameTestStyles(list, GM_GROUP_LIST_INDENTED) ? 0 : GM_GROUP_NO_INDENT;
    // The group's parameters matter only on creation; for an existing group the name, open state
    // and sort order passed here are ignored.
    if (!groupFrame)
        groupFrame = CtlFrameListAddItem(GetGroups(list), styles, group.code, GmGroupProc, &groupParams);
    const FrameId item = CtlFrameListAddItem(GmGroupGetList(groupFrame), FRAME_STYLE_NONE, code, proc, param);
    // The group may have been hidden because all its earlier items were hidden.
    FrameShow(groupFrame, true);
    return item;
}
void GmGroupListRemoveItem(FrameId list, u32 code) {
    const CtlFrameListItem group = FindGroupOfItem(list, code);
    if (!group.frame) return;
    CtlFrameListRemoveItem(GmGroupGetList(group.frame), code);
    // Removing the item can deselect it and notify the owner, whose handler may change the list,
    // so the group is checked before it is used again.
    if (!FrameIsValid(group.frame)) return;
    if (CtlFrameListIsEmpty(GmGroupGetList(group.frame)))
        CtlFrameListRemoveItem(GetGroups(list), group.code);
    else
        UpdateGroupVisibility(group);
}
void GmGroupListClear(FrameId list) {
    // With the selection already 0, deselections reported while the groups are being removed
    // change nothing and do not reach the parent.
    GmGroupListSelect(list, 0);
    CtlFrameListClear(GetGroups(list));
}
void GmGroupListShowItem(FrameId list, u32 code, bool isShown) {
    const CtlFrameListItem group = FindGroupOfItem(list, code);
    if (!group.frame) return;
    CtlFrameListShowItem(GmGroupGetList(group.frame), code, isShown);
    UpdateGroupVisibility(group);
}
void GmGroupListResortItem(FrameId list, u32 code) {
    const CtlFrameListItem group = FindGroupOfItem(list, code);
    if (group.frame) CtlFrameListResortItem(GmGroupGetList(group.frame), code);
}

FrameId GmGroupListGetItem(FrameId list, u32 code) {
    const CtlFrameListItem group = FindGroupOfItem(list, code);
    return group.frame ? CtlFrameListGetItemFrameId(GmGroupGetList(group.frame), code) : FRAME_NONE;
}
FrameId GmGroupListGetGroup(FrameId list, u32 group) {
    return CtlFrameListGetItemFrameId(GetGroups(list), group);
}
u32 GmGroupListGetItemGroup(FrameId list, u32 code) { return FindGroupOfItem(list, code).code; }
void GmGroupListForEach(FrameId list, void (*proc)(u32 group, u32 code, FrameId item, void * param),
                        void * param) {
    ForEachGroup(list, [&](const CtlFrameListItem & group) {
        const FrameId items = GmGroupGetList(group.frame);
        for (CtlFrameListItem item = CtlFrameListGetItem(items, CTLFRAMELIST_FIRST); item.frame;
             item = CtlFrameListGetItem(items, CTLFRAMELIST_AFTER, item.code))
            proc(group.code, item.code, item.frame, param);
        return true;  // continues with the next group
    });
}

u32 GmGroupListGetSelection(FrameId list) { return CtlCall(list, &CGroupList::GetSelection); }
void GmGroupListSelect(FrameId list, u32 code) { CtlCall(list, &CGroupList::SelectItem, code); }
void GmGroupListSelectFirst(FrameId list) {
    CtlFrameListItem first;
    ForEachGroup(list, [&](const CtlFrameListItem & group) {
        // Hidden groups are skipped, so the result is the topmost item that the current filter
        // leaves.
        if (FrameIsShown(group.frame))
            first = CtlFrameListGetShownItem(GmGroupGetList(group.frame), CTLFRAMELIST_FIRST);
        return !first.frame;  // continues until an item is found
    });
    GmGroupListSelect(list, first.code);
}
