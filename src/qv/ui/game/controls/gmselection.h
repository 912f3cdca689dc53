// gmselection.h - shows which row of a list is chosen, and which one the pointer is over.
//
// GmSelectionProc is the light alone, behind what a row shows: a child with depth -1, or a class below others. GmRow is
// the whole row, for lists whose items can be selected (CtlFrameListSelProc):
//
//     class CListing final : public GmRow {
//         void OnCreate(FrameParam param) override {
//             GmRow::OnCreate(param);
//             CreateChildren(CHILDREN, u"Listing");
//         }
//         void OnDoublePress() override { ... }
//     };
//
// Child codes below GM_ROW_LIGHT are the row's own. Its children let the mouse through, unless they want it.
#pragma once
#include "qv/ui/controls/uictlinstance.h"

void GmSelectionProc(const FrameMsg & msg);
void GmSelectionSetHovered(FrameId selection, bool isHovered);
void GmSelectionSetSelected(FrameId selection, bool isSelected);

class GmRow : public UiCtlInstance {
public:
    static constexpr u32 GM_ROW_LIGHT = 0x10000;

    GmRow();

    static void OnClass(FrameMsgClassQuery & query) {  // the list follows its size
        *query.styles |= FRAME_STYLE_SIZED;
    }

protected:
    void OnCreate(FrameParam) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override;
    virtual void OnDoublePress() {}  // the parent hears of it too: ItemActivated
    virtual void OnSelected(bool) {}

    bool IsSelected() const { return m_isSelected; }

private:
    void Select() { SetSelected(true); }
    void Deselect() { SetSelected(false); }
    void SetSelected(bool isSelected);

    bool m_isSelected = false;
};
