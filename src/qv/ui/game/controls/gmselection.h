// gmselection.h - highlights the selected row of a list, and the one under the pointer.
//
// GmSelectionProc is only the highlight, behind the row's content: a child with depth -1, or a base class. GmRow is a
// complete row, for lists whose items can be selected (CtlFrameListSelProc):
//
//     class CListing final : public GmRow {
//         void OnCreate(FrameParam param) override {
//             GmRow::OnCreate(param);
//             CreateChildren(CHILDREN, u"Listing");
//         }
//         void OnDoubleClick() override { ... }
//     };
//
// Child codes below GM_ROW_SELECTION are free for the derived class. Children of a row should ignore the mouse.
#pragma once
#include "qv/ui/controls/uictlinstance.h"

void GmSelectionProc(const FrameMsg & msg);
void GmSelectionSetHovered(FrameId selection, bool isHovered);
void GmSelectionSetSelected(FrameId selection, bool isSelected);

class GmRow : public UiCtlInstance {
public:
    static constexpr u32 GM_ROW_SELECTION = 0x10000;

    GmRow();

    static void OnClass(FrameMsgClassQuery & query) {  // The list adapts to size changes.
        *query.styles |= FRAME_STYLE_SIZED;
    }

protected:
    void OnCreate(FrameParam) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override;
    virtual void OnDoubleClick() {}  // The parent is also notified, with ItemActivated.
    virtual void OnSelected(bool) {}

    bool IsSelected() const { return m_isSelected; }

private:
    void Select() { SetSelected(true); }
    void Deselect() { SetSelected(false); }
    void SetSelected(bool isSelected);

    bool m_isSelected = false;
};
