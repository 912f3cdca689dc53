#include "qv/ui/game/controls/gmselection.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/ui/uiart.h"

// --- the light: two bits in the class's own word

namespace {

struct Selection;
using MsgHot = CtlMsg<Selection, 70, bool>;
using MsgSelected = CtlMsg<Selection, 71, bool>;
constexpr uptr HOT = 0x1, SELECTED = 0x2;

}  // namespace

static void SetBit(const FrameMsg & msg, uptr bit, bool isOn) {
    if (CtlChange(msg.param, isOn ? *msg.param | bit : *msg.param & ~bit)) FrameContentClear(msg.frame);
}

void GmSelectionProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: FrameIgnoreMouse(msg.frame); break;
    case FrameMsgDraw::ID: {
        const auto & draw = msg.Data<FrameMsgDraw>();
        if (draw.Has(FRAME_LAYER_GROUND))
            UiArtDrawHighlight(msg.frame, draw.outer, FRAME_LAYER_GROUND, (*msg.param & SELECTED) != 0,
                               (*msg.param & HOT) != 0);
        break;
    }
    }
    if (const auto * hot = msg.As<MsgHot>()) return SetBit(msg, HOT, hot->value);
    if (const auto * selected = msg.As<MsgSelected>()) return SetBit(msg, SELECTED, selected->value);
    FrameCallBaseProc(msg);
}
void GmSelectionSetHot(FrameId selection, bool isHot) { FrameSend(selection, MsgHot{isHot}); }
void GmSelectionSetSelected(FrameId selection, bool isSelected) {
    FrameSend(selection, MsgSelected{isSelected});
}

// --- a row

GmRow::GmRow() {
    Handle<CtlItemMsgSelect>(&GmRow::Select);
    Handle<CtlItemMsgDeselect>(&GmRow::Deselect);
}

void GmRow::OnCreate(FrameParam) {
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, GM_ROW_LIGHT, GmSelectionProc), -1);
}

void GmRow::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    Notify(ItemSelecting{});
    if (!mouse.isDouble || IsGone()) return;
    OnDoublePress();
    if (!IsGone()) Notify(ItemActed{true});
}

void GmRow::OnMouseFocus(const FrameMsgMouseFocus & focus) {
    GmSelectionSetHot(Child(GM_ROW_LIGHT), focus.hasFocus);
}

void GmRow::SetSelected(bool isSelected) {
    if (!CtlChange(&m_isSelected, isSelected)) return;
    GmSelectionSetSelected(Child(GM_ROW_LIGHT), isSelected);
    OnSelected(isSelected);
}
