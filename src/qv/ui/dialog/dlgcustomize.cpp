// The visibility and placement of the game windows. While the page is open, each window is covered by a handle that
// moves and resizes it.
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlplace.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/dialog/dlgpages.h"
#include "qv/ui/game/view/gmview.h"
#include <algorithm>
#include <cstring>
#include <vector>

namespace {

bool IsSamePlacement(const PrefPlacement & a, const PrefPlacement & b) {
    // Compares the bytes, so a member added to the struct is included without a change here; any
    // padding counts as well.
    return !std::memcmp(&a, &b, sizeof a);
}

PrefPlacement GetPlacement(PrefWindow pref) {
    PrefPlacement placement;
    PrefGetWindow(pref, &placement);
    return placement;
}

// --- a check box per window; its child code is the window's preference

class CWindowList : public COptionPage {
public:
    void OnCreate(FrameParam createParam) override {
        // With another parameter the list stays empty and listens to nothing. The layout is used
        // only during this call and isn't kept.
        if (!VERIFY(createParam.Is<InterfaceLayout>())) return;
        const auto & layout = *createParam.As<InterfaceLayout>();
        for (u32 i = 0; i < layout.windowCount; ++i) AddCheckBox(layout.parent, layout.windows[i]);
        Listen<PrefMsgWindow>(&CWindowList::OnPlacementChanged);
        // The boxes are created without a text; this message gives them their names.
        Listen<UiPlacementShowHandles>(&CWindowList::UpdateNames);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        // A click changes only the preference. The box is set from the preference again in
        // OnPlacementChanged, so it also follows changes made elsewhere.
        if (const auto * checkBox = notify.As<BtnChecked>())
            PrefSetWindowVisible(static_cast<PrefWindow>(notify.childCode), checkBox->isChecked);
    }

private:
    void AddCheckBox(FrameId parent, const InterfaceWindow & window) {
        // Skips windows that don't exist under the parent or can't be hidden. The preference
        // serves as the child code, so a second window with the same one can't have a box.
        if (!FrameGetChild(parent, window.childCode) || window.isAlwaysShown || !VERIFY(!Child(window.pref)))
            return;
        const FrameId checkBox =
            FrameCreate(Id(), CHILD_STYLE | CTLBTN_STYLE_TOGGLE, window.pref, UiCtlBtnProc);
        CtlBtnSetChecked(checkBox, PrefGetWindowVisible(window.pref));
        // Records only the boxes really created, in the order in which BuildLayout lists them.
        m_checkBoxPrefs.push_back(window.pref);
    }
    // Called whenever the page is selected, because the language may have changed.
    void UpdateNames(const UiPlacementShowHandles &) {
        // Asks for the layout again instead of keeping a pointer from OnCreate. Without an answer
        // the loop doesn't run.
        const InterfaceLayout * layout = FrameQueryAll<InterfaceLayoutQuery>().layout;
        for (u32 i = 0; layout && i < layout->windowCount; ++i) {
            const FrameId checkBox = Child(layout->windows[i].pref);
            const FrameId window = FrameGetChild(layout->parent, layout->windows[i].childCode);
            // Windows without a box are passed over, and an empty title leaves the box's text as
            // it is.
            if (checkBox && window && *FrameGetTitle(window)) CtlBtnSetText(checkBox, FrameGetTitle(window));
        }
    }
    void OnPlacementChanged(const PrefMsgWindow & change) {
        // The change may concern a window that has no box.
        if (Child(change.pref)) CtlBtnSetChecked(Child(change.pref), PrefGetWindowVisible(change.pref));
    }
    void BuildLayout() override {
        constexpr f32 BOX_GAP = 2;
        m_layout.BeginColumn(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        for (const u32 checkBox : m_checkBoxPrefs) AddLine(checkBox, BOX_GAP);
        m_layout.End();
    }

    std::vector<u32> m_checkBoxPrefs;
};

// --- page

enum ChildCode : u32 {
    CHILD_DEFAULTS,
    CHILD_UNDO,
    CHILD_NOTE,
    CHILD_NOTE_2,
    CHILD_HEADER,
    CHILD_WINDOWS,
};

// Remembers the windows' placements when it opens. Its two buttons write only to the preferences,
// and the page learns of changes there through PrefMsgWindow, whether they come from a button, a
// handle or elsewhere.
class CCustomizePage : public UiCtlLayoutPanel {
public:
    void OnCreate(FrameParam) override;
    // The handles are children of the layout's parent and don't vanish with this page, so they
    // have to be told that it has closed.
    void OnDestroy() override { FrameBroadcast(UiPlacementEnd{}); }

private:
    struct ManagedWindow {
        PrefWindow pref;
        PrefPlacement previousPlacement;  // from before the page was opened
    };

    void BuildLayout();
    void CreateHandles(const InterfaceLayout & layout);
    void UpdateButtons();
    void OnPlacementChanged(const PrefMsgWindow &) { UpdateButtons(); }
    void RestoreDefaults() {
        // The remembered placements aren't touched, so undo still leads back to the state at
        // opening after a reset.
        for (auto window = m_managedWindows.rbegin(); window != m_managedWindows.rend(); ++window)
            PrefResetWindow(window->pref);
    }
    void RestorePreviousPlacements() {
        for (const ManagedWindow & window : m_managedWindows)
            PrefSetWindow(window.pref, window.previousPlacement);
    }

