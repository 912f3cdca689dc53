#include "qv/ui/game/templates/tmplbrowser.h"
#include "engine/controls/ctltext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include <cmath>

constexpr TextId TEXT_UP{27}, TEXT_OPEN{59775}, TEXT_REFRESH{59046};

void CTmplBrowser::CreateBrowser(TemplateType type, TextId actionText) {
    constexpr u32 BUTTON_STYLES = CTLBTN_STYLE_PLAIN;
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_CLOSE, u"BtnClose", UiCtlBtnProc, TEXT_CANCEL, BUTTON_STYLES},
        {CHILD_ACTION, u"BtnAct", UiCtlBtnProc, actionText, BUTTON_STYLES},
        {CHILD_OPEN_FOLDER, u"BtnEnter", UiCtlBtnProc, TEXT_OPEN, BUTTON_STYLES | FRAME_STYLE_HIDDEN},
        {CHILD_REFRESH, u"BtnRefresh", UiCtlBtnProc, TEXT_REFRESH, BUTTON_STYLES},
    };
    if (!CreateChildren(children)) return;
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_LIST, TmplListProc, &type);
    HandleChild(CHILD_CLOSE, &CTmplBrowser::DestroyWindow);
    HandleChild(CHILD_ACTION, &CTmplBrowser::RunAction);
    HandleChild(CHILD_OPEN_FOLDER, &CTmplBrowser::OpenFolder);
    HandleChild(CHILD_REFRESH, &CTmplBrowser::ReloadTemplates);
    HandleChild<TmplListChanged>(CHILD_LIST, &CTmplBrowser::OnListChanged);
}

void CTmplBrowser::OnListChanged() {
    // While the window is destroyed, the list still removes its entries, but other children are gone.
    if (FrameIsDestroying(Id())) return;
    OnSelectionChanged(TmplListGetSelection(GetList()));
    RefreshButtons();
}

void CTmplBrowser::RefreshButtons() {
    const TmplSelection selection = TmplListGetSelection(GetList());
    const bool isFolder = selection.IsFolder();
    CtlBtnSetCodedText(Child(CHILD_OPEN_FOLDER),
                       TextEncode(selection.kind == TmplSelection::PARENT_FOLDER ? TEXT_UP : TEXT_OPEN));
    FrameShow(Child(CHILD_OPEN_FOLDER), isFolder);
    FrameShow(Child(CHILD_ACTION), !isFolder);
    FrameEnable(Child(CHILD_ACTION), !isFolder && ValidateInput());
    FrameInvalidateLayout(Id());
}

// A double click and Enter press the button that is visible: the action or "Open".
void CTmplBrowser::PressDefaultButton() {
    if (FrameIsShown(Child(CHILD_OPEN_FOLDER))) return OpenFolder();
    if (FrameIsEnabled(Child(CHILD_ACTION))) RunAction();
}

void CTmplBrowser::ShowNotice(const CodedChar * text) {
    if (Child(CHILD_NOTICE)) return;
    const FrameId notice =
        FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE | FRAME_STYLE_FILL_PARENT, CHILD_NOTICE,
                    CtlTextProc, text);
    FrameSubclass(notice, UiCtlTipProc);
    CtlTextSetColor(notice, UI_RED);
    FrameSetDepth(notice, FRAME_DEPTH_ABOVE);
}

void CTmplBrowser::LayOutButtons(GmDockLayout & layout, std::initializer_list<u32> buttons,
                                 FrameMargins edge) {
    constexpr f32 MIN_WIDTH = 100, GAP = 4;
    const Rect2f area = layout.FreeArea();
    f32 x = area.x1, height = 0;
    for (const u32 button : buttons) {
        if (!FrameIsShown(Child(button))) continue;
        const Coord2f size = FrameCalcSize(Child(button));
        const f32 width = std::max(size.x, MIN_WIDTH);
        x -= width;
        FrameSetRect(Child(button), {x, edge == FRAME_MARGIN_TOP ? area.y1 - size.y : area.y0},
                     {width, size.y});
        x -= GAP;
        height = std::max(height, size.y);
    }
    layout.AddSpace(height + GAP, edge);
}

void CTmplBrowser::LayOutSummaryAndList(GmDockLayout & layout, const FrameMsgSize & msg) {
    constexpr f32 GAP = 3, MIN_LIST_HEIGHT = 120;
    const f32 borderHeight = msg.outerRect.y1 - msg.outerRect.y0 - msg.size.y;
    const f32 summaryHeight = FrameCalcSize(Child(CHILD_SUMMARY), {msg.size.x, 0}).y;
    FrameSetMinSize(
        Id(), {0, std::ceil(borderHeight + layout.FreeArea().y0 + summaryHeight + GAP + MIN_LIST_HEIGHT)});
    layout.Add(Child(CHILD_SUMMARY), GM_DOCK_BOTTOM_ROW);
    layout.AddSpace(GAP, FRAME_MARGIN_BOTTOM);
    layout.Add(GetList(), GM_DOCK_FILL);
}
