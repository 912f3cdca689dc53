// dlgpages.h - the pages of the options dialog (dlgoptions.h), and their common layout.
//
// Only the field for a key binding takes the keyboard focus, so that the player can go on playing beside the dialog.
#pragma once
#include "engine/controls/ctllayout.h"
#include "qv/ui/controls/uictlinstance.h"
#include <initializer_list>
#include <span>

void DlgOptGeneralProc(const FrameMsg & msg);  // createParam: const bool *, isPregame
void DlgOptGraphicsProc(const FrameMsg & msg);
void DlgOptAudioProc(const FrameMsg & msg);
void DlgKeyProc(const FrameMsg & msg);
void DlgCustomizeProc(const FrameMsg & msg);

void DlgOptDetailsProc(const FrameMsg & msg);  // a panel of the graphics page
struct DetailsChanged {};
void DlgOptDetailsRefresh(FrameId details);  // after its settings were changed elsewhere

// A page with one column, whose layout is rebuilt whenever a child changes its size.
class COptionPage : public UiCtlInstance {
public:
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;

protected:
    static constexpr u32 CHILD_STYLE = FRAME_STYLE_SIZED;  // style of all children
    static constexpr f32 GAP = 6;

    virtual void BuildLayout() = 0;  // fills m_layout, by the functions below

    struct Row {
        u32 label;
        u32 control;
    };
    void AddRows(std::span<const Row> rows);  // aligns the controls
    void AddRows(std::initializer_list<Row> rows) { AddRows(std::span(rows.begin(), rows.size())); }
    void AddLine(u32 child, f32 gap = GAP);         // fills the width of the page
    void AddLeftAligned(u32 child, f32 gap = GAP);  // with its own width

    CtlLayout m_layout;
};
