#include "qv/ui/game/templates/tmplbrowser.h"
#include "engine/controls/ctltext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/controls/gmplace.h"
#include <cmath>

constexpr TextId TEXT_UP{27}, TEXT_OPEN{59775}, TEXT_REFRESH{59046};

void CTmplBrowser::CreateBrowser(TemplateType type, TextId act) {
    constexpr u32 BTN = CTLBTN_STYLE_PLAIN;
    const UiChild children[] = {
        {CHILD_CLOSE, u"BtnClose", UiCtlBtnProc, TEXT_CANCEL, BTN},
        {CHILD_ACT, u"BtnAct", UiCtlBtnProc, act, BTN},
        {CHILD_ENTER, u"BtnEnter", UiCtlBtnProc, TEXT_OPEN, BTN | FRAME_STYLE_HIDDEN},
        {CHILD_REFRESH, u"BtnRefresh", UiCtlBtnProc, TEXT_REFRESH, BTN},
    };
    if (!CreateChildren(children)) return;
    FrameCreate(Id(), 0, CHILD_LIST, TmplListProc, &type);
    HandleChild(CHILD_CLOSE, &CTmplBrowser::Leave);
    HandleChild(CHILD_ACT, &CTmplBrowser::Act);
    HandleChild(CHILD_ENTER, &CTmplBrowser::Enter);
    HandleChild(CHILD_REFRESH, &CTmplBrowser::Refresh);
    HandleChild<TmplListChanged>(CHILD_LIST, &CTmplBrowser::OnListChanged);
}

void CTmplBrowser::OnListChanged() {
    if (FrameIsDestroying(Id())) return;  // the list loses its entries after others are gone
    OnChosen(TmplListGetSelection(List()));
    ShowButtons();
}

void CTmplBrowser::ShowButtons() {
    const TmplSelection what = TmplListGetSelection(List());
    const bool isFolder = what.kind == TmplSelection::FOLDER || what.kind == TmplSelection::UP;
    CtlBtnSetCodedText(Child(CHILD_ENTER), TextEncode(what.kind == TmplSelection::UP ? TEXT_UP : TEXT_OPEN));
    FrameShow(Child(CHILD_ENTER), isFolder);
    FrameShow(Child(CHILD_ACT), !isFolder);
    FrameEnable(Child(CHILD_ACT), !isFolder && CanAct());
    FrameInvalidateLayout(Id());
}

// A double click and Enter do what the button that is there does.
void CTmplBrowser::PressAct() {
    if (FrameIsShown(Child(CHILD_ENTER))) return Enter();
    if (FrameIsEnabled(Child(CHILD_ACT))) Act();
}

void CTmplBrowser::ShowNotice(const CodedChar * text) {
    if (Child(CHILD_NOTICE)) return;
    const FrameId notice =
        FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE | FRAME_STYLE_FILL_PARENT, CHILD_NOTICE,
                    CtlTextProc, text);
    FrameSubclass(notice, UiCtlTipProc);
    CtlTextSetColor(notice, UI_RED);
    FrameSetDepth(notice, 1);
}

void CTmplBrowser::PlaceButtons(GmDockLayout & place, std::initializer_list<u32> buttons, FrameMargins edge) {
    constexpr f32 LEAST = 100, GAP = 4;
    const Rect2f room = place.Free();
    f32 x = room.x1, height = 0;
    for (const u32 button : buttons) {
        if (!FrameIsShown(Child(button))) continue;
        const Coord2f size = FrameCalcSize(Child(button), {0, 0});
        const f32 width = std::max(size.x, LEAST);
        x -= width;
        FrameSetRect(Child(button), {x, edge == FRAME_MARGIN_TOP ? room.y1 - size.y : room.y0},
                     {width, size.y});
        x -= GAP;
        height = std::max(height, size.y);
    }
    place.AddSpace(height + GAP, edge);
}

void CTmplBrowser::PlaceSummaryAndList(GmDockLayout & place, const FrameMsgSize & msg) {
    constexpr f32 GAP = 3, LEAST_LIST = 120;
    const f32 rim = msg.outer.y1 - msg.outer.y0 - msg.size.y;
    const f32 summary = FrameCalcSize(Child(CHILD_SUMMARY), {msg.size.x, 0}).y;
    FrameSetMinSize(Id(), {0, std::ceil(rim + place.Free().y0 + summary + GAP + LEAST_LIST)});
    place.Add(Child(CHILD_SUMMARY), GM_DOCK_BOTTOM_ROW);
    place.AddSpace(GAP, FRAME_MARGIN_BOTTOM);
    place.Add(List(), GM_DOCK_FILL);
}
