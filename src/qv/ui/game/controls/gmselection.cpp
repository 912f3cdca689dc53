/*
 * Draws a highlight behind a row and keeps it in step with pointer and selection. GmRow has the
 * highlight as a child and passes the mouse focus straight on to it. A click, however, only sends
 * ItemSelecting to the parent; the row changes its selected state when CtlItemMsgSelect or
 * CtlItemMsgDeselect arrives.
 */
#include "qv/ui/game/controls/gmselection.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/ui/uiart.h"

// --- highlight

namespace {

class CSelection final : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg) {
        switch (msg.id) {
        // The highlight fills the whole row and would otherwise take the mouse from it.
        case FrameMsgCreate::ID: FrameIgnoreMouse(Id()); break;
        case FrameMsgDraw::ID:
            if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
                UiArtDrawHighlight(Id(), msg.Data<FrameMsgDraw>().outerRect, FRAME_LAYER_BACKGROUND,
                                   {.isSelected = m_isSelected, .isHovered = m_isHovered});
            break;
        }
        FrameCallBaseProc(msg);
    }
    void SetHovered(bool isHovered) {
        // The content is cleared, to be drawn anew, only if the state really changed.
        if (CtlSetIfChanged(&m_isHovered, isHovered)) FrameContentClear(Id());
    }
    void SetSelected(bool isSelected) {
        if (CtlSetIfChanged(&m_isSelected, isSelected)) FrameContentClear(Id());
    }

private:
    bool m_isHovered = false, m_isSelected = false;
};

}  // namespace

void GmSelectionProc(const FrameMsg & msg) { CtlInstanceProc<CSelection>(msg); }
void GmSelectionSetHovered(FrameId selection, bool isHovered) {
    CtlCall(selection, &CSelection::SetHovered, isHovered);
}
void GmSelectionSetSelected(FrameId selection, bool isSelected) {
    CtlCall(selection, &CSelection::SetSelected, isSelected);
}

// --- row

GmRow::GmRow() {
    Handle<CtlItemMsgSelect>(&GmRow::Select);
    Handle<CtlItemMsgDeselect>(&GmRow::Deselect);
}

void GmRow::OnCreate(FrameParam) {
    // An override must call this OnCreate, because hovering and selecting both look up this child.
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, GM_ROW_SELECTION, GmSelectionProc),
                  FRAME_DEPTH_BELOW);
}

void GmRow::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    Notify(ItemSelecting{});
    // Whoever receives ItemSelecting may destroy the row, and so may OnDoubleClick, hence a check
    // after each before the row is used again.
    if (!mouse.isDoubleClick || IsDestroyed()) return;
    OnDoubleClick();
    if (!IsDestroyed()) Notify(ItemActivated{.isDoubleClick = true});
}

void GmRow::OnMouseFocus(const FrameMsgMouseFocus & focus) {
    GmSelectionSetHovered(Child(GM_ROW_SELECTION), focus.hasFocus);
}

void GmRow::SetSelected(bool isSelected) {
    // Selecting a selected row stops here, so OnSelected hears only of changes.
    if (!CtlSetIfChanged(&m_isSelected, isSelected)) return;
    GmSelectionSetSelected(Child(GM_ROW_SELECTION), isSelected);
    OnSelected(isSelected);
}
