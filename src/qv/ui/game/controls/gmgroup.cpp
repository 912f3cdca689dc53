/*
 * Builds a collapsible group from a header and a list below it. Toggling the header shows or hides
 * the list, so the list's visibility is the open state that GmGroupIsOpen reads back.
 * Notifications of the header pass upwards as they are, while those of the rows are wrapped in
 * RowNotified, which adds the group's code and the row's code.
 */
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"

namespace {

enum Child : u32 {
    CHILD_HEADER,
    CHILD_LIST,
};

void SetListVisible(FrameId group, bool isShown) {
    FrameShow(GmGroupGetList(group), isShown);
    // OnLayout leaves out a hidden list, so the group must be laid out again for its height to
    // follow.
    FrameRelayout(group);
}

class CGroup final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<GmGroup>())) return;
        const GmGroup & group = *param.As<GmGroup>();
        const u32 headerStyle =
            FrameTestStyles(Id(), GM_GROUP_TOGGLE_BY_ARROW) ? UI_GROUP_TOGGLE_BY_ARROW : 0;
        const FrameId header = FrameCreate(Id(), FRAME_STYLE_SIZED | headerStyle, CHILD_HEADER,
                                           UiCtlGroupHeaderProc, group.name);
        const FrameId list = FrameCreate(Id(), FRAME_STYLE_SIZED | (group.isOpen ? 0 : FRAME_STYLE_HIDDEN),
                                         CHILD_LIST, group.listProc);
        // The header keeps its own open state for display; it must agree with the hidden style
        // given to the list above.
        UiCtlGroupHeaderSetOpen(header, group.isOpen);
        if (group.sortProc) CtlFrameListSetSortHandler(list, group.sortProc);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode == CHILD_HEADER) {
            if (const auto * opened = notify.As<GroupOpened>()) SetListVisible(Id(), opened->isOpen);
            return Forward(notify);
        }
        // The code under which the parent created this group; it tells the parent which group the
        // row belongs to.
        const u32 group = FrameGetChildId(Id());
        if (const auto * itemNotified = notify.As<ItemNotified>())
            Notify(RowNotified{group, itemNotified->item, itemNotified->notification});
        else if (const auto * selected = notify.As<ListSelected>())
            Notify(RowNotified{group, selected->item, notify});
        else if (const auto * deselected = notify.As<ListDeselected>())
            Notify(RowNotified{group, deselected->item, notify});
        else if (const auto * activated = notify.As<ListActivated>())
            Notify(RowNotified{group, activated->item, notify});
    }
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 INDENT = 10;
        layout.Add(Child(CHILD_HEADER), GM_DOCK_TOP_ROW);
        // A collapsed group takes up the header's row only.
        if (!FrameIsShown(Child(CHILD_LIST))) return;
        if (!FrameTestStyles(Id(), GM_GROUP_NO_INDENT)) layout.AddSpace(INDENT, FRAME_MARGIN_LEFT);
        layout.Add(Child(CHILD_LIST), GM_DOCK_TOP_ROW);
    }
};

}  // namespace

void GmGroupProc(const FrameMsg & msg) { UiCtlInstanceProc<CGroup>(msg); }
FrameId GmGroupGetList(FrameId group) { return FrameGetChild(group, CHILD_LIST); }
bool GmGroupIsOpen(FrameId group) { return FrameIsShown(GmGroupGetList(group)); }
const char16_t * GmGroupGetName(FrameId group) {
    return UiCtlGroupHeaderGetName(FrameGetChild(group, CHILD_HEADER));
}
void GmGroupSetName(FrameId group, const CodedChar * name) {
    UiCtlGroupHeaderSetName(FrameGetChild(group, CHILD_HEADER), name);
}
void GmGroupSetOpen(FrameId group, bool isOpen) {
    // Header and list are set together, because no GroupOpened is relied on here to carry the
    // change over to the list.
    UiCtlGroupHeaderSetOpen(FrameGetChild(group, CHILD_HEADER), isOpen);
    SetListVisible(group, isOpen);
}