    // Filled once by CreateHandles, in the order of the layout.
    std::vector<ManagedWindow> m_managedWindows;
};

void CCustomizePage::OnCreate(FrameParam) {
    constexpr u32 BTN_STYLES = CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER;
    // Stands in if no frame answers the query: the page then opens without check boxes and
    // handles.
    const InterfaceLayout noWindows = {};
    const auto query = FrameQueryAll<InterfaceLayoutQuery>();
    const InterfaceLayout & layout = query.layout ? *query.layout : noWindows;
    // This and the layout are passed on by address, and the page description is a local, so the
    // children may read them only while they are created.
    const CtlViewPage windows = {
        .styles = FRAME_STYLE_NONE, .proc = UiCtlInstanceProc<CWindowList>, .param = &layout};
    const UiChild CHILDREN[] = {{CHILD_HEADER, nullptr, CtlTextProc, TextId{38704}},
                                {CHILD_NOTE, nullptr, CtlTextProc, TextId{758}},
                                {CHILD_NOTE_2, nullptr, CtlTextProc, TextId{760}},
                                {CHILD_DEFAULTS, nullptr, UiCtlBtnProc, TextId{41930}, BTN_STYLES},
                                {CHILD_UNDO, nullptr, UiCtlBtnProc, TextId{41982}, BTN_STYLES},
                                {.code = CHILD_WINDOWS,
                                 .proc = UiCtlViewProc,
                                 .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
                                 .param = &windows}};
    // After a failure the page has no handles and listens to nothing.
    if (!CreateChildren(CHILDREN)) return;
    FrameSubclass(Child(CHILD_WINDOWS), UiCtlPanelSkinProc);
    FrameSetTextStyle(Child(CHILD_HEADER), CONST_STYLE_HEADER_2);
    HandleChild(CHILD_DEFAULTS, &CCustomizePage::RestoreDefaults);
    HandleChild(CHILD_UNDO, &CCustomizePage::RestorePreviousPlacements);
    BuildLayout();
    // Must come before UpdateButtons, which looks through the list filled here; with an empty list
    // both buttons would be disabled.
    CreateHandles(layout);
    Listen<PrefMsgWindow>(&CCustomizePage::OnPlacementChanged);
    UpdateButtons();
}

void CCustomizePage::BuildLayout() {
    constexpr f32 GAP = 8, RIGHT_COLUMN_WIDTH = 210, BTN_WIDTH = 140;
    m_layout.BeginColumn().SetMargins({GAP, GAP, GAP, GAP});
    m_layout.AddFrame(CHILD_HEADER, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.bottom = GAP});
    m_layout.BeginRow();
    // The column of fixed width comes before the list, which fills the rest. On a page 600 wide,
    // the outer margins take 16, this column 210 and the list's right margin 16, which leaves 358
    // for the list.
    m_layout.BeginColumn(CTLLAYOUT_RIGHT, CTLLAYOUT_FILL_HEIGHT).SetExactSize({.x = RIGHT_COLUMN_WIDTH});
    for (const u32 child : {CHILD_NOTE, CHILD_NOTE_2})
        m_layout.AddFrame(child, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.bottom = 2 * GAP});
    for (const u32 child : {CHILD_DEFAULTS, CHILD_UNDO})
        m_layout.AddFrame(child, CTLLAYOUT_CENTRE, CTLLAYOUT_TOP)
            .SetMinSize({.x = BTN_WIDTH})
            .SetMargins({.bottom = GAP});
    // Ends the right column. The two calls after the list end the row and the outer column.
    m_layout.End();
    m_layout.AddFrame(CHILD_WINDOWS, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_FILL_HEIGHT)
        .SetMargins({.right = 2 * GAP});
    m_layout.End();
    m_layout.End();
}

void CCustomizePage::CreateHandles(const InterfaceLayout & layout) {
    for (u32 i = 0; i < layout.windowCount; ++i) {
        const InterfaceWindow & window = layout.windows[i];
        const UiPlacementParam handleParam = {window.childCode, window.pref};
        // The placement is saved before the handle exists, so no move by a handle can be in it.
        // Windows without a check box are included, so both buttons affect them too.
        m_managedWindows.push_back({window.pref, GetPlacement(window.pref)});
        // The handles take consecutive child codes: with a first code of 100, three windows use
        // 100 to 102. The parent must keep that range free for them.
        FrameCreate(layout.parent, FRAME_STYLE_HIDDEN, layout.firstDragHandle + i, UiCtlPlaceProc,
                    &handleParam);
    }
}

void CCustomizePage::UpdateButtons() {
    const auto IsNotDefault = [](const ManagedWindow & window) { return !PrefIsWindowDefault(window.pref); };
    const auto IsChanged = [](const ManagedWindow & window) {
        return !IsSamePlacement(window.previousPlacement, GetPlacement(window.pref));
    };
    // Both states are worked out from the current preferences rather than from a record of
    // changes, so undo is disabled again once a window is back in its exact old placement.
    FrameEnable(Child(CHILD_DEFAULTS),
                std::any_of(m_managedWindows.begin(), m_managedWindows.end(), IsNotDefault));
    FrameEnable(Child(CHILD_UNDO), std::any_of(m_managedWindows.begin(), m_managedWindows.end(), IsChanged));
}

}  // namespace

void DlgCustomizeProc(const FrameMsg & msg) { UiCtlInstanceProc<CCustomizePage>(msg); }
